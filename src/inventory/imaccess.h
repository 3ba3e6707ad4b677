// Access rules: with them the owner of objects lets others read these. The names in a rule are encoded patterns. Who
// may read something because of a rule loses that right as soon as the rule is gone.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "inventory/im.h"

// The rule gets its number; without an owner it holds for all owners of the node, without a filespace for all of these.
// Both tell everybody when they last. imNoFs; imRuleExists: one like it; ...
[[nodiscard]] ImRc imAddAuthRule(tmTxnDesc* txn, AccessRule& rule);
[[nodiscard]] ImRc imDeleteAuthRule(tmTxnDesc* txn, std::uint32_t node, const std::string& owner,
                                    std::uint32_t number); // imNotAuthorized: there is none

// Rules that let exactly this node read something follow it to its new name; without one, they are deleted.
[[nodiscard]] ImRc imFollowReader(tmTxnDesc* txn, const std::string& name, const std::string& newName = {});

struct ImRuleQuery {
    std::uint32_t node = 0;
    std::optional<std::string> owner{}; // none: all
    std::uint32_t fs = 0;               // 0: all, as for the next one
    ImCopy copy = ImCopy::any;
};
// Without those of filespaces that are being deleted.
[[nodiscard]] ImRc imGetAuthRules(tmTxnDesc* txn, const ImRuleQuery& query, std::vector<AccessRule>& rules);

struct ImAccess { // to an object
    std::uint32_t node = 0, fs = 0;
    std::string owner{}, high{}, low{};
    ImCopy copy = ImCopy::any;
    std::string accessNode{}, accessOwner{}; // who wants it
};
// A session keeps the rule that has allowed it something last: most often that allows the next thing, too, and is all
// that is read. imNotAuthorized.
[[nodiscard]] ImRc imCheckAuthorization(tmTxnDesc* txn, const ImAccess& access, std::optional<AccessRule>& granted);

// ---- Who reads -----------------------------------------------------------------------------------------------------

struct ImReader { // a node, or one of its users
    std::uint32_t node = 0;
    std::string owner{}; // empty: the node itself, to which all of it belongs

    template <typename Object> bool owns(const Object& object) const // everybody sees the directories of his node
    {
        return object.node == node && (owner.empty() || owner == object.owner || object.type == ImObject::directory);
    }
};
// The rules of that node, for one of its filespaces or all, which let the reader see something.
[[nodiscard]] ImRc imGetRulesFor(tmTxnDesc* txn, const ImReader& reader, const ImRuleQuery& query,
                                 std::vector<AccessRule>& rules);
// Whether he owns a backup, which has its full names, or a rule allows it to him. imNotAuthorized.
[[nodiscard]] ImRc imTestRetrieve(tmTxnDesc* txn, const ImReader& reader, const BackupObject& backup,
                                  std::optional<AccessRule>& granted);
