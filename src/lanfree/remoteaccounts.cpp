// What a storage agent asks its server about nodes and administrators, and tells it about their sessions.
#include "lanfree/remote.h"

#include "accounts/agentserver.h"
#include "lanfree/dbsession.h"
#include "output/outmsg.h"
#include "session/agentattr.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

using namespace vb::LFAttrMgr;

using Record = std::span<const std::byte>;

// Asks the server and returns its result. On admOk, `take` gets the answer's record, of at least `recordSize` bytes.
template <typename Take>
static AdmAnswer smStgAgentGetAttrs(AgentQuestion wanted, VerbBuilder& question, std::size_t recordSize, Take take)
{
    question.set(version, 2).set(kind, static_cast<std::uint16_t>(wanted));
    DbExchange exchange;
    const Verb answer = exchange.ask(question, VB_LFAttrMgr);
    if (!answer) return admServerAway;
    const std::span<std::byte> record = answer[agentRecord];
    if (answer[kind] != answerTo(wanted) || (answer[rc] == admOk && record.size() < recordSize)) {
        outDiagf(HERE, "The server's answer to question %d makes no sense.", static_cast<int>(wanted));
        return admInternal;
    }
    if (answer[rc] == admOk) take(record);
    wipeMemory(record); // the record can hold a password
    return static_cast<AdmAnswer>(answer[rc]);
}

static AdmAnswer tell(AgentQuestion what, VerbBuilder& notice)
{
    return smStgAgentGetAttrs(what, notice, 0, [](Record) {});
}

static VerbBuilder about(std::string_view name)
{
    VerbBuilder verb(VB_LFAttrMgr);
    verb.set(reqName, name);
    return verb;
}

// ---- Nodes and administrators --------------------------------------------------------------------------------------

static std::uint8_t byteAt(Record record, std::size_t field) { return static_cast<std::uint8_t>(record[field]); }

static void read(Record record, NodeOpen& node)
{
    using namespace AgentNode;
    node.id = be32(&record[AgentNode::id]);
    node.password = agentText(record, password, fixedSize);
    node.passwordExpired = byteAt(record, passwordExpired);
    node.type = static_cast<NodeType>(be32(&record[type]));
    node.platform = agentText(record, AgentNode::platform, fixedSize);
    node.domain = agentText(record, domain, fixedSize);
    node.compression = byteAt(record, compression);
    node.mayDeleteArchives = byteAt(record, mayDeleteArchives);
    node.mayDeleteBackups = byteAt(record, mayDeleteBackups);
    node.autoFsRename = byteAt(record, autoFsRename);
    node.validateProtocol = byteAt(record, validateProtocol);
    node.txnGroupMax = be16(&record[txnGroupMax]);
    node.maxMountPoints = be16(&record[maxMountPoints]);
    node.keepsMountPoint = byteAt(record, keepsMountPoint);
    node.aggregates = be16(&record[aggregates]);
    node.hasSubfiles = byteAt(record, hasSubfiles);
    node.writePath = byteAt(record, writePath);
    node.readPath = byteAt(record, readPath);
    node.sessionsByServerOnly = byteAt(record, sessionsByServerOnly);
    node.lastSessionCancelled = byteAt(record, lastSessionCancelled);
}

static void read(Record record, AdminOpen& admin)
{
    using namespace AgentAdmin;
    admin.password = agentText(record, password, fixedSize);
    admin.passwordExpired = byteAt(record, passwordExpired);
    admin.managedBy = agentText(record, managedBy, fixedSize);
}

static AdmAnswer askNumber(AgentQuestion what, VerbBuilder& question, std::uint16_t& number)
{
    return smStgAgentGetAttrs(what, question, sizeof number, [&](Record record) { number = be16(record.data()); });
}

namespace
{
class ServerAccounts final : public AdmRemote
{
    AdmAnswer openNode(std::string_view name, std::string_view platformName, NodeOpen& node) override
    {
        VerbBuilder question = about(name);
        question.set(vb::LFAttrMgr::platform, platformName);
        return smStgAgentGetAttrs(AgentQuestion::openNode, question, AgentNode::fixedSize,
                                  [&](Record record) { read(record, node); });
    }
    void closeNode(std::string_view name) override
    {
        VerbBuilder notice = about(name);
        (void)tell(AgentQuestion::closeNode, notice); // a lost server forgets by itself that the node is in use
    }
    AdmAnswer noteNodeSignOn(std::string_view name, const SignOnNote& note, bool success) override
    {
        VerbBuilder notice = about(name);
        notice.set(vb::LFAttrMgr::platform, note.platform)
            .set(osLevel, note.osLevel)
            .set(version2, note.level.version)
            .set(release, note.level.release)
            .set(level, note.level.level)
            .set(sublevel, note.level.sublevel)
            .set(signOnOk, success)
            .set(invalidPw, !success);
        return tell(AgentQuestion::nodeSignOn, notice);
    }
    AdmAnswer nodeConversion(std::string_view name, std::uint16_t& state) override
    {
        VerbBuilder question = about(name);
        return askNumber(AgentQuestion::conversionState, question, state);
    }
    AdmAnswer openAdmin(std::string_view name, AdminOpen& admin) override
    {
        VerbBuilder question = about(name);
        return smStgAgentGetAttrs(AgentQuestion::openAdmin, question, AgentAdmin::fixedSize,
                                  [&](Record record) { read(record, admin); });
    }
    void closeAdmin(std::string_view name) override
    {
        VerbBuilder notice = about(name);
        (void)tell(AgentQuestion::closeAdmin, notice);
    }
    AdmAnswer noteAdminSignOn(std::string_view name, bool success) override
    {
        VerbBuilder notice = about(name);
        notice.set(signOnFlag, success);
        return tell(AgentQuestion::adminSignOn, notice);
    }
    AdmAnswer sessionKey(std::string_view admin, std::string_view sessionOwner, SecretKey& key) override
    {
        VerbBuilder notice = about(admin);
        notice.set(signOnFlag, 1).set(owner, sessionOwner);
        return smStgAgentGetAttrs(AgentQuestion::adminSignOn, notice, aesKeySize,
                                  [&key](Record record) { key = SecretKey(record); });
    }
    AdmAnswer nodeAuthority(std::string_view admin, std::uint32_t node, std::uint16_t& authority) override
    {
        VerbBuilder question = about(admin);
        question.set(nodeId, node);
        return askNumber(AgentQuestion::authority, question, authority);
    }
};
} // namespace

AdmRemote& lfServersAccounts()
{
    static ServerAccounts accounts;
    return accounts;
}

// ---- Cancelled sessions --------------------------------------------------------------------------------------------

void lfTellCancelled(const std::string& node, const std::string& user)
{
    VerbBuilder notice = about(node);
    notice.set(owner, user);
    (void)tell(AgentQuestion::sessionCancelled, notice);
}
