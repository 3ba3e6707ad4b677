// What the agent's side of tables and of transactions share: one record for each transaction.
#pragma once

#include <atomic>
#include <optional>
#include <vector>

#include "db/tb.h"
#include "lanfree/smremote.h"
#include "platform/rwlatch.h"
#include "session/tableop.h"
#include "session/verb.h"

class DbExchange;

struct RemoteTxn final : tmParticipant {
    explicit RemoteTxn(std::uint64_t index) : index(index) {}

    const std::uint64_t index; // of the server's transaction
    pkRwLatch latch;           // for everything below

    [[nodiscard]] TbRc flush() REQUIRES(latch); // sends what is queued
    [[nodiscard]] TbRc queue(VerbBuilder& operation) REQUIRES(latch);
    TbRc fail(TbRc rc) REQUIRES(latch); // it can only be undone now; what every later operation answers

    TbRc failure GUARDED_BY(latch) = tbOk;
    std::vector<std::unique_ptr<tbHandle>> tables GUARDED_BY(latch);

private:
    std::optional<VerbBuilder> batch GUARDED_BY(latch);
    std::size_t batchSize GUARDED_BY(latch) = 0;
    std::uint16_t queued GUARDED_BY(latch) = 0;
};
RemoteTxn* smRemoteTxn(const tmTxnDesc* txn); // null: it has not used a table yet
RemoteTxn* smJoinRemoteTxn(tmTxnDesc* txn);

class SCOPED_CAPABILITY RemoteWork
{
public:
    explicit RemoteWork(RemoteTxn& txn) ACQUIRE(txn.latch) : latch(txn.latch) { latch.acquire(); }
    ~RemoteWork() RELEASE() { latch.release(); }
    RemoteWork(const RemoteWork&) = delete;
    RemoteWork& operator=(const RemoteWork&) = delete;

private:
    pkRwLatch& latch;
};

Verb smAskTable(DbExchange& exchange, VerbBuilder& operation); // none: told, and the session is not used again
void smUseRemoteTables(bool isRemote);
