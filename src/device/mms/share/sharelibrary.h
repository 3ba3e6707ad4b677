// Libraries of the type SHARED: another server, the library manager, has the library. It says which drive a volume is
// in, and this server reads and writes it there by itself. Nobody but the manager moves cartridges.
//
// A volume that nobody uses here is told to be idle; then the manager can fetch it at any time, after a word to this
// server, and before it is used again the manager is asked once more. Mount points that the manager does not hear of
// for a while it takes back: what is open there must not be written any more.
#pragma once

#include <atomic>
#include <map>
#include <memory>

#include "device/mms/mmslibrarywork.h"
#include "device/pvr.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "session/smlibclient.h"

// ---- Sessions with managers ----------------------------------------------------------------------------------------

class ShareManager // one that works, for as long as this lives; it stays open for others
{
public:
    // With the first manager of the library that can be reached; none: after a message.
    explicit ShareManager(const Library& library);
    ~ShareManager();
    ShareManager(const ShareManager&) = delete;
    ShareManager& operator=(const ShareManager&) = delete;
    explicit operator bool() const { return session != nullptr; }
    SmServSess& operator*() { return *session; }

    // For a request that can take long: it ends when nobody wants the calling thread's work any more.
    class Wait
    {
    public:
        explicit Wait(ShareManager& manager);
        ~Wait();
        Wait(const Wait&) = delete;
        Wait& operator=(const Wait&) = delete;

    private:
        const Session session;
    };

private:
    const std::string library;
    ServerSession session;
};
void shareEndIdleSessions();
// Where a session has died, the manager may have begun anew, and must be told what this server has there.
void shareNoticeRestarts();
bool shareEndUnwantedWaits(); // false: nobody waits
void shareWakePolling();      // somebody waits now

// ---- Whether both sides agree --------------------------------------------------------------------------------------

// With the library's manager, about what this server has there. False: after a message, and it is tried again later.
bool ShareInitializeSharedLibrary(const Library& library);
bool shareIsReady(const std::string& library);
void shareLose(const std::string& library);       // the manager could not be reached
void shareAgreeAgain(const std::string& library); // soon: he could, but an answer of his was lost

// ---- Mount points --------------------------------------------------------------------------------------------------

struct ShareMountPoint { // that the manager has given this server; it gets it back at the end
    ShareMountPoint(const Library& library, const DevClassPointer& devClass, const LibShareToken& token);
    ~ShareMountPoint();
    ShareMountPoint(const ShareMountPoint&) = delete;
    ShareMountPoint& operator=(const ShareMountPoint&) = delete;

    const Library library;
    const LibShareClass devClass;
    const LibShareToken token;
    const ThreadContext user = pkGetThreadContext();
    std::atomic<bool> isLost{false};                            // the manager has taken it back
    std::atomic<std::uint64_t> confirmedNs{clockMonotonicNs()}; // when the manager last knew of it
};
using ShareMountPointer = std::shared_ptr<ShareMountPoint>;

struct ShareVolume { // that is in a drive for this server
    std::string drive{}, device{};
    DeviceType type = DeviceType::none;
    ShareMountPointer mountPoint{}; // null: the manager knows that nobody uses it here
    bool isTakenBack = false;       // by the manager
};
using ShareVolumeKey = std::pair<std::string, std::string>; // library and volume

extern pkMutex shareMutex;
extern std::map<ShareVolumeKey, ShareVolume> shareVolumes GUARDED_BY(shareMutex);
std::vector<ShareMountPointer> shareMountPoints(const std::string& library); // all that this server has

void shareForgetIdleVolumes(const std::string& library); // they leave the drives here
// What it holds cannot be counted on any more.
void shareGiveUp(ShareMountPoint& mountPoint);

class ShareMounting // while there is one, nobody compares what this server has with what its manager knows
{
public:
    explicit ShareMounting(const std::string& library);
    ~ShareMounting();
    ShareMounting(const ShareMounting&) = delete;
    ShareMounting& operator=(const ShareMounting&) = delete;

private:
    const std::string library;
};

// ---- What the library type does ------------------------------------------------------------------------------------

[[nodiscard]] MmsRc ShareReserve(const DevClassPointer& devClass, std::size_t count, std::uint32_t rank, bool waits,
                                 std::vector<std::shared_ptr<void>>& reserved);
[[nodiscard]] MmsRc ShareMountVolume(const Library& library, MmsMount& mount, MmsDrive& drive);
bool ShareRestVolume(const MmsDrive& drive, const std::string& volume, std::uint32_t retentionMinutes);
void ShareDismountVolume(MmsDrive& drive, const std::string& volume);
void ShareDeleteVolume(const std::string& library, const std::string& volume);
void shareReleaseLeft();                          // what could not be given up while the manager was away
bool shareIsNeeded(const ShareVolumeKey& volume); // as MmsIsVolumeUsed, with what is in a drive here
[[nodiscard]] MmsRc ShareAuditLibrary(MmsAudit& request);
