// All transactions of storage agents end in one routine. The first caller marks the transaction, so that no further
// verb finds it.
#include "peers/agenttxns.h"

#include <functional>
#include <unordered_map>
#include <vector>

#include "command/operands.h"
#include "output/format.h"
#include "output/stream.h"
#include "output/trace.h"
#include "platform/mutex.h"
#include "platform/rwlatch.h"
#include "session/resourcewait.h"
#include "session/smmonitor.h"

// Keeps a table of the transactions that agents have open, found by index, and counts the verbs at
// work in each. A verb holds a StaTxn, which raises the count and pauses the wait for the agent's
// next verb; the last one to leave restarts that wait. An end marks the entry, lets the count fall
// to zero, then commits or aborts and removes the entry. The aborts for one agent, for the halt
// and from the monitor pass pick entries by a condition and go the same way.
struct StaTxnEntry {
    StaTxnEntry(std::string agent, TmTxnDesc* txn);

    const std::string agent;
    TmTxnDesc* const txn;
    const std::uint64_t index;
    const Date begun = localDate();
    std::optional<ResourceWait> wait; // while no verb works in the transaction: the wait for the agent's next verb

    int uses = 0;          // guarded by the mutex of `entries`
    bool isEnding = false; // guarded by the same mutex

    PkRwLatch latch; // for the tables and all work with them
    std::vector<StaTable> tables GUARDED_BY(latch);
};
using Entry = std::shared_ptr<StaTxnEntry>;

static PkMutex mutex{"transactions of agents"};
static std::unordered_map<std::uint64_t, Entry> entries GUARDED_BY(mutex);
static PkCondition changed;

// ---- Use -----------------------------------------------------------------------------------------------------------

static Entry find(const std::string& agent, std::uint64_t index) REQUIRES(mutex)
{
    const auto at = entries.find(index);
    const bool isFound = at != entries.end() && at->second->agent == agent && !at->second->isEnding;
    return isFound ? at->second : nullptr;
}

StaTxn::StaTxn(const std::string& agent, std::uint64_t index)
{
    {
        const Locked lock(mutex);
        entry = find(agent, index);
        // Only the step from 0 to 1 pauses the wait; a second verb in the same transaction finds
        // it paused already.
        if (entry && entry->uses++ == 0) entry->wait->pause();
    }
    if (!entry) TRACE(DBNETDB, "%s has no transaction %llu\n", agent.c_str(), static_cast<unsigned long long>(index));
}

StaTxn::~StaTxn()
{
    // Empty after a failed lookup, a default construction or a move: there is no use to give back.
    if (!entry) return;
    const Locked lock(mutex);
    if (--entry->uses > 0) return;
    entry->wait->restart();
    if (entry->isEnding) changed.broadcast();
}

StaTxn& StaTxn::operator=(StaTxn&& other)
{
    // The old entry goes to `other`, whose destructor gives up its use. Overwriting the pointer
    // would lose the entry without lowering its count, and its end would wait forever.
    std::swap(entry, other.entry);
    return *this;
}

StaTxn::operator TmTxnDesc*() const { return entry->txn; }

bool StaTxn::is(std::uint64_t index) const { return entry && entry->index == index; }

// The txn must test true, since the latch is reached through its entry. The copied pointer keeps
// entry and latch alive until the release.
StaTables::StaTables(const StaTxn& txn) NO_THREAD_SAFETY_ANALYSIS : entry(txn.entry) { entry->latch.acquire(); }
StaTables::~StaTables() NO_THREAD_SAFETY_ANALYSIS { entry->latch.release(); }

std::uint32_t StaTables::add(const StaTable& table) NO_THREAD_SAFETY_ANALYSIS
{
    entry->tables.push_back(table);
    return static_cast<std::uint32_t>(entry->tables.size());
}

const StaTable* StaTables::find(std::uint32_t number) const NO_THREAD_SAFETY_ANALYSIS
{
    // Numbers start at 1: with two tables, 1 and 2 are found, while 0 and 3 give null. The pointer
    // leads into the vector, so a later add() can make it invalid.
    return number > 0 && number <= entry->tables.size() ? &entry->tables[number - 1] : nullptr;
}

// ---- Begin and end -------------------------------------------------------------------------------------------------

static ResourceWaiter waiterOf(const StaTxnEntry& entry)
{
    // Captures agent and index, not the shared entry: the entry owns this callback through its
    // wait and would otherwise keep itself alive.
    const auto abort = [agent = entry.agent, index = entry.index] { peerEndStaTxn(agent, index, false); };
    return {.kind = WaitKind::agentTxn, .agent = entry.agent, .txn = tmGetTsn(entry.txn), .abort = abort};
}

// waiterOf() reads agent, txn and index from the half-built object, so these must stay declared
// before `wait`.
StaTxnEntry::StaTxnEntry(std::string agent, TmTxnDesc* txn)
    : agent(std::move(agent)), txn(txn), index(tmGetTmIndex(txn)), wait(std::in_place, waiterOf(*this))
{
}

TmRc peerBeginStaTxn(const std::string& agent, std::uint64_t& index)
{
    TmTxnDesc* txn;
    if (const TmRc rc = tmBegin(HERE, txn)) return rc;
    const auto entry = std::make_shared<StaTxnEntry>(agent, txn);
    index = entry->index;
    const Locked lock(mutex);
    entries.emplace(index, entry);
    return tmOk;
}

// Waits for the verbs that work in the transaction. Aborts their waits for locks repeatedly.
static void awaitVerbsInTxn(StaTxnEntry& entry)
{
    constexpr std::uint32_t lookAgainMs = 50;
    const Locked lock(mutex);
    while (entry.uses > 0) {
        {
            // Verbs need the mutex to leave the transaction, so it is free during this call.
            const Unlocked unlocked(mutex);
            tmLockAbort(tmGetTsn(entry.txn));
        }
        // The count may have reached 0 while the mutex was free, and that broadcast is gone, hence
        // the second test. The time limit brings the loop back to abort lock waits that began
        // after the last call.
        if (entry.uses > 0) (void)changed.waitFor(mutex, lookAgainMs);
    }
}

// The caller must not hold a StaTxn for this transaction, or it waits for its own use to end.
std::optional<TmRc> peerEndStaTxn(const std::string& agent, std::uint64_t index, bool commits)
{
    Entry entry;
    {
        const Locked lock(mutex);
        entry = find(agent, index);
        if (!entry) return {};
        entry->isEnding = true;
    }
    if (!commits) tmCondemn(entry->txn); // operations that still work in the transaction are stopped
    awaitVerbsInTxn(*entry);
    TmRc rc = tmOk;
    if (commits)
        rc = tmEnd(entry->txn);
    else
        tmAbort(entry->txn);
    const Locked lock(mutex);
    // Erased only after the end or abort, because abortAll() waits as long as it finds the entry
    // here.
    entries.erase(index);
    changed.broadcast();
    return rc;
}

using Condition = std::function<bool(const StaTxnEntry&)>;

static Entry findAny(const Condition& isMeant) REQUIRES(mutex)
{
    for (const auto& [index, entry] : entries)
        if (isMeant(*entry)) return entry;
    return nullptr;
}

// Transactions that fit are undone. If another thread is already ending one, this waits for its end.
static void abortAll(const Condition& isMeant)
{
    // Searches anew each round, since the table can change while the mutex is free. With two
    // fitting entries and no other thread at work, the third round finds none and returns.
    for (;;) {
        Entry entry;
        {
            const Locked lock(mutex);
            while ((entry = findAny(isMeant)) && entry->isEnding) changed.wait(mutex);
        }
        if (!entry) return;
        (void)peerEndStaTxn(entry->agent, entry->index, false);
    }
}

void peerAbortStaTxns(const std::string& agent, Date begunUntil)
{
    abortAll([&](const StaTxnEntry& entry) { return entry.agent == agent && entry.begun <= begunUntil; });
}

void peerAbortAllStaTxns()
{
    abortAll([](const StaTxnEntry&) { return true; });
}

// Ends the transactions that can only be undone, and in which no verb works.
static void abortCondemned()
{
    // Entries that are already ending do not fit, so this never waits for another thread's end. A
    // verb may still enter before the mark is set; the end then waits for it.
    abortAll([](const StaTxnEntry& entry) { return !entry.isEnding && entry.uses == 0 && tmIsCondemned(entry.txn); });
}
static const bool isLookedAfter = (smAtMonitorPass(abortCondemned), true);

// ---- Display -------------------------------------------------------------------------------------------------------

static void smStaCacheShow(OutStreamDesc* out)
{
    // Copies the pointers so that the output runs without the mutex; an entry that ends meanwhile
    // stays readable.
    std::vector<Entry> all;
    {
        const Locked lock(mutex);
        for (const auto& [index, entry] : entries) all.push_back(entry);
    }
    if (all.empty()) outPrintf(out, "No storage agent has a transaction open.~");
    for (const Entry& entry : all)
        outPrintf(out, "Storage agent %s, transaction %llu, begun %s.~", entry->agent.c_str(),
                  static_cast<unsigned long long>(entry->index), dateTimeStr(entry->begun).c_str());
}

static AdmRc showTxns(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    smStaCacheShow(cmd.out);
    return RC_OK;
}

static const AdmCommands commands{{"SHOW STACACHE", showTxns}};
