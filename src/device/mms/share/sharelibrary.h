// Libraries of the type SHARED: another server, the library manager, has the library. The manager tells in which drive
// a volume is, and this server reads and writes the volume there itself.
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

class ShareManager // a session with a library manager
{
public:
    // Connects to the first reachable manager of the library. If none is reachable, reports that, and has no session.
    explicit ShareManager(const Library& library);
    ~ShareManager();
    ShareManager(const ShareManager&) = delete;
    ShareManager& operator=(const ShareManager&) = delete;
    explicit operator bool() const { return session != nullptr; }
    SmServSess& operator*() { return *session; }

    // For a request that can take long: ends the request when the calling thread's work is cancelled.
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
// Looks for broken idle sessions: their managers may have restarted.
void shareNoticeRestarts();
bool shareEndUnwantedWaits(); // ends the waits of cancelled work; false: no thread waits
void shareWakePolling();

// ---- Whether both sides agree --------------------------------------------------------------------------------------

// Agrees with the manager on this server's mount points and volumes. On false, this is retried later.
bool shareInitializeSharedLibrary(const Library& library);
bool shareIsReady(const std::string& library);
bool shareIsAway(const std::string& library);          // the next agreement frees what is not confirmed in it
void shareNoteManagerLost(const std::string& library); // both sides have to agree anew before the next mount
void shareSynchronizeSoon(const std::string& library); // agrees with the manager anew

// ---- Mount points --------------------------------------------------------------------------------------------------

struct ShareMountPoint { // a mount point that the manager has granted
    ShareMountPoint(const Library& library, const DevClassPointer& devClass, const LibShareToken& token);
    ~ShareMountPoint();
    ShareMountPoint(const ShareMountPoint&) = delete;
    ShareMountPoint& operator=(const ShareMountPoint&) = delete;

    const Library library;
    const LibShareClass devClass;
    const LibShareToken token;
    const ThreadContext user = pkGetThreadContext();
    std::atomic<bool> isLost{false}; // it must not be used any more, nor given back
    std::atomic<std::uint64_t> confirmedNs{clockMonotonicNs()};
};
using ShareMountPointer = std::shared_ptr<ShareMountPoint>;

struct ShareVolume { // a volume in a drive for this server
    std::string drive{}, device{};
    DeviceType type = DeviceType::none;
    ShareMountPointer mountPoint{}; // null: the manager knows that the volume is idle
    bool isTakenBack = false;
    // For a volume that this storage agent has mounted itself: dismounts it at its end. Null: the manager does that.
    std::shared_ptr<void> own{};
};
using ShareVolumeKey = std::pair<std::string, std::string>; // library and volume

extern PkMutex shareMutex;
extern std::map<ShareVolumeKey, ShareVolume> shareVolumes GUARDED_BY(shareMutex);
std::vector<ShareMountPointer> shareMountPoints(const std::string& library);

void shareForgetIdleVolumes(const std::string& library); // dismounts the library's idle volumes on this server
// Ends the use of a mount point that the manager has taken back, or will soon.
void shareGiveUp(ShareMountPoint& mountPoint);

class ShareMounting // no audit of the library begins while such an object exists
{
public:
    explicit ShareMounting(const std::string& library);
    ~ShareMounting();
    ShareMounting(const ShareMounting&) = delete;
    ShareMounting& operator=(const ShareMounting&) = delete;

private:
    const std::string library;
};

// ---- Operations of the library type --------------------------------------------------------------------------------

[[nodiscard]] MmsRc shareReserve(const DevClassPointer& devClass, std::size_t count, std::uint32_t rank, bool waits,
                                 std::vector<std::shared_ptr<void>>& reserved);
[[nodiscard]] MmsRc shareMountVolume(const Library& library, MmsMount& mount, MmsDrive& drive);
bool shareRestVolume(const MmsDrive& drive, const std::string& volume, std::uint32_t retentionMinutes);
void shareDismountVolume(MmsDrive& drive, const std::string& volume);
void shareDeleteVolume(const std::string& library, const std::string& volume);
void shareReleasePending();                       // reports volumes that were given up while their managers were away
bool shareIsNeeded(const ShareVolumeKey& volume); // whether this server uses the volume, or has it in a drive
[[nodiscard]] MmsRc shareAuditLibrary(MmsAudit& request);
