// The SHOW commands for transactions and locks. They write nothing while they hold the mutex.
#include "db/tm_private.h"
#include "kernel/check.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "output/format.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "platform/timedlock.h"

// The attribute lets the compiler check the values against the format: the format is argument 2,
// the values start at 3. Strings must therefore be passed with c_str().
__attribute__((format(printf, 2, 3))) static void add(std::string& text, const char* format, ...)
{
    std::va_list values;
    va_start(values, format);
    text += strFormatList(format, values);
    va_end(values);
}

static const char* flag(bool value) { return value ? "True" : "False"; }
// The start must come from the same monotonic clock, as sinceNs of holders and waits does. A
// difference of 1,500,000,000 ns gives 1.5.
static double secondsSince(std::uint64_t ns) { return static_cast<double>(clockMonotonicNs() - ns) / 1e9; }

std::string tmTypeText(const LockName& lock)
{
    return "Type=" + std::to_string(static_cast<std::uint32_t>(lock.type)) + "(" + tmLockTypeName(lock.type) +
           "), NameSpace=" + std::to_string(lock.nameSpace);
}

std::string tmKeyText(std::string_view key)
{
    // One byte outside printable ASCII turns the whole key into hexadecimal: the bytes 41 0A are
    // shown as 0x410a. An empty key stays empty.
    if (std::all_of(key.begin(), key.end(), [](char c) { return c >= ' ' && c <= '~'; })) return std::string(key);
    return "0x" + strLower(strToHex(key));
}

const char* tmParticipantName(int part)
{
    // The position is the number of the participant, so the order must not change. Numbers without
    // a name, like those out of range, give "Unknown".
    static constexpr const char* names[tmPartCount] = {"DB",  "IM",    "BF",  "SS",    "ADM", "CS",
                                                       "MMS", nullptr, "DRM", nullptr, "NA"};
    return part >= 0 && part < tmPartCount && names[part] ? names[part] : "Unknown";
}

std::string tmOwnerText(const TmTxnDesc& txn)
{
    // A process takes precedence over a session; the thread's number is used when both are 0.
    if (txn.owner.process) return "Process " + std::to_string(txn.owner.process);
    if (txn.owner.session) return "Session " + std::to_string(txn.owner.session);
    return "Thread " + std::to_string(txn.threadId);
}

// Writes a description made under the mutex.
static void show(OutStreamDesc* out, std::string (*describe)())
{
    // This text remains if the mutex is not obtained in time, so the command gives an answer even
    // when a thread hangs while holding it. The lock's scope ends with the if statement, so the
    // output is written without the mutex.
    std::string text = "The transactions cannot be shown: a thread does not give their mutex back.\n";
    if (const TimedLock lock(tmMutex); lock) text = describe();
    outWriteText(out, text);
}

// ---- Transactions --------------------------------------------------------------------------------------------------

static std::string describeLocksOf(const TmTxnDesc& txn) REQUIRES(tmMutex)
{
    std::string text = "  Locks held by Tsn=" + tmFormatTsn(txn.tsn) + " :\n";
    // A lock lists the holders of several transactions, so the entry of this one has to be picked
    // out. SummMode covers the modes of all holders, Mode is what this transaction has.
    for (const TmLockDesc* const lock : txn.locks) {
        for (const LockHolder& holder : lock->holders) {
            if (holder.txn != &txn) continue;
            add(text, "    %s, SummMode=%s, Mode=%s, Key='%s'\n", tmTypeText(*lock->name).c_str(),
                tmLockModeName(tmSummaryMode(*lock)), tmLockModeName(holder.mode), tmKeyText(lock->name->key).c_str());
        }
    }
    return text;
}

static void describeTxn(std::string& text, const TmTxnDesc& txn) REQUIRES(tmMutex)
{
    const auto parts =
        std::count_if(txn.parts.begin(), txn.parts.end(), [](const TxnPart& p) { return p.record != nullptr; });
    add(text, "Tsn=%s, Resurrected=%s, InFlight=%s\n", tmFormatTsn(txn.tsn).c_str(), flag(txn.resurrected),
        flag(txn.state == TxnState::open));
    add(text, "  Owner=%s, Timestamp=%s, Creator=%s(%d)\n", tmOwnerText(txn).c_str(), dateTimeStr(txn.started).c_str(),
        txn.creator.file, txn.creator.line);
    add(text, "  Participants=%d\n", static_cast<int>(parts));
    // The 64 bits of tmidx are shown as two halves, the upper one first: 0x100000002 appears as "1
    // 2".
    add(text, "  EndInFlight %s, endThreadId %d, tmidx %u %u, mustAbort %s.\n", flag(txn.state != TxnState::open),
        txn.endThreadId, static_cast<unsigned>(txn.tmidx >> 32), static_cast<unsigned>(txn.tmidx), flag(txn.mustAbort));
    for (int part = 0; part < tmPartCount; part++)
        if (txn.parts[part].record)
            add(text, "    Participant %s: voteReceived=%s\n", tmParticipantName(part), flag(txn.parts[part].isAsked));
    if (!txn.locks.empty()) text += describeLocksOf(txn);
}

static std::string describeTxns() REQUIRES(tmMutex)
{
    std::string text = "\nTransaction table contents (transactions=" + std::to_string(TMV->txns.size()) + "):\n";
    // The map is sorted by number, so the oldest transaction comes first.
    for (const auto& [tsn, txn] : TMV->txns) describeTxn(text, *txn);
    if (TMV->txns.empty()) text += "  *** no transactions found ***\n";
    return text;
}

void tmShowTxnTable(OutStreamDesc* out) { show(out, describeTxns); }

static std::string describeOwnTxns() REQUIRES(tmMutex)
{
    std::string text;
    for (const auto& [tsn, txn] : TMV->txns)
        if (tmIsOfThread(*txn)) describeTxn(text, *txn);
    return text.empty() ? "The thread has no transaction.\n" : "Transactions of the thread or its session:\n" + text;
}

static void tmContextReport(OutStreamDesc* out)
{
    // The report is registered before the transaction manager is set up, so it can be called while
    // there is no TMV.
    if (TMV) show(out, describeOwnTxns);
}
// The variable exists for its initializer: the call registers the report during static
// initialization, and the comma operator then supplies the value true.
static const bool isReported = (pkAtLogicAbort(tmContextReport), true);

void tmShowStats(OutStreamDesc* out)
{
    // The statistics are copied under the mutex and formatted from the copy, so the output does
    // not hold up transactions. Unlike show, this waits for the mutex without a limit.
    Statistics durations;
    {
        const Locked lock(tmMutex);
        durations = TMV->durations;
    }
    outWriteText(out, "\nTransaction manager statistics:\n\nLocal transaction duration (ms):\n");
    outShowStats(out, durations);
}

static std::string describeGlobals() REQUIRES(tmMutex)
{
    std::string text = "\nTransaction Manager Global Variables:\n\n";
    add(text, "  localNodeId=0, restartLatched=%d, lastTsn=%s\n  txnCount=%zu, lockCount=%zu, lockHashSlots=%zu\n",
        TMV->restartLatched, tmFormatTsn({0, TMV->lastNumber}).c_str(), TMV->txns.size(), TMV->locks.size(),
        TMV->locks.bucket_count());
    // The values come from memory and not from the volumes. The version and length are fixed text
    // that must match what writeRecord stores. While a new record is being written, the number is
    // still that of the previous one.
    if (!TMV->remote)
        add(text, "\nTransaction Manager Restart Record:\n\n  versId=1, recLen=48, hwmTsn=%s\n",
            tmFormatTsn({0, TMV->coveredNumber}).c_str());
    return text;
}

void tmShowGlobals(OutStreamDesc* out) { show(out, describeGlobals); }

// ---- Locks ---------------------------------------------------------------------------------------------------------

static void describeLock(std::string& text, const TmLockDesc& lock) REQUIRES(tmMutex)
{
    add(text, "LockDesc: %s, SummMode=%s, Key='%s'\n", tmTypeText(*lock.name).c_str(),
        tmLockModeName(tmSummaryMode(lock)), tmKeyText(lock.name->key).c_str());
    // The times run from the first grant to the transaction; repeated requests do not restart
    // them.
    for (const LockHolder& holder : lock.holders)
        add(text, "  Holder: (%s:%d %s) Tsn=%s, Mode=%s, held for %0.3f sec so far\n", holder.requester.file,
            holder.requester.line, tmOwnerText(*holder.txn).c_str(), tmFormatTsn(holder.txn->tsn).c_str(),
            tmLockModeName(holder.mode), secondsSince(holder.sinceNs));
    for (const LockWait* const wait : lock.waits)
        add(text, "  Waiter: (%s:%d %s) Tsn=%s, Mode=%s, waiting for %0.3f sec so far\n", wait->requester.file,
            wait->requester.line, tmOwnerText(*wait->txn).c_str(), tmFormatTsn(wait->txn->tsn).c_str(),
            tmLockModeName(wait->mode), secondsSince(wait->sinceNs));
}

static std::string describeLocks() REQUIRES(tmMutex)
{
    std::string text;
    add(text, "\nLock hash table contents (slots=%zu):\n", TMV->locks.bucket_count());
    // Walks the table slot by slot to show how the locks are spread. The slots stay as they are
    // because the mutex keeps others from inserting, which could rehash the table.
    for (std::size_t slot = 0; slot < TMV->locks.bucket_count(); slot++) {
        if (TMV->locks.bucket_size(slot) > 0) add(text, "slot -> %zu:\n", slot);
        for (auto at = TMV->locks.begin(slot); at != TMV->locks.end(slot); ++at) describeLock(text, at->second);
    }
    if (TMV->locks.empty()) text += "  *** no locks found ***\n";
    return text;
}

void tmShowLocks(OutStreamDesc* out) { show(out, describeLocks); }

static std::string describeDeadlock(const Deadlock& deadlock) REQUIRES(tmMutex)
{
    if (deadlock.empty()) return "No deadlocks found.\n";
    std::string text = "A Deadlock was found:\n";
    for (std::size_t i = 0; i < deadlock.size(); i++) {
        const LockWait& wait = *deadlock[i];
        // The cycle is ordered so that each wait is blocked by the transaction of the next one.
        // The remainder leads from the last back to the first: with 3 waits, index 2 gives 3 % 3 =
        // 0.
        const TmTxnDesc* const blocker = deadlock[(i + 1) % deadlock.size()]->txn;
        add(text, "Transaction %s.\n  Waiting for Lock mode %s on: %s, Key='%s'\n", tmFormatTsn(wait.txn->tsn).c_str(),
            tmLockModeName(wait.mode), tmTypeText(*wait.lock->name).c_str(), tmKeyText(wait.lock->name->key).c_str());
        const auto& holders = wait.lock->holders;
        // The blocker need not be among the holders, since a request also waits for those queued
        // before it.
        const auto holder =
            std::find_if(holders.begin(), holders.end(), [&](const auto& h) { return h.txn == blocker; });
        if (holder == holders.end())
            add(text, "  Transaction %s waits for it before.\n", tmFormatTsn(blocker->tsn).c_str());
        else
            add(text, "  Held by transaction %s in mode %s.\n", tmFormatTsn(blocker->tsn).c_str(),
                tmLockModeName(holder->mode));
    }
    return text;
}

void tmShowDeadlocks(OutStreamDesc* out, bool resolve)
{
    std::string text;
    {
        const Locked lock(tmMutex);
        const Deadlock deadlock = tmFindDeadlock();
        // The description must be made before the deadlock is resolved: that ends a wait and
        // releases the mutex, after which the pointers in the cycle may be invalid. One call shows
        // and resolves at most one deadlock, so further ones need another call.
        text = describeDeadlock(deadlock);
        if (resolve && !deadlock.empty()) tmResolveDeadlock(deadlock);
    }
    outWriteText(out, text);
}
