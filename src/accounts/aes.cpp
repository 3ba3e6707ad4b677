#include "accounts/aes.h"

#include "accounts/accounts_private.h"
#include "kernel/serverstate.h"

namespace
{
struct AesUser {
    std::uint32_t kind = ofNode; // stored; databases can also have rows of the old kinds 103 to 105
    std::string name{};
    static constexpr std::uint32_t ofNode = 101, ofAdmin = 102;
};
} // namespace
static const Table<AesUser> aesUsers{
    "Extended.Attrs", 2, {&AesUser::kind, &AesUser::name, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr}};

static AesUser rowOf(AdmParty party, std::string_view name)
{
    return {party == AdmParty::admin ? AesUser::ofAdmin : AesUser::ofNode, std::string(name)};
}

static FunctionMap functionsOf(const ServerConnect& server)
{
    FunctionMap functions;
    functions.assign(std::as_bytes(std::span(server.functions)));
    return functions;
}

static bool isServerWithAes(std::string_view name)
{
    const auto server = serverDirectory.find(name);
    return server && functionsOf(*server).has(canServerAes);
}

// Fails instead of waiting when the server's definition is locked: the caller itself may hold the lock.
static AdmAnswer noteServer(TmTxnDesc* txn, std::string_view name)
{
    if (const AdmAnswer answer = admLock(txn, LockType::server, name, LockMode::exclusive, false)) return answer;
    ServerConnect server;
    server.name = name;
    if (const TbRc rc = serverConnects.fetch(txn, server)) return admAnswerOfTable(rc);
    FunctionMap functions = functionsOf(server);
    functions.set(canServerAes);
    server.functions.assign(reinterpret_cast<const char*>(functions.bytes().data()), FunctionMap::size);
    return admAnswerOfTable(serverConnects.update(txn, server, &ServerConnect::functions));
}

static TbRc find(TmTxnDesc* txn, AesUser row) { return aesUsers.fetch(txn, row); }

static bool isNodesPassword(std::string_view name, std::string_view password)
{
    const auto node = nodeDirectory.find(name);
    AdmSecret own;
    return node &&
           (admDecryptPassword({node->password, node->cipher}, node->id, own.text) != admOk || own.text == password);
}

bool admHasUsedAes(AdmParty party, std::string_view name, std::string_view password)
{
    if (party == AdmParty::server) return isServerWithAes(name);
    TmTxn txn(HERE);
    const auto isNoted = [&](AdmParty one) { return find(txn, rowOf(one, name)) != tbNotFound; };
    if (!txn || isNoted(party)) return true;
    return party == AdmParty::admin && isNoted(AdmParty::node) && isNodesPassword(name, password);
}

void admNoteAes(AdmParty party, std::string_view name)
{
    if (isStorageAgent() || (party == AdmParty::server && isServerWithAes(name))) return;
    const AdmAnswer answer = admInTxn(HERE, [&](TmTxnDesc* txn) {
        if (party == AdmParty::server) return noteServer(txn, name);
        const AesUser row = rowOf(party, name);
        TbRc rc = find(txn, row);
        if (rc == tbNotFound) rc = aesUsers.insert(txn, row);
        return rc == tbExists ? admOk : admAnswerOfTable(rc);
    });
    (void)answer; // the next sign-on tries again
}

AdmAnswer admFollowSignOns(TmTxnDesc* txn, AdmParty party, const std::string& name, const std::string& newName)
{
    AesUser row = rowOf(party, name);
    TbRc rc = aesUsers.fetch(txn, row);
    if (!rc) rc = aesUsers.remove(txn, row);
    if (rc || newName.empty()) return rc == tbNotFound ? admOk : admAnswerOfTable(rc);
    row.name = newName;
    rc = aesUsers.insert(txn, row);
    return rc == tbExists ? admOk : admAnswerOfTable(rc);
}
