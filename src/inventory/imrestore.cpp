// Running restores. Their sessions take the objects in batches, each of which is found by a short query, so that the
// filespace is not held while clients receive. What a session does not send, another one does. What lies on sequential
// volumes is listed meanwhile, and sent when all has been found. The row of a restore says where the search begins when
// the restore is taken up again: nothing before that is left to be sent, but for what is listed.
#include "inventory/imrestore.h"

#include <algorithm>
#include <map>
#include <set>

#include "inventory/im_private.h"
#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "inventory/imrestorelist.h"
#include "inventory/imrestorerows.h"
#include "kernel/options.h"
#include "kernel/pattern.h"
#include "messages/bitfile.h"
#include "output/format.h"
#include "output/outmsg.h"

static constexpr std::size_t batchSize = 512;

struct ImRestoreBatch {
    struct Entry : ImRestoreObject {
        std::optional<RestoreObject> listed{}; // its row
    };
    std::vector<Entry> objects{};
    bool isBehindListed = false;            // there are objects before it, or among it, whose list is not stored yet
    std::size_t taken = 0;                  // by the session that has it
    std::size_t sent = 0;                   // in transactions that have committed
    const ImRestoreShare* holder = nullptr; // null: it waits for somebody
};
using Batch = std::shared_ptr<ImRestoreBatch>;

enum class Phase : std::uint8_t { at = 1, behind = 2, finished = 3 }; // fixed: stored; where the restore goes on
struct RestorePoint {
    Phase phase = Phase::at;
    std::uint64_t id = 0; // 0: at the begin
};

class ImRestore
{
public:
    ImRestore(RestoreSession row, RestoreSession wanted)
        : row(std::move(row)), wanted(std::move(wanted)), list(this->row.stamp),
          isListed(this->row.restartState1.value_or(0) != 0), point{static_cast<Phase>(
                                                                        this->row.restartPhase.value_or(1)),
                                                                    this->row.restartId.value_or(0)}
    {
    }
    ImRc open(tmTxnDesc* txn); // before anybody else knows it

    // Gives the session the next batch. imEnd, imCancelled.
    ImRc take(const ImRestoreShare& holder, bool isFirst, const std::function<bool()>& hasSessionEnded, Batch& batch);
    // As if the session had sent all that it has taken.
    ImRc record(tmTxnDesc* txn, const ImRestoreShare& holder, const std::vector<Batch>& batches);
    void handBack(const ImRestoreShare& holder);

    const RestoreSession row;    // as it is stored
    const RestoreSession wanted; // with its texts in full

    mutable pkMutex mutex{"&(ctlP->mutex)", LockRank::restore};
    pkCondition changed{"&ctlP->sinkWork"};
    int sessions GUARDED_BY(mutex) = 0;
    bool isGivenUp GUARDED_BY(mutex) = false, isForgotten GUARDED_BY(mutex) = false;
    std::vector<Batch> unsent GUARDED_BY(mutex); // in the order in which they were found

private:
    ImRc query(tmTxnDesc* txn, ImBackupsWanted& query) const;
    ImRc findPlace(tmTxnDesc* txn);
    ImRc find(Batch& batch);
    ImRc endSearch();
    void needVolume(tmTxnDesc* txn, std::uint32_t volume);
    ImRc readListed(const ImRestoreList::Part& part, std::vector<ImRestoreBatch::Entry>& objects) const;
    RestorePoint pointWithout(const ImRestoreShare* holder) const REQUIRES(mutex);
    ImRc writePoint(tmTxnDesc* txn, const ImRestoreShare* holder);

    // Whoever has the latch may use what follows, and change the points under the mutex.
    XLatch searching GUARDED_BY(mutex);
    std::optional<ImBackupPlace> place;
    bool hasPlace = false;
    std::set<std::uint32_t> toldVolumes;      // which it needs
    ImRestoreList list;                       // behind the end of the search guarded by the mutex alone
    bool isListed;                            // what it had when it was stored counts
    RestorePoint point;                       // how far the search is
    std::optional<RestorePoint> beforeListed; // while the list is not stored
};

// ---- What runs -----------------------------------------------------------------------------------------------------

static pkMutex chainMutex("&IMV->chainMutex", LockRank::restores);
static std::map<Date, std::shared_ptr<ImRestore>> runningRestores GUARDED_BY(chainMutex);

static std::shared_ptr<ImRestore> imFindRestCtlP(const Date& stamp)
{
    const Locked lock(chainMutex);
    const auto found = runningRestores.find(stamp);
    return found == runningRestores.end() ? nullptr : found->second;
}

void imWakeRestores()
{
    std::vector<std::shared_ptr<ImRestore>> all;
    {
        const Locked lock(chainMutex);
        for (const auto& [stamp, restore] : runningRestores) all.push_back(restore);
    }
    for (const auto& restore : all) {
        const Locked lock(restore->mutex);
        restore->changed.broadcast();
    }
}

// ---- Finding the objects -------------------------------------------------------------------------------------------

enum Wanted : std::uint8_t { filesAndDirectories = 0, onlyDirectories = 1, onlyFiles = 2 }; // fixed: stored

// The caller has locked the filespace. One that is being deleted has nothing for a query, and that must not be taken
// for the end of the restore.
ImRc ImRestore::query(tmTxnDesc* txn, ImBackupsWanted& query) const
{
    const bool takesWay = wanted.subdirectories != 0;
    query = {.node = wanted.node, .fs = wanted.fs, .high = wanted.high, .low = wanted.low};
    char delimiter;
    if (const ImRc rc = imGetFsDirDelimiter(txn, wanted.node, wanted.fs, delimiter)) return rc;
    if (!delimiter) delimiter = wanted.high.starts_with('\\') ? '\\' : '/'; // the client has not said it
    if (wanted.objectClass == onlyDirectories) query.types = static_cast<ImBackupTypes>(ImObject::directory);
    if (wanted.objectClass == onlyFiles && !takesWay) query.types = static_cast<ImBackupTypes>(ImObject::file);
    if (wanted.pointInTime.isNone()) query.state = ImState::active;
    query.pointInTime = wanted.pointInTime;
    query.owner = wanted.owner;
    if (takesWay) query.pathDelimiter = delimiter;
    return imOk;
}

// An object that is gone since has no names any more; then the search begins anew, and the client gets some objects
// twice.
ImRc ImRestore::findPlace(tmTxnDesc* txn)
{
    if (hasPlace || !point.id) return imOk;
    BackupObject last;
    ImRc rc = ImGetBackupRow(txn, point.id, last);
    if (!rc) rc = ImFetchLongName(txn, last.node, last.fs, last.high, last.low);
    if (rc && rc != imNotFound) return rc;
    if (wanted.pointInTime.isNone()) last.state = ImState::active; // there is a newer version now
    if (!rc) place = ImBackupPlace{last.state, last.type, last.high, last.low};
    hasPlace = true;
    return imOk;
}

// A difference is of use only behind the version that it was made from.
static ImRc addWithBase(tmTxnDesc* txn, const BackupObject& backup, std::vector<ImRestoreBatch::Entry>& objects)
{
    const bool isDelta = backup.type == ImObject::file && imGetGroupMap(backup) & imDeltaMember && backup.groupId;
    if (isDelta) {
        ImRestoreBatch::Entry base{{{}, *backup.groupId, true}};
        ImRc rc = ImGetBackupRow(txn, base.base, base.backup);
        if (!rc) rc = imFetchInfo(txn, base.backup);
        if (rc && rc != imNotFound) return rc;
        if (rc) outDiagf(HERE, "Object %s has lost its base.", imFormatId(backup.id).c_str());
        base.backup.type = ImObject::fileBase;
        base.backup.high = backup.high;
        base.backup.low = backup.low;
        if (!rc) objects.push_back(std::move(base));
    }
    objects.push_back({{backup, isDelta ? *backup.groupId : 0}});
    if (isDelta) objects.back().backup.type = ImObject::fileDelta;
    return imOk;
}

void ImRestore::needVolume(tmTxnDesc* txn, std::uint32_t volume)
{
    if (toldVolumes.insert(volume).second) IssueVolNeededMsg(txn, volume, row.number);
}

ImRc ImRestore::find(Batch& batch)
{
    tmTxn txn(HERE);
    if (!txn) return imNoMemory;
    if (const ImRc rc = findPlace(txn)) return rc;
    const ImFsLocked locked(txn, wanted.node, wanted.fs, LockMode::shared);
    if (!locked) return imLockConflict;
    ImBackupsWanted backups;
    if (const ImRc rc = this->query(txn, backups)) return rc;
    ImBackupQuery query(txn, {row.sessionNode, row.sessionOwner}, std::move(backups));
    if (place) query.goOnAt(*place);
    std::optional<ImBackupPlace> at = place;
    const auto isAtPlace = [&at](const BackupObject& found) {
        return at && found.type == at->type && found.high == at->high && found.low == at->low;
    };
    std::vector<ImRestoreList::Found> sequential;
    std::uint64_t first = 0, last = 0;
    std::size_t examined = 0;
    ImRc rc;
    while (!(rc = query.next())) {
        const BackupObject& found = query.row();
        const bool isSame = isAtPlace(found);
        if (isSame && !last && point.phase == Phase::behind) continue;
        if (!isSame && examined >= batchSize) break; // versions of one name stay together
        const bool isOnWay = found.type == ImObject::directory && wanted.objectClass == onlyFiles;
        at = ImBackupPlace{found.state, found.type, found.high, found.low};
        const bool isWanted =
            !isOnWay || !MatchPattern(found.high, wanted.high) || !MatchPattern(found.low, wanted.low);
        BfOrder order;
        ImRc failed = isWanted ? imGetRtrvOrder(txn, found.id, order) : imOk;
        if (!failed && isWanted && !order.volume) failed = addWithBase(txn, found, batch->objects);
        if (failed) return failed;
        if (order.volume) {
            sequential.push_back({found.id, order});
            needVolume(txn, order.volume);
        }
        last = found.id;
        if (!examined++) first = last;
    }
    if (rc && rc != imEnd) return rc;
    place = std::move(at);
    hasPlace = true;
    list.add(sequential);
    const Locked lock(mutex);
    if (!beforeListed && !list.isEmpty()) beforeListed = {Phase::at, first};
    batch->isBehindListed = beforeListed.has_value();
    if (last) point = {Phase::behind, last};
    if (!batch->objects.empty()) unsent.push_back(batch);
    return rc;
}

// From now on the list counts: in the same transaction the restore goes on without what is in it.
ImRc ImRestore::endSearch()
{
    if (const ImRc rc = list.store()) return rc;
    tmTxn txn(HERE);
    if (!txn) return imNoMemory;
    bool hasObjects;
    {
        const Locked lock(mutex);
        hasObjects = point.id != 0;
        point.phase = Phase::finished;
        isListed = true;
        beforeListed.reset();
        for (const Batch& batch : unsent) batch->isBehindListed = false;
    }
    ImRc rc = writePoint(txn, nullptr);
    if (!rc) rc = imCommit(HERE, txn);
    if (!rc && hasObjects) outMsgf(BF_OBJRESTOREVOLLIST_DONE, row.number);
    return rc;
}

// Without those that have expired since.
ImRc ImRestore::readListed(const ImRestoreList::Part& part, std::vector<ImRestoreBatch::Entry>& objects) const
{
    tmTxn txn(HERE);
    if (!txn) return imNoMemory;
    std::vector<RestoreObject> rows;
    if (const ImRc rc = list.read(txn, part, rows)) return rc;
    for (const RestoreObject& listed : rows) {
        BackupObject backup;
        ImRc rc = ImGetBackupRow(txn, listed.id, backup);
        if (!rc) rc = ImFetchLongName(txn, backup.node, backup.fs, backup.high, backup.low);
        if (!rc) rc = imFetchInfo(txn, backup);
        if (rc == imNotFound) continue;
        if (!rc) rc = addWithBase(txn, backup, objects);
        if (rc) return rc;
        objects.back().listed = listed;
    }
    return imOk;
}

// ---- The work of the sessions --------------------------------------------------------------------------------------

ImRc ImRestore::open(tmTxnDesc* txn)
{
    if (!isListed) return imOk; // a list that is not whole is made anew
    const ImRc rc = list.load(txn);
    for (const std::uint32_t volume : list.volumesToRead()) needVolume(txn, volume);
    return rc;
}

ImRc ImRestore::take(const ImRestoreShare& holder, bool isFirst, const std::function<bool()>& hasSessionEnded,
                     Batch& batch)
{
    const Locked lock(mutex);
    for (;;) {
        if (isGivenUp || hasSessionEnded()) return imCancelled;
        const auto left = std::find_if(unsent.begin(), unsent.end(), [](const Batch& each) { return !each->holder; });
        if (left != unsent.end()) {
            batch = *left;
            batch->holder = &holder;
            batch->taken = batch->sent;
            return imOk;
        }
        batch = std::make_shared<ImRestoreBatch>();
        batch->holder = &holder;
        ImRestoreList::Part part;
        if (point.phase != Phase::finished) {
            const XLatchHeld latch(searching, mutex, HERE);
            if (point.phase == Phase::finished) continue;
            const Unlocked unlocked(mutex);
            ImRc rc = find(batch);
            if (rc == imEnd) rc = endSearch();
            if (rc) return rc;
        } else if (list.take(&holder, batchSize, part)) {
            unsent.push_back(batch); // others see that somebody is at it
            std::vector<ImRestoreBatch::Entry> objects;
            ImRc rc;
            {
                const Unlocked unlocked(mutex);
                rc = readListed(part, objects);
            }
            if (!rc) batch->objects = std::move(objects);
            if (rc) list.giveBack(part);
            if (rc) std::erase(unsent, batch);
            if (rc) return rc;
        } else {
            const auto isOthers = [&holder](const Batch& each) { return each->holder != &holder; };
            if (!isFirst || !(list.hasMore() || std::any_of(unsent.begin(), unsent.end(), isOthers))) return imEnd;
            changed.wait(mutex);
        }
        if (!batch->objects.empty()) return imOk;
        std::erase(unsent, batch);
    }
}

RestorePoint ImRestore::pointWithout(const ImRestoreShare* holder) const
{
    for (const Batch& batch : unsent) {
        if (batch->isBehindListed) return *beforeListed;
        const auto& objects = batch->objects;
        std::size_t next = holder && batch->holder == holder ? batch->taken : batch->sent;
        if (next == objects.size() || objects.back().listed) continue;
        if (objects[next].isBase) next++; // a base is found by its delta
        return {Phase::at, objects[next].backup.id};
    }
    return beforeListed.value_or(point);
}

ImRc ImRestore::writePoint(tmTxnDesc* txn, const ImRestoreShare* holder)
{
    if (const ImRc rc = LockObjects(txn, row.node, row.fs, LockMode::exclusive)) return rc;
    RestoreSession now = row;
    {
        const Locked lock(mutex);
        const RestorePoint next = pointWithout(holder);
        now.restartState1 = isListed;
        now.restartPhase = static_cast<std::uint8_t>(next.phase);
        now.restartId = next.id;
    }
    const int rc = restoreSessions.update(txn, now, &RestoreSession::restartState1, &RestoreSession::restartPhase,
                                          &RestoreSession::restartId);
    return rc == tbNotFound ? imOk : imTableRc(HERE, rc, DIAG_TB_UPDATE, restoreSessions); // it was given up
}

static ImRc removeListed(tmTxnDesc* txn, const ImRestoreBatch& batch)
{
    for (std::size_t i = batch.sent; i < batch.taken; i++) {
        if (!batch.objects[i].listed) continue;
        const int rc = restoreObjects.remove(txn, *batch.objects[i].listed);
        if (rc && rc != tbNotFound) return imTableRc(HERE, rc, DIAG_TB_DELETE, restoreObjects);
    }
    return imOk;
}

ImRc ImRestore::record(tmTxnDesc* txn, const ImRestoreShare& holder, const std::vector<Batch>& batches)
{
    for (const Batch& batch : batches)
        if (const ImRc rc = removeListed(txn, *batch)) return rc;
    return writePoint(txn, &holder);
}

void ImRestore::handBack(const ImRestoreShare& holder)
{
    const Locked lock(mutex);
    for (const Batch& batch : unsent)
        if (batch->holder == &holder) batch->holder = nullptr;
    if (point.phase == Phase::finished) list.release(&holder);
    changed.broadcast();
}

ImRestoreShare::ImRestoreShare(std::shared_ptr<ImRestore> restore, std::function<bool()> hasSessionEnded)
    : restore(std::move(restore)), hasSessionEnded(std::move(hasSessionEnded)), isFirst([this] {
          const Locked lock(this->restore->mutex);
          return this->restore->sessions++ == 0;
      }())
{
}

Date ImRestoreShare::stamp() const { return restore->row.stamp; }

ImRc ImRestoreShare::next(const ImRestoreObject*& object)
{
    if (batches.empty() || batches.back()->taken == batches.back()->objects.size()) {
        Batch batch;
        if (const ImRc rc = restore->take(*this, isFirst, hasSessionEnded, batch)) return rc;
        batches.push_back(std::move(batch));
    }
    object = &batches.back()->objects[batches.back()->taken++];
    return imOk;
}

void ImRestoreShare::recordIn(tmTxnDesc* txn)
{
    ImTxn* const part = ImParticipate(txn);
    if (part) part->restoreStep = [this](ImTxn& at) { return restore->record(at.txn, *this, batches) == imOk; };
}

void ImRestoreShare::hasCommitted()
{
    const Locked lock(restore->mutex);
    for (const Batch& batch : batches) {
        batch->sent = batch->taken;
        if (batch->sent == batch->objects.size()) std::erase(restore->unsent, batch);
    }
    if (!batches.empty()) batches.erase(batches.begin(), batches.end() - 1);
    restore->changed.broadcast();
}

void ImRestoreShare::forget()
{
    const Locked lock(restore->mutex);
    restore->isForgotten = true;
}

// ---- Begin and end -------------------------------------------------------------------------------------------------

static ImRc endTransaction(SourceLine place, tmTxn& txn, ImRc rc) { return rc ? rc : imCommit(place, txn); }

// Behind the last session. Whoever joins has locked the rows, too.
static void leave(const std::shared_ptr<ImRestore>& restore)
{
    tmTxn txn(HERE);
    ImRc rc = txn ? LockRestoreSession(txn, LockMode::exclusive) : imNoMemory;
    bool isLast, isForgotten;
    {
        const Locked chain(chainMutex);
        const Locked lock(restore->mutex);
        isLast = --restore->sessions == 0;
        isForgotten = restore->isForgotten || restore->isGivenUp;
        if (isLast) runningRestores.erase(restore->row.stamp);
    }
    if (!isLast) return;
    if (!rc) rc = isForgotten ? DelRestoreObjects(txn, restore->row) : imLeaveRestore(txn, restore->row);
    rc = endTransaction(HERE, txn, rc);
    if (rc) outDiagf(HERE, "Error %d at the end of restore %s.", rc, DateTimeStr(restore->row.stamp).c_str());
    if (!rc && isForgotten) ImRestoreList(restore->row.stamp).clear();
}

ImRestoreShare::~ImRestoreShare()
{
    restore->handBack(*this);
    leave(restore);
}

static ImRc enter(tmTxnDesc* txn, const ImRestoreRequest& request, std::shared_ptr<ImRestore>& restore)
{
    RestoreSession row = request.restore;
    const bool goesOn = !row.stamp.isNone();
    restore = goesOn ? imFindRestCtlP(row.stamp) : nullptr;
    if (restore) return ImRestoreClient{row.sessionNode, row.sessionOwner}.owns(restore->row) ? imExists : imNotFound;
    ImRc rc = imEnterRestore(txn, row, goesOn);
    if (rc == imExists) {
        restore = imFindRestCtlP(row.stamp);
        if (restore) return imExists;
        if ((rc = imLeaveRestore(txn, row))) return rc; // its end could not be written
        row = request.restore;
        rc = imEnterRestore(txn, row, goesOn);
    }
    RestoreSession wanted = row;
    if (!rc) rc = imFetchRestoreTexts(txn, wanted);
    if (!rc) restore = std::make_shared<ImRestore>(row, wanted);
    return rc ? rc : restore->open(txn);
}

ImRc imRegisterRestore(ImRestoreRequest request, std::unique_ptr<ImRestoreShare>& share)
{
    tmTxn txn(HERE);
    if (!txn) return imNoMemory;
    if (const ImRc rc = LockRestoreSession(txn, LockMode::exclusive)) return rc;
    std::shared_ptr<ImRestore> restore;
    const ImRc rc = enter(txn, request, restore);
    if (rc == imExists && !request.isShared && !options.additionalRestoreSessions) return imRestoreRuns;
    if (rc && rc != imExists) return rc;
    if (!rc) {
        const Locked lock(chainMutex);
        runningRestores.emplace(restore->row.stamp, restore);
    }
    share = std::make_unique<ImRestoreShare>(restore, std::move(request.hasSessionEnded));
    if (rc == imExists) return imOk;
    const ImRc failed = imCommit(HERE, txn);
    if (failed) share.reset();
    return failed;
}

ImRc imCancelRestore(const RestoreSession& row)
{
    if (const auto restore = imFindRestCtlP(row.stamp)) {
        const Locked lock(restore->mutex);
        restore->isGivenUp = true;
        restore->changed.broadcast();
        if (restore->sessions) return imOk; // else its last one is just writing its row
    }
    tmTxn txn(HERE);
    ImRc rc = txn ? LockRestoreSession(txn, LockMode::exclusive) : imNoMemory;
    if (!rc) rc = endTransaction(HERE, txn, DelRestoreObjects(txn, row));
    if (!rc) ImRestoreList(row.stamp).clear();
    return rc;
}

ImRc imCancelRestoreVerb(const ImRestoreClient& client, Date stamp, std::optional<std::int32_t> number)
{
    std::optional<RestoreSession> found;
    {
        tmTxn txn(HERE);
        if (!txn) return imNoMemory;
        int rc;
        for (const RestoreSession& row : restoreSessions.scan(txn, rc))
            if (row.stamp == stamp && client.owns(row) && (!number || row.number == *number)) found = row;
        if (rc) return imTableRc(HERE, rc, DIAG_TB_FETCH, restoreSessions);
    }
    return found ? imCancelRestore(*found) : imNotFound;
}
