// The base of the processes that move stored data.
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
class OutStreamDesc;

struct MoveItem { // a bitfile
    std::uint64_t id = 0, size = 0;
    std::uint64_t cluster = 0; // see BfClusters
    std::size_t source = 0;    // index of the volume, when several are emptied together
};
struct MoveBatch {
    BfMoveOrder order{};
    std::vector<MoveItem> items{};
    BfVolumes avoided{}; // written only when no other volume is left
    std::uint64_t bytes = 0;
    void add(const MoveItem& item)
    {
        items.push_back(item);
        bytes += item.size;
    }
    bool isFull() const;
};

class RestorePlan;

struct MoveFigures {
    std::uint64_t files = 0, bytes = 0, badFiles = 0, badBytes = 0;
    std::uint32_t processes = 1;
    std::uint32_t offsiteVolumes = 0;
    std::uint64_t rebuilt = 0;  // aggregates that were written anew without their deleted files
    std::uint64_t waitedNs = 0; // for drives and volumes
};
template <typename... Inserts> struct MoveEnd {
    BfRc rc;
    Message<Inserts...> message;
};
template <typename... Inserts, std::size_t count>
Message<Inserts...> bfMessageOf(BfRc rc, const MoveEnd<Inserts...> (&ends)[count], Message<Inserts...> otherwise)
{
    for (const MoveEnd<Inserts...>& end : ends)
        if (end.rc == rc) return end.message;
    return otherwise;
}
bool bfConcernsOnlySomeFiles(BfRc rc);  // true: the other bitfiles can still be moved
Message<Text> bfMessageOfMove(BfRc rc); // its insert is the volume from which data was to be moved

std::string bfDiskVolumeOf(std::int32_t pool, std::uint64_t bitfile); // the volume with the bitfile's first segment

// Adds a row to the activity summary.
void bfSummarizeMove(const char* activity, const std::string& entity, const Date& started, ProcessNumber process,
                     const MoveFigures& figures, BfRc result);

// Finds the filespaces that clients are restoring, or whose restore can be continued. Their data must stay where it is.
class RestoredFilespaces
{
public:
    explicit RestoredFilespaces(OutStreamDesc* out) : out(out) {}
    void begin(const std::string& newVolume);
    bool has(TmTxnDesc* txn, const BfContent& bitfile);
    // The result of a move that has left out these filespaces. `rc`: the result for all other files.
    BfRc resultOf(BfRc rc) const { return rc || !hasSome ? rc : bfLockConflict; }

private:
    OutStreamDesc* const out;
    std::string volume{};
    std::map<std::pair<std::uint32_t, std::uint32_t>, bool> known{};
    bool hasSome = false;
};

class MoveProcess : public ProcStatus
{
public:
    MoveProcess() { countsItems = countsBytes = true; }
    void cancel() override { session.cancel(); }

protected:
    // Moves one batch after another until choose() finds nothing. If bitfiles could not be moved, the result tells why.
    [[nodiscard]] BfRc moveAll();
    [[nodiscard]] virtual BfRc choose(MoveBatch& batch) = 0; // fills the next batch; bfNotFound: nothing is left
    virtual void tellDamaged(const ImObjectNames& object, std::uint64_t bitfile) = 0;

    bool isPassedOver(std::uint64_t bitfile) const { return passedOver.count(bitfile) > 0; }
    const std::set<std::uint64_t>& unmovableBitfiles() const { return passedOver; }
    // Chooses from what is left on a volume, and deletes cached copies there.
    [[nodiscard]] BfRc chooseFrom(const PoolVolume& volume, MoveBatch& batch);
    // Collects bitfiles that were found on a volume; choosePlanned() then takes them in the best order for the target.
    // plan() returns false when the plan is full.
    void beginPlan(TmTxnDesc* txn, std::int32_t target);
    [[nodiscard]] bool plan(TmTxnDesc* txn, const BfContent& bitfile);
    virtual bool mayMove(TmTxnDesc* /*txn*/, const BfContent& /*bitfile*/) { return true; }
    // Moves data of several volumes in one transaction. `sources` gets each volume's part. False: nothing was moved.
    // In both cases the caller must then call moveAll() for each volume, which moves the rest and reports problems.
    [[nodiscard]] bool moveInOneTransaction(MoveBatch& batch, std::vector<TransferWork>& sources);
    // Moves all that the plan has, volume by volume. choose() must use choosePlanned().
    [[nodiscard]] BfRc movePlanned(RestorePlan& plan);
    [[nodiscard]] BfRc choosePlanned(MoveBatch& batch);
    // Makes the plan and moves all that it has. Calls tellDamaged() for files without another readable copy.
    [[nodiscard]] BfRc moveOffsite(RestorePlan& plan);
    // Deletes cached copies. Those that are still needed stay.
    [[nodiscard]] BfRc deleteCached(std::int32_t pool, std::span<const std::uint64_t> bitfiles);
    std::string currentSize() const; // of the bitfile being moved

    MoveFigures figures() const // after the end of the process
    {
        return {.files = items, .bytes = bytes, .badFiles = badFiles, .badBytes = badBytes, .waitedNs = done.waitedNs};
    }
    // Whether bitfiles could not be moved since the last call because they were in use.
    bool hadConflicts() { return std::exchange(isContended, false); }

    std::atomic<std::uint64_t> badFiles{0}, badBytes{0}, rebuilt{0};
    TransferWork done; // to be read after the end of the process

private:
    [[nodiscard]] BfRc moveInTime(MoveBatch& batch);
    [[nodiscard]] BfRc move(MoveBatch& batch);
    [[nodiscard]] BfRc copy(BfMover& mover, const MoveItem& item);
    void count(const BfMoved& moved);
    void noteRefusal(std::uint64_t bitfile, BfRc why);
    void noteUnread(const BfUnread& one);
    void noteDamaged(const MoveItem& item);

    BfSession session;
    std::vector<MoveItem> planned;
    std::size_t place = 0;
    std::uint32_t plannedVolume = 0;
    std::optional<BfClusters> clusters;
    std::set<std::uint64_t> passedOver;
    std::map<std::uint64_t, int> conflicts; // how often a bitfile was in use
    bool isContended = false;
    BfRc refusal = bfOk; // the last reason, other than damage, why a bitfile could not be moved
    std::atomic<std::uint64_t> current{0};
};
