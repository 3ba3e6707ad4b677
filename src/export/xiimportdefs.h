// What the handlers of definitions share. They give the commands that a person would give, with the rights of whoever
// imports: so all checks of these commands hold, and the log shows what has changed. One definition that is refused
// harms no other.
#pragma once

#include <map>
#include <set>

#include "command/command.h"
#include "export/xidefinitions.h"
#include "output/outmsg.h"

// What a record says becomes words of a command, and never more than that.
std::string xiWords(std::initializer_list<std::string_view> words);

struct XiDefinition { // a command and its words
    const char* define = "";
    const char* update = ""; // when there is one already
    std::string name{};      // all that both have before their keywords
    std::vector<std::string> words{}, onlyWhenNew{};

    XiDefinition& add(const char* keyword, std::string_view value); // quoted
    XiDefinition& add(const char* keyword, std::uint32_t value) { return add(keyword, std::to_string(value)); }
    XiDefinition& addGiven(const char* keyword, std::string_view value) // an empty one would mean something
    {
        return value.empty() ? *this : add(keyword, value);
    }
};
enum class XiOutcome { defined, updated, refused, left }; // refused: told and counted; left: as it was

class XiDefinitions final : public XiImportPart
{
public:
    explicit XiDefinitions(XiImport& import) : import(import), parms(import.parms) {}
    static XiDefinitions& of(XiImport& import);
    XiRc end(XiRc result) override;

    // A command that answers something else than these is told and counted; the import ends when no other could succeed
    // either.
    [[nodiscard]] XiRc give(const std::string& command, std::initializer_list<AdmRc> accepted = {});
    // All of them or none.
    [[nodiscard]] XiRc giveTogether(const std::vector<std::string>& commands);
    // Defines it; one that exists is updated when that is asked for. With PREVIEW nothing is done: exists tells then
    // what would have been.
    [[nodiscard]] XiRc defineOrUpdate(const XiDefinition& definition, bool exists, XiOutcome& outcome);

    void count(std::optional<XiCount> what = std::nullopt); // the record that was read last
    bool fits(const std::vector<std::string>& patterns, const std::string& name) const;

    // ---- What later records depend on

    [[nodiscard]] XiRc activate(); // policy that was imported, before anything that needs it
    struct Set {                   // under which name a record's policy set is changed here
        std::string name{};
        bool isLeft = false; // the domain keeps its own active one
    };
    [[nodiscard]] Set setOf(const std::string& domain, const std::string& name, bool isActive);

    AdmRc answer = RC_OK;            // of the last command
    std::set<std::string> domains{}; // that came with the import
    std::set<std::string> leftAdmins{}, leftNodes{};
    std::set<std::pair<std::string, std::string>> leftSchedules{};
    [[nodiscard]] XiRc storeOptionSet();
    XiOptionSet optionSet{}; // whose options are still coming; without a name: none
    std::vector<XiClientOption> options{};
    std::set<std::pair<std::string, std::string>> proxies{};            // target, agent
    std::vector<std::pair<std::string, std::string>> nodeAuthorities{}; // the node, and the command that names it

private:
    void tellRefused(const std::string& command);
    [[nodiscard]] XiRc grantRest();
    [[nodiscard]] XiRc dropActiveSet(const std::string& domain);

    XiImport& import;
    XiParms& parms;
    std::vector<std::string> lines;         // of the last command
    std::map<std::string, bool> activeSets; // by domain; true: there was one before
    std::set<std::string> toActivate;
};

// A value that the record had no sense for was left out: of a preview, something new, or an update.
template <typename... I, typename... Names>
void xiTellInvalid(XiParms& parms, XiOutcome outcome, const Message<Text, I...> (&messages)[3], const Names&... names)
{
    outMsgf(messages[parms.preview ? 0 : outcome == XiOutcome::defined ? 1 : 2], parms.command, names...);
    parms.count(xiErrors);
}
inline bool xiIsDone(XiOutcome outcome) { return outcome == XiOutcome::defined || outcome == XiOutcome::updated; }

// Whether there is a row with this key now.
template <typename Row> [[nodiscard]] XiRc xiLookFor(const Table<Row>& table, Row key, bool& exists)
{
    tmTxn txn(HERE);
    if (!txn) return xiNoMemory;
    const int rc = table.fetch(txn, key);
    exists = rc == tbOk;
    return rc == tbOk || rc == tbNotFound ? xiOk : xiTxnFailed;
}

// Reads the import's record. A damaged one ends the import.
template <typename Row> [[nodiscard]] XiRc xiRead(XiImport& import, const XiLayout<Row>& layout, Row& row)
{
    if (layout.get(import.records.record(), import.parms.streamVersion, row)) return xiOk;
    outDiagf(HERE, "Damaged record of the type %d.~", static_cast<int>(layout.type));
    return xiInternal;
}
