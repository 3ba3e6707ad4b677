// Changes that commands make, with the messages that report them.
//
//     return admChange(cmd, [&](AdmChange& change) {
//         ... tables of the transaction change ...
//         change.tell(ADM_NODE_LOCKED, name);
//         return RC_OK;
//     });
//
// All changes commit together, and the messages are written only after the commit. When the session keeps a transaction
// open, the work joins it: the messages are written at once.
#pragma once

#include <functional>
#include <initializer_list>
#include <type_traits>
#include <vector>

#include "accounts/admin.h"
#include "command/operands.h"
#include "command/txn.h"
#include "output/outmsg.h"

class AdmChange
{
public:
    explicit AdmChange(const AdmCmdDesc& cmd)
        : cmd(cmd), isJoined(cmd.session->txn), txn(isJoined ? cmd.session->txn : std::make_shared<AdmCmdTxn>())
    {
    }
    explicit operator bool() const { return static_cast<bool>(*txn); }
    operator TmTxnDesc*() const { return *txn; }

    // Keeps a message until end() has succeeded.
    template <typename... I, typename... V> void tell(Message<I...> message, V... values)
    {
        static_assert((!std::is_same_v<V, std::string_view> && ...), "the text may be gone when it is told");
        told.push_back([out = cmd.out, message, ... values = std::move(values)] { outTextf(out, message, values...); });
    }
    void changesDevices() { txn->changesDevices = true; } // for changes that device configuration files record
    AdmRc end();

private:
    AdmRc commit();

    const AdmCmdDesc& cmd;
    const bool isJoined;
    const std::shared_ptr<AdmCmdTxn> txn;
    std::vector<std::function<void()>> told;
};

// Runs the work. Its changes are kept only if it returns RC_OK.
AdmRc admChange(const AdmCmdDesc& cmd, const std::function<AdmRc(AdmChange&)>& work);

// Asks for confirmation, if the session wants that. RC_OK: go on; other codes end the command.
template <typename... I>
[[nodiscard]] AdmRc admConfirm(const AdmCmdDesc& cmd, Message<I...> question, const std::type_identity_t<I>&... inserts)
{
    if (!cmd.confirms) return RC_OK;
    outConfirmf(cmd.out, question, inserts...);
    return RC_CONFIRM;
}

// Stores the description of an option set or a group of nodes or servers, and that the command changes it now.
template <typename Table, typename Row>
[[nodiscard]] AdmRc admTouch(const AdmCmdDesc& cmd, AdmChange& change, const Table& table, Row& row)
{
    admSign(row, cmd.administrator);
    return admReply(cmd,
                    admAnswerOfTable(table.update(change, row, &Row::description, &Row::changed, &Row::changedBy)));
}

struct AdmGiven {
    bool isThere;
    const char* keyword;
};
[[nodiscard]] AdmRc admNeed(const AdmCmdDesc& cmd, std::initializer_list<AdmGiven> needed);

// ---- Rights --------------------------------------------------------------------------------------------------------

// Demands policy authority over the nodes of a domain; without a domain, over all nodes.
[[nodiscard]] AdmRc admDemandPolicy(const AdmCmdDesc& cmd, std::string_view domain = {});
// Demands storage authority over a pool; without a pool, over all storage.
[[nodiscard]] AdmRc admDemandStorage(const AdmCmdDesc& cmd, std::string_view pool = {});
// Demands authority over one node: policy authority over its domain; for the node of a server, system authority.
[[nodiscard]] AdmRc admDemandNode(const AdmCmdDesc& cmd, const struct Node& node);
// Locks a node, and demands authority over it.
[[nodiscard]] AdmRc admTakeNode(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name, Node& node);
// Demands the right to name files on the server's machine.
[[nodiscard]] AdmRc admDemandFiles(const AdmCmdDesc& cmd);
