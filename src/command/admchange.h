// What the commands on nodes and administrators change, and how they tell it.
//
//     return admChange(cmd, [&](AdmChange& change) {
//         ... tables of the transaction change ...
//         change.tell(ADM_NODE_LOCKED, name);
//         return RC_OK;
//     });
//
// Everything lasts or nothing does, and nobody is told of a change that did not last. In a transaction that the session
// keeps open that is decided later: then the work becomes part of it, and its later commands see what has changed.
#pragma once

#include <functional>
#include <initializer_list>
#include <type_traits>
#include <vector>

#include "command/admadmin.h"
#include "command/admtxn.h"
#include "command/operands.h"
#include "output/outmsg.h"

class AdmChange
{
public:
    explicit AdmChange(const admCmdDesc& cmd)
        : cmd(cmd), isJoined(cmd.session->txn), txn(isJoined ? cmd.session->txn : std::make_shared<AdmCmdTxn>())
    {
    }
    explicit operator bool() const { return static_cast<bool>(*txn); }
    operator tmTxnDesc*() const { return *txn; }

    // A message for the time when the changes last. Text is kept until then.
    template <typename... I, typename... V> void tell(Message<I...> message, V... values)
    {
        static_assert((!std::is_same_v<V, std::string_view> && ...), "the text may be gone when it is told");
        told.push_back([out = cmd.out, message, ... values = std::move(values)] { outTextf(out, message, values...); });
    }
    void changesDevices() { txn->changesDevices = true; } // or servers
    AdmRc end();

private:
    AdmRc commit();

    const admCmdDesc& cmd;
    const bool isJoined;
    const std::shared_ptr<AdmCmdTxn> txn;
    std::vector<std::function<void()>> told;
};

// Runs the work in a transaction, which lasts when the work answers RC_OK.
AdmRc admChange(const admCmdDesc& cmd, const std::function<AdmRc(AdmChange&)>& work);

// Asks before something that people could regret. RC_OK: go on; else the command ends with that and has done nothing.
template <typename... I>
[[nodiscard]] AdmRc admConfirm(const admCmdDesc& cmd, Message<I...> question, const std::type_identity_t<I>&... inserts)
{
    if (!cmd.confirms) return RC_OK;
    outConfirmf(cmd.out, question, inserts...);
    return RC_CONFIRM;
}

// Says what is wrong, and ends the command with the code.
template <typename... I>
AdmRc admRefuse(const admCmdDesc& cmd, AdmRc rc, Message<Text, I...> message, const std::type_identity_t<I>&... inserts)
{
    outTextf(cmd.out, message, cmd.name, inserts...);
    return rc;
}

struct AdmGiven {
    bool isThere;
    const char* keyword;
};
// Of keywords without which a command makes no sense: names the first one that is missing.
[[nodiscard]] AdmRc admNeed(const admCmdDesc& cmd, std::initializer_list<AdmGiven> needed);

// ---- Rights --------------------------------------------------------------------------------------------------------

// Over the nodes of a policy domain; without one, over all domains.
[[nodiscard]] AdmRc admDemandPolicy(const admCmdDesc& cmd, std::string_view domain = {});
// Over a storage pool; without one, over everything that data is stored on.
[[nodiscard]] AdmRc admDemandStorage(const admCmdDesc& cmd, std::string_view pool = {});
// Over one node: that of its domain; a server that keeps its data here takes system authority.
[[nodiscard]] AdmRc admDemandNode(const admCmdDesc& cmd, const struct Node& node);
// For commands that name a file of the server's machine: the server can read and write more than the administrator may.
[[nodiscard]] AdmRc admDemandFiles(const admCmdDesc& cmd);
