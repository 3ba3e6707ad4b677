// A storage agent's record of a transaction.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "db/tbopen.h"
#include "lanfree/dbsession.h"
#include "lanfree/remote.h"
#include "platform/rwlatch.h"
#include "session/tableop.h"
#include "session/verbs/verb.h"

struct TableQuestion {
    VerbBuilder verb;
    int times = 1;
};

struct RemoteTxn final : TmParticipant {
    explicit RemoteTxn(TmTxnDesc* txn) : tid(txn), index(tmGetTmIndex(txn)) {}

    TmTxnDesc* const tid;
    const std::uint64_t index; // the number of the transaction on the server
    PkRwLatch latch;

    // Queues an operation. A full batch goes out at once.
    [[nodiscard]] TbRc queue(VerbBuilder& operation) REQUIRES(latch);
    [[nodiscard]] TbRc flush() REQUIRES(latch); // returns when the server has carried out all queued operations
    void discard() REQUIRES(latch);             // drops the queued operations of a transaction that will be undone
    // Sends queued operations and questions in one round trip. `take` gets the answers, in the order of the questions.
    using TakeAnswer = std::function<void(const Verb& answer)>;
    [[nodiscard]] TbRc ask(std::span<TableQuestion> questions, const TakeAnswer& take) REQUIRES(latch);

    TbRc failure GUARDED_BY(latch) = tbOk; // if set, all later operations return it, and the transaction must be undone
    std::vector<std::unique_ptr<TbHandle>> tables GUARDED_BY(latch); // in the order in which the server opens them
    TbOpenTables reusable GUARDED_BY(latch);
    std::size_t opened GUARDED_BY(latch) = 0;
    std::uint64_t changes GUARDED_BY(latch) = 0;

private:
    TbRc fail(TbRc rc) REQUIRES(latch);
    TbRc lose() REQUIRES(latch);
    [[nodiscard]] TbRc sendQueued() REQUIRES(latch);
    [[nodiscard]] TbRc settle() REQUIRES(latch);
    bool hasOpened(const Verb& answer) REQUIRES(latch);

    std::optional<VerbBuilder> batch GUARDED_BY(latch);
    std::size_t batchSize GUARDED_BY(latch) = 0;
    std::uint16_t queued GUARDED_BY(latch) = 0;
    std::optional<DbExchange> server GUARDED_BY(latch); // the session from which answers are still to come
    std::uint16_t sent GUARDED_BY(latch) = 0;           // operations of the batch that is on its way
};
RemoteTxn* lfRemoteTxn(const TmTxnDesc* txn); // null: the transaction has not used a table yet
RemoteTxn* lfJoinRemoteTxn(TmTxnDesc* txn);

void lfForgetTables();    // forgets how many columns the server's tables have
void lfForgetReadAhead(); // forgets the rows that this thread's scans have read ahead
