// A storage agent's record of a transaction: its tables, and the changes that wait to be sent.
#include "lanfree/remote_private.h"
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "session/verbs/verbs.h"

using namespace vb::TbOp;

RemoteTxn* lfRemoteTxn(const TmTxnDesc* txn) { return dynamic_cast<RemoteTxn*>(tmGetAnchor(tmPartDb, txn)); }

RemoteTxn* lfJoinRemoteTxn(TmTxnDesc* txn)
{
    if (RemoteTxn* const joined = lfRemoteTxn(txn)) return joined;
    static PkMutex joining{"joining at the server"}; // several threads may begin to work for a transaction at once
    const Locked lock(joining);
    if (RemoteTxn* const joined = lfRemoteTxn(txn)) return joined;
    auto record = std::make_unique<RemoteTxn>(txn);
    RemoteTxn* const result = record.get();
    return tmAddParticipant(tmPartDb, txn, std::move(record)) == tmOk ? result : nullptr;
}

TbRc RemoteTxn::fail(TbRc rc)
{
    if (!failure) failure = rc == tbNoDbSpace || rc == tbNoLogSpace ? rc : tbNoSession;
    server.reset();
    lfForgetTables(); // the next answer may come from another version of the server
    return failure;
}

TbRc RemoteTxn::lose()
{
    if (*server) outMsgf(DBCLIENT_COMM_FAILURE);
    fail(tbBadHandle);
    return tbBadHandle;
}

// Checks that the tables opened in a batch have the expected numbers of columns.
bool RemoteTxn::hasOpened(const Verb& answer)
{
    constexpr std::size_t answerSize = 70;
    std::span<std::byte> rest = answer[vb::TbBatchOp::verbs];
    for (; rest.size() >= answerSize; rest = rest.subspan(answerSize)) {
        const Verb verb(rest.first(answerSize));
        if (verb[operation] != static_cast<std::uint8_t>(TableOp::open)) continue;
        if (opened == tables.size()) return false;
        const TbHandle::Counts expected = tables[opened++]->counts();
        if (verb[handle] != opened || verb[columns] != expected.columns || verb[keyColumns] != expected.keyColumns)
            return false;
    }
    return true;
}

// Receives the answer to the batch that is on its way.
TbRc RemoteTxn::settle()
{
    if (failure || sent == 0) return failure;
    const Verb answer = server->receive(VB_TbBatchOp);
    if (!answer) return lose();
    const bool isWhole = answer[vb::TbBatchOp::count] == std::exchange(sent, 0);
    TbRc rc = isWhole ? static_cast<TbCode>(answer[vb::TbBatchOp::rc]) : tbBadHandle;
    if (!rc && !hasOpened(answer)) rc = tbBadHandle;
    TRACE(DBNETDB, "Changes of transaction %llu were made, result %d", static_cast<unsigned long long>(index), rc.code);
    return rc ? fail(rc) : tbOk;
}

// Sends the queued operations, one batch at a time: otherwise the server could block on answers that are not read.
TbRc RemoteTxn::sendQueued()
{
    if (const TbRc rc = settle()) return rc;
    if (queued == 0) return tbOk;
    if (!server) server.emplace();
    batch->set(vb::TbBatchOp::version, 2).set(vb::TbBatchOp::count, queued);
    const bool isSent = server->send(*batch) && server->flush();
    sent = queued;
    batch.reset();
    batchSize = queued = 0;
    return isSent ? tbOk : lose();
}

TbRc RemoteTxn::flush()
{
    if (const TbRc rc = sendQueued()) return rc;
    if (const TbRc rc = settle()) return rc;
    server.reset();
    return tbOk;
}

void RemoteTxn::discard()
{
    batch.reset();
    batchSize = queued = sent = 0;
    server.reset();
}

TbRc RemoteTxn::queue(VerbBuilder& operation)
{
    constexpr std::size_t fullBatch = 16 * 1024;
    if (failure) return failure;
    const std::span<std::byte> bytes = operation.finish();
    if (!batch) batch.emplace(VB_TbBatchOp);
    batch->set(vb::TbBatchOp::verbs, bytes);
    batchSize += bytes.size();
    queued++;
    if (batchSize < fullBatch) return tbOk;
    if (const TbRc rc = sendQueued()) return rc;
    server->rest();
    return tbOk;
}

TbRc RemoteTxn::ask(std::span<TableQuestion> questions, const TakeAnswer& take)
{
    if (const TbRc rc = sendQueued()) return rc;
    if (!server) server.emplace();
    for (TableQuestion& question : questions)
        for (int i = 0; i < question.times; i++)
            if (!server->send(question.verb)) return lose();
    if (const TbRc rc = settle()) return rc;
    for (TableQuestion& question : questions) {
        const Verb asked(question.verb.finish());
        for (int i = 0; i < question.times; i++) {
            const Verb answer = server->receive(VB_TbOp);
            if (!answer || answer[txnIndex] != asked[txnIndex] || answer[operation] != asked[operation]) return lose();
            take(answer);
        }
    }
    server.reset();
    return tbOk;
}
