// Makes a backup set, node by node. The objects of a node are chosen first; then its files are copied in the order in
// which they lie on the volumes.
#include "movement/backupset.h"

#include <algorithm>
#include <deque>
#include <map>
#include <set>
#include <tuple>
#include <unordered_set>

#include "accounts/actsummary.h"
#include "accounts/node.h"
#include "accounts/settings.h"
#include "bitfile/bfgenset.h"
#include "bitfile/bforders.h"
#include "bitfile/bfquery.h"
#include "db/icvolhist.h"
#include "inventory/imbackupquery.h"
#include "inventory/imdelete.h"
#include "inventory/imgroupquery.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imlock.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "inventory/imobjectset.h"
#include "inventory/imresolve.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/export.h"
#include "messages/inventory.h"
#include "movement/setcontents.h"
#include "output/displayname.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/point.h"
#include "policy/pmset.h"
#include "process/procoutcome.h"
#include "storage/sstables.h"

// Runs the generation of a backup set as a process. beginBackupSet starts BackupSet::run, and
// make() takes it through writing, recording and storing the tables of contents. For each node
// writeNode chooses and sorts the objects, then writes a header, the filespaces, the objects and
// replacements for files that expired meanwhile. `set.nodes` and `parts` grow and shrink together,
// so equal indices mean the same node. Functions that return bool report their failure before they
// return false; a single lost file is counted and does not stop the work.
static constexpr std::uint8_t filespaceRecord = 8; // fixed: stored

namespace
{
// An object picked for the set, before its row is read in full. A `name` of 0 marks entries that
// need no storage order and are not replaced if they vanish: image parts, group leaders and
// versions that are gone.
struct Chosen {
    enum Kind { grouped, hasGone, present }; // written in this order
    std::uint64_t id = 0;
    Kind kind = present;
    std::uint32_t groups = 0; // the roles in groups, see ImGroupMap
    std::size_t name = 0;     // hash of a file's name
    BfOrder order{};
};

// The worker runs through run(), while text() and cancel() may be called from outside it. The
// progress counters that text() reads are therefore atomic. The other members belong to the
// worker.
class BackupSet final : public ProcStatus
{
public:
    explicit BackupSet(const BackupSetRequest& request) : request(request), output(request.volumes, request.id)
    {
        countsItems = countsBytes = true;
    }
    std::string text() override;
    void cancel() override { storage.cancel(); }

    bool run(); // false after a message

private:
    bool make();
    bool writeNodes();
    bool writeNode(BackupSetNode& node);
    bool leaveOut(const BackupSetNode& node, std::size_t nodesBefore);
    template <typename Take> ImRc forEach(TmTxnDesc* txn, ImBackupsWanted wanted, Take take) const;
    ImRc choose(BackupSetNode& node, std::vector<Chosen>& chosen);
    ImRc chooseImage(TmTxnDesc* txn, const BackupSetNode& node, ImBackupsWanted wanted, std::vector<Chosen>& chosen,
                     Date& since) const;
    ImRc chooseGroups(TmTxnDesc* txn, ImBackupsWanted wanted, const Date& since, std::vector<Chosen>& chosen) const;
    ImRc chooseMembers(TmTxnDesc* txn, std::uint32_t node, std::vector<Chosen>& chosen) const;
    ImRc chooseFiles(TmTxnDesc* txn, ImBackupsWanted wanted, const Date& since, std::uint64_t base,
                     std::vector<Chosen>& chosen) const;
    bool writeHeader(const BackupSetNode& node, const ImSetOfNode& part);
    void notePlaces();
    bool writeFilespace(const BackupSetNode& node, const Filespace& fs);

    bool writeObject(const BackupSetNode& node, const Chosen& chosen);
    bool writeReplaced(const BackupSetNode& node);
    bool write(const BackupSetNode& node, const BackupObject& backup, std::uint64_t size);
    ImRc read(std::uint64_t id, BackupObject& backup, std::uint64_t& size);
    bool isLeftOut(const BackupSetNode& node, const BackupObject& backup);
    VerbBuilder entryOf(const BackupSetNode& node, const BackupObject& backup, std::uint64_t size);
    bool countMissing(std::size_t files = 1); // always true
    bool noteMissing(BfRc why, std::uint64_t id);
    void nameMissing(std::uint64_t id) const;
    const std::string& className(std::uint32_t id);

    bool tellOutput(SsRc rc) const;
    void tellParts() const;
    std::size_t storeContents();
    void remove(const ImSetOfNode& part) const;

    // The set's own copy of the request. choose() shortens the filespace lists of its nodes, which
    // leaves the caller's request unchanged.
    BackupSetRequest request;
    BfSetOutput output;
    BfSession storage;
    ImObjectSet set;
    // A deque, because `output` is given pointers to places inside the elements and fills them in
    // later. Adding or removing at the end of a deque does not move the other elements, as it
    // could in a vector.
    std::deque<BackupSetPart> parts;
    std::map<std::uint32_t, std::string> classNames;
    std::vector<std::int32_t> shreddingPools;                    // pools whose data must not go into the set
    std::set<std::pair<std::uint32_t, std::uint32_t>> encrypted; // nodes' filespaces with files that are left out
    std::uint64_t numberInNode = 0;
    std::unordered_set<std::size_t> gone; // hashed names of chosen files that have expired or were deleted since
    bool hasNothingNew = false;           // a node has no changes since its base
    bool lacksNodes = false;
    std::atomic<std::uint64_t> failed{0};
    std::atomic<std::size_t> nodesDone{0};
    std::atomic<std::uint64_t> found{0}, itemsBefore{0}, bytesBefore{0}, failedBefore{0};
};
} // namespace

static std::string dataTypeOf(const BackupSetNode& node)
{
    return imDataTypeName(static_cast<std::uint8_t>(node.data));
}

std::string BackupSet::text()
{
    // When the last node is finished nodesDone equals the number of nodes, so the index is held at
    // the last one: with 3 nodes, 3 becomes 2.
    const BackupSetNode& node = request.nodes[std::min<std::size_t>(nodesDone, request.nodes.size() - 1)];
    const auto since = [](const std::atomic<std::uint64_t>& before, const std::atomic<std::uint64_t>& now) {
        // In the other order a new node could begin between the two reads: with 15 read for `now`
        // and then 18 for `before`, the unsigned difference would wrap to a huge number.
        const std::uint64_t first = before; // read before `now`, which can only grow
        return now - first;
    };
    return outGetMsgText(IM_OBJSET_STATUS_TOTAL, std::to_string(nodesDone), std::to_string(request.nodes.size()),
                         std::to_string(items), outFmtNumber64(bytes), std::to_string(failed)) +
           "  " +
           outGetMsgText(IM_OBJSET_STATUS_CURRENT, request.name, node.name, dataTypeOf(node), std::to_string(found),
                         std::to_string(since(itemsBefore, items)), outFmtNumber64(since(bytesBefore, bytes)),
                         std::to_string(since(failedBefore, failed)));
}

// ---- Choosing the objects ------------------------------------------------------------------------------------------

// Calls `take` for each backup, until it returns an error or the process is cancelled.
template <typename Take> ImRc BackupSet::forEach(TmTxnDesc* txn, ImBackupsWanted wanted, Take take) const
{
    ImBackupQuery query(txn, {wanted.node}, std::move(wanted));
    ImRc rc;
    // A cancelled process leaves the loop with imOk, just as a complete run does. Callers must
    // therefore ask isCancelled() before they trust the list to be complete.
    while (!(rc = query.next()) && !isCancelled())
        if (const ImRc failure = take(query.row())) return failure;
    return rc == imEnd || rc == imNoFs ? imOk : rc;
}

// The filespace is part of the hash, so equal paths in two filespaces are different names.
// std::hash may differ between program runs, so the value is for use in memory and must not be
// stored.
static std::size_t nameOf(const BackupObject& row)
{
    const std::hash<std::string_view> hash;
    return (hash(row.high) * 31 + hash(row.low)) * 31 + row.fs;
}

// Chooses files. With `since` only the changes since that date.
ImRc BackupSet::chooseFiles(TmTxnDesc* txn, ImBackupsWanted wanted, const Date& since, std::uint64_t base,
                            std::vector<Chosen>& chosen) const
{
    // Without a point in time the upper limit is the far future, so that each deactivation date
    // lies before it.
    const Date until = request.pointInTime.isNone() ? foreverDate : request.pointInTime;
    const ImBackupsWanted old{.node = wanted.node, .fs = wanted.fs, .state = ImState::inactive};
    std::unordered_set<std::size_t> left; // files whose version in the base is gone: the present one is always taken
    const ImRc rc = since.isNone() ? imOk : forEach(txn, old, [&](const BackupObject& row) {
        const Date gone = row.deactivated.value_or(foreverDate);
        // Keeps versions that the base held and that disappeared after it. With a base of day 10,
        // a version of day 5 that was deactivated on day 12 is chosen. One deactivated on day 8
        // was not in the base, and with a point in time of day 11 the first was still present
        // then, so both are skipped.
        const bool wasThere = row.inserted <= since || row.id < base; // ids do not depend on the clock
        if (!wasThere || gone < since || gone >= until) return imOk;
        chosen.push_back({row.id, Chosen::hasGone});
        left.insert(nameOf(row));
        return imOk;
    });
    if (rc) return rc;
    return forEach(txn, std::move(wanted), [&](const BackupObject& row) {
        // Date and id are both tested, so a file is still found as new by its id if the clock was
        // set back. The `left` test adds the present version of a file whose old one is written as
        // gone; without it a restore would lose the file.
        if (row.inserted >= since || (base && row.id >= base) || left.contains(nameOf(row)))
            chosen.push_back({row.id, Chosen::present, imGetGroupMap(row), nameOf(row)});
        return imOk;
    });
}

// Chooses the filespace's image. imNotFound: there is none.
ImRc BackupSet::chooseImage(TmTxnDesc* txn, const BackupSetNode& node, ImBackupsWanted wanted,
                            std::vector<Chosen>& chosen, Date& since) const
{
    static constexpr ImObject parts[] = {ImObject::imageBaseExtents, ImObject::imageBaseData,
                                         ImObject::imageDeltaExtents, ImObject::imageDeltaData};
    std::uint64_t leader = 0;
    // `wanted` is a copy, so the narrower type does not affect the later search for files in
    // choose().
    wanted.types = static_cast<ImBackupTypes>(ImObject::image);
    ImRc rc = forEach(txn, std::move(wanted), [&](const BackupObject& row) {
        // Takes the first leader that is not a temporary one; the rows after it are passed over.
        if (leader || row.low.find("KVS_TEMP_GROUP_LEADER") != std::string::npos) return imOk;
        leader = row.id;
        // The image's date replaces the node's, so that chooseFiles adds just what has changed
        // since the image.
        since = row.inserted;
        return imOk;
    });
    if (rc || !leader) return rc ? rc : imNotFound;

    std::map<ImObject, std::uint64_t> members;
    ImGroupMemberQuery query(txn, {node.id}, {.node = node.id, .leader = leader});
    while (!(rc = query.next())) members[query.row().type] = query.row().id;
    if (rc != imEnd) return rc;
    const auto has = [&members](ImObject part) { return members.count(part) > 0; };
    // The two base parts are required. The two delta parts must be both there or both absent:
    // extents without data could not be used.
    if (!has(parts[0]) || !has(parts[1]) || has(parts[2]) != has(parts[3])) {
        outDiagf(HERE, "The image %llu of node %s is not complete.", static_cast<unsigned long long>(leader),
                 node.name.c_str());
        return imInternal;
    }
    // The leader goes in first and its parts follow in the order of `parts`. The stable sort in
    // choose() keeps this order, since none of them has a storage position.
    chosen.push_back({leader, Chosen::grouped});
    for (const ImObject part : parts)
        if (has(part)) chosen.push_back({members[part], Chosen::grouped});
    return imOk;
}

// Chooses the leaders of groups of files. Of several leaders with the same name only the youngest is taken.
ImRc BackupSet::chooseGroups(TmTxnDesc* txn, ImBackupsWanted wanted, const Date& since,
                             std::vector<Chosen>& chosen) const
{
    std::map<std::size_t, std::pair<Date, std::uint64_t>> leaders; // by name
    wanted.types = ImBackupTypes::groups;
    const ImRc rc = forEach(txn, std::move(wanted), [&](const BackupObject& row) {
        auto& youngest = leaders[nameOf(row)];
        // Pairs compare by date first and then by id: of two leaders with the same date and the
        // ids 7 and 9, 9 stays.
        youngest = std::max(youngest, {row.inserted, row.id});
        return imOk;
    });
    // The date is checked only now, against the youngest leader of each name. The leader role is
    // set so that chooseMembers looks up the group's members.
    for (const auto& [name, leader] : leaders)
        if (leader.first >= since) chosen.push_back({leader.second, Chosen::grouped, imPeerLeader});
    return rc;
}

// Chooses the missing members of the chosen groups, and of the groups that these lead. Some are older versions: they
// are written before the present ones, which replace them when all is restored.
ImRc BackupSet::chooseMembers(TmTxnDesc* txn, std::uint32_t node, std::vector<Chosen>& chosen) const
{
    // Starts with the members that were chosen as files, so they are not added a second time.
    std::unordered_set<std::uint64_t> known;
    for (const Chosen& one : chosen)
        if (one.groups & imPeerMember) known.insert(one.id);
    // The list grows inside the loop, so it is walked by index: push_back would invalidate
    // iterators. Members that lead groups themselves are reached in later rounds, and `known`
    // keeps groups that contain each other from running on for ever.
    for (std::size_t i = 0; i < chosen.size(); i++) {
        if (!(chosen[i].groups & imPeerLeader)) continue;
        ImGroupMemberQuery members(txn, {node}, {.node = node, .leader = chosen[i].id});
        ImRc rc;
        while (!(rc = members.next())) {
            const BackupObject& row = members.row();
            if (imGetGroupMap(row) & imPeerMember && known.insert(row.id).second)
                chosen.push_back({row.id, Chosen::grouped, imGetGroupMap(row), nameOf(row)});
        }
        if (rc != imEnd) return rc;
    }
    return imOk;
}

// Chooses the objects of a node. The files that have changed since an image was made are added to it. A filespace
// without an image does not belong to a set of images.
ImRc BackupSet::choose(BackupSetNode& node, std::vector<Chosen>& chosen)
{
    TmTxn txn(HERE);
    // The pools are needed only if their data must stay out. An empty list later means that no
    // object needs this check.
    if (!request.takesShreddable && shreddingPools.empty() && bfFindShreddingPools(txn, shreddingPools) != bfOk)
        return imInternal;
    // The node's list is emptied and only the filespaces that take part are put back. The header,
    // the filespace entries and the tables of the set are all made from this shortened list.
    for (Filespace& fs : std::exchange(node.filespaces, {})) {
        Date since = node.since;
        ImBackupsWanted wanted{.node = node.id, .fs = fs.id, .pointInTime = request.pointInTime};
        // With a point in time the state stays open, since a version that was active then may be
        // inactive today.
        if (wanted.pointInTime.isNone()) wanted.state = ImState::active;
        if (const ImRc rc = imAwaitOlderTxns(txn, node.id, fs.id)) return rc;
        ImRc rc = node.data == BackupSetData::images ? chooseImage(txn, node, wanted, chosen, since)
                                                     : chooseGroups(txn, wanted, since, chosen);
        // Only chooseImage gives this code on purpose. The filespace is skipped with a message,
        // and the others go on.
        if (rc == imNotFound) {
            outTextLogf(procListener(), IM_OBJSET_NO_IMAGE, node.name, request.name, outDisplayName(fs.name));
            continue;
        }
        // For images `since` now holds the date of the image, for files still that of the node's
        // base.
        if (!rc) rc = chooseFiles(txn, wanted, since, node.base, chosen);
        if (rc || isCancelled()) return rc;
        node.filespaces.push_back(std::move(fs));
    }
    BfOrders orders;
    ImRc rc = chooseMembers(txn, node.id, chosen);
    // Only entries with a name have a storage order looked up; the others keep the default order.
    // `orders` is shared by all lookups of the node.
    for (std::size_t i = 0; i < chosen.size() && !rc && !isCancelled(); i++)
        if (chosen[i].name) rc = imGetRtrvOrder(txn, chosen[i].id, chosen[i].order, &orders);
    const auto place = [](const Chosen& one) {
        return std::tuple(one.kind, one.order.volume, one.order.position, one.order.offset);
    };
    // The kind counts before the position: a gone version is written before the present one of the
    // same file, which can then replace it on restore. Within a kind, files follow volume,
    // position and offset, so a volume is read in one direction.
    std::stable_sort(chosen.begin(), chosen.end(),
                     [&place](const Chosen& a, const Chosen& b) { return place(a) < place(b); });
    return rc;
}

// Whether an object must not go into the set: it lies in a pool that shreds deleted data, or its encryption key is
// stored on this server.
bool BackupSet::isLeftOut(const BackupSetNode& node, const BackupObject& backup)
{
    const auto fs = std::find_if(node.filespaces.begin(), node.filespaces.end(),
                                 [&backup](const Filespace& one) { return one.id == backup.fs; });
    const std::string fsName = fs == node.filespaces.end() ? "" : outDisplayName(fs->name);
    if (!backup.clientKey.value_or("").empty()) {
        // emplace succeeds only for the first such file of a node's filespace, so there is one
        // message instead of one for each file.
        if (encrypted.emplace(node.id, backup.fs).second)
            outTextLogf(procListener(), IM_OBJSET_ENCRYPTED, fsName, node.name);
        return true;
    }
    if (shreddingPools.empty()) return false;
    TmTxn txn(HERE);
    // If the pools of an object cannot be found out, it is left out. Only a clear no, or an object
    // that is not found in storage, lets it through; the latter is reported when its data is read.
    bool is = true;
    const BfRc rc = bfIsInPools(txn, backup.id, shreddingPools, is);
    if (rc == bfNotFound || (!rc && !is)) return false;
    ImObjectNames names;
    if (imResolveObject(txn, backup.id, names) != imOk) names.object = outDisplayName(backup.low);
    outTextLogf(procListener(), IM_OBJSET_GEN_SKIP_SHREDDABLE, node.name, request.name, dataTypeOf(node), fsName,
                backup.fs, names.object);
    return true;
}

// ---- Entries -------------------------------------------------------------------------------------------------------

const std::string& BackupSet::className(std::uint32_t id)
{
    // Names are kept for the whole run, so the policy tables are asked once for each management
    // class.
    const auto found = classNames.find(id);
    if (found != classNames.end()) return found->second;
    TmTxn txn(HERE);
    return classNames[id] = pmGetMcName(txn, id);
}

// Sets the fields that filespace entries and object entries share. writeFilespace and entryOf add
// the rest.
static VerbBuilder newEntry(const BackupSetNode& node, const Filespace& fs)
{
    namespace V = vb::ObjectInsNorm;
    VerbBuilder entry(VB_ObjectInsNorm);
    entry.set(V::version, 3)
        .set(V::constant13, 1)
        .set(V::node, node.name)
        .set(V::platform, node.platform)
        .set(V::domain, node.domain)
        .set(V::filespace, fs.name)
        .set(V::fsType, fs.type)
        .set(V::dirDelimiter, fs.delimiter.value_or(0))
        .set(V::codePage, fs.nameCode.value_or(0));
    return entry;
}

static ImRc addGroups(VerbBuilder& entry, const BackupObject& backup)
{
    namespace V = vb::ObjectInsNorm;
    const std::uint32_t map = imGetGroupMap(backup);
    const auto type = imGroupMapType(map);
    if (!type) return imOk;
    std::vector<ImGroupRole> roles;
    TmTxn txn(HERE);
    if (const ImRc rc = imGetAllGroupMemberships(txn, {backup.node, backup.fs, backup.id}, roles)) return rc;
    // One byte for the type and eight for the leader's id, big-endian. Two roles give 18 bytes,
    // the second beginning at offset 9. An id of 0 says that the object itself leads the group.
    static constexpr std::size_t entrySize = 9;
    std::vector<std::byte> groups(roles.size() * entrySize);
    for (std::size_t i = 0; i < roles.size(); i++) {
        const bool leads = roles[i].leader == backup.id;
        groups[i * entrySize] = static_cast<std::byte>(smGroupTypeToWire(static_cast<std::uint8_t>(roles[i].type)));
        putBe64(&groups[i * entrySize + 1], leads ? 0 : roles[i].leader);
    }
    // A leader's role bit lies 16 places above the member's bit. The shift binds tighter than &,
    // so the shifted role is what gets tested.
    const bool leadsPeers = (map & imPeerLeader) != 0, isLeader = (map & imMemberRole(*type) << 16) != 0;
    // A member names its leader here, a leader of peers gives 0, and any other leader gives its
    // own id.
    entry.set(V::groupType, smGroupTypeToWire(static_cast<std::uint8_t>(*type)))
        .set(V::groupLeaderId, !isLeader    ? backup.groupId.value_or(0)
                               : leadsPeers ? 0
                                            : backup.id)
        .set(V::isLeader, leadsPeers ? 1 : 0)
        .set(V::groupCount, static_cast<std::uint32_t>(roles.size()))
        .set(V::groups, std::span<const std::byte>(groups));
    return imOk;
}

VerbBuilder BackupSet::entryOf(const BackupSetNode& node, const BackupObject& backup, std::uint64_t size)
{
    namespace V = vb::ObjectInsNorm;
    Filespace ofObject;
    for (const Filespace& fs : node.filespaces)
        if (fs.id == backup.fs) ofObject = fs;
    VerbBuilder entry = newEntry(node, ofObject);
    // The sequence starts at 1 in each node, as writeNode resets the counter. It is raised when
    // the entry is built, so an object that then cannot be written leaves a gap.
    entry.set(V::objType, smObjTypeToWire(static_cast<std::uint8_t>(backup.type)))
        .set(V::hl, backup.high)
        .set(V::ll, backup.low)
        .set(V::copyGroup, "STANDARD")
        .set(V::mgmtClass, className(backup.managementClass))
        .set(V::owner, backup.owner)
        .set(V::objInfo, std::as_bytes(std::span(backup.info)))
        .set(V::size, size)
        .set(V::insertDate, backup.inserted)
        .set(V::sequence, ++numberInNode)
        .set(V::objId, backup.id)
        .set(V::state, static_cast<std::uint8_t>(backup.state));
    if (addGroups(entry, backup) != imOk) outDiagf(HERE, "The groups of an object in a backup set are not known.");
    // These two types are assigned by writeObject when it splits a delta file. It does so only if
    // groupId has a value, which is why it can be read here without a check. The fields come after
    // addGroups, as they override what that has set.
    if (backup.type == ImObject::fileBase) entry.set(V::isLeader, 1);
    if (backup.type == ImObject::fileDelta)
        entry.set(V::groupType, smGroupTypeToWire(static_cast<std::uint8_t>(ImGroup::delta)))
            .set(V::groupLeaderId, *backup.groupId);
    return entry;
}

// ---- Objects -------------------------------------------------------------------------------------------------------

ImRc BackupSet::read(std::uint64_t id, BackupObject& backup, std::uint64_t& size)
{
    // Gathers the row, the long name and the further information in one transaction. The first
    // failure ends the reading, so on an error `backup` may be only partly filled.
    TmTxn txn(HERE);
    StoredObject stored;
    ImRc rc = imGetBackupRow(txn, id, backup, &stored);
    if (!rc) rc = imFetchLongName(txn, backup.node, backup.fs, backup.high, backup.low);
    if (!rc) rc = imFetchInfo(txn, backup);
    size = stored.size;
    return rc;
}

void BackupSet::nameMissing(std::uint64_t id) const
{
    ImObjectNames names;
    BfVolumes ids;
    std::string volumes;
    const TmTxn txn(HERE);
    // This only adds detail to a message that was already given, so a failed lookup is dropped
    // silently.
    if (imResolveObject(txn, id, names) != imOk || bfQueryObjectVolumes(txn, id, ids) != bfOk) return;
    for (const std::uint32_t volume : ids) {
        VolumeName row{volume};
        if (volumeNames.fetch(txn, row) == tbOk) volumes += (volumes.empty() ? "" : ", ") + row.name;
    }
    outTextLogf(procListener(), BF_BKSET_DAMAGED_SKIPPED, volumes, names.node, names.filespace, names.object);
}

// Raises both totals, that of the process and that of the current node, so a node must have been
// added to `parts`. Its constant result lets callers count a lost file and carry on in one
// statement.
bool BackupSet::countMissing(std::size_t files)
{
    failed += files;
    parts.back().failed += files;
    return true;
}

// Reports an object that cannot be copied, and counts it as missing. False: the node's part of the set has failed.
bool BackupSet::noteMissing(BfRc why, std::uint64_t id)
{
    struct Reason {
        BfRc why;
        Message<Text> message;
    };
    static constexpr Reason ofFile[] = {{bfNotFound, BF_BKSET_OBJECT_NOT_FOUND},
                                        {bfMoved, BF_BKSET_OBJECT_NOT_FOUND},
                                        {bfDamaged, BF_RTRV_INTEGRITY_BITFILE},
                                        {bfReadFailed, BF_RTRV_INPUT_ERROR_BITFILE},
                                        {bfUnavailable, BF_RTRV_MEDIA_BITFILE}};
    set.nodes.back().lacksFiles = true;
    // Reasons listed in the table concern this one file: it is counted and the node goes on.
    // Anything else, such as a full output or a cancelled process, would hit the next file as well
    // and ends the node.
    for (const Reason& reason : ofFile) {
        if (reason.why != why) continue;
        outTextLogf(procListener(), reason.message, request.command);
        nameMissing(id);
        return countMissing();
    }
    countMissing();
    switch (why) {
    case bfSinkFailed:
        return tellOutput(output.failure());
    case bfCancelled:
        return tellOutput(ssCancelled);
    case bfNoMountPoint:
    case bfNoDrive:
        return tellOutput(ssNoMountPoint);
    default:
        return tellOutput(why == bfNoMemory ? ssNoMemory : ssInternal);
    }
}

bool BackupSet::write(const BackupSetNode& node, const BackupObject& backup, std::uint64_t size)
{
    VerbBuilder entry = entryOf(node, backup, size);
    std::uint64_t written = 0;
    BackupSetPart& own = parts.back();
    // `place` lies in the contents of the node's part, where the output notes the position of the
    // entry. An object of size 0 has no data to fetch and is written as an entry alone.
    BfSetPlace* const place = &own.contents.placeOfNext();
    const BfRc rc = size ? output.writeObject(storage, entry, backup.id, written, place)
                    : output.writeWithoutData(entry, backup.id, place) != ssOk ? bfSinkFailed
                                                                               : bfOk;
    if (rc) return noteMissing(rc, backup.id);
    // The entry joins the table of contents only after it was written, so that the table lists
    // nothing the set lacks.
    own.contents.add(Verb(entry.finish()));
    items++;
    own.items++;
    bytes += written;
    return true;
}

bool BackupSet::writeObject(const BackupSetNode& node, const Chosen& chosen)
{
    BackupObject backup, base;
    std::uint64_t size = 0, baseSize = 0;
    ImRc rc = read(chosen.id, backup, size);
    // A gone version is written without data and keeps its stored state: a restore needs to know
    // only that the file has left.
    if (!rc && chosen.kind == Chosen::hasGone) return write(node, backup, 0);
    // The file may have expired since it was chosen, and a newer version may exist. Its name is
    // kept for writeReplaced instead of being counted now. With a point in time a newer version
    // would be the wrong one, so the loss is counted below.
    if (rc == imNotFound && chosen.name && request.pointInTime.isNone()) {
        gone.insert(chosen.name);
        return true;
    }
    backup.state = ImState::active; // even if a newer version has replaced it since
    // A delta file is useless without its base, so both are written, the base first. If file 40
    // has groupId 31, object 31 goes out as fileBase and then 40 as fileDelta.
    const bool isDelta =
        !rc && backup.type == ImObject::file && imGetGroupMap(backup) & imDeltaMember && backup.groupId;
    if (isDelta) rc = read(*backup.groupId, base, baseSize);
    if (rc == imNotFound) {
        outTextLogf(procListener(), BF_BKSET_OBJECT_NOT_FOUND, request.command);
        return countMissing();
    }
    if (rc) return noteMissing(bfInternal, chosen.id);
    // A delta is also left out if just its base must not go into the set, since it could not be
    // restored alone.
    if (isLeftOut(node, backup) || (isDelta && isLeftOut(node, base))) return countMissing();
    if (isDelta) {
        backup.type = ImObject::fileDelta;
        base.type = ImObject::fileBase;
        base.state = ImState::active;
        if (!write(node, base, baseSize)) return false;
    }
    return write(node, backup, size);
}

// Writes the present versions of those files that have expired since they were chosen. Those that have none are
// missing.
bool BackupSet::writeReplaced(const BackupSetNode& node)
{
    std::vector<Chosen> chosen;
    for (const Filespace& fs : node.filespaces) {
        // With nothing left to replace there is no need to read the filespaces.
        if (gone.empty()) return true;
        TmTxn txn(HERE);
        const ImBackupsWanted active{.node = node.id, .fs = fs.id, .state = ImState::active};
        const ImRc rc = forEach(txn, active, [&](const BackupObject& row) {
            if (gone.contains(nameOf(row))) chosen.push_back({.id = row.id, .name = nameOf(row)});
            return imOk;
        });
        if (rc) return tellOutput(ssInternal);
    }
    if (isCancelled()) return tellOutput(ssCancelled);
    // The names that remain have no present version. If 5 files had gone and 3 were found again, 2
    // are counted as missing.
    for (const Chosen& one : chosen) gone.erase(one.name);
    if (!gone.empty()) outTextLogf(procListener(), BF_BKSET_OBJECT_NOT_FOUND, request.command);
    countMissing(gone.size());
    // Only the id is passed on, so the name is 0: a file that vanishes a second time is counted as
    // missing and is not put back into `gone`.
    for (const Chosen& one : chosen)
        if (isCancelled() ? !tellOutput(ssCancelled) : !writeObject(node, {one.id})) return false;
    return true;
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

static std::string shownNames(const BackupSetNode& node)
{
    constexpr std::size_t longest = 512;
    std::string all;
    for (const Filespace& fs : node.filespaces) {
        const std::string name = outDisplayName(fs.name);
        // The comma is counted for the first name too. After 500 characters a name of 11 still
        // fits, as 500 + 1 + 11 = 512, and one of 12 ends the list. This is for display:
        // `part.filespaces` holds the complete list.
        if (all.size() + 1 + name.size() > longest) break;
        all += (all.empty() ? "" : ",") + name;
    }
    return all;
}

bool BackupSet::writeHeader(const BackupSetNode& node, const ImSetOfNode& part)
{
    namespace V = vb::ObjectSetInsNorm;
    VerbBuilder header(VB_ObjectSetInsNorm);
    header.set(V::version, 2)
        .set(V::node, node.name)
        .set(V::platform, node.platform)
        .set(V::domain, node.domain)
        .set(V::setName, request.name)
        .set(V::objType, smObjTypeToWire(static_cast<std::uint8_t>(set.type)))
        .set(V::filespaces, part.filespace)
        .set(V::description, request.description)
        .set(V::command, request.commandText)
        .set(V::retention, request.days)
        .set(V::date, set.date)
        .set(V::objId, part.id)
        .set(V::serverName, admGetServerName())
        .set(V::formatLevel, setFormatLevel)
        .set(V::dataType, smDataTypeToWire(part.data));
    // The output keeps the pointer and may fill in the place later, which is why notePlaces waits
    // until the set is settled and closed.
    const SsRc rc = output.write(header, &parts.back().begin);
    return !rc || tellOutput(rc);
}

void BackupSet::notePlaces()
{
    for (std::size_t i = 0; i < parts.size(); i++)
        set.nodes[i].streamPlace = imStreamPlace({request.id, set.nodes[i].id, bfPutSetPlace(parts[i].begin)});
}

bool BackupSet::writeFilespace(const BackupSetNode& node, const Filespace& fs)
{
    namespace V = vb::ObjectInsNorm;
    VerbBuilder entry = newEntry(node, fs);
    entry.set(V::objType, filespaceRecord).set(V::objInfo, std::as_bytes(std::span(fs.info)));
    // An id of 0 stands for no object, as a filespace has no data of its own.
    const SsRc rc = output.writeWithoutData(entry, 0);
    if (!rc) parts.back().contents.add(Verb(entry.finish()));
    return !rc || tellOutput(rc);
}

bool BackupSet::writeNode(BackupSetNode& node)
{
    std::vector<Chosen> chosen;
    found = 0;
    // The totals at the start of a node are kept so that text() can show the node's own figures as
    // differences.
    itemsBefore = items.load();
    bytesBefore = bytes.load();
    failedBefore = failed.load();
    if (const ImRc rc = choose(node, chosen)) return tellOutput(rc == imNoMemory ? ssNoMemory : ssInternal);
    (void)POINT("movement.set.chosen");
    // choose() may stop early on cancellation without an error. This must be asked before the test
    // for an empty list, or a cancelled node would pass as one with nothing to do.
    if (isCancelled()) return tellOutput(ssCancelled);
    found = chosen.size();
    if (chosen.empty()) {
        if (node.base)
            outTextLogf(procListener(), ADM_BKSET_NOTHING_TO_DO, request.command);
        else
            outTextLogf(procListener(), IM_OBJSET_GEN_FAILED_NO_FS, node.name, request.name, dataTypeOf(node));
        // Only a node with a base may have nothing to write and still count as done. writeNodes
        // uses this to judge a set without nodes.
        hasNothingNew |= node.base != 0;
        return true;
    }
    outTextLogf(procListener(), IM_OBJSET_GEN_STARTED, node.name, request.name, dataTypeOf(node));
    ImSetOfNode part{.node = node.id, .base = node.base, .filespace = shownNames(node)};
    part.data = static_cast<std::uint8_t>(node.data);
    if (imAssignObjId(part.id) != imOk) return tellOutput(ssInternal);
    for (const Filespace& fs : node.filespaces) part.filespaces[fs.name] = fs.id;
    // From here on the node is part of the set, and leaveOut has to take it out again if a later
    // step fails. Both lists must be extended together.
    set.nodes.push_back(part);
    parts.push_back({node});
    if (!writeHeader(node, part)) return false;
    numberInNode = 0;
    // Names that found no replacement in an earlier node are still in here and must not be
    // searched for, or counted, again.
    gone.clear();
    for (const Filespace& fs : node.filespaces)
        if (!writeFilespace(node, fs)) return false;
    for (const Chosen& one : chosen)
        if (isCancelled() ? !tellOutput(ssCancelled) : !writeObject(node, one)) return false;
    if (!writeReplaced(node)) return false;
    const SsRc rc = output.endNode();
    return !rc || tellOutput(rc);
}

// ---- The whole set -------------------------------------------------------------------------------------------------

bool BackupSet::tellOutput(SsRc rc) const
{
    struct Failure {
        SsRc rc;
        Message<Text> message;
    };
    static constexpr Failure failures[] = {
        {ssCancelled, BF_CANCELLED_BITFILE},         {ssNoSpace, BF_NO_SPACE_BITFILE},
        {ssNoMountPoint, BF_MP_NOT_GRANTED_BITFILE}, {ssUnavailable, BF_MEDIA_INACCESSIBLE_BITFILE},
        {ssVolInUse, BF_VOLUME_IN_USE_BITFILE},      {ssNoMemory, BF_NO_MEMORY_BITFILE},
        {ssWriteFailed, BF_OUTPUT_ERROR_BITFILE}};
    // Codes that are not in the table are reported as an internal error. The result is constant,
    // so a caller can report and fail in one statement.
    Message<Text> message = BF_INTERNAL_ERROR_BITFILE;
    for (const Failure& failure : failures)
        if (failure.rc == rc) message = failure.message;
    outTextLogf(procListener(), message, request.command);
    return false;
}

// Leaves out a node whose part has failed. False: the whole set has failed. The entry in `parts` is removed only after
// settle(), which still writes into it.
bool BackupSet::leaveOut(const BackupSetNode& node, std::size_t nodesBefore)
{
    // If the output itself has failed or the process is cancelled, the nodes that follow could not
    // be written either, so the whole set is given up.
    if (isCancelled() || output.failure() != ssOk) return false;
    outTextLogf(procListener(), IM_OBJSET_GEN_FAILED, node.name, request.name, dataTypeOf(node));
    lacksNodes = true;
    // The number is unchanged if the node failed before it was added, and then there is nothing to
    // take back. With 2 nodes before and 3 now, the third is removed.
    if (set.nodes.size() == nodesBefore) return true;
    set.nodes.pop_back();
    SsRc rc = output.endNode();
    if (!rc) rc = output.settle();
    parts.pop_back();
    return !rc || tellOutput(rc);
}

bool BackupSet::writeNodes()
{
    if (const SsRc rc = output.open()) return tellOutput(rc);
    for (BackupSetNode& node : request.nodes) {
        // Taken before the node is written, so that leaveOut can tell whether it was added.
        const std::size_t before = set.nodes.size();
        if (!writeNode(node) && !leaveOut(node, before)) return false;
        nodesDone++;
    }
    bfEndRtrv(storage);
    // No node was written. That is a success only if some node had nothing new and none failed.
    if (set.nodes.empty()) return hasNothingNew && !lacksNodes;
    SsRc rc = output.settle();
    if (!rc) {
        rc = writeSetContents(output, request.volumes.devClass->name, set, parts);
        // A set without its contents is still usable, so lack of room for them is noted and the
        // set is closed as usual. Any other error fails the set.
        if (rc == ssNoSpace) outDiagf(HERE, "The contents of backup set %s found no room in it.", request.name.c_str());
        if (!rc || rc == ssNoSpace) rc = output.close();
    }
    if (rc) return tellOutput(rc);
    notePlaces();
    return true;
}

void BackupSet::tellParts() const
{
    for (const std::string& volume : output.volumes())
        outTextLogf(procListener(), IM_OBJSET_VOLUME_USED, request.name, volume);
    for (std::size_t i = 0; i < parts.size(); i++) {
        const std::string node = admNodeNameForId(set.nodes[i].node), count = std::to_string(parts[i].items);
        const std::string dataType = imDataTypeName(set.nodes[i].data);
        if (parts[i].failed)
            outTextLogf(procListener(), IM_OBJSET_GEN_COMPLETED_WARNING, node, request.name, count,
                        std::to_string(parts[i].failed), dataType);
        else
            outTextLogf(procListener(), IM_OBJSET_GEN_COMPLETED_SUCCESS, node, request.name, count, dataType);
    }
}

// ---- Tables of contents --------------------------------------------------------------------------------------------

void BackupSet::remove(const ImSetOfNode& part) const
{
    std::uint32_t deleted = 0;
    TmTxn txn(HERE);
    const ImDeletion deletion{.id = part.id, .setName = set.name};
    if (imDeleteObject(txn, deletion, deleted) != imOk || txn.end() != tmOk)
        outDiagf(HERE, "CleanUpObjSet failed for object set %s.~", set.name.c_str());
}

// Stores the tables of contents. Returns how many parts stay: one that must have a table, and gets none, is deleted.
std::size_t BackupSet::storeContents()
{
    std::size_t left = parts.size();
    for (std::size_t i = 0; i < parts.size(); i++) {
        BackupSetPart& own = parts[i];
        const ImSetOfNode& part = set.nodes[i];
        const std::string nodeName = admNodeNameForId(part.node);
        // Tables are stored only for nodes that ask for one. A table that fails is harmless unless
        // the node needs it.
        if (!own.node.contents) continue;
        const TocRc rc =
            tocStore(storage, {part.id, part.node, nodeName, *own.node.contents}, own.contents, procListener());
        if (!rc || !own.node.needsContents) continue;
        outTextLogf(procListener(), IM_OBJSET_RQD_TOC_FAILED, nodeName, request.name, imDataTypeName(part.data));
        remove(part);
        left--;
    }
    return left;
}

bool BackupSet::make()
{
    set.name = request.name;
    set.description = request.description;
    if (request.hasBase) set.type = ImObject::objectSetDifference;
    set.volumeTime = static_cast<std::uint32_t>(serverSeconds());
    set.date = request.pointInTime.isNone() ? latestDate() : request.pointInTime;
    set.days = request.days;
    set.container = request.id;
    // A failure here concerns the set as a whole, so the nodes already written are reported as
    // failed too.
    if (!writeNodes()) {
        for (const ImSetOfNode& part : set.nodes)
            outTextLogf(procListener(), IM_OBJSET_GEN_FAILED, admNodeNameForId(part.node), request.name,
                        imDataTypeName(part.data));
        return false;
    }
    if (set.nodes.empty()) return true;
    if (!recordBackupSet(set, request.volumes.devClass->name, output.volumes(), request.commandText)) {
        outTextLogf(procListener(), IM_OBJSET_ERROR_LOGGING_VOLS, admNodeNameForId(set.nodes[0].node), request.name);
        return false;
    }
    // Reached only after the set has been recorded. If recording fails, make() returns before the
    // output is told to keep its volumes.
    output.keep();
    tellParts();
    const std::size_t left = storeContents();
    if (left) outTextLogf(procListener(), IM_BKSET_COMPLETED, request.command, left, request.nodes.size());
    // A part that was deleted for want of its table makes the result false, even though the
    // remaining parts are stored and announced.
    return left == parts.size();
}

bool BackupSet::run()
{
    ActivitySummary row;
    row.start = localDate();
    // The initialisers are evaluated in order, so make() has finished before the failures are
    // looked at. A set can be made and yet not be whole: then the outcome names missing files and
    // the summary row counts as failed.
    const bool isMade = make(), isWhole = isMade && !failed && !lacksNodes && request.missing.empty();
    if (isMade && !isWhole) procSetOutcome(outGetMsgText(RESP_PROC_MISSING_FILES));
    row.number = pkGetThreadContext().process;
    row.activity = "BACKUPSETGEN";
    row.entity = request.name;
    row.affected = items;
    row.failed = failed;
    row.examined = row.affected + row.failed;
    row.bytes = bytes;
    row.processes = 1;
    row.hasFailed = !isWhole;
    admInsertActivitySummary(std::move(row));
    return isWhole;
}

bool recordBackupSet(const ImObjectSet& set, const std::string& deviceClass, const std::vector<std::string>& volumes,
                     const std::string& command)
{
    TmTxn txn(HERE);
    VolHistRow entry;
    entry.time = set.volumeTime;
    entry.type = VolHistType::backupSet;
    // The 64-bit id is split into its halves: 0x0000000500000007 gives series 5 and number 7.
    entry.series = static_cast<std::uint32_t>(set.container >> 32);
    entry.number = static_cast<std::uint32_t>(set.container);
    entry.stream = 1;
    entry.deviceClass = deviceClass;
    entry.command = command;
    // Once a step has failed, && skips the remaining inserts. The result is true only if each
    // volume, the set and the end of the transaction went well.
    bool isRecorded = static_cast<bool>(txn);
    for (const std::string& volume : volumes) {
        entry.sequence++;
        entry.volume = volume;
        isRecorded = isRecorded && icInsertVolHist(txn, entry) == tbOk;
    }
    return isRecorded && imInsertObjectSet(txn, set) == imOk && txn.end() == tmOk;
}

ProcRc beginBackupSet(const BackupSetRequest& request, ProcessNumber& process)
{
    // The cast is valid because the object handed over below is a BackupSet. It holds a copy of
    // the request, so the caller's need not outlive this call.
    const auto run = [](ProcStatus& status) { return static_cast<BackupSet&>(status).run(); };
    return procBeginProcess("GENERATE BACKUPSET", std::make_shared<BackupSet>(request), run, &process, request.out);
}
