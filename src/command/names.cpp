// Compares the names in a command with the names of existing objects.
#include "command/names.h"

#include <algorithm>

#include "kernel/pattern.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "output/streamerror.h"

bool AdmNames::fits(std::string_view name) const
{
    return names.contains(name) || std::any_of(patterns.begin(), patterns.end(), [name](const std::string& pattern) {
               return matchPattern(name, pattern);
           });
}

std::string AdmNames::prefix() const
{
    if (!names.empty() || patterns.size() != 1) return {};
    const int size = patternPrefixLen(patterns[0]);
    return patterns[0].substr(0, size < 0 ? 0 : static_cast<std::size_t>(size));
}

static void add(AdmNames& names, const std::string& item)
{
    const std::string pattern = encodePattern(item);
    if (patternHasWildcards(pattern))
        names.patterns.push_back(pattern);
    else
        names.names.insert(item);
}

AdmNames admNames(const std::vector<std::string>& items)
{
    AdmNames names;
    for (const std::string& item : items) add(names, item);
    if (items.empty()) add(names, "*");
    return names;
}

AdmNames admNames(const std::string& item) { return admNames(std::vector{item}); }

static AdmAnswer addMembers(TmTxnDesc* txn, const std::vector<std::string>& items, AdmNames& names)
{
    for (const std::string& item : items) {
        NodeGroup group{item};
        TbRc rc = nodeGroups.fetch(txn, group);
        if (rc == tbNotFound) continue;
        if (rc) return admAnswerOfTable(rc);
        names.names.erase(item);
        for (const NodeGroup& member : nodeGroups.scan(txn, rc, item))
            if (const auto node = nodeDirectory.find(member.node)) names.names.insert(node->name);
        if (rc) return admAnswerOfTable(rc);
    }
    return admOk;
}

void admReportUnknownName(const AdmCmdDesc& cmd, Message<Text, Text> message, const std::string& name)
{
    outTextf(cmd.out, message, cmd.name, name);
    if (cmd.out) outNoteError(*cmd.out);
}

AdmRc admReadNodeNames(const AdmCmdDesc& cmd, const std::vector<std::string>& items, AdmNames& names)
{
    names = admNames(items);
    if (names.names.empty()) return RC_OK;
    TmTxn txn(HERE);
    return admReply(cmd, addMembers(txn, items, names));
}

AdmRc admFindNodes(const AdmCmdDesc& cmd, const std::vector<std::string>& items, std::vector<std::string>& found)
{
    AdmNames wanted;
    if (const AdmRc rc = admReadNodeNames(cmd, items, wanted)) return rc;
    return admFind(cmd, nodeDirectory, wanted, ADM_NODE_NOT_DEFINED, found);
}

AdmRc admFindKnownNodes(const AdmCmdDesc& cmd, const std::vector<std::string>& items, std::vector<std::string>& found)
{
    AdmNames wanted;
    if (const AdmRc rc = admReadNodeNames(cmd, items, wanted)) return rc;
    for (const std::string& name : wanted.names)
        if (!nodeDirectory.find(name)) admReportUnknownName(cmd, ADM_NODE_NOT_PROCESSED, name);
    admForEach(nodeDirectory, wanted, [&found](const Node& node) {
        found.push_back(node.name);
        return true;
    });
    return found.empty() ? admRefuse(cmd, RC_NOTFOUND, CS_NO_MATCHING_NODES) : RC_OK;
}

AdmRc admNothingFits(const AdmCmdDesc& cmd) { return admRefuse(cmd, RC_NOTFOUND, ADM_NO_MATCH); }
