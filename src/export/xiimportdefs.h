// Imports definitions by commands, with the rights of the administrator who imports.
#pragma once

#include <map>
#include <set>

#include "command/command.h"
#include "export/xidefinitions.h"
#include "output/outmsg.h"

// Quotes texts of a record as words of a command.
std::string xiWords(std::initializer_list<std::string_view> words);

struct XiDefinition { // the commands that define or update an object
    const char* define = "";
    const char* update = "";
    std::string name{}; // the words of both commands before their keywords
    std::vector<std::string> words{}, onlyWhenNew{};

    XiDefinition& add(const char* keyword, std::string_view value); // quoted
    XiDefinition& add(const char* keyword, std::uint32_t value) { return add(keyword, std::to_string(value)); }
    XiDefinition& addGiven(const char* keyword, std::string_view value) // left out when empty
    {
        return value.empty() ? *this : add(keyword, value);
    }
};
// refused: the failure was reported and counted; left: the object exists, and is not replaced
enum class XiOutcome { defined, updated, refused, left };

class XiDefinitions final : public XiImportPart
{
public:
    explicit XiDefinitions(XiImport& import) : import(import), parms(import.parms) {}
    static XiDefinitions& of(XiImport& import);
    XiRc end(XiRc result) override;

    // Runs a command. Return codes other than RC_OK and `accepted` are reported and counted. xiRefused: all further
    // commands would fail, too.
    [[nodiscard]] XiRc give(const std::string& command, std::initializer_list<AdmRc> accepted = {});
    // Runs the commands in one transaction.
    [[nodiscard]] XiRc giveTogether(const std::vector<std::string>& commands);
    // Defines an object, or updates it if it exists and definitions are to be replaced. With PREVIEW nothing changes.
    [[nodiscard]] XiRc defineOrUpdate(const XiDefinition& definition, bool exists, XiOutcome& outcome);

    void count(std::optional<XiCount> what = std::nullopt);                       // counts the last record
    bool fits(const std::vector<std::string>& patterns, const std::string& name); // notes those that fit

    // ---- What later records depend on

    [[nodiscard]] XiRc activate(); // activates imported policy, before anything that needs it
    struct Set {                   // the policy set in which a record is imported
        std::string name{};
        bool isLeft = false; // the domain keeps its own active set
    };
    [[nodiscard]] Set setOf(const std::string& domain, const std::string& name, bool isActive);

    AdmRc answer = RC_OK; // to the last command
    std::set<std::string> domains{};
    std::set<std::string> leftAdmins{}, leftNodes{};
    std::set<std::pair<std::string, std::string>> leftSchedules{}, withoutNodes{}; // withoutNodes: after a warning
    [[nodiscard]] XiRc storeOptionSet();
    XiOptionSet optionSet{}; // the set whose options are being imported; without a name: no set
    std::vector<XiClientOption> options{};
    std::set<std::pair<std::string, std::string>> proxies{};            // target, agent
    std::vector<std::pair<std::string, std::string>> nodeAuthorities{}; // the node, and the command for the right

private:
    void tellRefused(const std::string& command);
    [[nodiscard]] XiRc grantNodeAuthorities();
    [[nodiscard]] XiRc dropActiveSet(const std::string& domain);

    XiImport& import;
    XiParms& parms;
    std::vector<std::string> lines;         // output of the last command
    std::map<std::string, bool> activeSets; // by domain; true: the domain had an active set before
    std::set<std::string> toActivate;
};

// Reports that an invalid value was left out. The messages are for a preview, a new object, and an update.
template <typename... I, typename... Names>
void xiTellInvalid(XiParms& parms, XiOutcome outcome, const Message<Text, I...> (&messages)[3], const Names&... names)
{
    outMsgf(messages[parms.preview ? 0 : outcome == XiOutcome::defined ? 1 : 2], parms.command, names...);
    parms.count(xiErrors);
}
inline bool xiIsDone(XiOutcome outcome) { return outcome == XiOutcome::defined || outcome == XiOutcome::updated; }

template <typename Row> [[nodiscard]] XiRc xiLookFor(const Table<Row>& table, Row key, bool& exists)
{
    TmTxn txn(HERE);
    const TbRc rc = table.fetch(txn, key);
    exists = rc == tbOk;
    return rc == tbOk || rc == tbNotFound ? xiOk : xiTxnFailed;
}

template <typename Row> [[nodiscard]] XiRc xiRead(XiImport& import, const XiLayout<Row>& layout, Row& row)
{
    if (layout.get(import.records.record(), import.parms.streamVersion, row)) return xiOk;
    outDiagf(HERE, "Damaged record of the type %d.~", static_cast<int>(layout.type));
    return xiInternal;
}
