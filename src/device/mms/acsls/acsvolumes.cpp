// Check-in, check-out, labelling and the audit of ACSLS libraries.
#include <algorithm>
#include <map>
#include <set>

#include "device/mms/acsls/acslibrary.h"
#include "device/mms/mmsmanaged.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/outmsg.h"

// ---- Queries to the system -----------------------------------------------------------------------------------------

static bool inBatches(const std::vector<std::string>& names,
                      const std::function<bool(const std::vector<AcsVolumeId>& batch)>& ask)
{
    // A batch that fails does not stop the later ones, and one failure makes the whole result
    // false. With a limit of 10 items, 25 names would give batches of 10, 10 and 5. No names means
    // no request and the result true.
    bool isDone = true;
    for (std::size_t at = 0; at < names.size(); at += acsMostItems) {
        std::vector<AcsVolumeId> batch;
        for (std::size_t i = at; i < std::min(at + acsMostItems, names.size()); i++)
            batch.push_back(acsVolume(names[i]));
        // The operator &= calls ask even after a failure, where && would skip the remaining
        // batches.
        isDone &= ask(batch);
    }
    return isDone;
}

static bool queryVolumes(const std::vector<AcsVolumeId>& batch, std::vector<AcsItem>& volumes)
{
    // An empty batch is sent with the count 0, which is how acsQueryVolumes asks for all volumes.
    AcsReply reply;
    if (!acsAsk(AcsAction::queryVolume, reply, [&](const AcsApi& api, AcsSequence sequence) {
            return api.queryVolume(sequence, batch.data(), static_cast<std::uint16_t>(batch.size()));
        }))
        return false;
    // Appends, so that the answers of several batches add up; a batch that fails adds nothing.
    volumes.insert(volumes.end(), reply.items.begin(), reply.items.end());
    return true;
}

bool acsQueryVolumes(const std::vector<std::string>& names, std::vector<AcsItem>& volumes)
{
    volumes.clear();
    // An empty list has to go around inBatches, which would ask nothing for it and still report
    // success.
    if (names.empty()) return queryVolumes({}, volumes);
    return inBatches(names, [&](const auto& batch) { return queryVolumes(batch, volumes); });
}

// Whether the volume is in a cell or a drive of the library.
static bool acsIsIn(const Library& library, const AcsItem& volume)
{
    // The system can answer for several ACSs, so the first number of the place has to match this
    // library's. A volume without a place is left out before that number is looked at.
    return volume.kind != AcsPlace::none && volume.place[0] == library.acsId.value_or(acsAny);
}

bool acsQueryVolumeLock(const std::string& volume, AcsItem& lock)
{
    const AcsVolumeId id = acsVolume(volume);
    AcsReply reply;
    // An answer without items counts as a failure too, as there is no front item to copy; `lock`
    // is set only when the result is true.
    if (!acsAsk(AcsAction::queryVolumeLock, reply,
                [&](const AcsApi& api, AcsSequence sequence) { return api.queryLockVolume(sequence, &id, 0, 1); }) ||
        reply.items.empty())
        return false;
    lock = reply.items.front();
    return true;
}

bool acsClearVolumeLocks(const std::vector<std::string>& names)
{
    return inBatches(names, [](const std::vector<AcsVolumeId>& batch) {
        AcsReply reply;
        return acsAsk(AcsAction::clearVolumeLock, reply, [&](const AcsApi& api, AcsSequence sequence) {
            return api.clearLockVolume(sequence, batch.data(), static_cast<std::uint16_t>(batch.size()));
        });
    });
}

// ---- Check-in and labels -------------------------------------------------------------------------------------------

namespace
{
// Gives the shared code for check-in and labels its view of one ACSLS library. Both list and find
// use acsIsIn, so they agree on which volumes belong to it, but only find looks at locks.
class AcsManager final : public MmsManager
{
public:
    explicit AcsManager(const std::string& name) : library(mmsFindLibDesc(name)) {}
    MmsRc list(std::vector<MmsManagedVolume>& volumes) override;
    MmsRc find(MmsManagedVolume& volume) override;
    void takeIn() override;

private:
    bool isLocked(const std::string& volume) const;
    const LibraryPointer library;
};
} // namespace

MmsRc AcsManager::list(std::vector<MmsManagedVolume>& volumes)
{
    std::vector<AcsItem> all;
    if (!acsQueryVolumes({}, all)) return mmsLibraryIoError;
    for (const AcsItem& one : all) {
        if (!acsIsIn(*library, one)) continue;
        volumes.push_back({one.volume.name});
        // A volume that is not in its home cell stays in the list, with its status as the reason
        // why it cannot be used now.
        if (one.status != acsAtHome) volumes.back().obstacle = acsStatusText(one.status);
    }
    return mmsOk;
}

bool AcsManager::isLocked(const std::string& volume) const
{
    AcsItem now{};
    // A lock that cannot be queried counts as set, so that find refuses a volume whose state is
    // unknown.
    if (!acsQueryVolumeLock(volume, now)) return true;
    if (now.lock) outMountMsgf(ACS_VOLUME_LOCKED, volume, now.user.name);
    return now.lock != 0;
}

MmsRc AcsManager::find(MmsManagedVolume& volume)
{
    // The last byte of the fixed name field is for the ending zero. The length is checked before
    // the name is turned into an AcsVolumeId for the query.
    static constexpr std::size_t longest = sizeof(AcsVolumeId::name) - 1;
    std::vector<AcsItem> found;
    if (volume.name.size() > longest) {
        outMountMsgf(PVR_VOLNAME_TOO_LONG, volume.name, int{longest});
        return mmsTold;
    }
    if (!acsQueryVolumes({volume.name}, found)) {
        outMountMsgf(ACS_VOLUME_QUERY_FAILED, volume.name);
        return mmsLibraryIoError;
    }
    // The place comes before the lock: a volume elsewhere gives mmsVolumeIsNotThere, and its lock
    // is not queried.
    if (found.empty() || !acsIsIn(*library, found.front())) return mmsVolumeIsNotThere;
    return isLocked(volume.name) ? mmsTold : mmsOk;
}

// Lets people enter cartridges through any port of the module that has the library's first drive.
void AcsManager::takeIn()
{
    const std::vector<DriveView> drives = mmsListDrives(library->name);
    // Without a drive there is no module to prefer, so acsAny leaves that open like the port.
    const std::uint8_t module = drives.empty() ? acsAny : acsDriveOf(*drives.front().drive).module;
    const AcsPortId port{static_cast<std::uint8_t>(*library->acsId), module, acsAny};
    AcsReply reply;
    (void)acsAsk(AcsAction::enter, reply,
                 [&](const AcsApi& api, AcsSequence sequence) { return api.enter(sequence, port, 0); });
}

MmsRc acsCheckin(MmsCheckin& request)
{
    AcsManager manager(request.library);
    return mmsCheckinManaged(request, manager);
}

MmsRc acsLabelVolume(MmsLabel& request)
{
    AcsManager manager(request.library);
    return mmsLabelManaged(request, manager);
}

// ---- Check-out -----------------------------------------------------------------------------------------------------

namespace
{
// One check-out passes this through its steps: gather fills the names and reservations, ejectAll
// the outcomes, and acsCheckoutVolume records them. The reservations last until the check-out
// returns, and so also cover the deletion of the rows.
struct Eject { // volumes that are ejected together
    std::string library;
    AcsPortId port;
    std::vector<std::string> names{};
    std::vector<MmsVolReservation> reserved{}; // all but the first volume, which the caller has reserved
    std::map<std::string, MmsRc> outcomes{};
};
} // namespace

// How many cartridges can be ejected at once through the port.
static std::size_t sizeOf(const AcsPortId& port)
{
    AcsReply reply;
    // With acsAny there is no single port whose state could be asked, so only the limit of a
    // request applies.
    if (port.port == acsAny) return acsMostItems;
    // The result 0 means that nothing can be ejected now; acsCheckoutVolume then ends with
    // mmsLibraryIoError before it changes anything.
    if (!acsAsk(AcsAction::queryPort, reply,
                [&](const AcsApi& api, AcsSequence sequence) { return api.queryPort(sequence, &port, 1); }) ||
        reply.items.empty())
        return 0;
    const AcsItem& now = reply.items.front();
    // For a free port, the state is the number of cartridges it can take, cut to what one request
    // can name.
    if (now.status == acsPortIsFree && now.state > 0)
        return std::min<std::size_t>(static_cast<std::size_t>(now.state), acsMostItems);
    outMountMsgf(ACS_REQUEST_FAILED, "acs_eject", acsStatusText(now.status));
    return 0;
}

// Collects the requested volume, and further volumes of this library that the same command has still to check out.
static void gather(const MmsCheckout& request, std::size_t most, Eject& eject)
{
    // The requested volume goes first and without a reservation here. If `most` is 1, the loop
    // below returns at once and it stays alone.
    eject.names.push_back(request.volume);
    for (const auto& [library, volume] : request.leaving->all) {
        if (eject.names.size() >= most) return;
        // Volumes that already have an outcome were handled by an earlier call for the same
        // command, which ejected them along with its own.
        if (library != request.library || volume == request.volume ||
            request.leaving->outcomes.contains({library, volume}))
            continue;
        LibVolume row{library, volume};
        MmsVolReservation reservation;
        // A volume that has no row or cannot be reserved is passed over without an outcome, so
        // that it does not hold up the others.
        if (mmsFindLibVolume(row) != mmsOk || reservation.obtain(library, volume, MmsVolumeUse::checkout) != mmsOk)
            continue;
        eject.names.push_back(volume);
        eject.reserved.push_back(std::move(reservation));
    }
}

static void ejectAll(Eject& eject)
{
    AcsReply reply;
    for (const std::string& name : eject.names) {
        outMountMsgf(ACS_REMOVE_VOLUME, name);
        // Starts with a failure, so that a volume which the reply does not mention is not taken as
        // ejected and keeps its row.
        eject.outcomes[name] = mmsLibraryIoError;
    }
    // The names number at most acsMostItems, since sizeOf and gather keep to that limit. This is
    // therefore one batch, and one reply holds all answers.
    const bool isDone = inBatches(eject.names, [&](const std::vector<AcsVolumeId>& batch) {
        return acsAsk(AcsAction::eject, reply, [&](const AcsApi& api, AcsSequence sequence) {
            return api.eject(sequence, 0, eject.port, static_cast<std::uint16_t>(batch.size()), batch.data());
        });
    });
    for (const AcsItem& one : reply.items) {
        const auto found = eject.outcomes.find(one.volume.name);
        if (found == eject.outcomes.end()) continue;
        found->second = one.status ? mmsFailed : mmsOk;
        if (one.status) outMountMsgf(ACS_VOLUME_NOT_EJECTED, one.volume.name, acsStatusText(one.status));
    }
    if (!isDone) outMsgf(MMS_LIB_IO_FAILED, eject.library);
}

MmsRc acsCheckoutVolume(MmsCheckout& request)
{
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(request.library, MmsWork::checkout)) return rc;
    const LibraryPointer library = mmsFindLibDesc(request.library);
    // A port has three numbers and the parser wants the four of a drive, so a last one is added
    // and then ignored: "0,1,10" is read as "0,1,10,0". If the text cannot be parsed, any port of
    // the library's ACS will do.
    const std::optional<AcsDriveId> given = acsParseDriveId(request.accessPort + ",0");
    const auto acs = static_cast<std::uint8_t>(library->acsId.value_or(acsAny));
    Eject eject{request.library,
                given ? AcsPortId{given->acs, given->module, given->panel} : AcsPortId{acs, acsAny, acsAny}};
    // Without an ejection no port is needed, and only the requested volume is handled.
    const std::size_t most = request.removes ? sizeOf(eject.port) : 1;
    if (!most) return mmsLibraryIoError;
    gather(request, most, eject);
    // The locks go before the ejection. A failure here does not end the check-out, whose outcome
    // depends on the steps below.
    if (!library->leavesUnlocked.value_or(0)) (void)acsClearVolumeLocks(eject.names);
    if (request.removes) ejectAll(eject);
    for (const std::string& name : eject.names) {
        // If nothing was ejected, the map has no entry yet and this creates one with the value
        // zero, which counts as success. The row is then deleted in that case too.
        MmsRc& outcome = eject.outcomes[name];
        // The row goes only after a success, so a volume that was not ejected still belongs to
        // this server. If the deletion fails, the volume may be out while its row remains, hence
        // the call for an audit.
        if (!outcome && mmsDeleteInvEntry(request.library, name) != mmsOk) {
            outMsgf(MMS_LIB_AUDIT_NEEDED, request.library);
            outcome = mmsFailed;
        }
        // Records the companions as well, which is what makes gather skip them in later calls.
        request.leaving->outcomes[{request.library, name}] = outcome;
    }
    return eject.outcomes[request.volume];
}

// ---- Audit ---------------------------------------------------------------------------------------------------------

MmsRc acsDropMissing(const Library& library)
{
    std::vector<LibVolume> rows;
    // Without rows nothing can be missing, so the system is not asked.
    if (const MmsRc rc = mmsListLibVolumes(library.name, rows); rc || rows.empty()) return rc;
    std::vector<AcsItem> volumes;
    // Must return before the comparison: with an empty list after a failed query, every row would
    // look missing and be deleted.
    if (!acsQueryVolumes({}, volumes)) return mmsLibraryIoError;
    std::set<std::string> there;
    // A volume on its way may be in no cell or drive at the moment, but it is not lost and keeps
    // its row.
    for (const AcsItem& one : volumes)
        if (acsIsIn(library, one) || one.status == acsOnItsWay) there.insert(one.volume.name);
    for (const LibVolume& row : rows) {
        if (there.contains(row.name)) continue;
        outMsgf(MMS_AUDIT_MISSING_VOL, row.name, library.name);
        // The first failed deletion ends the work; rows deleted before it stay deleted.
        if (const MmsRc rc = mmsDeleteInvEntry(library.name, row.name)) return rc;
    }
    return mmsOk;
}

MmsRc acsAudit(MmsAudit& request)
{
    MmsActivity activity;
    if (const MmsRc rc = mmsBeginAudit(activity, request)) return rc;
    const LibraryPointer library = mmsFindLibDesc(request.library);
    const auto acs = static_cast<AcsNumber>(library->acsId.value_or(acsAny));
    AcsReply reply;
    // The system's own audit runs only if the option asks for it. If it fails, no row is touched;
    // otherwise the rows are compared with what the system then reports.
    if (platformOptions.acsAudit && !acsAsk(AcsAction::audit, reply, [&](const AcsApi& api, AcsSequence sequence) {
            return api.auditAcs(sequence, &acs, AcsPortId{acs, acsAny, acsAny}, 1);
        }))
        return mmsLibraryIoError;
    return acsDropMissing(*library);
}
