// Running restores. A search finds the objects, and sessions send them in batches. The restore's row has the position
// from which the search continues after an interruption; all objects before it have been sent, or stored in a list.
#include "inventory/imrestore.h"

#include <algorithm>
#include <deque>
#include <map>
#include <set>
#include <tuple>

#include "bitfile/bforders.h" // files are sent in the order of their volumes
#include "db/tmwaits.h"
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

static constexpr std::size_t batchSize = 512, largestBatch = 8192; // names per step of the search

namespace
{
struct RestorePoint {
    Phase phase = Phase::at;
    std::uint64_t id = 0; // the last object found; 0: none yet
    ImState state = ImState::active;
    bool isSecond = false; // the second search of a restore to a point in time
};
} // namespace

static constexpr std::uint8_t firstSearch = 1, secondSearch = 2; // in restartState1; fixed: stored

// Where an interrupted restore's search continues: at its start if an older server has stored no place.
static RestorePoint pointOf(const RestoreSession& row)
{
    if (!row.restartState2) return {};
    return {static_cast<Phase>(row.restartPhase.value_or(1)), row.restartId.value_or(0),
            static_cast<ImState>(*row.restartState2), row.restartState1 == secondSearch};
}

struct ImRestoreBatch {
    struct Entry : ImRestoreObject {
        std::optional<RestoreObject> listed{}; // the object's row in the list
    };
    std::vector<Entry> objects{};
    RestorePoint begin{};                   // where the search for this batch began
    bool isListed = false;                  // its unsent objects have rows in the list
    bool isLeft = false;                    // its session ended before it had sent all objects
    std::size_t taken = 0;                  // objects taken by the session
    std::size_t sent = 0;                   // objects in committed transactions
    bool isCommitting = false;              // a transaction that records objects as sent is being committed
    const ImRestoreShare* holder = nullptr; // null: the batch waits for a session
};
using Batch = std::shared_ptr<ImRestoreBatch>;

class ImRestore
{
public:
    ImRestore(RestoreSession row, RestoreSession wanted, bool isStored)
        : row(std::move(row)), wanted(std::move(wanted)), isStored(isStored), point(pointOf(this->row)),
          list(this->row.stamp)
    {
    }

    // Waits for the session's next batch. Null: the search is over, other sessions still send, and `mayWait` is false.
    ImRc take(const ImRestoreShare& holder, bool mayWait, const std::function<bool()>& hasSessionEnded, Batch& batch);
    // Records all objects taken by the session as sent.
    ImRc record(TmTxnDesc* txn, const ImRestoreShare& holder, const std::vector<Batch>& batches);
    void handBack(const ImRestoreShare& holder);
    std::uint16_t takeNewVolumes();

    const RestoreSession row;    // as stored
    const RestoreSession wanted; // with complete texts
    const bool isStored;         // false: the database had no space; the restore cannot be continued later

    mutable PkMutex mutex{"&(ctlP->mutex)", LockRank::restore};
    PkCondition changed;
    int sessions GUARDED_BY(mutex) = 0;
    bool isGivenUp GUARDED_BY(mutex) = false, isForgotten GUARDED_BY(mutex) = false;
    std::vector<Batch> unsent GUARDED_BY(mutex); // in the order of the search, mixed with batches from the list

private:
    struct Step {
        Batch batch = std::make_shared<ImRestoreBatch>();
        std::vector<ImRestoreFound> sequential{};
        RestorePoint end{};
        std::optional<ImBackupPlace> place{};
    };
    ImRc describe(TmTxnDesc* txn, ImBackupsWanted& query) const;
    ImRc findPlace(TmTxnDesc* txn);
    ImRc find(Step& step);
    ImRc search();
    ImRc addById(TmTxnDesc* txn, std::uint64_t id, std::vector<ImRestoreBatch::Entry>& objects);
    ImRc sendUnlisted(Step& step);
    void add(const Step& step) REQUIRES(mutex);
    ImRc openList();
    ImRc store(const Step* step);
    ImRc write(const std::vector<RestoreObject>& old, const std::vector<RestoreObject>& rows, const RestorePoint& next);
    void needVolume(TmTxnDesc* txn, std::uint32_t volume);
    ImRc readListed(ImRestoreReader& reader, std::vector<RestoreObject>& rows,
                    std::vector<ImRestoreBatch::Entry>& objects);
    ImRc read(const ImRestoreShare& holder, ImRestoreReader& reader, Batch& batch) REQUIRES(mutex);
    bool isSearched() const REQUIRES(mutex) { return isOpen && point.phase == Phase::finished; }
    RestorePoint pointWithout(const ImRestoreShare* holder) const REQUIRES(mutex);
    ImRc writePoint(TmTxnDesc* txn, const RestorePoint& next);

    // Only the latch's holder changes the following members; `isOpen` and `point` change under the mutex, too.
    Latch searching GUARDED_BY(mutex);
    std::optional<ImBackupPlace> place;
    bool hasPlace = false;
    std::size_t namesAtOnce = batchSize;
    std::set<std::uint32_t> volumes;
    bool isOpen = false; // the stored list has been read
    RestorePoint point;

    ImRestoreList list GUARDED_BY(mutex);
    std::uint64_t objectsListed GUARDED_BY(mutex) = 0, objectsRead GUARDED_BY(mutex) = 0;
    std::atomic<std::uint16_t> volumeCount{0};
    std::uint16_t toldVolumes GUARDED_BY(mutex) = 0;
};

// ---- Running restores ----------------------------------------------------------------------------------------------

static PkMutex chainMutex("&IMV->chainMutex", LockRank::restores);
static std::map<Date, std::shared_ptr<ImRestore>> runningRestores GUARDED_BY(chainMutex);

static std::shared_ptr<ImRestore> findRunning(const Date& stamp)
{
    const Locked lock(chainMutex);
    const auto found = runningRestores.find(stamp);
    return found == runningRestores.end() ? nullptr : found->second;
}

bool imRunsRestore(const Date& stamp) { return findRunning(stamp) != nullptr; }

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

// Makes the query for the next step. The caller has locked the filespace.
ImRc ImRestore::describe(TmTxnDesc* txn, ImBackupsWanted& query) const
{
    const bool withFoldersAbove = wanted.subdirectories != 0;
    query = {.node = wanted.node, .fs = wanted.fs, .high = wanted.high, .low = wanted.low};
    char delimiter;
    if (const ImRc rc = imGetFsDirDelimiter(txn, wanted.node, wanted.fs, delimiter)) return rc;
    if (!delimiter) delimiter = wanted.high.starts_with('\\') ? '\\' : '/'; // not set by the client
    if (wanted.objectClass == onlyDirectories) query.types = static_cast<ImBackupTypes>(ImObject::directory);
    if (wanted.objectClass == onlyFiles && !withFoldersAbove) query.types = static_cast<ImBackupTypes>(ImObject::file);
    if (wanted.pointInTime.isNone()) query.state = ImState::active;
    if (point.isSecond) query.state = ImState::inactive;
    query.pointInTime = wanted.pointInTime;
    query.owner = wanted.owner;
    if (withFoldersAbove) query.pathDelimiter = delimiter;
    return imOk;
}

// Finds the name at which the search continues. If the last object found was deleted, the search starts again.
ImRc ImRestore::findPlace(TmTxnDesc* txn)
{
    if (hasPlace || !point.id) return imOk;
    BackupObject last;
    ImRc rc = imGetBackupRow(txn, point.id, last);
    if (!rc) rc = imFetchLongName(txn, last.node, last.fs, last.high, last.low);
    if (rc && rc != imNotFound) return rc;
    if (!rc) place = ImBackupPlace{point.state, last.type, last.high, last.low}; // the version's state may have changed
    hasPlace = true;
    return imOk;
}

// Adds a backup to the objects to be sent. If the backup is a delta, its base file comes first.
static ImRc addWithBase(TmTxnDesc* txn, BackupObject&& backup, std::vector<ImRestoreBatch::Entry>& objects)
{
    const bool isDelta = backup.type == ImObject::file && imGetGroupMap(backup) & imDeltaMember && backup.groupId;
    if (isDelta) {
        ImRestoreBatch::Entry base{{{}, *backup.groupId, true}};
        ImRc rc = imGetBackupRow(txn, base.base, base.backup);
        if (!rc) rc = imFetchInfo(txn, base.backup);
        if (rc && rc != imNotFound) return rc;
        if (rc) outDiagf(HERE, "Object %s has lost its base.", smFormatId(backup.id).c_str());
        base.backup.type = ImObject::fileBase;
        base.backup.high = backup.high;
        base.backup.low = backup.low;
        if (!rc) objects.push_back(std::move(base));
    }
    const std::uint64_t base = isDelta ? *backup.groupId : 0;
    objects.push_back({{std::move(backup), base}});
    if (isDelta) objects.back().backup.type = ImObject::fileDelta;
    return imOk;
}

void ImRestore::needVolume(TmTxnDesc* txn, std::uint32_t volume)
{
    if (!volume || !volumes.insert(volume).second) return;
    volumeCount++;
    issueVolNeededMsg(txn, volume, row.number);
}

static ImRc addInOrder(TmTxnDesc* txn, std::vector<std::pair<BfOrder, BackupObject*>>& onDisk,
                       std::vector<ImRestoreBatch::Entry>& objects)
{
    objects.reserve(onDisk.size());
    std::stable_sort(onDisk.begin(), onDisk.end(), [](const auto& a, const auto& b) {
        return std::tie(a.first.position, a.first.offset) < std::tie(b.first.position, b.first.offset);
    });
    for (const auto& [order, backup] : onDisk)
        if (const ImRc rc = addWithBase(txn, std::move(*backup), objects)) return rc;
    return imOk;
}

// Finds the next batch. A restore to a point in time searches inactive versions first, and once more at the end, since
// versions may have become inactive meanwhile.
ImRc ImRestore::find(Step& step)
{
    TmTxn txn(HERE);
    if (const ImRc rc = findPlace(txn)) return rc;
    const ImFsLocked locked(txn, wanted.node, wanted.fs, LockMode::shared);
    if (!locked) return imLockConflict;
    ImBackupsWanted backups;
    if (const ImRc rc = describe(txn, backups)) return rc;
    ImBackupQuery query(txn, {row.sessionNode, row.sessionOwner}, std::move(backups));
    if (place) query.goOnAt(*place);
    std::optional<ImBackupPlace>& at = step.place = place;
    const auto isAtPlace = [&at](const BackupObject& found) {
        return at && found.type == at->type && found.high == at->high && found.low == at->low;
    };
    BfOrders orders;
    std::deque<BackupObject> rows;
    std::vector<std::pair<BfOrder, BackupObject*>> onDisk; // objects in `rows`
    std::size_t examined = 0;
    ImRc rc;
    while (!(rc = query.next())) {
        const BackupObject& found = query.row();
        const bool isSame = isAtPlace(found);
        if (isSame && !examined && point.phase == Phase::behind) continue;
        if (!isSame && examined >= namesAtOnce) break; // all versions of a name are in one step
        const bool isOnWay = found.type == ImObject::directory && wanted.objectClass == onlyFiles;
        at = ImBackupPlace{found.state, found.type, found.high, found.low};
        step.end.id = found.id;
        step.end.state = found.state;
        examined++;
        if (point.isSecond && found.deactivated.value_or(noDate) < row.stamp) continue;
        if (isOnWay && matchPattern(found.high, wanted.high) && matchPattern(found.low, wanted.low)) continue;
        BfOrder order;
        if (const ImRc failed = imGetRtrvOrder(txn, found.id, order, &orders)) return failed;
        if (order.volume)
            step.sequential.push_back({found.id, order});
        else
            onDisk.emplace_back(order, &rows.emplace_back(found));
        needVolume(txn, order.volume);
    }
    if (rc && rc != imEnd) return rc;
    step.end.phase = rc ? Phase::finished : Phase::behind;
    if (rc && !wanted.pointInTime.isNone() && !point.isSecond) {
        step.end = {.isSecond = true};
        at.reset();
    }
    return addInOrder(txn, onDisk, step.batch->objects);
}

ImRc ImRestore::addById(TmTxnDesc* txn, std::uint64_t id, std::vector<ImRestoreBatch::Entry>& objects)
{
    BackupObject backup;
    ImRc rc = imGetBackupRow(txn, id, backup);
    if (!rc) rc = imFetchLongName(txn, backup.node, backup.fs, backup.high, backup.low);
    if (!rc) rc = imFetchInfo(txn, backup);
    return rc == imNotFound ? imOk : rc ? rc : addWithBase(txn, std::move(backup), objects);
}

// Whether the database or its log is full. A restore must work even then.
static bool isFull(ImRc rc) { return rc == imNoLogSpace || rc == imNoDbSpace; }

// Adds the objects on sequential volumes to the batch, as the database has no space to list them.
ImRc ImRestore::sendUnlisted(Step& step)
{
    const TmTxn txn(HERE);
    std::vector<RestoreObject> inOrder;
    imListFound(row.stamp, step.sequential, inOrder);
    for (const RestoreObject& found : inOrder)
        if (const ImRc rc = addById(txn, found.id, step.batch->objects)) return rc;
    step.sequential.clear();
    return imOk;
}

ImRc ImRestore::search()
{
    if (!isOpen) return openList();
    Step step;
    step.end = point;
    if (const ImRc rc = find(step)) return rc;
    if (!step.sequential.empty()) {
        ImRc rc = isStored ? store(&step) : imNoLogSpace;
        if (isFull(rc)) rc = sendUnlisted(step);
        if (rc) return rc;
    }
    if (step.sequential.empty()) {
        const Locked lock(mutex);
        add(step);
    }
    place = std::move(step.place);
    hasPlace = true;
    namesAtOnce = std::min(namesAtOnce * 2, largestBatch);
    if (step.end.phase == Phase::finished && (step.end.id || step.end.isSecond))
        outMsgf(BF_OBJRESTOREVOLLIST_DONE, row.number);
    return imOk;
}

void ImRestore::add(const Step& step)
{
    step.batch->begin = std::exchange(point, step.end);
    if (!step.batch->objects.empty()) unsent.push_back(step.batch);
}

// ---- The list ------------------------------------------------------------------------------------------------------

// Reads the stored list. Entries that an older release has left for this restore are deleted.
ImRc ImRestore::openList()
{
    const bool isOfOlder = row.restartState1.value_or(0) == 0;
    if (isOfOlder && row.restartId)
        if (const ImRc rc = ImRestoreList(row.stamp).clear()) return rc;
    const TmTxn txn(HERE);
    TbRc rc;
    ImRestoreList stored(row.stamp);
    std::uint64_t count = 0;
    for (const RestoreObject& object : restoreObjects.scan(txn, rc, row.stamp)) {
        stored.add(object);
        needVolume(txn, object.volume);
        count++;
    }
    if (rc) return imTableRc(HERE, rc);
    const Locked lock(mutex);
    list = std::move(stored);
    objectsListed = count;
    isOpen = true;
    return imOk;
}

ImRc ImRestore::write(const std::vector<RestoreObject>& old, const std::vector<RestoreObject>& rows,
                      const RestorePoint& next)
{
    TmTxn txn(HERE);
    for (const RestoreObject& object : old)
        if (const ImRc rc = imTableRc(HERE, restoreObjects.remove(txn, object), imOk)) return rc;
    for (const RestoreObject& object : rows)
        if (const TbRc rc = restoreObjects.insert(txn, object)) return imTableRc(HERE, rc);
    const ImRc rc = writePoint(txn, next);
    return rc ? rc : imCommit(HERE, txn);
}

// Stores all unsent objects in the list, so that the search can continue behind them. Objects that an ended session has
// left are listed without a volume, so that a continued restore sends them first.
ImRc ImRestore::store(const Step* step)
{
    const TmTxn sending(HERE); // its lock keeps other sessions from committing
    if (const ImRc rc = lockObjects(sending, row.node, row.fs, LockMode::exclusive)) return rc;
    std::vector<Batch> batches;
    std::vector<ImRestoreBatch::Entry*> entries;
    std::vector<RestoreObject> old, rows;
    RestorePoint next;
    {
        const Locked lock(mutex);
        const auto isCommitting = [](const Batch& batch) { return batch->isCommitting; };
        while (std::any_of(unsent.begin(), unsent.end(), isCommitting)) changed.wait(mutex);
        next = step ? step->end : point;
        batches = unsent;
        if (step) batches.push_back(step->batch);
        for (const Batch& batch : batches)
            for (std::size_t i = batch->sent; i < batch->objects.size(); i++) {
                ImRestoreBatch::Entry& entry = batch->objects[i];
                const bool isInPlace = entry.listed && !(batch->isLeft && entry.listed->volume);
                if (entry.isBase || isInPlace) continue; // a base file is found again by its delta
                if (entry.listed) old.push_back(*entry.listed);
                rows.push_back({row.stamp, 0, 0, 0, 0, entry.backup.id});
                entries.push_back(&entry);
            }
        if (step) imListFound(row.stamp, step->sequential, rows);
        list.number(rows);
    }
    if (const ImRc rc = write(old, rows, next)) return rc;
    const Locked lock(mutex);
    for (std::size_t i = 0; i < entries.size(); i++) entries[i]->listed = rows[i];
    for (const Batch& batch : batches) batch->isListed = true;
    for (std::size_t i = entries.size(); i < rows.size(); i++) list.add(rows[i]);
    objectsListed += rows.size() - entries.size();
    if (step) add(*step);
    return imOk;
}

ImRc ImRestore::readListed(ImRestoreReader& reader, std::vector<RestoreObject>& rows,
                           std::vector<ImRestoreBatch::Entry>& objects)
{
    TmTxn txn(HERE);
    if (const ImRc rc = reader.read(txn, batchSize, rows)) return rc;
    for (const RestoreObject& listed : rows) {
        const std::size_t before = objects.size();
        if (const ImRc rc = addById(txn, listed.id, objects)) return rc;
        if (objects.size() > before) objects.back().listed = listed;
    }
    return imOk;
}

// ---- The work of the sessions --------------------------------------------------------------------------------------

ImRc ImRestore::read(const ImRestoreShare& holder, ImRestoreReader& reader, Batch& batch)
{
    batch = std::make_shared<ImRestoreBatch>();
    batch->holder = &holder;
    batch->isListed = true;
    unsent.push_back(batch); // shows other sessions that the work is not finished
    std::vector<RestoreObject> rows;
    std::vector<ImRestoreBatch::Entry> objects;
    ImRc rc;
    {
        const Unlocked unlocked(mutex);
        rc = readListed(reader, rows, objects);
    }
    if (rc) list.giveBack(rows);
    if (!rc) batch->objects = std::move(objects);
    if (!rc && rows.size() < batchSize) list.noteEnd(&holder);
    if (batch->objects.empty()) std::erase(unsent, batch);
    objectsRead += rows.size();
    return rc;
}

ImRc ImRestore::take(const ImRestoreShare& holder, bool mayWait, const std::function<bool()>& hasSessionEnded,
                     Batch& batch)
{
    static constexpr std::uint64_t lead = 8; // the search tries to list this many objects for each one read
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
        const bool canSearch = !isSearched() && !searching.isHeld();
        const bool mustSearch = canSearch && objectsListed <= lead * objectsRead;
        if (ImRestoreReader* const reader = mustSearch ? nullptr : list.take(&holder)) {
            const ImRc rc = read(holder, *reader, batch);
            if (rc || !batch->objects.empty()) return rc;
        } else if (canSearch) {
            const LatchHeld latch(searching, latchExclusive, mutex, HERE);
            const Unlocked unlocked(mutex);
            if (const ImRc rc = search()) return rc;
        } else if (isSearched() && unsent.empty() && !list.hasMore()) {
            return imEnd;
        } else if (isSearched() && !mayWait) {
            batch = nullptr;
            return imOk;
        } else {
            (void)changed.waitFor(mutex, 1000); // wakes up regularly, since a lost client is not signalled
            continue;
        }
        changed.broadcast();
    }
}

RestorePoint ImRestore::pointWithout(const ImRestoreShare* holder) const
{
    for (const Batch& batch : unsent) {
        const std::size_t next = batch->holder == holder ? batch->taken : batch->sent;
        if (!batch->isListed && next < batch->objects.size()) return batch->begin;
    }
    return point;
}

// Stores the position. The caller has locked the objects. Does nothing after a cancellation.
ImRc ImRestore::writePoint(TmTxnDesc* txn, const RestorePoint& next)
{
    RestoreSession now = row;
    {
        const Locked lock(mutex);
        if (isGivenUp) return imOk;
    }
    now.lanVolumes = volumeCount;
    now.restartState1 = next.isSecond ? secondSearch : firstSearch;
    now.restartState2 = static_cast<std::uint8_t>(next.state);
    now.restartPhase = static_cast<std::uint8_t>(next.phase);
    now.restartId = next.id;
    const TbRc rc =
        restoreSessions.update(txn, now, &RestoreSession::restartState1, &RestoreSession::restartState2,
                               &RestoreSession::restartPhase, &RestoreSession::restartId, &RestoreSession::lanVolumes);
    return imTableRc(HERE, rc, imOk);
}

ImRc ImRestore::record(TmTxnDesc* txn, const ImRestoreShare& holder, const std::vector<Batch>& batches)
{
    if (!isStored) return imOk;
    if (const ImRc rc = lockObjects(txn, row.node, row.fs, LockMode::exclusive)) return rc;
    RestorePoint next;
    {
        const Locked lock(mutex);
        for (const Batch& batch : batches) batch->isCommitting = true;
        next = pointWithout(&holder);
    }
    for (const Batch& batch : batches)
        for (std::size_t i = batch->sent; i < batch->taken; i++)
            if (const auto& listed = batch->objects[i].listed)
                if (const ImRc rc = imTableRc(HERE, restoreObjects.remove(txn, *listed), imOk)) return rc;
    return writePoint(txn, next);
}

void ImRestore::handBack(const ImRestoreShare& holder)
{
    bool mustStore; // there are unfinished batches, or the search has ended
    {
        const Locked lock(mutex);
        mustStore = isSearched();
        for (const Batch& batch : unsent) {
            if (batch->holder != &holder) continue;
            batch->holder = nullptr;
            batch->isCommitting = false;
            mustStore = batch->isLeft = true;
        }
        list.release(&holder);
        changed.broadcast();
        mustStore &= isStored && !isGivenUp && !isForgotten;
    }
    if (mustStore && store(nullptr) != imOk)
        outDiagf(HERE, "Restore %s will send some files twice.", dateTimeStr(row.stamp).c_str());
}

std::uint16_t ImRestore::takeNewVolumes()
{
    const Locked lock(mutex);
    const std::uint16_t count = volumeCount;
    return static_cast<std::uint16_t>(count - std::exchange(toldVolumes, count));
}

ImRestoreShare::ImRestoreShare(std::shared_ptr<ImRestore> joined, std::function<bool()> hasSessionEnded)
    : restore(std::move(joined)), hasSessionEnded(std::move(hasSessionEnded))
{
    const Locked lock(restore->mutex);
    restore->sessions++;
}

Date ImRestoreShare::stamp() const { return restore->row.stamp; }
std::uint16_t ImRestoreShare::takeNewVolumes() { return restore->takeNewVolumes(); }

ImRc ImRestoreShare::next(const ImRestoreObject*& object)
{
    if (batches.empty() || batches.back()->taken == batches.back()->objects.size()) {
        Batch batch;
        object = nullptr;
        const ImRc rc = restore->take(*this, mayWait, hasSessionEnded, batch);
        mayWait = !batch;
        if (rc || !batch) return rc;
        batches.push_back(std::move(batch));
    }
    object = &batches.back()->objects[batches.back()->taken++];
    return imOk;
}

void ImRestoreShare::recordIn(TmTxnDesc* txn)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return;
    part->restoreStep = [this](ImTxn& at) { // a full database does not prevent the commit
        const ImRc rc = restore->record(at.txn, *this, batches);
        return !rc || isFull(rc);
    };
}

void ImRestoreShare::hasCommitted()
{
    const Locked lock(restore->mutex);
    for (const Batch& batch : batches) {
        batch->sent = batch->taken;
        batch->isCommitting = false;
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

// ---- Sessions ------------------------------------------------------------------------------------------------------

static ImRc endTransaction(SourceLine place, TmTxn& txn, ImRc rc) { return rc ? rc : imCommit(place, txn); }

// Called when a session ends; the last session also ends the restore. The lock on all rows keeps other sessions from
// joining meanwhile.
static void leave(const std::shared_ptr<ImRestore>& restore)
{
    TmTxn txn(HERE);
    ImRc rc = lockRestoreSession(txn, LockMode::exclusive);
    bool isLast, isForgotten;
    {
        const Locked chain(chainMutex);
        const Locked lock(restore->mutex);
        isLast = --restore->sessions == 0;
        isForgotten = restore->isForgotten || restore->isGivenUp;
        if (isLast) runningRestores.erase(restore->row.stamp);
    }
    if (!isLast || !restore->isStored) return;
    if (!rc) rc = isForgotten ? delRestoreObjects(txn, restore->row) : imLeaveRestore(txn, restore->row);
    rc = endTransaction(HERE, txn, rc);
    if (rc) outDiagf(HERE, "Error %d at the end of restore %s.", rc, dateTimeStr(restore->row.stamp).c_str());
    if (!rc && isForgotten) ImRestoreList(restore->row.stamp).clear();
}

ImRestoreShare::~ImRestoreShare()
{
    const TmStep step; // the client has often gone, but others need the restore's row
    restore->handBack(*this);
    leave(restore);
}

static bool isGivenUp(const ImRestore& restore)
{
    const Locked lock(restore.mutex);
    return restore.isGivenUp;
}

// Whether the client wants this running restore: the same selection for its node and its user or, without a user, for
// any. Both rows have complete texts. The stamp is not enough: a new restore can get the stamp of one that has ended.
static bool isWanted(const RestoreSession& running, const RestoreSession& wanted)
{
    const auto key = [](const RestoreSession& row) {
        return std::tie(row.stamp, row.node, row.fs, row.owner, row.high, row.low, row.sessionNode);
    };
    return key(running) == key(wanted) && (wanted.sessionOwner.empty() || running.sessionOwner == wanted.sessionOwner);
}

// Begins or continues a restore. imExists: `restore` is running already, and the session may join it. An older client
// also joins a restore of the same selection, if the options allow this.
static ImRc enter(TmTxnDesc* txn, const ImRestoreRequest& request, std::shared_ptr<ImRestore>& restore)
{
    RestoreSession row = request.restore;
    restore = findRunning(row.stamp);
    if (restore && !isGivenUp(*restore) && isWanted(restore->wanted, row)) return imExists;
    ImRc rc = imEnterRestore(txn, row);
    if (rc == imExists) {
        restore = findRunning(row.stamp);
        const bool isEnding = restore && isGivenUp(*restore);
        if (restore && !isEnding)
            return request.isShared || !options.additionalRestoreSessions ? imRestoreRuns : imExists;
        rc = imLeaveRestore(txn, row); // the restore has ended, but its row does not say so
        row = request.restore;
        if (isEnding) row.stamp = {};
        if (!rc) rc = imEnterRestore(txn, row);
    }
    const bool isStored = !isFull(rc);
    if (!isStored) {
        row = request.restore;
        rc = imFindFreeStamp(txn, row.stamp);
    }
    RestoreSession wanted = row;
    if (!rc && isStored) rc = imFetchRestoreTexts(txn, wanted);
    if (!rc) restore = std::make_shared<ImRestore>(row, wanted, isStored);
    return rc;
}

ImRc imRegisterRestore(ImRestoreRequest request, std::unique_ptr<ImRestoreShare>& share)
{
    TmTxn txn(HERE);
    if (const ImRc rc = lockRestoreSession(txn, LockMode::exclusive)) return rc;
    std::shared_ptr<ImRestore> restore;
    const ImRc rc = enter(txn, request, restore);
    if (rc && rc != imExists) return rc;
    if (!rc) {
        const Locked lock(chainMutex);
        runningRestores.emplace(restore->row.stamp, restore);
    }
    share = std::make_unique<ImRestoreShare>(restore, std::move(request.hasSessionEnded));
    if (rc == imExists || !restore->isStored) return imOk;
    const ImRc failed = imCommit(HERE, txn);
    if (failed) share.reset();
    return failed;
}

ImRc imCancelRestore(const RestoreSession& row)
{
    TmTxn txn(HERE);
    if (const ImRc rc = lockRestoreSession(txn, LockMode::exclusive)) return rc; // its client cannot continue it now
    const auto restore = findRunning(row.stamp);
    if (restore) {
        const Locked lock(restore->mutex);
        restore->isGivenUp = true;
        restore->changed.broadcast();
    }
    const ImRc rc = endTransaction(HERE, txn, delRestoreObjects(txn, row));
    if (!rc && !restore) ImRestoreList(row.stamp).clear(); // else its last session clears the list
    return rc;
}

ImRc imCancelRestoreVerb(const RestoreSession& wanted, std::optional<std::int32_t> number)
{
    std::optional<RestoreSession> found;
    {
        TmTxn txn(HERE);
        TbRc rc;
        for (const RestoreSession& row : restoreSessions.scan(txn, rc)) {
            const bool isOwner = wanted.sessionOwner.empty() || row.sessionOwner == wanted.sessionOwner;
            if (row.stamp != wanted.stamp || row.sessionNode != wanted.sessionNode || !isOwner) continue;
            const auto running = findRunning(row.stamp);
            if (number ? row.number == *number : !running || isWanted(running->wanted, wanted)) found = row;
        }
        if (rc) return imTableRc(HERE, rc);
    }
    if (found) return imCancelRestore(*found);
    return number ? imNotFound : imOk; // imOk: the restore has ended already
}
