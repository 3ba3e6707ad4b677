#include "export/xiimportdefs.h"

#include "accounts/proxy.h"
#include "command/names.h"
#include "messages/export.h"
#include "output/outmsg.h"
#include "policy/pmset.h"
#include "session/smruncommand.h"

std::string xiWords(std::initializer_list<std::string_view> words)
{
    std::string all;
    for (const std::string_view word : words) all += (all.empty() ? "" : " ") + pkQuote(word);
    return all;
}

XiDefinition& XiDefinition::add(const char* keyword, std::string_view value)
{
    words.push_back(std::string(keyword) + '=' + pkQuote(value));
    return *this;
}

XiDefinitions& XiDefinitions::of(XiImport& import)
{
    if (!import.definitions) import.definitions = std::make_unique<XiDefinitions>(import);
    return static_cast<XiDefinitions&>(*import.definitions);
}

// ---- Commands ------------------------------------------------------------------------------------------------------

static bool endsAll(AdmRc rc)
{
    static constexpr AdmRc codes[] = {RC_ERROR, RC_NOMEMORY, RC_NOLOG, RC_NODB, RC_NOAUTH, RC_INVADMIN, RC_NOTXN};
    return std::find(std::begin(codes), std::end(codes), rc) != std::end(codes);
}

static AdmRc run(const XiParms& parms, CommandRun command, std::vector<std::string>& lines)
{
    lines.clear();
    command.administrator = parms.administrator;
    command.width = 1000; // no line is broken
    command.show = [&lines](std::string_view text) { lines.emplace_back(text); };
    return static_cast<AdmRc>(smExecuteCommand(command));
}

void XiDefinitions::tellRefused(const std::string& command)
{
    for (const std::string& line : lines) outMsgf(XI_CMD_MESSAGE, parms.command, line);
    outMsgf(endsAll(answer) ? XI_CMD_INTERNAL_ERROR : XI_CMD_SYNTAX_ERROR, parms.command, admMaskPasswords(command));
    parms.count(xiErrors);
}

XiRc XiDefinitions::give(const std::string& command, std::initializer_list<AdmRc> accepted)
{
    static constexpr std::size_t severityAt = 7; // as in KVQ1550W
    answer = run(parms, {.text = command}, lines);
    for (const std::string& line : lines)
        if (!answer && line.size() > severityAt && line[severityAt] == 'W')
            outMsgf(XI_CMD_MESSAGE, parms.command, line);
    if (answer == RC_OK || std::find(accepted.begin(), accepted.end(), answer) != accepted.end()) return xiOk;
    tellRefused(command);
    return endsAll(answer) ? xiRefused : xiOk;
}

XiRc XiDefinitions::giveTogether(const std::vector<std::string>& commands)
{
    const auto session = std::make_shared<AdmSessionState>(); // the transaction ends with this session
    for (const std::string& command : commands) {
        const bool isLast = &command == &commands.back();
        answer = run(parms, {.text = command, .session = session, .impliedCommit = isLast}, lines);
        if (answer == RC_OK) continue;
        tellRefused(command);
        return endsAll(answer) ? xiRefused : xiOk;
    }
    return xiOk;
}

// Splits a definition that is too long for one command: the rest goes into updates.
static std::vector<std::string> linesOf(const XiDefinition& definition, bool isNew)
{
    std::vector<std::string> words = definition.words;
    if (isNew) words.insert(words.begin(), definition.onlyWhenNew.begin(), definition.onlyWhenNew.end());
    std::vector<std::string> lines{std::string(isNew ? definition.define : definition.update) + ' ' + definition.name};
    for (const std::string& word : words) {
        if (lines.back().size() + word.size() >= admCommandLimit)
            lines.push_back(std::string(definition.update) + ' ' + definition.name);
        lines.back() += ' ' + word;
    }
    return lines;
}

XiRc XiDefinitions::defineOrUpdate(const XiDefinition& definition, bool exists, XiOutcome& outcome)
{
    import.hasFound = true;
    outcome = exists ? XiOutcome::updated : XiOutcome::defined;
    if (exists && !parms.replaceDefs) outcome = XiOutcome::left;
    if (parms.preview || outcome == XiOutcome::left) return xiOk;
    for (const std::string& line : linesOf(definition, !exists)) {
        if (const XiRc rc = give(line)) return rc;
        if (answer) outcome = XiOutcome::refused;
        if (answer) break;
    }
    return xiOk;
}

void XiDefinitions::count(std::optional<XiCount> what)
{
    parms.bytes += import.records.record().size();
    if (what) parms.count(*what);
}

bool XiDefinitions::fits(const std::vector<std::string>& patterns, const std::string& name)
{
    const bool does = admNames(patterns).fits(name);
    if (does) import.missing.erase(name);
    return does;
}

// ---- Active policy sets --------------------------------------------------------------------------------------------

// Finds the policy set into which a record is imported. An active set cannot be changed, so another set gets its
// contents and is activated.
XiDefinitions::Set XiDefinitions::setOf(const std::string& domain, const std::string& name, bool isActive)
{
    if (!isActive) return {name};
    const auto [known, isNew] = activeSets.try_emplace(domain, true);
    if (isNew) {
        TmTxn txn(HERE);
        PolicySet active{domain, pmActiveSet};
        known->second = policySets.fetch(txn, active) != tbNotFound;
    }
    const bool isLeft = known->second && !parms.replaceDefs;
    if (!isLeft) toActivate.insert(domain);
    return {pmImportedSet, isLeft};
}

XiRc XiDefinitions::dropActiveSet(const std::string& domain)
{
    return give("DELETE POLICYSET " + xiWords({domain, pmImportedSet}), {RC_NOTFOUND});
}

XiRc XiDefinitions::activate()
{
    for (const std::string& domain : std::exchange(toActivate, {})) {
        if (parms.preview) continue;
        if (const XiRc rc = give("ACTIVATE POLICYSET " + xiWords({domain, pmImportedSet}))) return rc;
        if (const XiRc rc = dropActiveSet(domain)) return rc;
    }
    return xiOk;
}

// ---- The end -------------------------------------------------------------------------------------------------------

// Grants authority over nodes, and to proxy nodes. This comes last, since the stream may define nodes after rights.
XiRc XiDefinitions::grantNodeAuthorities()
{
    for (const auto& [node, command] : nodeAuthorities)
        if (nodeDirectory.find(node))
            if (const XiRc rc = give(command, {RC_EXISTS})) return rc;
    for (const auto& [target, agent] : proxies) {
        const auto targetNode = nodeDirectory.find(target), agentNode = nodeDirectory.find(agent);
        if (!targetNode || !agentNode) {
            outMsgf(XI_IMPORT_PROXY_FAILED, target, agent);
            continue;
        }
        bool mayAct = false;
        if (admCheckProxyNode(TmTxn(HERE), targetNode->id, agentNode->id, mayAct) != admOk) return xiTxnFailed;
        if (mayAct) continue;
        if (const XiRc rc = give("GRANT PROXYNODE TARGET=" + pkQuote(target) + " AGENT=" + pkQuote(agent))) return rc;
    }
    return xiOk;
}

XiRc XiDefinitions::end(XiRc result)
{
    XiRc rc = result ? xiOk : storeOptionSet();
    if (!rc && !result) rc = activate();
    for (const std::string& domain : std::exchange(toActivate, {}))
        if (!parms.preview && dropActiveSet(domain) != xiOk) break;
    if (!rc && !parms.preview) rc = grantNodeAuthorities(); // also after a failure
    return result ? result : rc;
}
