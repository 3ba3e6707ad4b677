// QUERY NODE.
#include "accounts/email.h"
#include "accounts/proxy.h"
#include "admin/admquery.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/node.h"
#include "messages/output.h"
#include "messages/policy.h"
#include "messages/session.h"

namespace
{
// What the columns get to see of one node. The node is a reference to the directory's object, so a
// view must not outlive the callback of queryNode that builds it. The other fields start empty and
// are filled by readRest, which is skipped for the standard format.
struct NodeView {
    const Node& node;
    NodeAddress address{};
    std::vector<std::string> emails{}, targets{}, agents{};
};
} // namespace

// ---- Values --------------------------------------------------------------------------------------------------------

static Cell noYesClient(int value)
{
    // The value is used as an index without a check, so it must be 0, 1 or 2, for no, yes and the
    // client's choice.
    static constexpr Message<> words[] = {RESP_NO, RESP_YES, RESP_CLIENT_CHOICE};
    return words[value];
}

// Shifts the stored value to the order that noYesClient expects: 0 becomes 2, the client's choice,
// 1 becomes 0, no, and 2 becomes 1, yes.
static int compressionForPeople(const Node& node) { return node.compression ? node.compression - 1 : 2; }

static Cell shareOfSession(const Node& node, std::uint32_t part)
{
    // A session of no length gives 0 instead of a division by zero. With 500 ms out of 2000 the
    // share is 25 percent; multiplying by 100.0 makes it floating point, so large times do not
    // overflow 32 bits.
    return Cell(node.lastDurationMs ? part * 100.0 / node.lastDurationMs : 0.0, 2);
}

static Cell clientVersion(const Node& node)
{
    // A version of zero counts as not known and leaves the cell empty.
    if (!node.clientVersion) return {};
    const int parts[] = {node.clientVersion, node.clientRelease, node.clientLevel, node.clientSublevel};
    std::string text;
    // The dot is left out only before the first part. Zeros after it are kept, so 5, 1, 0, 2 gives
    // 5.1.0.2.
    for (const int part : parts) text += (text.empty() ? "" : ".") + std::to_string(part);
    return text;
}

static Cell typeWord(NodeType type)
{
    // A type that is neither client nor server is shown as NAS.
    return type == NodeType::client ? "Client" : type == NodeType::server ? "Server" : "NAS";
}

static Cell pathWord(std::uint8_t path)
{
    // Indexed by the stored path without a check, so a new path value needs a word here too.
    static constexpr const char* words[] = {"ANY", "LAN", "LANFREE"};
    return words[path];
}

static Cell protocolWord(std::uint8_t value)
{
    // The same holds for this list: values above 2 would read past its end.
    static constexpr const char* words[] = {"No", "Data only", "All"};
    return words[value];
}

// ---- Columns -------------------------------------------------------------------------------------------------------

using View = const NodeView&;
// Many values stand here twice, as words for people and as a number for inGui. The number is not
// always the stored one: autoFsRename 2 goes out as 3, and compression passes through
// compressionForPeople. The columns that use the address, the emails or the proxy partners are all
// inLong. In an inAll column these would be empty in the standard format, because queryNode does
// not call readRest for it. The lambdas capture nothing, which lets them be stored in a constexpr
// table.
static constexpr AdmColumn<NodeView> columns[] = {
    {{HD_NODE_NAME, 25, alignLeft, 700}, inAll, [](View v) -> Cell { return v.node.name; }},
    {{HD_PLATFORM, 10, alignLeft, 701}, inAll, [](View v) { return admTextOrNone(v.node.platform); }},
    {{HD_PLATFORM_NULL_GUI, 4, alignRight, 699}, inGui, [](View v) -> Cell { return int{v.node.platform.empty()}; }},
    {{HD_DOMAIN_NAME, 14, alignLeft, 500}, inAll, [](View v) -> Cell { return v.node.domain; }},
    {{HD_LASTACC_DATE, 19, alignLeft, 702}, inLong, [](View v) -> Cell { return v.node.lastAccess.value_or(noDate); }},
    {{HD_LASTACC_DAYS, 6, alignRight, 703}, inAll, [](View v) { return admDaysSince(v.node.lastAccess); }},
    {{HD_LASTACC_DAYS_GUI, 6, alignRight, 721}, inGui, [](View v) { return admDaysSinceNumber(v.node.lastAccess); }},
    {{HD_PWSET_TIME, 19, alignLeft, 712}, inLong, [](View v) -> Cell { return v.node.passwordDate.value_or(noDate); }},
    {{HD_PWSET_DAYS, 8, alignRight, 713}, inAll, [](View v) { return admDaysSince(v.node.passwordDate); }},
    {{HD_PWSET_DAYS_GUI, 8, alignRight, 722}, inGui, [](View v) { return admDaysSinceNumber(v.node.passwordDate); }},
    {{HD_INVALID_PW_COUNT, 5, alignRight, 714}, inLong, [](View v) -> Cell { return int{v.node.badPasswords}; }},
    {{HD_CONTACT, 20, alignLeft, 706}, inLong, [](View v) { return admTextOrNone(v.node.contact); }},
    {{HD_COMPRESSION_STATE, 8, alignLeft, 707},
     inLong,
     [](View v) { return noYesClient(compressionForPeople(v.node)); }},
    {{HD_COMPRESSION_STATE_GUI, 8, alignRight, 724},
     inGui,
     [](View v) -> Cell { return compressionForPeople(v.node); }},
    {{HD_ARCHDEL_STATE, 8, alignLeft, 708}, inLong, [](View v) { return admYesNo(v.node.mayDeleteArchives); }},
    {{HD_ARCHDEL_STATE_GUI, 8, alignRight, 725}, inGui, [](View v) -> Cell { return int{v.node.mayDeleteArchives}; }},
    {{HD_BACKDEL_STATE, 8, alignLeft, 709}, inLong, [](View v) { return admYesNo(v.node.mayDeleteBackups); }},
    {{HD_BACKDEL_STATE_GUI, 8, alignRight, 726}, inGui, [](View v) -> Cell { return int{v.node.mayDeleteBackups}; }},
    {{HD_ID_LOCK_STATE, 7, alignLeft, 705}, inAll, [](View v) { return admYesNo(admIsLocked(v.node)); }},
    {{HD_ID_LOCK_STATE_GUI, 7, alignRight, 723}, inGui, [](View v) -> Cell { return int{admIsLocked(v.node)}; }},
    {{HD_REG_DATE, 19, alignLeft, 710}, inLong, [](View v) -> Cell { return v.node.registered; }},
    {{HD_REG_ADMIN_NAME, 12, alignLeft, 711}, inLong, [](View v) -> Cell { return v.node.registeredBy; }},
    {{HD_LASTSESS_COMMMETH, 8, alignLeft, 732}, inLong, [](View v) { return admTextOrNone(v.node.lastMethod); }},
    {{HD_LASTSESS_RECVD, 8, alignRight, 733}, inLong, [](View v) { return admByteCount(v.node.lastBytesReceived); }},
    {{HD_LASTSESS_SENT, 8, alignRight, 734}, inLong, [](View v) { return admByteCount(v.node.lastBytesSent); }},
    {{HD_LASTSESS_DURATION, 8, alignRight, 735},
     inLong,
     [](View v) { return Cell(v.node.lastDurationMs / 1000.0, 2); }},
    {{HD_LASTSESS_PCTIDLEW, 8, alignRight, 736},
     inLong,
     [](View v) { return shareOfSession(v.node, v.node.lastIdleMs); }},
    {{HD_LASTSESS_PCTCOMMW, 8, alignRight, 737},
     inLong,
     [](View v) { return shareOfSession(v.node, v.node.lastCommMs); }},
    {{HD_LASTSESS_PCTMEDIAW, 8, alignRight, 738},
     inLong,
     [](View v) { return shareOfSession(v.node, v.node.lastMediaMs); }},
    {{HD_CLIENT_VERSION, 10, alignLeft, 1401}, inLong, [](View v) { return clientVersion(v.node); }},
    {{HD_CLIENT_OS_LEVEL, 10, alignLeft, 1402}, inLong, [](View v) { return admTextOrNone(v.node.osLevel); }},
    {{HD_OPTSET_NAME, 15, alignLeft, 170}, inLong, [](View v) { return admTextOrNone(v.node.optionSet); }},
    {{HD_AGGREGATED, 5, alignLeft, 1403}, inLong, [](View v) { return admYesNo(v.node.aggregates); }},
    {{HD_URL, 12, alignLeft, 690}, inLong, [](View v) { return admTextOrNone(v.node.url); }},
    {{HD_NODE_TYPE, 6, alignLeft, 127}, inLong, [](View v) { return typeWord(v.node.type); }},
    {{HD_PASSEXP, 5, alignRight, 150}, inLong, [](View v) { return admPasswordDays(v.node.passwordDays); }},
    {{HD_PWEXP_PERIOD_GUI, 5, alignRight, 151},
     inGui,
     [](View v) { return v.node.passwordDays ? Cell(int{*v.node.passwordDays}) : Cell(); }},
    {{HD_KEEP_MP, 5, alignLeft, 1404}, inLong, [](View v) { return admYesNo(v.node.keepsMountPoint); }},
    {{HD_MAX_MP_ALLOWED, 5, alignRight, 1405}, inLong, [](View v) -> Cell { return int{v.node.maxMountPoints}; }},
    {{HD_AUTO_FS_RENAME, 8, alignLeft, 1246}, inLong, [](View v) { return noYesClient(v.node.autoFsRename); }},
    {{HD_AUTO_FS_RENAME_GUI, 8, alignRight, 1247},
     inGui,
     [](View v) -> Cell { return v.node.autoFsRename == 2 ? 3u : unsigned{v.node.autoFsRename}; }},
    {{HD_VALIDATE_PROTOCOL, 9, alignLeft, 985}, inLong, [](View v) { return protocolWord(v.node.validateProtocol); }},
    {{HD_VALIDATE_PROTOCOL_GUI, 8, alignRight, 986},
     inGui,
     [](View v) -> Cell { return unsigned{v.node.validateProtocol}; }},
    {{HD_TXNGROUPMAX, 5, alignRight, 94}, inLong, [](View v) -> Cell { return v.node.txnGroupMax; }},
    {{HD_DATAWRITEPATH, 8, alignLeft, 92}, inLong, [](View v) { return pathWord(v.node.writePath); }},
    {{HD_DATAREADPATH, 8, alignLeft, 93}, inLong, [](View v) { return pathWord(v.node.readPath); }},
    {{HD_SESSION_INIT, 14, alignLeft, 1267},
     inLong,
     [](View v) -> Cell { return v.node.sessionsByServerOnly ? "ServerOnly" : "ClientOrServer"; }},
    {{HD_SESSION_INIT_GUI, 5, alignRight, 1268},
     inGui,
     [](View v) -> Cell { return unsigned{v.node.sessionsByServerOnly}; }},
    {{HD_CLIENT_HLA, 15, alignLeft, 1270}, inLong, [](View v) { return admTextOrNone(v.node.highAddress); }},
    {{HD_CLIENT_LLA, 8, alignLeft, 1272}, inLong, [](View v) { return admTextOrNone(v.node.lowAddress); }},
    {{HD_TCP_NAME, 20, alignLeft, 1406}, inLong, [](View v) { return admTextOrNone(v.address.hostName); }},
    {{HD_TCP_ADDRESS, 15, alignLeft, 1407}, inLong, [](View v) { return admTextOrNone(v.address.hostAddress); }},
    {{HD_GUID, 20, alignLeft, 1408}, inLong, [](View v) { return admTextOrNone(v.address.guid); }},
    {{HD_PROXYNODE_TARGET, 20, alignLeft, 746}, inLong, [](View v) { return admNameList(v.targets); }},
    {{HD_PROXYNODE_AGENT, 20, alignLeft, 747}, inLong, [](View v) { return admNameList(v.agents); }},
    {{HD_EMAIL_ADDRESS, 20, alignLeft, 552}, inLong, [](View v) { return admNameList(v.emails); }},
};

// ---- The query -----------------------------------------------------------------------------------------------------

// Reads what other tables have about the node.
static AdmAnswer readRest(NodeView& view)
{
    // One transaction covers all the reads for this node, and ends when the function returns.
    TmTxn txn(HERE);
    // The name is the key of the address row, so it must be set before the fetch.
    view.address.node = view.node.name;
    const TbRc rc = nodeAddresses.fetch(txn, view.address);
    // A node without an address row is normal; its address fields just stay empty.
    if (rc && rc != tbNotFound) return admAnswerOfTable(rc);
    if (const AdmAnswer answer = admGetEmailAddrs(txn, nodeEmails, view.node.id, view.emails)) return answer;
    // The sides look crossed but are not: the partners of a node in its role as agent are its
    // targets, and those of a node as target are its agents. If A is agent for T, then T is listed
    // under A's targets.
    if (const AdmAnswer answer = admProxyPartners(txn, ProxySide::agent, view.node.id, view.targets)) return answer;
    return admProxyPartners(txn, ProxySide::target, view.node.id, view.agents);
}

static AdmRc queryNode(AdmCmdDesc& cmd)
{
    // Stands for no restriction by type; the filter below tests for it before it compares types.
    constexpr NodeType anyType{0};
    std::vector<std::string> names, domains;
    // Without TYPE only client nodes are shown; servers and NAS nodes need TYPE=SERVER, NAS or
    // ANY.
    NodeType type = NodeType::client;
    AdmFormat format = AdmFormat::standard;
    const AdmRc rc = admOperands(cmd, 0, {aPatternList(names)},
                                 {{"DOMAIN", aPatternList(domains)},
                                  {"TYPE", aWord<NodeType>(type, {{"CLIENT", 1, NodeType::client},
                                                                  {"SERVER", 1, NodeType::server},
                                                                  {"NAS", 1, NodeType::nas},
                                                                  {"ANY", 1, anyType}})},
                                  {"FORMAT", aFormat(format)}});
    if (rc) return rc;
    AdmNames wanted;
    if (const AdmRc failed = admReadNodeNames(cmd, names, wanted)) return failed;
    const AdmNames wantedDomains = admNames(domains);

    // Declared outside the callback to carry an error out of it, since the callback itself can
    // only return a bool.
    AdmAnswer answer = admOk;
    AdmTable<NodeView> table(cmd, columns, format);
    // The callback returns true to go on to the next node and false to end the walk.
    admForEach(nodeDirectory, wanted, [&](const Node& node) {
        // A node that fails the type or domain filter is passed over with true, so the walk goes
        // on.
        if ((type != anyType && node.type != type) || !wantedDomains.fits(node.domain)) return true;
        NodeView view{node};
        // The standard format shows nothing from the other tables, so it is spared a transaction
        // and several reads for each node.
        if (format != AdmFormat::standard) answer = readRest(view);
        // After a failed read the view may be half filled; testing answer first keeps it out of
        // the table and stops the walk.
        return !answer && table.put(view);
    });
    // Comes before the test for an empty table: if the read for the first node fails, the table is
    // empty too, and the error would be reported as if no node fitted.
    if (answer) return admReply(cmd, answer);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"QUERY NODE", queryNode}};
