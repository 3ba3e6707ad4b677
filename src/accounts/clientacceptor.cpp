/*
 * Stores and reads the one row per node that tells where its acceptor listens. Both functions find
 * the row by kind and node, so a caller sets `node` and keeps the default kind.
 */
#include "accounts/clientacceptor.h"

#include "accounts/lock.h"

const Table<NodeAcceptor> nodeAcceptors{"Extended.Attrs",
                                        2,
                                        {&NodeAcceptor::kind, &NodeAcceptor::node, &NodeAcceptor::highAddress,
                                         &NodeAcceptor::lowAddress, &NodeAcceptor::method, nullptr, nullptr, nullptr}};

AdmAnswer admRegisterCad(TmTxnDesc* txn, const NodeAcceptor& acceptor)
{
    if (const AdmAnswer answer = admLock(txn, LockType::node, acceptor.node)) return answer;
    // A missing row is no error, so a first registration goes on to the insert; another failure
    // prevents it.
    const TbRc rc = nodeAcceptors.remove(txn, acceptor);
    return admAnswerOfTable(rc && rc != tbNotFound ? rc : nodeAcceptors.insert(txn, acceptor));
}

AdmAnswer admGetCadInfo(TmTxnDesc* txn, NodeAcceptor& acceptor)
{
    return admAnswerOfTable(nodeAcceptors.fetch(txn, acceptor));
}
