// Requests to another server that keeps volumes for this one. A volume is a series of archived objects in the filespace
// KORB.SERVER:
//
//     high-level name  PREFIX/VOLUME        low-level name  USE.OBJ.1, USE.OBJ.2, ...
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "session/signon/outbound.h"

inline constexpr const char* smVolumeFilespace = "KORB.SERVER";
inline constexpr const char* imServerFsType = "KORB_FS";

// ---- The information in an archive ---------------------------------------------------------------------------------

struct VolumeObjInfo {
    std::uint64_t size = 0; // the other server fills it in
    bool isDamaged = false;
    bool isMarked = false;
    std::uint64_t first = 0;  // the id of the volume's first object; in that object it can be 0
    std::uint64_t count = 0;  // number of the volume's objects; only in the first one
    Date written{}, marked{}; // marked: only with isMarked
    std::string deviceClass{};
};
[[nodiscard]] bool parseObjInfo(std::string_view bytes, VolumeObjInfo& info); // false after a message

struct VolumeObject {
    std::uint64_t id = 0;
    std::uint32_t fs = 0;
    std::uint8_t type = 0;
    std::string high{}, low{};
    VolumeObjInfo info{};
};

// ---- A session -----------------------------------------------------------------------------------------------------

class VolumeSession
{
public:
    explicit VolumeSession(ServerSession server) : server(std::move(server)) {}
    [[nodiscard]] ServRc start(); // after the sign-on

    // Finds objects by patterns of names. servNotFound: there are none.
    [[nodiscard]] ServRc sendArchQry(const std::string& high, const std::string& low, bool withMarked,
                                     std::vector<VolumeObject>& found);
    [[nodiscard]] ServRc provideFilespace();
    // Begins an object, in a transaction that the caller has begun. `size` bytes of data must follow by sendData().
    [[nodiscard]] ServRc sendArchInsNorm(const VolumeObject& object, std::uint64_t size);
    [[nodiscard]] ServRc sendData(std::span<const std::byte> data);
    [[nodiscard]] ServRc sendArchUpd(const VolumeObject& object);
    [[nodiscard]] ServRc sendArchRename(const VolumeObject& object, const std::string& high);
    [[nodiscard]] ServRc commit();

    // Marks the objects as no longer needed, or withdraws the marks. Marked objects are deleted after the grace period.
    [[nodiscard]] ServRc setObjectsDeletionMark(std::vector<VolumeObject> objects, bool isMarked);

    // False: the volumes can only be read.
    bool mayChange() const { return server->validated; }
    bool isLost() const { return server->isLost || smHasEnded(*server->sess); }
    const std::string& name() const { return server->request.server; }

    const ServerSession server;

private:
    ServRc ask(VerbBuilder& question, const std::function<void(const Verb&)>& take);
    ServRc checkNode();
    ServRc checkNodePolicy();
    ServRc getVolumeFilespace(std::string& info);
    ServRc findFilespace(const std::string& pattern, std::string& info);
    ServRc updateFilespace();

    std::uint32_t fs = 0; // 0: the other server has no filespace for volumes
    std::string filespace = smVolumeFilespace;
    std::string domain{}, managementClass{}, copyGroup{};
};
using VolumeSessionPointer = std::unique_ptr<VolumeSession>;

inline constexpr ServRc servLost{7}; // an idle session was lost, and no new one could be opened
// Takes a session with the server. Without `waits`, this fails at once if opening a session has just failed. If the
// user's session is aborted, the taken session is aborted, too.
[[nodiscard]] ServRc smTakeVolumeSession(const std::string& server, const ThreadContext& user,
                                         VolumeSessionPointer& session, bool waits = true);
// Keeps an idle session for this many minutes. It must not be lost or have an unfinished request.
void smRestVolumeSession(VolumeSessionPointer session, std::uint32_t minutes);
void smForgetVolumes(const std::string& server);

bool smIsVolumeWorkUnwanted(const ThreadContext& user);
