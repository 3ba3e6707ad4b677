// The definition of SHARED libraries, and commands for them.
#include "accounts/server.h"
#include "accounts/settings.h"
#include "device/mms/share/sharelibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"

// Supplies mmsSharedType, the table entry through which libraries run by another server are
// defined, queried and used. acquire(), beginBatch() and checkOut() follow one path: find the
// library's description, agree with the manager through shareInitializeSharedLibrary(), open a
// ShareManager session, send requests and turn the result into an MmsRc. checkLibrary() opens its
// session without that agreement. isReachedBy() keeps its answers in a cache, so that repeated
// questions do not each need a session.
static constexpr const char* libraryKeywords[] = {"PRIMARYLIBMANAGER", "SECONDARYLIBMANAGER"};

// ---- DEFINE --------------------------------------------------------------------------------------------------------

static bool isDefined(const std::string& server)
{
    ServerDefinition definition;
    if (admLookupServer(server, definition) != admOk) return false;
    // A successful lookup has to be paired with this release; a failed one returns before it.
    admReleaseServer(server);
    return true;
}

// Checks that the library exists at its manager.
static MmsRc checkLibrary(const Library& library)
{
    const std::string manager = library.primaryManager.value_or("");
    if (manager.empty()) outMsgf(SHARE_PRIMARY_MISSING);
    if (manager.empty()) return mmsNoManager;
    if (!isDefined(manager)) {
        outMsgf(SHARE_PRIMARY_NOT_DEFINED, manager);
        return mmsNoManager;
    }
    const std::string second = library.secondaryManager.value_or("");
    if (!second.empty() && !isDefined(second)) {
        outMsgf(SHARE_SECONDARY_NOT_DEFINED, second);
        return mmsNoSecondManager;
    }
    // Opened only after both names are known to be defined, because the session may go to either
    // manager. The constructor reports an unreachable manager itself, so no message is added here.
    ShareManager session(library);
    std::vector<LibShareDrive> drives;
    if (!session) return mmsManagerAway;
    const int rc = smQuerySharedLib(*session, library.name, drives);
    if (rc == libShareUnknown) outMsgf(MMS_NO_SHARED_LIB_ON_MANAGER, library.name, manager);
    // Only libShareUnknown says that the manager lacks the library. Any other error leaves that
    // open, and becomes mmsInternal.
    return rc == libShareUnknown ? mmsNoLibrary : rc ? mmsInternal : mmsOk;
}

// The old definition does not matter: the changed one has to pass the same checks as a new
// library.
static MmsRc checkUpdate(const Library&, const Library& changed, const char*&) { return checkLibrary(changed); }

// Whether a storage agent reaches the library. Answers are cached for a minute.
static bool isReachedBy(const Library& library, const std::string& agent)
{
    static constexpr std::uint64_t validNs = 60'000'000'000;
    struct Answer {
        bool exists = false;
        std::uint64_t untilNs = 0;
    };
    static PkMutex mutex("paths of agents");
    static std::map<std::pair<std::string, std::string>, Answer> answers GUARDED_BY(mutex);
    const std::pair key(library.name, agent);
    {
        // The mutex is held for the lookup and again for the store, but not while the manager is
        // asked, so a slow manager does not block questions about other libraries. Two threads may
        // therefore ask the same question at once; the later answer stays.
        const Locked lock(mutex);
        const auto known = answers.find(key);
        if (known != answers.end() && clockMonotonicNs() < known->second.untilNs) return known->second.exists;
    }
    bool exists = false;
    if (shareInitializeSharedLibrary(library)) {
        ShareManager manager(library);
        // A failed query may have left something in exists, so it is set back to false.
        if (manager && smQueryLibraryPath(*manager, library.name, agent, exists)) exists = false;
    }
    const Locked lock(mutex);
    // The minute starts when the answer is there, not when it was asked for. An unreachable
    // manager is also remembered, as false, so a path that comes back can go unnoticed for up to a
    // minute.
    answers[key] = {exists, clockMonotonicNs() + validNs};
    return exists;
}

// ---- Volumes of a shared library -----------------------------------------------------------------------------------

// Makes this server the owner of a volume, unless another server owns it.
static MmsRc acquire(const std::string& name, const std::string& volume)
{
    const LibraryPointer library = mmsFindLibDesc(name);
    if (!library || !shareInitializeSharedLibrary(*library)) return mmsLibraryOffline;
    ShareManager manager(*library);
    if (!manager) return mmsLibraryOffline;
    bool isUsed = true;
    std::vector<LibShareVolume> known;
    int rc = smReportSharedVolumeUsed(*manager, volume, isUsed);
    if (!rc) rc = smQuerySharedLibVols(*manager, name, volume, true, known);
    if (rc) return mmsLibraryOffline;
    const bool isMine = !known.empty() && known.front().owner == admGetServerName();
    // A volume that is in use but belongs to this server passes, so acquiring it again does no
    // harm to the result. An unused volume of another owner passes too, and the manager decides.
    if (isUsed && !isMine) return mmsVolumeInUse;
    // If the manager lists nothing for A00001, the volume is missing and no request is sent. A
    // name that begins with a slash, such as /pool/v1, is requested even when it is not listed.
    const bool isMissing = known.empty() && !volume.starts_with('/');
    const int failed = isMissing ? libShareUnknown : smAcquireSharedLibVol(*manager, name, volume);
    if (failed == libShareUnknown) outMsgf(SHARE_VOLUME_NOT_FOUND, volume);
    return failed == libShareUnknown ? mmsVolumeIsNotThere : failed ? mmsLibraryOffline : mmsOk;
}

namespace
{
class Batch final : public MmsBatch
{
public:
    // One session serves the whole batch. query() uses it without a check, so isOpen() must be
    // true first, which beginBatch() ensures.
    explicit Batch(const Library& library) : library(library.name), manager(library) {}
    bool isOpen() const { return static_cast<bool>(manager); }
    MmsRc query(const std::string& volume, bool& isInLibrary) override
    {
        std::vector<LibShareVolume> known;
        if (smQuerySharedLibVols(*manager, library, volume, false, known)) return mmsLibraryOffline;
        isInLibrary = !known.empty();
        return mmsOk;
    }
    MmsRc eject(const std::string&, const std::string&) override { return mmsNotForType; }

private:
    const std::string library;
    ShareManager manager;
};
} // namespace

static MmsRc beginBatch(const std::string& name, std::unique_ptr<MmsBatch>& batch)
{
    const LibraryPointer library = mmsFindLibDesc(name);
    if (!library || !shareInitializeSharedLibrary(*library)) return mmsLibraryOffline;
    auto begun = std::make_unique<Batch>(*library);
    if (!begun->isOpen()) return mmsLibraryOffline;
    // The caller's pointer is set only on success and is left alone on each error.
    batch = std::move(begun);
    return mmsOk;
}

static MmsRc checkOut(MmsCheckout& request)
{
    const LibraryPointer library = mmsFindLibDesc(request.library);
    if (!library || !shareInitializeSharedLibrary(*library)) return mmsLibraryOffline;
    ShareManager manager(*library);
    if (!manager) return mmsLibraryOffline;
    // Declared after manager, so it ends first and never outlives the session that it watches.
    const ShareManager::Wait wait(manager);
    const int rc = smCheckoutSharedLibVol(*manager, request.library, request.volume,
                                          {request.checksLabel, request.forces, request.removes, request.waitsForPort});
    if (rc == libShareUnknown) outMsgf(SHARE_VOLUME_NOT_FOUND, request.volume);
    return rc == libShareUnknown ? mmsVolumeIsNotThere : rc ? mmsFailed : mmsOk;
}

// Where a storage agent mounts the volumes itself, it also ejects them.
static bool ejects(const std::string& name)
{
    const LibraryPointer library = mmsFindLibDesc(name);
    return library && library->externalManager;
}

// The designators have to stay in the order in which MmsTypeRow declares its members, or this does
// not compile.
const MmsTypeRow mmsSharedType{.type = LibraryType::shared,
                               .name = "SHARED",
                               .least = 5,
                               .libraryKeywords = libraryKeywords,
                               .checkUpdate = checkUpdate,
                               .checkLibrary = checkLibrary,
                               .mount = shareMountVolume,
                               .dismount = shareDismountVolume,
                               .acquireVolume = acquire,
                               .deleteVolume = shareDeleteVolume,
                               .hasDrives = false,
                               .ejects = ejects,
                               .beginBatch = beginBatch,
                               .reserve = shareReserve,
                               .rest = shareRestVolume,
                               .isReachedBy = isReachedBy,
                               .checkOut = checkOut,
                               .audit = shareAuditLibrary};
