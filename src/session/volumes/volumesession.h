// What this server says to another one that keeps volumes for it. There a volume is a row of archives in the filespace
// KORB.SERVER of this server's node, each with a stretch of the volume's bytes:
//
//     high-level name  PREFIX/VOLUME        low-level name  USE.OBJ.1, USE.OBJ.2, ...
//
// Their object information says which of them belong together.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "session/signon/outbound.h"

inline constexpr const char* smVolumeFilespace = "KORB.SERVER";
inline constexpr const char* imServerFsType = "KORB_FS"; // of such filespaces

// ---- What stands with an archive -----------------------------------------------------------------------------------

struct VolumeObjInfo {        // of one object of a volume
    std::uint64_t size = 0;   // as the other server tells it
    bool isDamaged = false;   // the same
    bool isMarked = false;    // for deletion
    std::uint64_t first = 0;  // the id of the volume's first object; there it can be 0
    std::uint64_t count = 0;  // of the volume's objects; in the first one
    Date written{}, marked{}; // marked: none when it is not
    std::string deviceClass{};
};
std::string BuildObjInfo(const VolumeObjInfo& info);
[[nodiscard]] bool ParseObjInfo(std::string_view bytes, VolumeObjInfo& info); // false after a message

struct VolumeObject {
    std::uint64_t id = 0;
    std::uint32_t fs = 0;
    std::uint8_t type = 0; // as it was sent
    std::string high{}, low{};
    VolumeObjInfo info{};
};

// ---- A session -----------------------------------------------------------------------------------------------------

class VolumeSession // with one other server; its answers are ServRc
{
public:
    explicit VolumeSession(ServerSession server) : server(std::move(server)) {}
    [[nodiscard]] int start(); // after the sign-on

    // Patterns. What was found before an error stays in the list. servNotFound: nothing.
    [[nodiscard]] int SendArchQry(const std::string& high, const std::string& low, bool withMarked,
                                  std::vector<VolumeObject>& found);
    [[nodiscard]] int provideFilespace();
    // Stores an object, in a transaction that the caller has begun. The size is that of the data, which follows.
    [[nodiscard]] int SendArchInsNorm(const VolumeObject& object, std::uint64_t size);
    [[nodiscard]] int sendData(std::span<const std::byte> data);
    [[nodiscard]] int SendArchUpd(const VolumeObject& object);
    [[nodiscard]] int SendArchRename(const VolumeObject& object, const std::string& high);
    [[nodiscard]] int commit();

    // Marks the objects as no longer needed, or takes the mark back. Marked ones go when the days of grace are over.
    [[nodiscard]] int SetObjectsDeletionMark(std::vector<VolumeObject> objects, bool isMarked);

    // Two servers that do not know each other's key any more: what is there can only be read.
    bool mayChange() const { return server->validated; }
    bool isLost() const { return server->isLost || smHasEnded(*server->sess); }
    const std::string& name() const { return server->request.server; }

    const ServerSession server;

private:
    int ask(VerbBuilder& question, const std::function<void(const Verb&)>& take);
    int checkNode();
    int CheckNodePolicy();
    int GetVolumeFilespace(std::string& info);
    int findFilespace(const std::string& pattern, std::string& info);
    int updateFilespace();

    std::uint32_t fs = 0; // 0: there is none yet
    std::string filespace = smVolumeFilespace;
    std::string domain{}, managementClass{}, copyGroup{};
};
using VolumeSessionPointer = std::unique_ptr<VolumeSession>;

inline constexpr int servLost = 7; // it cannot be reached any more, though a session with it rested
// Takes a session that rests, or begins a new one; without `waits` no new one is tried for some seconds after one has
// failed. It ends when the user's session is ended.
[[nodiscard]] int smTakeVolumeSession(const std::string& server, const ThreadContext& user,
                                      VolumeSessionPointer& session, bool waits = true);
// Lets the session rest for so many minutes before it ends. A session that is lost, or has something under way, must
// not be given back.
void smRestVolumeSession(VolumeSessionPointer session, std::uint32_t minutes);
void smForgetVolumes(const std::string& server); // what is known of the volumes there

bool smIsVolumeWorkUnwanted(const ThreadContext& user); // asked while another server is awaited
