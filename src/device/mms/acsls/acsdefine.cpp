// The definition of ACSLS libraries and their drives.
#include "device/mms/acsls/acslibrary.h"
#include "device/mms/mms_private.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/stream.h"

static constexpr const char* libraryKeywords[] = {"ACSID", "SHARED", "AUTOLABEL", "RESETDRIVES"};
static constexpr const char* driveKeywords[] = {"ACSDRVID", "ONLINE", "CLEARDRIVEOWNER", "WWN", "SERIAL"};

static MmsRc completeLibrary(Library& library, const char*& keyword)
{
    // The keyword is set before the test, so that a refusal can name what was missing.
    static constexpr std::uint32_t hasAcsId = 4;
    keyword = "ACSID";
    if (!library.acsId) return mmsMissesAttribute;
    library.status = hasAcsId;
    if (!library.autoLabel) library.autoLabel = AutoLabel::yes;
    // Drives are reset by default only in a shared library: SHARED=1 without RESETDRIVES gives 1,
    // and neither of them gives 0.
    if (!library.resetsDrives) library.resetsDrives = library.isShared.value_or(0);
    return mmsOk;
}

// Asks twice: first whether the server answers, then whether it knows this ACS. The second
// question is not sent if the first fails. The reply must hold exactly one item, with status 0 and
// the number that was asked for.
static bool isReachable(AcsNumber acs)
{
    AcsReply reply;
    return acsAsk(AcsAction::queryServer, reply,
                  [](const AcsApi& api, AcsSequence sequence) { return api.queryServer(sequence); }) &&
           acsAsk(AcsAction::queryAcs, reply,
                  [&](const AcsApi& api, AcsSequence sequence) { return api.queryAcs(sequence, &acs, 1); }) &&
           reply.items.size() == 1 && !reply.items.front().status && reply.items.front().place[0] == acs;
}

// The module must be loaded before anything is asked of it. The ACS number is read without a test,
// because completeLibrary refuses a library that has none.
static MmsRc checkLibrary(const Library& library)
{
    if (!acsLoad()) return mmsLibraryOffline;
    acsSetAccess();
    return isReachable(static_cast<AcsNumber>(*library.acsId)) ? mmsOk : mmsLibraryOffline;
}

// ---- Drives --------------------------------------------------------------------------------------------------------

static MmsRc completeDrive(Drive& drive, const char*& keyword)
{
    keyword = "ACSDRVID";
    if (!drive.acsDriveId) return mmsMissesAttribute;
    const std::optional<AcsDriveId> id = acsParseDriveId(*drive.acsDriveId);
    // If the library is not found, the ACS number cannot be compared and only the form of the id
    // is checked.
    const LibraryPointer library = mmsFindLibDesc(drive.library);
    if (!id || (library && id->acs != library->acsId.value_or(acsAny))) return mmsBadDriveAttribute;
    // Two drives of a library must not share an id: if one has 0,0,1,2, a second with 0,0,1,2 is
    // refused. The drive's own name is skipped, so that it does not clash with itself when it is
    // defined again.
    for (const DriveView& other : mmsListDrives(drive.library))
        if (other.drive->name != drive.name && acsDriveOf(*other.drive) == *id) return mmsBadDriveAttribute;
    return mmsOk;
}

// A drive in use is as good as a free one here, since the check only has to show that the id leads
// to a working drive. Any other status, or no answer about the drive, is put down to a bad
// ACSDRVID.
static MmsRc checkDrive(const Drive& drive, const std::vector<MmsDriveElement>&, const char*& keyword)
{
    keyword = "ACSDRVID";
    AcsItem now;
    if (!acsLoad()) return mmsLibraryOffline;
    return acsQueryDrive(acsDriveOf(drive), now) && (now.status == acsDriveIsFree || now.status == acsDriveInUse)
               ? mmsOk
               : mmsBadDriveAttribute;
}

static MmsRc identifyDrive(Drive& drive, const MmsDevice& device)
{
    // A drive that is away cannot be identified now, but this does not prevent its definition.
    const MmsRc rc = mmsIdentifyTape(drive, device);
    return rc == mmsDriveAway ? mmsOk : rc;
}

static void followDrive(const Drive& drive, bool isUsable)
{
    // The result can be dropped: acsLockDrive itself tells the operators when the drive is
    // refused.
    if (isUsable)
        (void)acsLockDrive(drive);
    else
        acsUnlockDrive(drive);
}

static void showDrive(OutStreamDesc* out, const Drive& drive)
{
    const AcsDriveId id = acsDriveOf(drive);
    AcsItem now{};
    outPrintf(out, "      drive_id=%d,%d,%d,%d, lock=%d~", id.acs, id.module, id.panel, id.drive, acsLockOf(drive));
    if (!acsQueryDrive(id, now)) return outPrintf(out, "      ACS_QUERY_DRIVE failed.~");
    outPrintf(out, "      ACS status = %d:%s, state = %d, volume = <%s>~", now.status,
              acsStatusText(now.status).c_str(), now.state, now.volume.name);
}

// ---- Before the first work -----------------------------------------------------------------------------------------

// Clears all locks of the library's volumes. This is done only once for each library: later locks are deliberate.
static MmsRc unlockVolumes(const std::string& library)
{
    std::vector<LibVolume> rows;
    std::vector<std::string> names;
    if (const MmsRc rc = mmsListLibVolumes(library, rows)) return rc;
    for (const LibVolume& row : rows) names.push_back(row.name);
    // The mark is written only after the locks are gone. In the other order a failure here would
    // leave volumes locked, and clearLock would no longer touch them.
    if (!acsClearVolumeLocks(names)) return mmsOk; // the next start tries again
    TmTxn txn(HERE);
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    // The row is fetched again under the exclusive lock, so the update starts from what the table
    // holds now and not from an older copy.
    Library row{library};
    if (const MmsRc rc = mmsFetchLibrary(txn, row)) return rc;
    row.leavesUnlocked = 1;
    if (const MmsRc rc = mmsTableRc(HERE, libraries.update(txn, row, &Library::leavesUnlocked))) return rc;
    return txn.end() == tmOk ? mmsOk : mmsInternal;
}

// Makes the library ready in a fixed order: first the connection, then the drives, then the volume
// locks, and last the comparison with the real contents. An error in the drives is passed over,
// while one in the other steps ends the start.
static MmsRc prepare(const std::string& name)
{
    const LibraryPointer library = mmsFindLibDesc(name);
    // If the module can be loaded, the fault lies in the connection or the library, and the code
    // is changed to mmsLibraryIoError. mmsLibraryOffline is left to mean that the module did not
    // load.
    if (const MmsRc rc = checkLibrary(*library)) return acsLoad() ? mmsLibraryIoError : rc;
    if (!mmsHasTables()) return mmsOk; // without its database, the server does not know its volumes
    for (const DriveView& view : mmsListDrives(name)) {
        MmsDrive drive;
        // Drives that are offline, in use or not to be had are skipped, so one of them does not
        // keep the library from starting.
        if (!view.drive->isOnline || view.isInUse || drive.acquire(name, view.drive->name) != mmsOk) continue;
        drive.liftReservation();
        // A drive that could not be emptied or locked is given up here, and the loop goes on with
        // the next.
        if (acsMakeRobot()->prepare(drive) != mmsOk) drive.giveUp();
    }
    if (!library->leavesUnlocked.value_or(0))
        if (const MmsRc rc = unlockVolumes(name)) return rc;
    // With the quick start the volumes are not compared with the library's contents.
    return platformOptions.acsQuickInit ? mmsOk : acsDropMissing(*library);
}

// Mounts and dismounts are the common ones for robots. What is special to ACSLS enters them
// through the robot that acsMakeRobot returns.
const MmsTypeRow mmsAcslsType{.type = LibraryType::acsls,
                              .name = "ACSLS",
                              .least = 5,
                              .libraryKeywords = libraryKeywords,
                              .driveKeywords = driveKeywords,
                              .completeLibrary = completeLibrary,
                              .checkLibrary = checkLibrary,
                              .completeDrive = completeDrive,
                              .checkDrive = checkDrive,
                              .identifyDrive = identifyDrive,
                              .followDrive = followDrive,
                              .prepare = prepare,
                              .robot = acsMakeRobot,
                              .mount = mmsMountByRobot,
                              .dismount = mmsDismountByRobot,
                              .countMounted = mmsCountMounted,
                              .deleteVolume = mmsGiveUpVolume,
                              .namesVolumes = true,
                              .checkIn = acsCheckin,
                              .checkOut = acsCheckoutVolume,
                              .label = acsLabelVolume,
                              .audit = acsAudit,
                              .start = mmsStart<ACS_LIB_INIT_DONE, ACS_LIB_INIT_RETRY, ACS_LIB_INIT_FAILED>,
                              .show = showDrive};
