// What a restore has to do: for each copy volume the bitfiles that are read from there, in the order in which they lie
// on it. So each one is mounted once, by one process. Offsite volumes are emptied by such a plan, too.
#pragma once

#include <map>
#include <set>
#include <utility>
#include <vector>

#include "kernel/message.h"
#include "movement/moveprocess.h"
#include "platform/mutex.h"

class outStreamDesc;

// By its name, if it is still there.
void BfTellVolume(tmTxnDesc* txn, outStreamDesc* out, Message<Text> message, std::uint32_t volume);
// Those that must be read for what lies on this one.
void BfTellSpanningVolumes(outStreamDesc* out, Message<Text> message, std::uint32_t volume);

bool BfIsVolumeEmpty(std::uint32_t volume); // also when it is gone

struct RestoreTotals {
    MoveFigures figures{};               // of all that can be restored; the bad ones cannot
    std::vector<MoveItem> bad{};         // these
    std::vector<std::uint64_t> cached{}; // copies that nobody needs back
};

struct PlanMessages { // of the volumes that are read
    Message<Text> required, unavailable;
};

class RestorePlan
{
public:
    RestorePlan(std::int32_t pool, std::int32_t target, const BfLost& lost, bool takesDamaged, PlanMessages messages,
                outStreamDesc* out)
        : pool(pool), target(target), lost(lost), takesDamaged(takesDamaged), messages(messages), out(out)
    {
    }
    // The first process makes it, the others wait for that. The volumes that are needed are told.
    [[nodiscard]] BfRc make(const procStatus& process);
    bool isMade() const { return hasEnded; }
    RestoreTotals takeTotals(); // for the first one that asks
    bool next(std::vector<MoveItem>& wanted);
    BfVolumes unrestorable() const; // that have something of which there is no copy
    BfVolumes damaged() const;      // on which something damaged was found

private:
    struct PlannedItem {
        BfOrder order{};
        MoveItem item{};
    };
    struct Content { // changed by the process that makes it; afterwards guarded
        std::map<std::uint32_t, std::vector<PlannedItem>> jobs{}; // by copy volume; 0: it is not known yet
        RestoreTotals totals{};
        BfVolumes unrestorable{}, damaged{};
        std::map<std::uint32_t, bool> sources{}; // whether they can be read
        std::set<std::uint64_t> seen{};          // bitfiles
        std::optional<BfClusters> clusters{};    // of the target
    };
    BfRc fill(const procStatus& process, Content& content) const;
    BfRc add(tmTxnDesc* txn, std::uint64_t id, bool isDamaged, Content& content) const;
    bool canRead(tmTxnDesc* txn, const BfVolumes& volumes, Content& content) const;

    const std::int32_t pool, target;
    const BfLost& lost;
    const bool takesDamaged; // also what is damaged on other volumes
    const PlanMessages messages;
    outStreamDesc* const out;

    mutable pkMutex mutex{"plan of a restore"};
    pkCondition changed;
    bool isBeingMade GUARDED_BY(mutex) = false;
    std::atomic<bool> hasEnded{false};
    Content made GUARDED_BY(mutex){};
};
