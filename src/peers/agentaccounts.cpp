// Answers questions of storage agents about nodes, administrators and settings. Nodes and administrators who sign on at
// an agent count as in use here, too.
#include <set>

#include "accounts/admin.h"
#include "accounts/node.h"
#include "accounts/settings.h"
#include "peers/agentdatabase_private.h"
#include "session/agentattr.h"
#include "session/signon/smsignon.h"

using Record = std::vector<std::byte>;
using Question = const Verb&;
using namespace vb::LFAttrMgr;

// ---- In use at an agent --------------------------------------------------------------------------------------------

namespace
{
enum class UseKind { node, admin };
struct AgentUse {
    std::string agent;
    UseKind kind{};
    std::string name;
    auto operator<=>(const AgentUse&) const = default;
};
} // namespace
static PkMutex mutex{"uses of agents"};
static std::multiset<AgentUse> uses GUARDED_BY(mutex);

static void beginUse(AgentUse use)
{
    const Locked lock(mutex);
    uses.insert(std::move(use));
}

static void endUse(const AgentUse& use)
{
    {
        const Locked lock(mutex);
        const auto at = uses.find(use);
        if (at == uses.end()) return;
        uses.erase(at);
    }
    if (use.kind == UseKind::node)
        admCloseNode(use.name, 0);
    else
        admCloseAdmin(use.name);
}

void peerEndAgentUses(const std::string& agent)
{
    std::vector<AgentUse> all;
    {
        const Locked lock(mutex);
        std::copy_if(uses.begin(), uses.end(), std::back_inserter(all),
                     [&agent](const AgentUse& use) { return use.agent == agent; });
    }
    for (const AgentUse& use : all) endUse(use);
}

// ---- Answers -------------------------------------------------------------------------------------------------------

static void putByte(Record& record, std::size_t field, std::uint8_t value) { record[field] = std::byte{value}; }

static std::uint32_t answerSettings(SmSession&, Question, Record& record)
{
    using namespace AgentSettings;
    const ServerSettings settings = admGetSettings();
    record.resize(fixedSize);
    putBe16(&record[authentication], settings.authentication);
    putBe16(&record[accounting], settings.accounting);
    putBe16(&record[subfile], settings.subfile);
    putBe16(&record[webAuthTimeoutMinutes], settings.webAuthTimeoutMinutes);
    agentPutText(record, serverName, fixedSize, settings.serverName);
    return admOk;
}

static void describe(const NodeOpen& node, Record& record)
{
    using namespace AgentNode;
    record.resize(fixedSize);
    putByte(record, compression, node.compression);
    putByte(record, mayDeleteArchives, node.mayDeleteArchives);
    putByte(record, mayDeleteBackups, node.mayDeleteBackups);
    putByte(record, passwordExpired, node.passwordExpired);
    putByte(record, sessionsByServerOnly, node.sessionsByServerOnly);
    putByte(record, keepsMountPoint, node.keepsMountPoint);
    putBe16(&record[aggregates], node.aggregates);
    putByte(record, autoFsRename, node.autoFsRename);
    putByte(record, validateProtocol, node.validateProtocol);
    putBe16(&record[txnGroupMax], static_cast<std::uint16_t>(node.txnGroupMax));
    putByte(record, hasSubfiles, node.hasSubfiles);
    putBe16(&record[maxMountPoints], node.maxMountPoints);
    putBe32(&record[type], static_cast<std::uint32_t>(node.type));
    putBe32(&record[AgentNode::id], node.id);
    putByte(record, writePath, node.writePath);
    putByte(record, readPath, node.readPath);
    putByte(record, lastSessionCancelled, node.lastSessionCancelled);
    agentPutText(record, password, fixedSize, node.password);
    agentPutText(record, AgentNode::platform, fixedSize, node.platform);
    agentPutText(record, domain, fixedSize, node.domain);
}

static std::uint32_t openNode(SmSession& sess, Question question, Record& record)
{
    const std::string name(question[reqName]);
    NodeOpen node;
    if (const AdmAnswer answer = admOpenNode(name, question[vb::LFAttrMgr::platform], sess.sessNum, node))
        return answer;
    beginUse({sess.id, UseKind::node, name});
    describe(node, record);
    admWipe(node.password);
    return admOk;
}

static std::uint32_t endNode(SmSession& sess, Question question, Record&)
{
    endUse({sess.id, UseKind::node, std::string(question[reqName])});
    return admOk;
}

static std::uint32_t noteNodeSignOn(SmSession&, Question question, Record&)
{
    SignOnNote note;
    note.platform = question[vb::LFAttrMgr::platform];
    note.osLevel = question[osLevel];
    note.level = {question[version2], question[release], question[level], question[sublevel]};
    return admUpdateNodeSignOn(question[reqName], note, question[signOnOk] != 0);
}

static std::uint32_t openAdmin(SmSession& sess, Question question, Record& record)
{
    using namespace AgentAdmin;
    const std::string name(question[reqName]);
    AdminOpen admin;
    if (const AdmAnswer answer = admOpenAdmin(name, admin)) return answer;
    beginUse({sess.id, UseKind::admin, name});
    if (admAuthSystem(name) != admNotAuthorized) smForget(admin.password); // only this server checks this password
    record.resize(fixedSize);
    putByte(record, passwordExpired, admin.passwordExpired);
    agentPutText(record, password, fixedSize, admin.password);
    agentPutText(record, managedBy, fixedSize, admin.managedBy);
    admWipe(admin.password);
    return admOk;
}

static std::uint32_t endAdmin(SmSession& sess, Question question, Record&)
{
    endUse({sess.id, UseKind::admin, std::string(question[reqName])});
    return admOk;
}

// Gives an agent the key of a session that the agent has opened here for an administrator. The session's `owner` names
// the agent, so that no other agent gets the key.
static void tellSessionKey(const SmSession& agent, Question question, Record& record)
{
    const std::string_view mark = question[owner];
    if (!mark.ends_with(" via " + agent.id)) return;
    for (const Session& sess : smSessions()) {
        const Locked locked(sess->mutex);
        if (sess->kind == SessionKind::admin && sess->id == question[reqName] && sess->owner == mark)
            record.assign(sess->key.bytes().begin(), sess->key.bytes().end());
    }
}

// Notes a sign-on at the agent. Wrong passwords of administrators with system authority have been counted already.
static std::uint32_t noteAdminSignOn(SmSession& sess, Question question, Record& record)
{
    const std::string_view name = question[reqName];
    const bool isRight = question[signOnFlag] != 0;
    if (!isRight && admAuthSystem(name) != admNotAuthorized) return admOk;
    if (isRight && admAuthSystem(name) == admOk) tellSessionKey(sess, question, record);
    return admUpdateAdminSignOn(name, isRight);
}

static std::uint32_t answerNumber(AdmAnswer answer, std::uint16_t number, Record& record)
{
    if (answer) return answer;
    record.resize(sizeof number);
    putBe16(record.data(), number);
    return admOk;
}

static std::uint32_t answerAuthority(SmSession&, Question question, Record& record)
{
    std::uint16_t authority = 0;
    const AdmAnswer answer = admGetNodeAuthority(question[reqName], question[nodeId], authority);
    return answerNumber(answer, authority, record);
}

static std::uint32_t answerConversion(SmSession&, Question question, Record& record)
{
    std::uint16_t state = 0;
    const AdmAnswer answer = getNodeConv(question[reqName], state);
    return answerNumber(answer, state, record);
}

static std::uint32_t noteCancelled(SmSession&, Question question, Record&)
{
    return admSetNodeSessCanceled(nullptr, question[reqName], question[owner]);
}

// ---- The verb ------------------------------------------------------------------------------------------------------

namespace
{
struct QuestionRow {
    AgentQuestion kind;
    std::uint32_t (*answer)(SmSession& sess, Question question, Record& record); // returns an AdmAnswer
};
} // namespace
static constexpr QuestionRow questions[] = {
    {AgentQuestion::settings, answerSettings},
    {AgentQuestion::openNode, openNode},
    {AgentQuestion::closeNode, endNode},
    {AgentQuestion::nodeSignOn, noteNodeSignOn},
    {AgentQuestion::openAdmin, openAdmin},
    {AgentQuestion::closeAdmin, endAdmin},
    {AgentQuestion::adminSignOn, noteAdminSignOn},
    {AgentQuestion::authority, answerAuthority},
    {AgentQuestion::conversionState, answerConversion},
    {AgentQuestion::sessionCancelled, noteCancelled},
};

bool peerServerGetLFAttrs(SmSession& sess, const Verb& verb)
{
    constexpr std::uint8_t newest = 2;
    const std::uint16_t wanted = verb[kind];
    const auto* const row = std::find_if(std::begin(questions), std::end(questions), [wanted](const QuestionRow& each) {
        return static_cast<std::uint16_t>(each.kind) == wanted;
    });
    if (row == std::end(questions) || verb[version] > newest) return smOutOfSequence(sess, verb);
    Record record;
    VerbBuilder answer(VB_LFAttrMgr);
    answer.set(version, newest)
        .set(rc, row->answer(sess, verb, record))
        .set(kind, answerTo(row->kind))
        .set(agentRecord, record);
    const bool isSent = smSendVerb(sess, answer);
    wipeMemory(record);
    wipeMemory(answer.finish());
    return isSent;
}
