// What all processes have in common that move stored data: they choose some of it, write it to its new place and commit
// that in one transaction, again and again. Each has a thread of its own, and several can work through one pool. What
// somebody else works on stays where it is for this time, so that nobody waits for a process.
#pragma once

#include <map>
#include <set>
#include <utility>
#include <vector>

#include "bitfile/bfcopy.h"
#include "kernel/message.h"
#include "movement/transferstats.h"
#include "process/process.h"

struct ImObjectNames;
struct PoolVolume;
class outStreamDesc;

struct MoveItem { // a bitfile
    std::uint64_t id = 0, size = 0;
    std::uint64_t cluster = 0; // what the target keeps together: see BfClusters
    std::size_t source = 0;    // of several volumes that are emptied together
};
struct MoveBatch {
    BfMoveOrder order{};
    std::vector<MoveItem> items{};
    BfVolumes avoided{}; // written only when there are no others
    std::uint64_t bytes = 0;
    void add(const MoveItem& item)
    {
        items.push_back(item);
        bytes += item.size;
    }
    bool isFull() const; // as the options MOVEBATCHSIZE and MOVESIZETHRESH say
};

// So that each volume of the target is written once, and not for a few files again and again.
void BfSortByCluster(std::vector<MoveItem>& items);

class RestorePlan;

struct MoveFigures {
    std::uint64_t files = 0, bytes = 0, badFiles = 0, badBytes = 0;
    std::uint32_t processes = 1;
    std::uint32_t offsiteVolumes = 0;
    std::uint64_t rebuilt = 0;  // aggregates, without deleted files
    std::uint64_t waitedNs = 0; // for drives and volumes
};
// How a process or a volume has ended, in words.
template <typename... Inserts> struct MoveEnd {
    BfRc rc;
    Message<Inserts...> message;
};
template <typename... Inserts, std::size_t count>
Message<Inserts...> BfMessageOf(BfRc rc, const MoveEnd<Inserts...> (&ends)[count], Message<Inserts...> otherwise)
{
    for (const MoveEnd<Inserts...>& end : ends)
        if (end.rc == rc) return end.message;
    return otherwise;
}
bool BfIsOfOne(BfRc rc);                // wrong with some bitfiles alone: the others can be moved
Message<Text> BfMessageOfMove(BfRc rc); // with the volume from which something was to move, and has not

std::string BfDiskVolumeOf(std::int32_t pool, std::uint64_t bitfile); // the name of the first one that has some of it

// What the activity summary keeps.
void BfSummarizeMove(const char* activity, const std::string& entity, const Date& started, ProcessNumber process,
                     const MoveFigures& figures, BfRc result);

// Data that somebody has moved stays on its volume while a client restores its filespace, or may still go on with that.
// Asked once for each filespace on the volume; the first time that is told.
class RestoredFilespaces
{
public:
    explicit RestoredFilespaces(outStreamDesc* out) : out(out) {}
    void begin(const std::string& newVolume);
    bool has(tmTxnDesc* txn, const BfContent& bitfile);
    BfRc resultOf(BfRc rc) const { return rc || !hasSome ? rc : bfLockConflict; } // of a move that has left them out

private:
    outStreamDesc* const out;
    std::string volume{};
    std::map<std::pair<std::uint32_t, std::uint32_t>, bool> known{}; // by node and group
    bool hasSome = false;
};

class MoveProcess : public procStatus
{
public:
    explicit MoveProcess(BfWork work) : session(work) { countsItems = countsBytes = true; }
    void cancel() override { session.cancel(); }

protected:
    // bfOk: nothing is left, but for what could not be moved.
    [[nodiscard]] BfRc moveAll();
    [[nodiscard]] virtual BfRc choose(MoveBatch& batch) = 0; // bfNotFound: nothing is left
    virtual void tellDamaged(const ImObjectNames& object, std::uint64_t bitfile) = 0;

    bool isPassedOver(std::uint64_t bitfile) const { return passedOver.count(bitfile) > 0; }
    const std::set<std::uint64_t>& allPassedOver() const { return passedOver; } // that could not be moved
    // What is left on a volume. What has migrated from there lies elsewhere already and is deleted.
    [[nodiscard]] BfRc chooseFrom(const PoolVolume& volume, MoveBatch& batch);
    // Others plan what they find on a volume, which choosePlanned() then takes in the best order for the target. False:
    // that is enough for now.
    void beginPlan(tmTxnDesc* txn, std::int32_t target);
    [[nodiscard]] bool plan(tmTxnDesc* txn, const BfContent& bitfile);
    bool isPlanWhole() const { return !isCut; } // else more was found than it can have
    virtual bool mayMove(tmTxnDesc* /*txn*/, const BfContent& /*bitfile*/) { return true; }
    // Off several volumes in one transaction, with what each one's part of it was. What is in its way is told nowhere:
    // each volume is to be gone through by itself afterwards. False: nothing has moved.
    [[nodiscard]] bool moveTogether(MoveBatch& batch, std::vector<TransferWork>& sources);
    // What the plan has, from one of its volumes after the other: `choose` takes it by choosePlanned.
    [[nodiscard]] BfRc movePlanned(RestorePlan& plan);
    [[nodiscard]] BfRc choosePlanned(MoveBatch& batch);
    // The same of offsite volumes. Of what cannot be read anywhere else `tellDamaged` hears.
    [[nodiscard]] BfRc moveOffsite(RestorePlan& plan);
    // Cached copies; those that are still needed stay and are passed over from then on.
    [[nodiscard]] BfRc deleteCached(std::int32_t pool, std::span<const std::uint64_t> bitfiles);
    std::string currentSize() const; // of what is on its way, as the displays tell it

    MoveFigures figures() const // when it has ended
    {
        return {.files = items, .bytes = bytes, .badFiles = badFiles, .badBytes = badBytes, .waitedNs = done.waitedNs};
    }
    // Since it was asked before, others were working on something that was chosen. It can be chosen again.
    bool hadConflicts() { return std::exchange(isContended, false); }

    std::atomic<std::uint64_t> badFiles{0}, badBytes{0}, rebuilt{0};
    TransferWork done; // others read it when the process has ended

private:
    [[nodiscard]] BfRc moveInTime(MoveBatch& batch);
    [[nodiscard]] BfRc move(MoveBatch& batch);
    [[nodiscard]] BfRc copy(BfMover& mover, const MoveItem& item);
    void count(const BfMoved& moved);
    void noteRefusal(std::uint64_t bitfile, BfRc why);
    void noteUnread(const BfUnread& one);
    void noteDamaged(const MoveItem& item);

    BfSession session;
    std::vector<MoveItem> planned;      // from the volume that it reads
    std::size_t place = 0;              // there, up to which it has chosen
    std::uint32_t plannedVolume = 0;    // by chooseFrom()
    std::optional<BfClusters> clusters; // of the target
    bool isCut = false;
    std::set<std::uint64_t> passedOver;     // bitfiles
    std::map<std::uint64_t, int> conflicts; // how often others were working on them
    bool isContended = false;
    BfRc refusal = bfOk; // why some of them could not be moved
    std::atomic<std::uint64_t> current{0};
};
