/*
 * Translates the names of client options into the numbers that are sent, and collects the options
 * of a node's option set. The same table of names decides what counts as an option and what is
 * handed out.
 */
#include "accounts/clientoptions.h"

#include "accounts/accounts.h"

namespace
{
struct KnownOption {
    std::string_view name;
    std::uint16_t number; // fixed: sent
};
} // namespace
static constexpr KnownOption known[] = {
    {"COMPRESSION", 1}, {"ENCRYPTION", 2}, {"INCLEXCL", 3}, {"LANFREE", 4},
    {"MOUNTWAIT", 5},   {"SESSIONS", 6},   {"SUBFILES", 7}, {"TXNBYTES", 8},
};

static std::uint16_t numberOf(std::string_view name) // 0: no client option
{
    for (const KnownOption& option : known)
        if (option.name == name) return option.number;
    return 0;
}

bool admIsClientOption(std::string_view name) { return numberOf(name) != 0; }

AdmAnswer admGetClientOptions(TmTxnDesc* txn, std::string_view node, std::vector<GivenOption>& options)
{
    const auto attributes = nodeDirectory.find(node);
    // An unknown node and a node without an option set both give admOk and add nothing.
    if (!attributes || attributes->optionSet.empty()) return admOk;
    TbRc rc;
    // Stored options whose name has no number are skipped.
    for (const ClientOption& option : clientOptions.scan(txn, rc, attributes->optionSet))
        if (const std::uint16_t number = numberOf(option.name))
            options.push_back({number, option.isForced, option.value});
    return admAnswerOfTable(rc);
}
