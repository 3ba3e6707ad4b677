// Access rules, by which the owner of objects lets others read them. The names of objects and readers in a rule are
// encoded patterns.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "inventory/im.h"

// Adds a rule and assigns its number. Without an owner, the rule applies to all owners of the node; without a
// filespace, to all filespaces.
[[nodiscard]] ImRc imAddAuthRule(TmTxnDesc* txn, AccessRule& rule);
[[nodiscard]] ImRc imDeleteAuthRule(TmTxnDesc* txn, std::uint32_t node, const std::string& owner,
                                    std::uint32_t number); // imNotAuthorized: no such rule

// Renames a node in the access rules that name it as the reader. Without a new name, deletes the rules.
[[nodiscard]] ImRc imFollowReader(TmTxnDesc* txn, const std::string& name, const std::string& newName = {});

struct ImRuleQuery {
    std::uint32_t node = 0;
    std::optional<std::string> owner{}; // null: any
    std::uint32_t fs = 0;               // 0: any
    ImCopy copy = ImCopy::any;
};
// Finds the matching rules, except those for filespaces that are being deleted.
[[nodiscard]] ImRc imGetAuthRules(TmTxnDesc* txn, const ImRuleQuery& query, std::vector<AccessRule>& rules);

struct ImAccess { // the object to be read
    std::uint32_t node = 0, fs = 0;
    std::string owner{}, high{}, low{};
    ImCopy copy = ImCopy::any;
    std::string accessNode{}, accessOwner{}; // the reader
};
// Whether a rule permits the access: imOk or imNotAuthorized. `granted`: the last rule that permitted an access, which
// is tried first.
[[nodiscard]] ImRc imCheckAuthorization(TmTxnDesc* txn, const ImAccess& access, std::optional<AccessRule>& granted);

// ---- Readers -------------------------------------------------------------------------------------------------------

struct ImReader { // a node, or one of its users
    std::uint32_t node = 0;
    std::string owner{}; // empty: the whole node

    template <typename Object> bool owns(const Object& object) const // directories belong to all users of their node
    {
        return object.node == node && (owner.empty() || owner == object.owner || object.type == ImObject::directory);
    }
};
// The rules that let the reader see objects of a node, in one filespace or in all.
[[nodiscard]] ImRc imGetRulesFor(TmTxnDesc* txn, const ImReader& reader, const ImRuleQuery& query,
                                 std::vector<AccessRule>& rules);
// imOk: the reader owns the backup, or a rule permits reading it; else imNotAuthorized. `backup` has its full names.
[[nodiscard]] ImRc imTestRetrieve(TmTxnDesc* txn, const ImReader& reader, const BackupObject& backup,
                                  std::optional<AccessRule>& granted);
