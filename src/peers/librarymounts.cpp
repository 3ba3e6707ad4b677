// Verbs for mount points and their volumes: requests of library clients, and two requests of a library manager to its
// client.
#include "device/mms/mmsrequest.h"
#include "device/mms/mmsshared.h"
#include "device/pvrmanager.h"
#include "device/pvrshare.h"
#include "kernel/strings.h"
#include "peers/library.h"
#include "platform/clock.h"

// Serves what library clients ask about drives and volumes, and what a library manager asks of its
// client. A handler unpacks the verb, calls the pvr or mms layer, and turns the return code into
// an answer verb or a closing reason. Tokens tie the mount point requests together: acquiring
// hands them out, and confirming, opening, closing and releasing bring them back. The requests
// further down work without tokens and name the library, drive or volume instead. Where acquiring,
// opening or mounting succeeds but the answer cannot be delivered, the handler undoes the work,
// since the peer cannot know what it holds.
static constexpr std::uint8_t verbVersion = 1;

// Keeps only "not found" apart; any other failure becomes libraryOther. Several handlers below
// report such failures as libraryFailed instead and therefore do not use this function.
static LibraryReason reasonOf(int rc)
{
    return !rc ? libraryOk : rc == pvrMgrNotFound ? libraryNotFound : libraryOther;
}

// ---- Mount points --------------------------------------------------------------------------------------------------

static bool doConfirmMP(LibrarySession& session, const Verb& verb)
{
    using namespace vb::ConfirmMountPointVerb;
    // Only the first confirmation of a row sets the time, and it does so before the confirmation
    // is made. The time is thus not later than any confirmation of the row when doReleaseAllDrives
    // uses it.
    if (!session.confirmsSinceNs) session.confirmsSinceNs = clockMonotonicNs();
    const LibShareToken token{verb[mpToken], verb[mpTime]};
    return session.end(reasonOf(pvrMgrConfirmMountPoint(session.peer(), token, std::string(verb[volume]))));
}

// Sends one token with the result of the whole request. It does not end the exchange, so
// doAcquireMP can send several in a row and then close them with a reason.
static bool sendToken(const LibrarySession& session, const LibShareToken& token, int result)
{
    using namespace vb::AcquireMountPointRespVerb;
    VerbBuilder answer(VB_AcquireMountPointRespVerb);
    answer.set(version, verbVersion)
        .set(mpToken, token.number)
        .set(mpTime, token.time)
        .set(rc, static_cast<std::uint32_t>(result));
    return session.send(answer);
}

static bool doAcquireMP(LibrarySession& session, const Verb& verb)
{
    using namespace vb::AcquireMountPointVerb;
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    const LibShareClass of{std::string(verb[devClass]), std::string(verb[library]), verb[devType], verb[format],
                           verb[classFlag] != 0};
    // Filled by the call below. From then on this handler must either deliver every token or
    // release them all.
    std::vector<LibShareToken> tokens;
    const int rc = pvrMgrAcquireMountPoint(session.peer(), of,
                                           {.inputs = verb[inputCount],
                                            .outputs = verb[outputCount],
                                            .waits = verb[wait] != 0,
                                            .priority = verb[priority]},
                                           tokens);
    // The call may have waited, so the session is checked first. A failure is reported by one
    // answer with an empty token; success sends nothing here, because the loop sends one answer
    // for each token. With two tokens and rc 0 the peer gets two answers and then the end.
    bool isSent = !session.isOver() && (!rc || sendToken(session, {}, rc));
    for (const LibShareToken& token : tokens) isSent = isSent && sendToken(session, token, rc);
    // The reason is libraryOk even if acquiring failed, because the result has already travelled
    // in the answer.
    if (isSent && session.end(libraryOk)) return true;
    // Reached when an answer or the end could not be sent. All tokens are released, including
    // those already sent, as the peer did not get the complete reply.
    for (const LibShareToken& token : tokens) (void)pvrMgrReleaseMountPoint(session.peer(), token);
    return false;
}

static bool doReleaseMP(LibrarySession& session, const Verb& verb)
{
    using namespace vb::ReleaseMountPointVerb;
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    return session.end(reasonOf(pvrMgrReleaseMountPoint(session.peer(), {verb[mpToken], verb[mpTime]})));
}

static bool doReleaseAllDrives(LibrarySession& session, const Verb& verb)
{
    // Takes the start of the confirmations and clears it in one step, so that the next
    // confirmation begins a new row. Without a preceding confirmation the present time is used.
    const std::uint64_t since = std::exchange(session.confirmsSinceNs, 0);
    pvrFreeSharedLibDrives(std::string(verb[vb::ReleaseAllDrivesVerb::library]), session.peer(),
                           since ? since : clockMonotonicNs());
    return session.end(libraryOk);
}

static bool doConfirmDrive(LibrarySession& session, const Verb& verb)
{
    using namespace vb::ConfirmDriveVerb;
    const bool isIts = pvrConfirmDriveOwner(std::string(verb[library]), std::string(verb[drive]), session.peer());
    return session.end(isIts ? libraryOk : libraryNotFound);
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

static bool sendOpened(const LibrarySession& session, const LibShareOpen& open, int result)
{
    using namespace vb::OpenVolumeRespVerb;
    // After a failure only the version and the result are set, and the volume and drive fields
    // stay out.
    VerbBuilder answer(VB_OpenVolumeRespVerb);
    answer.set(version, verbVersion).set(rc, static_cast<std::uint32_t>(result));
    if (!result)
        answer.set(volume, open.volume)
            .set(drive, open.drive)
            .set(device, open.device)
            .set(serial, open.serial)
            .set(devType, open.deviceType)
            .set(value37, open.cleanFrequency);
    // Flushed at once because no end() follows, and because the notice in doOpenVol has to reach
    // the peer while the open is still going on.
    return session.send(answer) && smFlushVerb(session.sess);
}

static bool doOpenVol(LibrarySession& session, const Verb& verb)
{
    using namespace vb::OpenVolumeVerb;
    enum : std::uint32_t { uses = 12 };
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    const LibShareToken token{verb[mpToken], verb[mpTime]};
    // An empty owner does not end the request here: it becomes pvrMgrRefused below and goes back
    // in the normal answer.
    const std::string server = libraryOwnerOf(session, std::string(verb[library]), verb[libVolOwner]);
    LibShareOpen open{.volume = std::string(verb[volume]), .writes = verb[mountMode] != 0};
    // Codes from 0 to 11 are kept; 12 and above become 0.
    open.use = verb[useCode] < uses ? verb[useCode] : 0;
    // An empty name asks for a scratch volume. This must be noted before the open, which fills in
    // `open`.
    const bool isScratch = open.volume.empty();
    // Sends an early answer without volume or drive, so the peer can receive two answers to one
    // request. The final one follows after pvrMgrOpenVol.
    const OpNotice notice([&] { (void)sendOpened(session, {}, pvrMgrOk); }); // when a person must insert the volume
    const int rc = server.empty() ? int{pvrMgrRefused} : pvrMgrOpenVol(session.peer(), server, token, open);
    if (!session.isOver() && sendOpened(session, open, rc)) return true;
    // The peer did not learn the result, so an open that succeeded or was cancelled is taken back.
    // The owner is passed only for a scratch volume; for a volume that the peer named it is empty.
    if (!rc || rc == pvrMgrCancelled) pvrMgrTakeBack(session.peer(), token, isScratch ? server : std::string());
    return false;
}

static bool doCloseVol(LibrarySession& session, const Verb& verb)
{
    using namespace vb::CloseVolumeVerb;
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    // The size comes in two halves. The high one is widened before the shift, since a 32-bit value
    // cannot be shifted by 32: high 1 and low 5 give 4294967301 kilobytes.
    const LibShareClose close{.volume = std::string(verb[volume]),
                              .retentionMinutes = verb[value21],
                              .dismounts = verb[mpStatus] != 0,
                              .waits = verb[syncDismount] != 0,
                              .needsCleaning = verb[needsCleaning] != 0,
                              .hasDriveFailed = verb[noReuse] != 0,
                              .isDriveBroken = verb[offline] != 0,
                              .kilobytes = std::uint64_t{verb[kbytesHigh]} << 32 | verb[kbytesLow]};
    // The token travels one higher than its value: 8 means token 7, and 0 wraps to 4294967295. The
    // answer returns what the variable holds after the close.
    std::uint32_t token = verb[mpTokenPlus1] - 1;
    if (const int rc = pvrMgrCloseVol(session.peer(), close, token))
        return session.end(rc == pvrMgrNotFound ? libraryNotFound : libraryFailed);
    VerbBuilder answer(VB_CloseVolumeRespVerb);
    answer.set(vb::CloseVolumeRespVerb::version, verbVersion).set(vb::CloseVolumeRespVerb::mpToken, token);
    return session.send(answer) && smFlushVerb(session.sess);
}

// Dismounts an idle volume by its name alone, whereas doDismountVolume also needs the library and
// the drive.
static bool doDismountVol(LibrarySession& session, const Verb& verb)
{
    using namespace vb::DismountVolumeVerb2;
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    if (const int rc = pvrDismountSharedIdleVol(session.peer(), std::string(verb[volume]), verb[wait] != 0))
        return session.end(rc == pvrMgrNotFound ? libraryNotFound : libraryFailed);
    VerbBuilder answer(VB_DismountVolumeRespVerb);
    answer.set(vb::DismountVolumeRespVerb::version, verbVersion);
    return session.send(answer) && smFlushVerb(session.sess);
}

// ---- Requests without mount points ---------------------------------------------------------------------------------

static std::vector<std::string> drivesOf(std::string_view list)
{
    std::vector<std::string> drives;
    // "*NONE*" gives an empty list, just as an empty field does. "A,B" gives two names.
    if (list == "*NONE*") return drives;
    for (std::string_view name; strNextCommaItem(list, name);) drives.emplace_back(name);
    return drives;
}

// Carries no result code: doMountVolume reports a failure through end() instead.
static bool sendMounted(const LibrarySession& session, const LibShareOpen& open, bool withDevice)
{
    using namespace vb::MountVolumeRespVerb;
    VerbBuilder answer(VB_MountVolumeRespVerb);
    answer.set(volume, open.volume).set(drive, open.drive);
    if (withDevice) answer.set(device, open.device);
    return session.send(answer) && smFlushVerb(session.sess);
}

static bool doMountVolume(LibrarySession& session, const Verb& verb)
{
    using namespace vb::MountVolumeVerb;
    enum : std::uint32_t { uses = 12 };
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    const PvrSharedMount wanted{std::string(verb[library]), verb[value54Plus1] - 1, verb[value42],
                                drivesOf(verb[driveList])};
    const std::string server = libraryOwnerOf(session, wanted.library, verb[owner]);
    LibShareOpen open{.volume = std::string(verb[volume]), .writes = verb[mountMode] != 0};
    open.use = verb[useCode] < uses ? verb[useCode] : 0;
    // Noted before the mount, because afterwards `open` can hold the name of the volume that was
    // chosen.
    const bool isScratch = open.volume.empty();
    const OpNotice notice([&] { (void)sendMounted(session, {}, false); });
    if (server.empty()) return session.end(libraryNotFound);
    if (const int rc = pvrMountSharedLibVol(session.peer(), server, wanted, open))
        return session.end(rc == pvrMgrNotFound ? libraryNotFound : libraryFailed);
    // The device is sent only if the peer listed no drives. All three steps must succeed, or the
    // mount is undone below.
    if (!session.isOver() && sendMounted(session, open, wanted.drives.empty()) && session.end(libraryOk)) return true;
    (void)pvrDismountSharedLibVol(session.peer(), wanted.library, open.volume, open.drive);
    // A scratch volume was picked for this request, so it is also given back; a volume that the
    // peer named is only dismounted.
    if (isScratch) (void)mmsReleaseSharedLibVol(wanted.library, open.volume, server);
    return false;
}

static bool doDismountVolume(LibrarySession& session, const Verb& verb)
{
    using namespace vb::DismountVolumeVerb;
    return session.end(reasonOf(pvrDismountSharedLibVol(session.peer(), std::string(verb[library]),
                                                        std::string(verb[volume]), std::string(verb[drive]))));
}

static bool doChangeMpStatus(LibrarySession& session, const Verb& verb)
{
    using namespace vb::ChangeMpStatusVerb;
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    // Only status 1 counts as true. Any failure, "not found" included, is reported as
    // libraryFailed.
    const int rc = pvrChangeSharedMpStatus(session.peer(), std::string(verb[library]), std::string(verb[drive]),
                                           std::string(verb[volume]), verb[mpStatus] == 1);
    return session.end(rc ? libraryFailed : libraryOk);
}

// ---- Requests of a library manager ---------------------------------------------------------------------------------

bool libraryIsManager(std::string_view server)
{
    const std::vector<LibraryPointer> all = mmsAllLibraries();
    // Either manager of a shared library counts. Libraries of other types are passed over, and
    // without libraries the result is false.
    return std::any_of(all.begin(), all.end(), [server](const LibraryPointer& library) {
        return library->type == LibraryType::shared &&
               (library->primaryManager == server || library->secondaryManager == server);
    });
}

static bool doPreemptMP(LibrarySession& session, const Verb& verb)
{
    using namespace vb::PreemptMPVerb;
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    // The peer must manage a library shared with this server before it can take a mount point
    // away.
    if (!libraryIsManager(session.peer())) return session.end(libraryNotFound);
    const LibShareClass of{std::string(verb[devClass]), std::string(verb[library]), verb[devType], verb[format],
                           verb[classFlag] != 0};
    return session.end(reasonOf(pvrSharePreemptMP(of, verb[mpToken])));
}

static bool doGetIdleVol(LibrarySession& session, const Verb& verb)
{
    using namespace vb::GetIdleVolumeVerb;
    if (verb[version] != verbVersion) return session.end(libraryBadVersion);
    // A peer that is not a manager is not refused here; the call is told which case it is and
    // decides.
    const int rc = pvrShareGetIdleVol(std::string(verb[volume]), libraryIsManager(session.peer()));
    if (rc) return session.end(rc == pvrShareUnknown ? libraryNotFound : libraryFailed);
    VerbBuilder answer(VB_GetIdleVolumeRespVerb);
    answer.set(vb::GetIdleVolumeRespVerb::version, verbVersion);
    return session.send(answer) && smFlushVerb(session.sess);
}

// The constructor registers the handlers when the program starts. Mind the similar names:
// DismountVolumeVerb2 belongs to doDismountVol, DismountVolumeVerb to doDismountVolume.
static const LibraryVerbs verbs{
    {VB_ConfirmMountPointVerb, doConfirmMP},   {VB_AcquireMountPointVerb, doAcquireMP},
    {VB_ReleaseMountPointVerb, doReleaseMP},   {VB_ReleaseAllDrivesVerb, doReleaseAllDrives},
    {VB_ConfirmDriveVerb, doConfirmDrive},     {VB_OpenVolumeVerb, doOpenVol},
    {VB_CloseVolumeVerb, doCloseVol},          {VB_DismountVolumeVerb2, doDismountVol},
    {VB_MountVolumeVerb, doMountVolume},       {VB_DismountVolumeVerb, doDismountVolume},
    {VB_ChangeMpStatusVerb, doChangeMpStatus}, {VB_PreemptMPVerb, doPreemptMP},
    {VB_GetIdleVolumeVerb, doGetIdleVol}};
