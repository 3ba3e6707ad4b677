// The sequence numbers of the rows give the order of the volumes and of the objects on each of them. A volume has a run
// of numbers, or several when the search went on after an interruption.
#include "inventory/imrestorelist.h"

#include <algorithm>
#include <map>

#include "device/pvrclass.h"
#include "inventory/im_private.h"
#include "kernel/options.h"
#include "messages/bitfile.h"
#include "output/outmsg.h"
#include "storage/sstables.h" // people know volumes by their names

static constexpr std::size_t rowsAtOnce = 1000; // in one transaction

void ImRestoreList::add(const std::vector<Found>& more)
{
    for (const Found& object : more)
        if (!listed.count(object.id)) found.push_back(object);
}

void ImRestoreList::note(std::uint32_t volume, std::uint32_t sequence)
{
    if (volumes.empty() || volumes.back().id != volume) volumes.push_back({volume, sequence});
    volumes.back().last = lastSequence = sequence;
}

// The volumes in the order in which they were needed first.
ImRc ImRestoreList::store()
{
    if (!lastSequence) // of an earlier search there can be a part
        if (const ImRc rc = clear()) return rc;
    std::map<std::uint32_t, std::size_t> ranks;
    for (const Found& object : found) ranks.emplace(object.order.volume, ranks.size());
    std::sort(found.begin(), found.end(), [&ranks](const Found& a, const Found& b) {
        return std::tuple(ranks[a.order.volume], a.order.position, a.order.offset, a.id) <
               std::tuple(ranks[b.order.volume], b.order.position, b.order.offset, b.id);
    });
    while (stored < found.size()) {
        tmTxn txn(HERE);
        if (!txn) return imNoMemory;
        const std::size_t end = std::min(stored + rowsAtOnce, found.size());
        std::uint32_t sequence = lastSequence;
        for (std::size_t i = stored; i < end; i++) {
            const RestoreObject row{stamp, ++sequence, found[i].order.volume, 0, 0, found[i].id};
            if (const int rc = restoreObjects.insert(txn, row))
                return imTableRc(HERE, rc, DIAG_TB_INSERT, restoreObjects);
        }
        if (const ImRc rc = imCommit(HERE, txn)) return rc;
        for (; stored < end; stored++) note(found[stored].order.volume, lastSequence + 1);
    }
    return imOk;
}

ImRc ImRestoreList::load(tmTxnDesc* txn)
{
    int rc;
    for (const RestoreObject& row : restoreObjects.scan(txn, rc, stamp)) {
        note(row.volume, row.sequence);
        listed.insert(row.id);
    }
    return imTableRc(HERE, rc, DIAG_TB_FETCH, restoreObjects);
}

ImRc ImRestoreList::clear() const { return imRemoveAll(restoreObjects, stamp); }

std::vector<std::uint32_t> ImRestoreList::volumesToRead() const
{
    std::vector<std::uint32_t> ids;
    for (const Volume& volume : volumes)
        if (std::find(ids.begin(), ids.end(), volume.id) == ids.end()) ids.push_back(volume.id);
    return ids;
}

// A volume that nobody knows any more is told when it is to be read.
void IssueVolNeededMsg(tmTxnDesc* txn, std::uint32_t volume, std::int32_t session)
{
    VolumeName name{volume};
    if (volumeNames.fetch(txn, name)) return;
    PoolVolume stored{name.name};
    if (poolVolumes.fetch(txn, stored)) return;
    PoolName poolName{stored.pool};
    if (poolNames.fetch(txn, poolName)) return;
    StoragePool pool{poolName.name};
    if (storagePools.fetch(txn, pool)) return;
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    if (devClass && (devClass->type != DeviceType::file || options.volumeListForFile))
        outMsgf(BF_OBJRESTOREVOL_REQUIRED, name.name, session);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

bool ImRestoreList::take(const void* reader, std::uint32_t most, Part& part)
{
    const auto isFor = [](const void* whose) {
        return [whose](const Volume& volume) { return volume.reader == whose && volume.next <= volume.last; };
    };
    auto volume = std::find_if(volumes.begin(), volumes.end(), isFor(reader));
    if (volume == volumes.end()) {
        release(reader); // those that it has finished
        volume = std::find_if(volumes.begin(), volumes.end(), isFor(nullptr));
    }
    if (volume == volumes.end()) return false;
    volume->reader = reader;
    part = {volume->id, volume->next, std::min(volume->last, volume->next + most - 1)};
    volume->next = part.last + 1;
    return true;
}

void ImRestoreList::giveBack(const Part& part)
{
    for (Volume& volume : volumes)
        if (volume.next == part.last + 1) volume.next = part.first;
}

bool ImRestoreList::hasMore() const
{
    return std::any_of(volumes.begin(), volumes.end(), [](const Volume& volume) { return volume.next <= volume.last; });
}

void ImRestoreList::release(const void* reader)
{
    for (Volume& volume : volumes)
        if (volume.reader == reader) volume.reader = nullptr;
}

ImRc ImRestoreList::read(tmTxnDesc* txn, const Part& part, std::vector<RestoreObject>& rows) const
{
    const tbColValue first[] = {stamp, part.first}, last[] = {stamp, part.last};
    int rc;
    for (const RestoreObject& row : restoreObjects.scanBetween(txn, rc, {first, last})) rows.push_back(row);
    return imTableRc(HERE, rc, DIAG_TB_FETCH, restoreObjects);
}
