/*
 * Replaces or lists the e-mail addresses stored under an id. The caller's table decides whose id
 * it is.
 */
#include "accounts/email.h"

AdmAnswer admSetEmailAddrs(TmTxnDesc* txn, const Table<EmailAddress>& table, std::uint32_t id,
                           const std::vector<std::string>& addresses)
{
    TbRc rc = table.removeAll(txn, id);
    // After a failure nothing more is inserted. An empty list leaves the id without addresses.
    for (const std::string& address : addresses)
        if (!rc) rc = table.insert(txn, {id, address});
    return admAnswerOfTable(rc);
}

AdmAnswer admGetEmailAddrs(TmTxnDesc* txn, const Table<EmailAddress>& table, std::uint32_t id,
                           std::vector<std::string>& addresses)
{
    TbRc rc;
    for (const EmailAddress& row : table.scan(txn, rc, id)) addresses.push_back(row.address);
    return admAnswerOfTable(rc);
}
