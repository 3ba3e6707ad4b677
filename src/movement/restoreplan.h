// The plan of a restore: for each copy volume the bitfiles that are read from it, in the order in which they lie on it.
#pragma once

#include <map>
#include <set>
#include <vector>

#include "kernel/message.h"
#include "movement/moveprocess.h"
#include "platform/mutex.h"

class OutStreamDesc;

// Issues the message with the volume's name, if the volume still exists.
void bfTellVolume(TmTxnDesc* txn, OutStreamDesc* out, Message<Text> message, std::uint32_t volume);
// Issues the message for each other volume on which files of this one begin or continue.
void bfTellSpanningVolumes(OutStreamDesc* out, Message<Text> message, std::uint32_t volume);

bool bfIsVolumeEmpty(std::uint32_t volume); // true also when the volume no longer exists

struct RestoreTotals {
    MoveFigures figures{}; // of all bitfiles that can be restored, and of the bad ones
    std::vector<MoveItem> bad{};
    std::vector<std::uint64_t> cached{}; // cached copies that need not be restored
};

struct PlanMessages { // about the volumes with the copies
    Message<Text> required, unavailable;
};

class RestorePlan
{
public:
    RestorePlan(std::int32_t pool, std::int32_t target, const BfLost& lost, bool takesDamaged, PlanMessages messages,
                OutStreamDesc* out)
        : pool(pool), target(target), lost(lost), takesDamaged(takesDamaged), messages(messages), out(out)
    {
    }
    // The first process makes the plan, and the others wait for it.
    [[nodiscard]] BfRc make(const ProcStatus& process);
    bool isMade() const { return hasEnded; }
    RestoreTotals takeTotals(); // the totals for the first caller; empty for all others
    bool next(std::vector<MoveItem>& wanted);
    void giveBack(const std::vector<MoveItem>& items); // another process goes on with them
    BfVolumes unrestorable() const;                    // volumes with bitfiles that cannot be restored
    BfVolumes damaged() const;                         // volumes with damaged bitfiles

private:
    struct PlannedItem {
        BfOrder order{};
        MoveItem item{};
    };
    struct Content { // filled by the process that makes the plan; guarded by `mutex` afterwards
        std::map<std::uint32_t, std::vector<PlannedItem>> jobs{}; // by copy volume; 0: not known yet
        RestoreTotals totals{};
        BfVolumes unrestorable{}, damaged{};
        std::map<std::uint32_t, bool> sources{}; // whether each volume can be read
        std::set<std::uint64_t> seen{};
        std::optional<BfClusters> clusters{};
    };
    BfRc fill(const ProcStatus& process, Content& content) const;
    BfRc add(TmTxnDesc* txn, std::uint64_t id, bool isDamaged, Content& content) const;
    bool canRead(TmTxnDesc* txn, const BfVolumes& volumes, Content& content) const;

    const std::int32_t pool, target;
    const BfLost& lost;
    const bool takesDamaged; // also damaged bitfiles on other volumes
    const PlanMessages messages;
    OutStreamDesc* const out;

    mutable PkMutex mutex{"plan of a restore"};
    PkCondition changed;
    bool isBeingMade GUARDED_BY(mutex) = false;
    std::atomic<bool> hasEnded{false};
    Content made GUARDED_BY(mutex){};
};
