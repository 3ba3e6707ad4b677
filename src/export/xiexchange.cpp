// Serves programs that export and import over an administrative session. For an export, a program gets the definitions
// as output of queries, and all else as verbs made from the records of a usual export.
#include "export/xiexchange.h"

#include "accounts/admin.h"
#include "accounts/settings.h"
#include "command/names.h"
#include "command/operands.h"
#include "command/rights.h"
#include "export/xiexportdefs.h"
#include "export/xiupload.h"
#include "inventory/imaccess.h"
#include "inventory/imfs.h"
#include "inventory/imfsverb.h"
#include "inventory/imspacemgquery.h"
#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "node/nodesession.h"
#include "policy/pmtables.h"

// ---- Records as verbs ----------------------------------------------------------------------------------------------

namespace
{
// Lets the usual export code run unchanged while its records leave as verbs on the session. A
// record is decoded back into a row and then packed into a verb. There is no stream behind it, so
// open has nothing to prepare and close hands back the result it was given.
class ProgramOutput final : public XiOutput
{
public:
    explicit ProgramOutput(SmSession& sess) : sess(sess) { takesData = false; }
    XiRc open() override { return xiOk; }
    XiRc write(std::span<const std::byte> record) override;
    // Ignores the stream record and builds the verb from the inventory row. A suppressed filespace
    // still counts as written, so that the export goes on.
    XiRc writeFilespace(std::span<const std::byte>, const std::string&, const Filespace& row) override
    {
        return sendsFilespaces ? send(imDescribeFilespace(row, true)) : xiOk;
    }
    XiRc beginTxn() override { return send(VerbBuilder(VB_BeginTxnEnhanced)); }
    XiRc endTxn(std::vector<std::uint64_t>& leftOut) override;
    XiRc close(XiRc result) override { return result; }
    // Does not flush. Verbs that need an answer must be followed by smFlushVerb, as in endTxn.
    XiRc send(VerbBuilder verb) { return smSendVerb(sess, verb) ? xiOk : xiSessionLost; }

    // Also governs access rules in write. It stays true while nodes are told with their
    // filespaces; tellObjects clears it because that step is for objects.
    bool sendsFilespaces = true;

private:
    SmSession& sess;
};
} // namespace

// Turns a record of the export back into its row. The layout must match the type in the record,
// which write ensures by choosing it from the type byte.
template <typename Row> static Row rowOf(const XiLayout<Row>& layout, std::span<const std::byte> record)
{
    Row row;
    (void)layout.get(record, xiVersion, row); // valid, since it was made here
    return row;
}

// Streams number object types differently from the inventory, and the verbs carry the inventory's
// numbers.
static std::uint8_t inventoryType(std::uint8_t code) { return static_cast<std::uint8_t>(xiStreamToObjType(code)); }

static VerbBuilder verbOf(const XiBackupRecord& backup)
{
    namespace V = vb::XIBackup;
    VerbBuilder verb(VB_XIBackup);
    verb.set(V::node, backup.node).set(V::filespace, backup.filespace).set(V::objType, inventoryType(backup.type));
    verb.set(V::hl, backup.high).set(V::ll, backup.low).set(V::copyGroup, backup.copyGroup);
    verb.set(V::mgmtClass, backup.managementClass).set(V::owner, backup.owner);
    verb.set(V::objInfo, textAsBytes(backup.info)).set(V::size, backup.size).set(V::objId, backup.id);
    verb.set(V::insertDate, backup.inserted).set(V::deactivateDate, backup.deactivated);
    // The group codes are swapped from the stream's form before they are sent; copying the member
    // list as it stands would give the program the wrong codes.
    verb.set(V::groupCount, backup.groupCount).set(V::groups, textAsBytes(xiSwapGroupCodes(backup.groups)));
    verb.set(V::deactivateOnly, backup.onlyDeactivates).set(V::hasStoredHeader, backup.hasClientHeader);
    return verb;
}

static VerbBuilder verbOf(const XiArchiveRecord& archive)
{
    namespace V = vb::XIArchive;
    VerbBuilder verb(VB_XIArchive);
    verb.set(V::node, archive.node).set(V::filespace, archive.filespace).set(V::objType, inventoryType(archive.type));
    verb.set(V::hl, archive.high).set(V::ll, archive.low).set(V::copyGroup, archive.copyGroup);
    verb.set(V::mgmtClass, archive.managementClass).set(V::owner, archive.owner);
    verb.set(V::description, archive.description).set(V::objInfo, textAsBytes(archive.info));
    verb.set(V::size, archive.size).set(V::objId, archive.id).set(V::insertDate, archive.inserted);
    verb.set(V::attr74, archive.attribute).set(V::retentionInit, archive.retention);
    return verb;
}

static VerbBuilder verbOf(const XiSpaceMgRecord& file)
{
    namespace V = vb::XISpaceMg;
    VerbBuilder verb(VB_XISpaceMg);
    verb.set(V::node, file.node).set(V::filespace, file.filespace).set(V::extObjId, textAsBytes(file.externalId));
    verb.set(V::mgmtClass, file.managementClass).set(V::objInfo, textAsBytes(file.info)).set(V::size, file.size);
    verb.set(V::objId, file.id).set(V::insertDate, file.inserted).set(V::alias, file.alias);
    return verb;
}

// These differ from the numbers in XiAccessRule::copy, where 0 is both, 1 backups and 2 archives.
// Both verbOf and bringRule depend on them, so exports and imports must keep the same meaning.
static constexpr std::uint8_t ofArchives = 10, ofBackups = 11, ofBoth = 1; // fixed: sent

static VerbBuilder verbOf(const XiAccessRule& rule)
{
    namespace V = vb::XIAuth;
    VerbBuilder verb(VB_XIAuth);
    verb.set(V::node, rule.node).set(V::owner, rule.owner).set(V::authNode, rule.accessNode);
    // Translates the record's number into the verb's: copy 1 becomes 11, copy 2 becomes 10, and 0
    // or another value becomes 1.
    verb.set(V::ruleType, rule.copy == 1 ? ofBackups : rule.copy == 2 ? ofArchives : ofBoth);
    verb.set(V::authOwner, rule.accessOwner).set(V::filespace, rule.filespace);
    verb.set(V::hl, rule.high).set(V::ll, rule.low);
    return verb;
}

// Chooses the layout by the type, which is the third byte of a record, so a record must have at
// least three bytes. The result tells the export whether the session still holds.
XiRc ProgramOutput::write(std::span<const std::byte> record)
{
    switch (static_cast<XiType>(record[2])) {
    case XiType::backup:
        return send(verbOf(rowOf(xiBackupRecords, record)));
    case XiType::archive:
        return send(verbOf(rowOf(xiArchiveRecords, record)));
    case XiType::spaceManaged:
        return send(verbOf(rowOf(xiSpaceMgRecords, record)));
    case XiType::accessRule:
        return sendsFilespaces ? send(verbOf(rowOf(xiAccessRuleLayout, record))) : xiOk;
    default:
        return xiOk; // the program gets all else from queries
    }
}

// Ends the transaction and waits for the program's vote. Vote 1 is success; another vote, or
// another verb in its place, is xiTxnFailed, while a missing answer is xiSessionLost. The list of
// objects left out is not filled.
XiRc ProgramOutput::endTxn(std::vector<std::uint64_t>&)
{
    if (const XiRc rc = send(VerbBuilder(VB_EndTxnEnhanced))) return rc;
    // The program must have received the end of the transaction before its vote is awaited, or
    // both sides could wait for each other.
    if (!smFlushVerb(sess)) return xiSessionLost;
    const Verb answer = smRecvVerb(sess);
    if (!answer) return xiSessionLost;
    return answer.code() == VB_EndTxnResp && answer[vb::EndTxnResp::vote] == 1 ? xiOk : xiTxnFailed;
}

// ---- The conversation ----------------------------------------------------------------------------------------------

namespace
{
// Holds one program's conversation, one verb at a time through answer. XIPrepParmsEnh must come
// first for an export, since it fills the wishes that XIQryDefn and XIQryObject work from; it may
// be repeated to bring further lists. For an import, objects and access rules arrive without a
// reply of their own, their first failure is kept, and EndTxn reports it. Filespaces and searches
// for migrated files are answered at once.
class Exchange final : public XiExchange
{
public:
    explicit Exchange(SmSession& sess) : sess(sess) { wanted.administrator = sess.id; }
    bool answer(const Verb& verb, const Run& run) override;

private:
    // Sends and flushes, for verbs after which the program has its turn or the output of a command
    // follows.
    bool reply(VerbBuilder verb) { return smSendVerb(sess, verb) && smFlushVerb(sess); }
    bool replyEnd(int reason);

    int prepare(const Verb& verb);
    int takeList(std::uint32_t list, std::span<std::byte> names);
    bool tellDefinitions(const Verb& verb, const Run& run);
    bool query(std::uint32_t type, const std::string& command, const Run& run);
    bool queryDomains(bool forSchedules, const Run& run);
    bool queryNodes(bool withFiles, const Run& run);
    bool tellObjects(const Verb& verb);
    bool dropComplete(XiExport& run);

    int tellFilespaces(const Verb& verb);
    int bringFilespace(const Verb& verb);
    int bringRule(const Verb& verb);
    bool bringObject(const Verb& verb, bool mayAll);
    int endTxn(int reason);
    static int findMigrated(const Verb& verb);

    SmSession& sess;
    // Lives as long as the conversation, so lists set by one verb still apply to the next.
    XiParms wanted;
    // Begins with a space, ready to be appended after the names; empty if no classes are chosen.
    std::string adminClasses; // as an operand of QUERY ADMIN
    // Both are set by prepare. The first makes tellObjects ask which filespaces can be dropped;
    // the second is given to XiUpload when it is created, so changing it has no effect on an
    // existing upload.
    bool isRestarted = false, skipsKnown = false;
    std::unique_ptr<XiUpload> files; // null before the first object
    int ofTxn = nodeOk;              // the first failure in the program's present transaction
};
} // namespace

// Answers with vote 1 for reason 0 and with vote 2 for a failure, whose reason goes along.
bool Exchange::replyEnd(int reason)
{
    VerbBuilder end(VB_EndTxn);
    end.set(vb::EndTxn::vote, reason ? 2 : 1).set(vb::EndTxn::reason, reason);
    return reply(std::move(end));
}

// ---- Exports to programs -------------------------------------------------------------------------------------------

static std::vector<std::string> listOf(std::string_view text)
{
    // Empty items are dropped, so "A,,B" gives two names and an empty text gives an empty list.
    std::vector<std::string> items;
    for (std::string_view item; strNextCommaItem(text, item);)
        if (!item.empty()) items.emplace_back(item);
    return items;
}

// An empty list means no restriction and becomes "*"; the names A and B become "A,B".
static std::string allOf(const std::vector<std::string>& names) { return names.empty() ? "*" : strJoin(names, ","); }

// Reads a list of filespaces. The record begins with the offset and length of each of its three lists.
static std::vector<std::string> listAt(std::span<const std::byte> record, std::size_t at)
{
    // The offset and the length take two bytes each, high byte first. A record too short for them
    // yields an empty list.
    if (record.size() < at + 4) return {};
    const std::size_t from = be16(&record[at]), size = be16(&record[at + 2]);
    // The offset is tested first so that the subtraction cannot wrap around. In a record of 40
    // bytes, offset 30 with length 12 is refused because only 10 bytes remain.
    if (from > record.size() || size > record.size() - from) return {};
    return listOf({reinterpret_cast<const char*>(record.data()) + from, size});
}

// Replaces one kind of list and leaves the others alone, which lets a program build up its wishes
// over several verbs. The result is the reason sent back for the preparation.
int Exchange::takeList(std::uint32_t list, std::span<std::byte> names)
{
    enum : std::uint32_t { domains, classes, admins, nodes, filespaces }; // fixed: sent
    // The upper-case text serves the names. Filespaces are read from the original bytes instead,
    // which keeps their case and the binary offsets in front of them.
    const std::string text = strUpper(bytesAsText(names));
    AdmCmdDesc cmd;
    cmd.name = wanted.command;
    switch (list) {
    case domains:
        wanted.domains = listOf(text);
        return nodeOk;
    case classes:
        // Cleared before the classes are read, so that a failure or an empty choice does not leave
        // the operand of an earlier list behind.
        adminClasses.clear();
        if (admReadClasses(cmd, listOf(text), wanted.classes) != RC_OK) return nodeInternal;
        if (wanted.classes) adminClasses = " CLASSES=" + allOf(listOf(text));
        return nodeOk;
    case admins:
        wanted.admins = listOf(text);
        return nodeOk;
    case nodes:
        wanted.nodes = listOf(text);
        // The list is kept even if no node fits; the program learns of it here, before it asks for
        // definitions or objects.
        return xiFindNodes(wanted).empty() ? nodeNotFound : nodeOk;
    case filespaces:
        // The three descriptions of lists lie at 0, 4 and 8, so they take the first 12 bytes of
        // the record.
        wanted.filespaces = listAt(names, 0);
        wanted.uniFilespaces = listAt(names, 4);
        wanted.fsIds.clear();
        // Items that are not numbers from 1 to UINT32_MAX are passed over, and the upper limit
        // makes the cast lossless.
        for (const std::string& id : listAt(names, 8))
            if (std::uint64_t number; admTakeNumber(id, 1, UINT32_MAX, number))
                wanted.fsIds.push_back(static_cast<std::uint32_t>(number));
        return nodeOk;
    default:
        return nodeInternal;
    }
}

// Takes the wishes for the next export or import. Lists of other kinds from earlier verbs stay in
// force.
int Exchange::prepare(const Verb& verb)
{
    namespace V = vb::XIPrepParmsEnh;
    const std::uint32_t kind = verb[V::exportType];
    // Tested before the cast below, so that wanted.kind holds no number beyond the last kind.
    if (kind > static_cast<std::uint32_t>(XiKind::server)) return nodeInternal;
    // Resetting the upload in the middle of a transaction would discard its state, so the program
    // must end the transaction first.
    if (files && files->isInTxn()) return nodeInvalidVerb;
    // The next object creates a new upload, which then gets the new value of skipsKnown.
    files.reset();
    skipsKnown = verb[V::mergeFilespaces];
    isRestarted = verb[V::restarted];
    wanted.kind = static_cast<XiKind>(kind);
    wanted.command = verb[V::command];
    wanted.allowShreddable = verb[V::allowShreddable] == 1;
    const Date to = verb[V::toDate];
    wanted.from = verb[V::fromDate];
    // Without an end date the range stays open: foreverDate takes the place of none.
    wanted.to = to.isNone() ? foreverDate : to;
    // An import chooses nothing from this server's tables, so its list fields are not read.
    if (wanted.command.starts_with("IMPORT")) return nodeOk;
    return takeList(verb[V::listType], verb[V::pattern]);
}

// ---- Definitions ---------------------------------------------------------------------------------------------------

enum Definitions : std::uint32_t { // fixed: sent
    ofDomains = 0,
    ofPolicySets = 1,
    ofClasses = 2,
    ofCopyGroups = 3,
    ofAdmins = 4,
    ofSchedules = 5,
    ofServerSchedules = 6,
    ofAssociations = 7,
    ofNodes = 8,
    ofOptionSets = 9,
    ofOptions = 10,
    // Closes the series of definitions; no output of a query follows it.
    ofNothing = 11
};

// Announces the kind of definition before its output, so that the program knows how to read what
// follows. The command does not run if the announcement could not be sent.
bool Exchange::query(std::uint32_t type, const std::string& command, const Run& run)
{
    VerbBuilder next(VB_XIQryDefnResp);
    next.set(vb::XIQryDefnResp::queryType, type);
    return reply(std::move(next)) && run(command);
}

// Asks about each domain that is wanted: its policy or, once the nodes are told, its schedules.
bool Exchange::queryDomains(bool forSchedules, const Run& run)
{
    const AdmNames names = admNames(wanted.domains);
    return xiForEach(policyDomains, [&](const PolicyDomain& row) {
               const std::string& domain = row.name;
               // A domain that is not wanted counts as done, so that the walk goes on to the next
               // one.
               if (!names.fits(domain)) return xiOk;
               // The queries run from left to right and stop at the first failure. The domain
               // comes before its sets, classes and copy groups, and schedules come before the
               // associations that refer to them. Copy groups need two queries, for archives and
               // backups, under the same number.
               const bool isTold =
                   forSchedules ? query(ofSchedules, "QUERY SCHEDULE " + domain + " FORMAT=GUI", run) &&
                                      query(ofAssociations, "QUERY ASSOCIATION " + domain, run)
                                : query(ofDomains, "QUERY DOMAIN " + domain + " FORMAT=GUI", run) &&
                                      query(ofPolicySets, "QUERY POLICYSET " + domain + " FORMAT=DETAILED", run) &&
                                      query(ofClasses, "QUERY MGMTCLASS " + domain + " FORMAT=GUI", run) &&
                                      query(ofCopyGroups, "QUERY COPYGROUP " + domain + " FORMAT=GUI TYPE=A", run) &&
                                      query(ofCopyGroups, "QUERY COPYGROUP " + domain + " FORMAT=GUI TYPE=B", run);
               return isTold ? xiOk : xiSessionLost;
           }) == xiOk;
}

// Tells option sets first, then the nodes that refer to them. With files, a node's filespaces and
// access rules follow directly after its own definition, as verbs between the outputs of queries.
bool Exchange::queryNodes(bool withFiles, const Run& run)
{
    const std::vector<Node> nodes = xiFindNodes(wanted);
    ProgramOutput output(sess);
    XiExport places{wanted, &output};
    wanted.fileData = withFiles ? XiFileData::all : XiFileData::none;
    // A set, so that an option set shared by several nodes is queried once.
    std::set<std::string> sets;
    for (const Node& node : nodes)
        if (!node.optionSet.empty()) sets.insert(node.optionSet);
    // An export of the server takes all option sets, also those that no node uses.
    if (wanted.kind == XiKind::server) sets = {"*"};
    for (const std::string& set : sets)
        if (!query(ofOptionSets, "QRY CLOPTSET " + set, run) || !query(ofOptions, "QRY CLOPTIONS " + set, run))
            return false;
    for (const Node& node : nodes) {
        // These nodes are left out together with their filespaces, though an option set they name
        // has already been told above.
        if (node.type == NodeType::nas) continue;
        if (!query(ofNodes, "QUERY NODE " + node.name + " FORMAT=GUI TYPE=ANY", run)) return false;
        // Exports this one node through ProgramOutput, whose sendsFilespaces is still true here.
        if (withFiles && xiExportNodes(places, {node}) != xiOk) return false;
    }
    return true;
}

// Runs the queries that suit the kind of export. The chain stops at the first failure, and then
// the closing verb is not sent and the result is false.
bool Exchange::tellDefinitions(const Verb& verb, const Run& run)
{
    const bool isServer = wanted.kind == XiKind::server;
    // An export of the server includes policy, administrators and nodes.
    const auto has = [&](XiKind kind) { return isServer || wanted.kind == kind; };
    // The order matters to a program that defines things as they arrive: nodes need their domains,
    // and associations need both nodes and schedules. That is why the domains are walked twice.
    const bool goesOn = (!has(XiKind::policy) || queryDomains(false, run)) &&
                        (!has(XiKind::admin) ||
                         query(ofAdmins, "QUERY ADMIN " + allOf(wanted.admins) + adminClasses + " FORMAT=GUI", run)) &&
                        (!has(XiKind::node) || queryNodes(verb[vb::XIQryDefn::fileData] != 0, run)) &&
                        (!has(XiKind::policy) || queryDomains(true, run)) &&
                        (!isServer || query(ofServerSchedules, "QUERY SCHEDULE TYPE=ADMIN FORMAT=GUI", run));
    VerbBuilder end(VB_XIQryDefnResp);
    end.set(vb::XIQryDefnResp::queryType, std::uint32_t{ofNothing});
    return goesOn && reply(std::move(end));
}

// ---- Objects -------------------------------------------------------------------------------------------------------

// Asks the program which filespaces it has completely or does not want, and drops them from the export.
bool Exchange::dropComplete(XiExport& run)
{
    namespace V = vb::XIRestartFsReq;
    enum : std::uint8_t { isComplete = 1, isNotWanted = 3 }; // fixed: sent
    // The step is in the body, because erase already returns the next filespace and a further
    // increment would skip one.
    for (auto at = run.filespaces.begin(); at != run.filespaces.end();) {
        VerbBuilder question(VB_XIRestartFsReq);
        question.set(V::node, at->second.node).set(V::filespace, at->second.filespace);
        const Verb answer = reply(std::move(question)) ? smRecvVerb(sess) : Verb();
        if (!answer) return false;
        if (answer.code() != VB_XIRestartFsResp) return smOutOfSequence(sess, answer);
        const std::uint8_t status = answer[vb::XIRestartFsResp::status];
        // Statuses 1 and 3 drop the filespace; with another status it stays and its files are
        // exported.
        at = status == isComplete || status == isNotWanted ? run.filespaces.erase(at) : std::next(at);
    }
    return true;
}

// Exports the files themselves. xiExportNodes first gathers the filespaces, a restarted export
// then drops those the program does not need, and xiExportFileData sends the rest. The closing
// verb carries the result and the counts.
bool Exchange::tellObjects(const Verb& verb)
{
    namespace V = vb::XIQryObject;
    namespace R = vb::XIQryObjectResp;
    enum : std::uint8_t { isComplete = 3, hasNothing = 4 }; // fixed: sent
    ProgramOutput output(sess);
    // The program sets how many files and bytes one transaction may hold.
    output.mostFiles = verb[V::txnObjectLimit];
    output.mostBytes = verb[V::txnByteLimit];
    output.sendsFilespaces = false;
    // The counts outlive a verb, so without this the closing verb would add in the files of an
    // earlier query.
    for (auto& count : wanted.counts) count = 0;
    const std::uint32_t fileData = verb[V::fileData];
    // Numbers above 6 are treated as 6, so that the cast gets no larger one.
    wanted.fileData = static_cast<XiFileData>(std::min<std::uint32_t>(fileData, 6));
    XiExport run{wanted, &output};
    XiRc rc = xiExportNodes(run, xiFindNodes(wanted));
    // Noted before filespaces are dropped. If the program already has all of them, the state is
    // therefore isComplete and not hasNothing.
    const bool isEmpty = run.filespaces.empty();
    if (isRestarted && !rc && !dropComplete(run)) return false;
    if (!rc && !isEmpty) rc = xiExportFileData(run);
    // With the session gone there is nobody to tell. Other failures are reported in the closing
    // verb.
    if (rc == xiSessionLost) return false;
    VerbBuilder end(VB_XIQryObjectResp);
    end.set(R::result, rc ? nodeInternal : nodeOk)
        .set(R::state, isEmpty ? hasNothing : isComplete)
        .set(R::searchDone, 1);
    end.set(R::archSkipped, wanted.counts[xiFailedArchives].load());
    end.set(R::backSkipped, wanted.counts[xiFailedBackups].load());
    end.set(R::migrSkipped, wanted.counts[xiFailedSpaceManaged].load()).set(R::fsStatus, 1);
    end.set(R::files, wanted.counts[xiArchives] + wanted.counts[xiBackups] + wanted.counts[xiSpaceManaged]);
    return reply(std::move(end));
}

// ---- Imports from programs -----------------------------------------------------------------------------------------

int Exchange::tellFilespaces(const Verb& verb)
{
    const std::optional<std::uint32_t> node = admGetNodeId(std::string(verb[vb::FSQry::node]));
    const TmTxn txn(HERE);
    // Stays as it is if no filespace fits the name, so an empty result is reported as
    // nodeNotFound.
    int reason = nodeNotFound;
    if (!node) return nodeNotFound;
    const ImRc rc = imForEachFs(txn, *node, std::string(verb[vb::FSQry::name]), [&](const Filespace& fs) {
        VerbBuilder answer = imDescribeFilespace(fs, true);
        reason = smSendVerb(sess, answer) ? nodeOk : nodeInternal;
        // A failed send stops the walk. The descriptions are not flushed here; replyEnd does that
        // with the final verb.
        return reason == nodeOk;
    });
    return rc ? nodeInternal : reason;
}

int Exchange::bringFilespace(const Verb& verb)
{
    namespace V = vb::XIFSImportEnhanced;
    XiFilespace fs;
    std::uint32_t id = 0;
    fs.node = verb[V::node];
    fs.name = verb[V::filespace];
    fs.type = verb[V::fsType];
    // Reads the field through a text descriptor at the same offset, because the record holds the
    // information as text.
    fs.info = verb[VerbText{V::fsInfo.offset}];
    fs.delimiter = verb[V::dirDelimiter];
    fs.nameCode = verb[V::codePage];
    fs.occupancy = verb[V::occupancy];
    fs.capacity = verb[V::capacity];
    const std::optional<std::uint32_t> node = admGetNodeId(fs.node);
    if (!node || fs.name.empty()) return nodeNotFound;
    // The filespace is defined under the name it had in the export. The id it receives is not
    // needed here.
    return xiDefineFilespace(*node, fs, fs.name, id) != imOk ? nodeInternal : nodeOk;
}

// Adds the rule for backups, for archives or for both, in one transaction. The reason is not sent
// at once but kept by answer until EndTxn.
int Exchange::bringRule(const Verb& verb)
{
    namespace V = vb::XIAuth;
    const std::uint8_t type = verb[V::ruleType];
    const std::string filespace(verb[V::filespace]);
    const std::optional<std::uint32_t> node = admGetNodeId(std::string(verb[V::node]));
    TmTxn txn(HERE);
    AccessRule rule;
    if (!node) return nodeNotFound;
    // An empty filespace means all, so it is not looked up and rule.fs keeps its initial value.
    if (!filespace.empty() && imGetFsId(txn, *node, filespace, rule.fs) != imOk) return nodeNoFs;
    rule.node = *node;
    rule.owner = verb[V::owner];
    rule.high = verb[V::hl];
    rule.low = verb[V::ll];
    rule.accessNode = verb[V::authNode];
    rule.accessOwner = verb[V::authOwner];
    // Each kind is paired with the type that excludes it. Type 10, archives, skips the backup rule
    // and adds the archive rule; type 1 matches neither partner, so both are added.
    for (const auto& [copy, other] : {std::pair(ImCopy::backup, ofArchives), std::pair(ImCopy::archive, ofBackups)}) {
        rule.copy = copy;
        const ImRc rc = type == other ? imOk : imAddAuthRule(txn, rule);
        // A rule that is already there counts as added, so an import can be repeated.
        if (rc && rc != imRuleExists) return nodeInternal;
    }
    return txn.end() == tmOk ? nodeOk : nodeInternal;
}

// Passes an object to the upload, along with the transaction's failure if there is one. The checks
// set ofTxn only while it is still nodeOk, so the first reason survives.
bool Exchange::bringObject(const Verb& verb, bool mayAll)
{
    if (!files) files = std::make_unique<XiUpload>(sess, skipsKnown);
    if (!ofTxn && !mayAll) ofTxn = nodeNotAuthorized;
    if (!ofTxn && admIsArchRetProt()) ofTxn = nodeArchivesProtected;
    // Called even after a failure, so that the upload sees each object verb and can deal with it
    // knowing the reason.
    return files->take(verb, ofTxn);
}

// The program's own vote counts only if nothing failed before. A transaction may consist of access
// rules alone, in which case there may be no upload to end.
int Exchange::endTxn(int reason)
{
    if (!ofTxn) ofTxn = reason;
    if (files) ofTxn = files->endTxn(ofTxn);
    // Returns the outcome and clears it in one step, so that a failure does not carry over into
    // the next transaction.
    return std::exchange(ofTxn, nodeOk);
}

int Exchange::findMigrated(const Verb& verb)
{
    SpaceManagedObject file;
    const TmTxn txn(HERE);
    const ImRc rc = imRtrvSpaceMg(txn, 0, std::string(nodeTextOf(verb, vb::MigrQryItem::extObjId)), file);
    // A wrong owner still proves that the file exists, which is all the program asks.
    return rc == imOk || rc == imWrongOwner ? nodeOk : rc == imNotFound ? nodeNotFound : nodeInternal;
}

// ---- Verbs ---------------------------------------------------------------------------------------------------------

bool Exchange::answer(const Verb& verb, const Run& run)
{
    // Looked up anew for each verb, so a change of authority takes effect during the session.
    const bool mayAll = admAuthSystem(sess.id) == admOk;
    switch (verb.code()) {
    case VB_XIPrepParmsEnh: {
        VerbBuilder result(VB_XIPrepParmsResp);
        result.set(vb::XIPrepParmsResp::result, mayAll ? prepare(verb) : nodeNotAuthorized);
        return reply(std::move(result));
    }
    // Without authority the two queries end with false and no reply, whereas other verbs get
    // nodeNotAuthorized as a reason.
    case VB_XIQryDefn:
        return mayAll && tellDefinitions(verb, run);
    case VB_XIQryObject:
        return mayAll && tellObjects(verb);
    case VB_FSQry:
        return replyEnd(mayAll ? tellFilespaces(verb) : nodeNotAuthorized);
    case VB_XIFSImportEnhanced:
        return replyEnd(mayAll ? bringFilespace(verb) : nodeNotAuthorized);
    case VB_XIAuth: {
        const int reason = mayAll ? bringRule(verb) : nodeNotAuthorized;
        // No reply is sent for a rule. A refusal or failure is kept here and makes the EndTxn of
        // the transaction fail.
        if (!ofTxn) ofTxn = reason;
        return true;
    }
    case VB_XIBackup:
    case VB_XIArchive:
    case VB_XISpaceMg:
        return bringObject(verb, mayAll);
    case VB_MigrQryItem:
        return replyEnd(mayAll ? findMigrated(verb) : nodeNotAuthorized);
    // Needs no authority of its own, since a refusal is already in ofTxn. Vote 2 means that the
    // program gives up the transaction.
    case VB_EndTxn:
        return replyEnd(endTxn(verb[vb::EndTxn::vote] == 2 ? nodeByClient : nodeOk));
    default:
        return smOutOfSequence(sess, verb);
    }
}

// The exchange keeps a reference to the session, which must outlive it.
std::unique_ptr<XiExchange> xiMakeExchange(SmSession& sess) { return std::make_unique<Exchange>(sess); }
