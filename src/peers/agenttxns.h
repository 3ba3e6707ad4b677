// Transactions that storage agents have open here. Each lives on between the verbs that work in it.
//
//     const StaTxn txn(sess.id, verb[txnIndex]);
//     if (!txn) ...                        // this agent has no such transaction, or it is ending
//     tmLock(HERE, txn, ...)
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "db/tb.h"
#include "kernel/date.h"

struct StaTxnEntry;

class StaTxn // a verb at work in a transaction, which cannot end meanwhile
{
public:
    StaTxn() = default;
    StaTxn(const std::string& agent, std::uint64_t index);
    StaTxn(StaTxn&&) = default;
    StaTxn& operator=(StaTxn&&);
    ~StaTxn();

    explicit operator bool() const { return entry != nullptr; }
    operator TmTxnDesc*() const;
    bool is(std::uint64_t index) const;

private:
    friend class StaTables;
    std::shared_ptr<StaTxnEntry> entry;
};

struct StaTable {
    TbHandle* handle;
    std::string name;
};
class StaTables // a transaction's open tables; while this exists, other verbs wait for them
{
public:
    explicit StaTables(const StaTxn& txn);
    ~StaTables();
    StaTables(const StaTables&) = delete;
    StaTables& operator=(const StaTables&) = delete;

    std::uint32_t add(const StaTable& table); // the number by which the agent will name it
    const StaTable* find(std::uint32_t number) const;

private:
    const std::shared_ptr<StaTxnEntry> entry;
};

[[nodiscard]] TmRc peerBeginStaTxn(const std::string& agent, std::uint64_t& index);
// Ends a transaction after its running verbs, whose waits for locks fail. None: it is unknown, or ending already.
std::optional<TmRc> peerEndStaTxn(const std::string& agent, std::uint64_t index, bool commits);

void peerAbortStaTxns(const std::string& agent, Date begunUntil = foreverDate);
void peerAbortAllStaTxns(); // at the halt
