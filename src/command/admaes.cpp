/*
 * Remembers in a table which nodes and administrators have signed on with AES; for servers it asks
 * the functions listed in their directory entry instead. admNoteAes adds the row in a transaction
 * of its own and admHasUsedAes looks for it, while admFollowAes moves an administrator's row to a
 * new name within the caller's transaction.
 */
#include "command/admaes.h"

#include "command/adm_private.h"
#include "kernel/admavail.h"

const Table<AesUser> aesUsers{
    "Extended.Attrs", 2, {&AesUser::kind, &AesUser::node, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr}};

static AesUser rowOf(AdmParty party, std::string_view name)
{
    return {party == AdmParty::admin ? AesUser::ofAdmin : AesUser::ofNode, std::string(name)};
}

static bool isServerWithAes(std::string_view name)
{
    const auto server = serverDirectory.find(name);
    FunctionMap functions;
    if (server) functions.assign(std::as_bytes(std::span(server->functions)));
    return functions.has(canServerAes);
}

static int find(tmTxnDesc* txn, AesUser row) { return aesUsers.fetch(txn, row); }

bool admHasUsedAes(AdmParty party, std::string_view name)
{
    if (party == AdmParty::server) return isServerWithAes(name);
    tmTxn txn(HERE);
    // Only a clear tbNotFound gives false; a transaction that cannot begin or a failed read counts
    // as having used AES.
    return !txn || find(txn, rowOf(party, name)) != tbNotFound;
}

void admNoteAes(AdmParty party, std::string_view name)
{
    if (party == AdmParty::server || isStorageAgent()) return;
    const AdmAnswer answer = admInTxn(HERE, [&](tmTxnDesc* txn) {
        const AesUser row = rowOf(party, name);
        int rc = find(txn, row);
        if (rc == tbNotFound) rc = aesUsers.insert(txn, row);
        return rc == tbExists ? admOk : admAnswerOfTable(rc); // another of its sessions was faster
    });
    (void)answer; // the next sign-on tries again
}

AdmAnswer admFollowAes(tmTxnDesc* txn, const std::string& name, const std::string& newName)
{
    const int rc = aesUsers.remove(txn, rowOf(AdmParty::admin, name));
    // An administrator without a row has nothing to move, so the new name gets none either.
    if (rc || newName.empty()) return rc == tbNotFound ? admOk : admAnswerOfTable(rc);
    return admAnswerOfTable(aesUsers.insert(txn, rowOf(AdmParty::admin, newName)));
}
