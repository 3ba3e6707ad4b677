#include "inventory/imrestorelist.h"

#include <algorithm>
#include <tuple>

#include "device/pvrclass.h" // tells which volumes must be mounted
#include "inventory/im_private.h"
#include "kernel/options.h"
#include "messages/bitfile.h"
#include "output/outmsg.h"
#include "storage/sstables.h" // the names of volumes

void issueVolNeededMsg(TmTxnDesc* txn, std::uint32_t volume, std::int32_t session)
{
    VolumeName name{volume};
    if (volumeNames.fetch(txn, name) != tbOk) return;
    PoolVolume stored{name.name};
    if (poolVolumes.fetch(txn, stored) != tbOk) return;
    PoolName poolName{stored.pool};
    if (poolNames.fetch(txn, poolName) != tbOk) return;
    StoragePool pool{poolName.name};
    if (storagePools.fetch(txn, pool) != tbOk) return;
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    if (devClass && (devClass->type != DeviceType::file || options.volumeListForFile))
        outMsgf(BF_OBJRESTOREVOL_REQUIRED, name.name, session);
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

static auto placeOf(const RestoreObject& row) { return std::tuple(row.start, row.bitfile, row.sequence); }

void imListFound(Date stamp, std::vector<ImRestoreFound> found, std::vector<RestoreObject>& rows)
{
    const auto place = [](const BfOrder& at) { return std::tuple(at.volume, at.position, at.offset); };
    std::stable_sort(found.begin(), found.end(),
                     [&place](const auto& a, const auto& b) { return place(a.order) < place(b.order); });
    for (const auto& [id, order] : found) {
        const auto start = static_cast<std::uint32_t>(order.position >> 32);
        const std::uint64_t rest = order.position << 32 | std::min<std::uint64_t>(order.offset, UINT32_MAX);
        rows.push_back({stamp, 0, order.volume, start, rest, id});
    }
}

ImRc ImRestoreList::clear() const { return imRemoveAll(restoreObjects, stamp); }

void ImRestoreList::number(std::vector<RestoreObject>& rows)
{
    for (RestoreObject& row : rows) row.sequence = ++lastNumber;
}

void ImRestoreList::add(const RestoreObject& row)
{
    const bool goesOn =
        !runs.empty() && runs.back().last == last.sequence && row.volume == last.volume && placeOf(last) < placeOf(row);
    if (!goesOn) runs.push_back({row.volume, row.sequence});
    runs.back().last = row.sequence;
    lastNumber = std::max(lastNumber, row.sequence);
    last = row;
}

// ---- Readers -------------------------------------------------------------------------------------------------------

bool ImRestoreList::isFree(const ImRestoreRun& run) const
{
    return std::none_of(readers.begin(), readers.end(),
                        [&run](const auto& one) { return one.second.isReading && one.second.volume == run.volume; });
}

ImRestoreReader* ImRestoreList::take(const void* session)
{
    Reader& mine = readers.try_emplace(session, stamp).first->second;
    if (mine.isReading) return &mine.reader;
    const auto isMine = [&mine](const ImRestoreRun& run) { return run.volume == mine.volume; };
    auto next = std::find_if(runs.begin(), runs.end(), isMine);
    if (next == runs.end() || !isFree(*next))
        next = std::find_if(runs.begin(), runs.end(), [this](const ImRestoreRun& run) { return isFree(run); });
    if (next == runs.end()) return nullptr;
    mine.volume = next->volume;
    mine.isReading = true;
    const auto first = std::stable_partition(runs.begin(), runs.end(), std::not_fn(isMine));
    std::for_each(first, runs.end(), [&mine](const ImRestoreRun& run) { mine.reader.add(run); });
    runs.erase(first, runs.end());
    return &mine.reader;
}

void ImRestoreList::giveBack(const std::vector<RestoreObject>& rows)
{
    for (const RestoreObject& row : rows) runs.push_back({row.volume, row.sequence, row.sequence});
}

void ImRestoreList::release(const void* session)
{
    const auto found = readers.find(session);
    if (found == readers.end()) return;
    const std::vector<ImRestoreRun> left = found->second.reader.left();
    runs.insert(runs.end(), left.begin(), left.end());
    readers.erase(found);
}

bool ImRestoreList::hasMore() const
{
    return !runs.empty() ||
           std::any_of(readers.begin(), readers.end(), [](const auto& one) { return one.second.isReading; });
}

// ---- Reading -------------------------------------------------------------------------------------------------------

std::vector<ImRestoreRun> ImRestoreReader::left() const
{
    std::vector<ImRestoreRun> all = runs;
    for (const Open& each : open) all.push_back(each.run);
    return all;
}

bool ImRestoreReader::isLater(const Open& a, const Open& b) { return placeOf(b.rows.back()) < placeOf(a.rows.back()); }

ImRc ImRestoreReader::openRuns(TmTxnDesc* txn)
{
    static constexpr std::size_t rowsAtOnce = 32;
    for (; !runs.empty(); runs.pop_back()) {
        Open next{runs.back()};
        const TbColValue first[] = {stamp, next.run.next}, last[] = {stamp, next.run.last};
        TbRc rc = tbOk;
        for (const RestoreObject& row : restoreObjects.scanBetween(txn, rc, {first, last})) {
            next.rows.push_back(row);
            if (next.rows.size() == rowsAtOnce) break;
        }
        if (rc) return imTableRc(HERE, rc);
        if (next.rows.empty()) continue;
        std::reverse(next.rows.begin(), next.rows.end());
        open.push_back(std::move(next));
        std::push_heap(open.begin(), open.end(), isLater);
    }
    return imOk;
}

ImRc ImRestoreReader::read(TmTxnDesc* txn, std::size_t most, std::vector<RestoreObject>& rows)
{
    ImRc rc;
    while (!(rc = openRuns(txn)) && !open.empty() && rows.size() < most) {
        std::pop_heap(open.begin(), open.end(), isLater);
        Open& first = open.back();
        rows.push_back(first.rows.back());
        first.rows.pop_back();
        first.run.next = rows.back().sequence + 1;
        if (!first.rows.empty()) {
            std::push_heap(open.begin(), open.end(), isLater);
            continue;
        }
        runs.push_back(first.run);
        open.pop_back();
    }
    return rc;
}
