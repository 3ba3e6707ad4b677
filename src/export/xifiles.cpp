// The files of an export. Each file is read as a client would get it, without its stored header.
#include <array>
#include <set>

#include "accounts/node.h"
#include "bitfile/bfgenset.h"
#include "export/xichoose.h"
#include "export/xiobjects.h"
#include "inventory/imgroups.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "inventory/imresolve.h"
#include "kernel/options.h"
#include "messages/export.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/point.h"
#include "policy/policy.h"
#include "session/data/smdata.h"
#include "session/verbs/verbs.h"

// ---- One object's data ---------------------------------------------------------------------------------------------

namespace
{
// Writes an object's record and data. The record needs fields of the stored header, so the header is read first.
class ObjectWriter
{
public:
    using MakeRecord = std::function<std::vector<std::byte>(const Verb& header, std::uint64_t size)>;
    // A writer serves one object: start, storedSize and hasBegun are not set back after write. The
    // frame is borrowed and must stay in place until write has returned.
    ObjectWriter(XiExport& run, std::span<std::byte> frame, MakeRecord makeRecord)
        : run(run), frame(frame), makeRecord(std::move(makeRecord))
    {
    }
    XiRc write(BfSession& storage, std::uint64_t id, BfRc& unread);
    // Set just before the object's record is written. From then on take passes each piece straight
    // to add instead of collecting it in start.
    bool hasBegun = false;

private:
    int take(std::span<const std::byte> piece);
    std::size_t findHeader() const;
    XiRc begin(std::size_t headerSize);
    XiRc add(std::span<const std::byte> data);
    XiRc flush();

    XiExport& run;
    const std::span<std::byte> frame; // room for one record of data
    const MakeRecord makeRecord;
    std::vector<std::byte> start; // the first data, until the header is complete
    // The whole stored size, header included. Storage has to report it before the first piece,
    // because take and findHeader compare against it.
    std::uint64_t storedSize = 0;
    // Where the next byte goes in the frame. Room for the record header stays free in front, so
    // the value xiRecordHeader means that the frame is empty.
    std::size_t filled = xiRecordHeader;
    // The export's own error, kept here because bfRtrv only tells that its sink failed, not why.
    XiRc failure = xiOk;
    bool isShredded = false;
};
} // namespace

// Puts the record header in front of the collected data and writes both. The length includes the
// header. An empty frame writes nothing, as the import takes a data record without data for an
// error.
XiRc ObjectWriter::flush()
{
    if (filled == xiRecordHeader) return xiOk;
    putBe16(frame.data(), static_cast<std::uint16_t>(filled));
    frame[2] = static_cast<std::byte>(XiType::data);
    frame[3] = xiMagic;
    // The exchange marks the frame as empty and still yields the old length for this write. Data
    // of a failed write is not sent again.
    return run.write(frame.first(std::exchange(filled, xiRecordHeader)));
}

// Fills records to the full frame, whatever the sizes of the pieces. With room for 10 bytes of
// data, pieces of 7 and 8 bytes give one record of 10, and 5 bytes wait for the next piece or for
// the last flush in write.
XiRc ObjectWriter::add(std::span<const std::byte> data)
{
    while (!data.empty()) {
        const std::size_t part = std::min(data.size(), frame.size() - filled);
        std::copy_n(data.begin(), part, &frame[filled]);
        filled += part;
        data = data.subspan(part);
        // A full frame is written at once, so the next round always finds room and the loop cannot
        // stand still.
        if (filled == frame.size())
            if (const XiRc rc = flush()) return rc;
    }
    return xiOk;
}

// Sends the object's record and then whatever start holds behind the header. With a stored size of
// 1000, a header of 100 and 300 bytes in start, makeRecord gets the size 900 and add gets 200
// bytes.
XiRc ObjectWriter::begin(std::size_t headerSize)
{
    hasBegun = true;
    const std::span<std::byte> all(start);
    const Verb header = headerSize ? Verb(all.first(headerSize)) : Verb();
    if (const XiRc rc = run.write(makeRecord(header, storedSize - headerSize))) return rc;
    return add(all.subspan(headerSize));
}

std::size_t ObjectWriter::findHeader() const // 0: there is none
{
    if (start.size() < shortVerbHeader || start[2] == std::byte{8}) return 0; // a long verb is no header
    const VerbHeader header = verbReadHeader(start.data());
    // Data without a header can begin with any bytes, so the claimed size must also fit into the
    // object. Otherwise take would wait for bytes that never come.
    const bool isHeader = header.hasMagic && smIsNormInsertVerb(header.code) && header.size <= storedSize;
    return isHeader ? header.size : 0;
}

// The sink for bfRtrv, where a nonzero result ends the read. Pieces collect in start until the
// whole header is there. With a header of 300 bytes and pieces of 200, the first call only
// collects; the second has 400 bytes, sends the record and passes on 100 bytes of data.
int ObjectWriter::take(std::span<const std::byte> piece)
{
    failure = run.parms.whyStop();
    if (!failure && hasBegun) failure = add(piece);
    if (failure || hasBegun) return failure;
    start.insert(start.end(), piece.begin(), piece.end());
    // An object shorter than a verb header never fills one, so the wait also ends when all of it
    // has come.
    if (start.size() < shortVerbHeader && start.size() < storedSize) return 0;
    const std::span<const std::byte> shredded = smGetDummyShredVerb();
    isShredded = start.size() >= shredded.size() && std::equal(shredded.begin(), shredded.end(), start.begin());
    // Stops the read before any record is sent. As failure stays xiOk, write can tell this from an
    // error of the export.
    if (isShredded) return -1;
    const std::size_t headerSize = findHeader();
    // The assignment keeps an error of begin for write, which does not see this return value.
    return start.size() < headerSize ? 0 : failure = begin(headerSize);
}

// `unread` gets errors of the object; errors of the export are returned.
XiRc ObjectWriter::write(BfSession& storage, std::uint64_t id, BfRc& unread)
{
    unread = bfRtrv(storage, id, {},
                    {[this](std::span<const std::byte> piece) { return take(piece); },
                     [this](std::uint64_t size) {
                         storedSize = size;
                         return 0;
                     }});
    // With bfNotFound, skip leaves out this one file and the export goes on. It has no row for
    // bfSinkFailed and would end the export.
    if (unread == bfSinkFailed && isShredded) unread = bfNotFound;
    // The cancel hook can break off a read in storage. If no reason to stop is found, xiCancelled
    // is returned, so a broken read does not pass for a success.
    if (unread == bfCancelled) failure = run.parms.whyStop() != xiOk ? run.parms.whyStop() : xiCancelled;
    // Runs after a read error of the object, too: what the frame still holds is sent, and the
    // caller then learns of the error from unread.
    if (!failure) failure = flush();
    return failure;
}

// ---- The export ----------------------------------------------------------------------------------------------------

namespace
{
// Sends the chosen files in batches, one transaction each. readRow sets the present file's fields,
// and the other methods rely on them. Counts collect in the batch and reach parms only in
// endBatch, after the output has ended the transaction, so a batch that breaks off is not counted.
class FileExport
{
public:
    explicit FileExport(XiExport& run) : run(run), parms(run.parms) {}
    XiRc work();

private:
    XiRc choose();
    XiRc findEmptiedFilespaces();
    XiRc exportChosen();
    XiRc exportReplaced();
    XiRc exportOne(const ExportObject& file);
    template <typename Row>
    XiRc readRow(const ExportObject& file, ImRc (*read)(TmTxnDesc*, std::uint64_t, Row&, StoredObject*));
    ImRc exportAsActive(BackupObject& row, bool wasActive);
    XiRc exportRow(const BackupObject& row);
    XiRc exportRow(const ArchiveObject& row);
    XiRc exportRow(const SpaceManagedObject& row);
    XiRc describeGroups(const BackupObject& row, XiBackupRecord& record);

    template <typename Row, typename Record> bool describe(const Row& row, Record& record);
    template <typename Record> XiRc send(const XiLayout<Record>& layout, Record& record);
    XiRc skip(BfRc why);
    XiRc skipShreddable();
    bool isOnFilerTapes(const BackupObject& row) const;
    XiRc skipOnFilerTapes(const BackupObject& row);
    bool isShreddable();

    struct Batch {                                                      // the files of one transaction
        std::tuple<std::uint32_t, std::uint32_t, std::uint16_t> kind{}; // node, filespace, copy
        std::uint64_t bytes = 0;
        std::uint64_t sentBefore = 0; // bytes of the export before this transaction
        std::vector<ExportObject> files{};
        // Runs parallel to files: names[i] belongs to files[i]. tellLeftOut needs the names after
        // the rows are gone.
        std::vector<StoredNames> names{};
        // Files whose data could not be read. They are already counted as failed, so tellLeftOut
        // passes over them.
        std::set<std::uint64_t> failed{};
        std::array<std::uint32_t, xiCountOf> counts{};
    };
    bool fits(const Batch& next) const;
    XiRc beginBatch(const Batch& next);
    XiRc endBatch();
    void tellLeftOut(std::uint64_t id);
    void noteProgress(bool isAtEnd);

    XiExport& run;
    XiParms& parms;
    std::unique_ptr<XiChosenFiles> files;
    // Filled while files are sent and handed to xiChooseFiles by exportReplaced.
    XiReplaced replaced;
    // Set when a chosen file's row is gone by the time it is read. It makes exportReplaced choose
    // once more.
    bool haveExpired = false;
    std::set<const XiAnnounced*> lost; // filespaces deleted on the other server
    BfSession storage;
    // Must be declared after storage: it is then destroyed first, and its function uses storage.
    XiCancelHook wake{parms, [this] { storage.cancel(); }};
    // One frame serves all files in turn, so only one ObjectWriter may be at work at a time.
    std::vector<std::byte> frame = std::vector<std::byte>(xiLongestRecord);
    std::vector<std::int32_t> shreddingPools;

    std::unique_ptr<TmTxn> txn;
    Batch batch;
    bool isInBatch = false;
    ExportSession before{}; // the totals of earlier runs
    std::uint64_t notedNs = 0;

    // The present file.
    StoredObject stored;
    StoredNames shown;
    const XiAnnounced* place = nullptr;
    PolicyPointer policy;
};
} // namespace

// ---- Files that are left out ---------------------------------------------------------------------------------------

// A damaged object is left out. A volume that cannot be used ends the export.
XiRc FileExport::skip(BfRc why)
{
    struct Row {
        BfRc why;
        Message<Text> message;
        // The result for the whole export: xiOk leaves out just this file. The rows that name no
        // result get this default and end the export.
        XiRc rc = xiStreamFailed;
    };
    static constexpr Row rows[] = {{bfNotFound, XI_BITFILE_DAMAGED, xiOk},
                                   {bfDamaged, XI_BITFILE_DAMAGED, xiOk},
                                   {bfMoved, XI_BITFILE_DAMAGED, xiOk},
                                   {bfReadFailed, XI_BITFILE_INPUT_ERROR, xiOk},
                                   {bfNoMemory, XI_NO_MEMORY_BITFILE, xiNoMemory},
                                   {bfUnavailable, XI_STORE_MEDIA},
                                   {bfNoMountPoint, XI_STORE_MEDIA},
                                   {bfNoDrive, XI_STORE_MEDIA}};
    const Row* found = nullptr;
    for (const Row& row : rows)
        if (row.why == why) found = &row;
    outMsgf(found ? found->message : XI_INTERNAL_ERROR_BITFILE, parms.command);
    const XiFileKind& kind = xiKindOf(stored.copy);
    outMsgf(XI_OBJECT_SKIPPED, place->node, kind.name, outDisplayName(place->filespace),
            imBuildDisplayName(*txn, stored.node, stored.fs, shown));
    batch.counts[kind.failed]++;
    parms.isIncomplete = true;
    // A reason that is not in the table ends the export as well.
    return found ? found->rc : xiStreamFailed;
}

bool FileExport::isShreddable()
{
    bool is = false;
    // A file of size 0 has no data that could leave its pool.
    if (parms.allowShreddable || shreddingPools.empty() || !stored.size) return false;
    // A failed lookup counts as yes: in doubt the file is left out rather than sent.
    return bfIsInPools(*txn, stored.id, shreddingPools, is) != bfOk || is;
}

// Leaves out a file that may not leave its pool. If it is a migrated file the export fails.
XiRc FileExport::skipShreddable()
{
    const XiFileKind& kind = xiKindOf(stored.copy);
    outMsgf(XI_OBJECT_SHREDDABLE, place->node, kind.name, outDisplayName(place->filespace),
            imBuildDisplayName(*txn, stored.node, stored.fs, shown));
    batch.counts[kind.failed]++;
    parms.isIncomplete = true;
    return stored.copy == ImCopy::spaceManaged ? xiShreddable : xiOk;
}

// Whether the backup has no header: an image that a file server wrote to tape by itself, or its table of contents.
bool FileExport::isOnFilerTapes(const BackupObject& row) const
{
    StoredObject image = stored;
    // A table of contents is judged by the image that leads its group. Without a group or a
    // readable leader it counts as having no header.
    if (row.type == ImObject::tableOfContents && (!row.groupId || imGetObject(*txn, *row.groupId, image) != imOk))
        return true;
    return (image.type == ImObject::imageBase || image.type == ImObject::imageDelta) && !image.headerSize.value_or(0);
}

XiRc FileExport::skipOnFilerTapes(const BackupObject& row)
{
    // No message and no count here: those are given for the image, not for its table of contents.
    if (row.type == ImObject::tableOfContents) return xiOk;
    outMsgf(XI_OBJECT_OF_FILER, place->node, outDisplayName(place->filespace),
            imBuildDisplayName(*txn, stored.node, stored.fs, shown));
    batch.counts[xiFailedBackups]++;
    parms.isIncomplete = true;
    return xiOk;
}

// ---- One file ------------------------------------------------------------------------------------------------------

static std::string className(const PolicyPointer& policy, std::uint32_t id)
{
    // The default class needs no lookup. For other ids the policy may be null, which gives an
    // empty name just like an unknown class.
    if (id == pmDefaultClass) return "DEFAULT";
    const PolicyClass* const found = policy ? policy->findClass(id) : nullptr;
    return found ? found->name : ""; // the importing server uses its default
}

// Adds the fields that only the stored header has. ObjectWriter gets here through makeRecord,
// before the record is written. Other verbs leave the record as it is.
static void takeHeader(const Verb& header, XiBackupRecord& record)
{
    namespace V = vb::BackInsNormEnhanced;
    if (header.code() != VB_BackInsNormEnhanced) return;
    const std::span<const std::byte> front = header[V::clientHeader];
    record.platform = header[V::platform];
    record.attribute = header[V::objAttr];
    record.mountWait = header[V::mountWait];
    // Flag and content must agree: an empty client header is sent as none.
    record.hasClientHeader = header[V::hasClientHeader] && !front.empty();
    if (record.hasClientHeader) record.clientHeader = bytesAsText(front);
}
// Lets the template send compile for archived and migrated files, which take nothing from the
// header.
static void takeHeader(const Verb&, const XiObjectRecord&) {}

template <typename Record> XiRc FileExport::send(const XiLayout<Record>& layout, Record& record)
{
    const XiFileKind& kind = xiKindOf(stored.copy);
    BfRc unread = bfOk;
    // If there is an output, it alone decides whether data is wanted; preview counts only without
    // one.
    const bool isWithoutData = run.output ? !run.output->takesData : parms.preview;
    if (!record.size || isWithoutData) {
        if (const XiRc rc = run.write(layout.put(record))) return rc;
        // The data is not written here, but its size still counts in the total.
        parms.bytes += record.size;
    } else {
        // Runs within writer.write, once the header is known. The size without the header replaces
        // the stored size that describe has set, and the record is laid out only after that.
        const auto makeRecord = [&](const Verb& header, std::uint64_t size) {
            record.size = size;
            takeHeader(header, record);
            return layout.put(record);
        };
        ObjectWriter writer(run, frame, makeRecord);
        if (const XiRc rc = writer.write(storage, stored.id, unread)) return rc;
    }
    if (unread) {
        // The record and some data may have been sent already, so the output may also name this
        // file as left out. The entry prevents a second count.
        batch.failed.insert(stored.id);
        return skip(unread);
    }
    batch.counts[kind.moved]++;
    return xiOk;
}

// Fills the fields that the kinds of files share. The result is false if the encryption key cannot
// be read or protected; callers for backups and archives then skip the file as damaged.
template <typename Row, typename Record> bool FileExport::describe(const Row& row, Record& record)
{
    record.node = place->node;
    record.filespace = place->filespace;
    record.managementClass = className(policy, row.managementClass);
    record.info = row.info;
    record.size = stored.size;
    record.id = row.id;
    record.inserted = row.inserted;
    if constexpr (!std::is_same_v<Row, SpaceManagedObject>) {
        record.high = row.high;
        record.low = row.low;
        record.owner = row.owner;
        const bool isArchive = std::is_same_v<Row, ArchiveObject>;
        const CopyGroup* const group =
            policy ? policy->group(row.managementClass, isArchive ? CopyType::archive : CopyType::backup) : nullptr;
        if (group) record.copyGroup = group->name;
        std::string key;
        if (!row.clientKey) return true;
        record.cipher = static_cast<std::uint8_t>(parms.cipher);
        const bool isTaken = imGetObjectEncryptionKey(*txn, row.id, key) == imOk &&
                             xiProtect(place->node, parms.cipher, key, record.key);
        // The length of the clear key goes in front as one byte: a key of 32 bytes puts the byte
        // 32 before its protected form.
        record.key.insert(record.key.begin(), static_cast<char>(key.size()));
        // Done on success and on failure, so the clear key does not stay behind in freed memory.
        wipeMemory(std::as_writable_bytes(std::span(key)));
        return isTaken;
    }
    return true;
}

// Counts the members that are exported with the group.
static ImRc countMembers(TmTxnDesc* txn, const BackupObject& leader, std::uint32_t& count)
{
    TbRc rc;
    // The leader is counted here, and its own row is passed over below.
    count = 1;
    for (const GroupMember& row : groupMembers.scan(txn, rc, leader.node, leader.fs, leader.id, ImGroup::peer)) {
        BackupObject member;
        const ImRc missing = imGetBackupRow(txn, row.member, member);
        // A member's row may be gone by now, which only means that it is not counted.
        if (missing && missing != imNotFound) return missing;
        // A deactivation date that is present but none excludes the member. With a leader and
        // three other members, one of them gone and one with such a date, the count is 2.
        if (!missing && member.id != leader.id && !(member.deactivated && member.deactivated->isNone())) count++;
    }
    // A scan that breaks off ends the loop just like a complete one; only rc tells them apart.
    return rc ? imInternal : imOk;
}

XiRc FileExport::describeGroups(const BackupObject& row, XiBackupRecord& record)
{
    const std::uint32_t map = imGetGroupMap(row);
    if (!map) return xiOk;
    std::vector<ImGroupRole> roles;
    std::vector<XiGroupDesc> groups;
    if (imGetAllGroupMemberships(*txn, {row.node, row.fs, row.id}, roles) != imOk) return xiInternal;
    for (const ImGroupRole& role : roles) {
        XiGroupDesc group{role.type, role.leader};
        // Only the leader's record carries the number of members.
        if (role.type == ImGroup::peer && role.leader == row.id)
            if (countMembers(*txn, row, group.members) != imOk) return xiInternal;
        if (role.type == ImGroup::delta && role.leader == row.id) replaced.bases.insert(row.id);
        groups.push_back(group);
    }
    record.groups = xiPutGroups(groups);
    record.groupCount = static_cast<std::uint32_t>(groups.size());
    // Replaces the type that exportRow has set, so this must run after it. If a file is both
    // member and leader of delta groups, the member's type wins.
    if (row.type == ImObject::file && map & (imDeltaMember | imDeltaLeader))
        record.type = xiObjTypeToStream(map & imDeltaMember ? ImObject::fileDelta : ImObject::fileBase);
    return xiOk;
}

XiRc FileExport::exportRow(const BackupObject& row)
{
    XiBackupRecord record;
    if (isOnFilerTapes(row)) return skipOnFilerTapes(row);
    if (!describe(row, record)) return skip(bfDamaged);
    record.type = xiObjTypeToStream(row.type);
    // exportAsActive may have changed the state before this, so a version sent as active gets no
    // end date.
    if (row.state == ImState::inactive) record.deactivated = row.end();
    if (run.output && !run.output->takesData && record.size) record.hasClientHeader = stored.attribute.value_or(0);
    if (const XiRc rc = describeGroups(row, record)) return rc;
    // Size 0 makes send write the record alone and leave the data unread.
    if (xiGoesWithoutData(parms, row)) {
        record.onlyDeactivates = 1;
        record.size = 0;
    }
    return send(xiBackupRecords, record);
}

XiRc FileExport::exportRow(const ArchiveObject& row)
{
    XiArchiveRecord record;
    if (!describe(row, record)) return skip(bfDamaged);
    record.type = xiObjTypeToStream(row.type);
    record.description = row.description;
    record.attribute = row.attribute.value_or(0);
    record.retention = row.retention.date();
    // The hold shares the cipher's field as a flag, so it must be set after describe, which
    // assigns that field.
    if (row.hold.value_or(0)) record.cipher |= XiArchiveRecord::isHeld;
    if (!xiGoesWithoutData(parms, row)) return send(xiArchiveRecords, record);
    batch.counts[xiArchives]++;
    return run.write(xiArchiveRecords.put(record));
}

XiRc FileExport::exportRow(const SpaceManagedObject& row)
{
    XiSpaceMgRecord record;
    (void)describe(row, record); // always true: migrated files have no encryption key
    record.externalId = row.externalId;
    record.alias = row.name;
    return send(xiSpaceMgRecords, record);
}

// Marks a version that another one has replaced as active for the export: it stays current on the other server until
// its successor comes. After a deletion it has ended, though a later export (FROMDATE) leaves it current, too, unless
// it was replaced in the second in which it was stored: imports know it by that.
ImRc FileExport::exportAsActive(BackupObject& row, bool wasActive)
{
    TbRc rc = tbOk;
    BackupObject next;
    // isBase stands for a version that has expired but was chosen all the same.
    const bool isLater = !parms.from.isNone(), isBase = !wasActive && imHasExpired(row);
    if (row.state == ImState::active || (!wasActive && row.deactivated == row.inserted)) return imOk;
    // Without an active version the file was deleted, and this version stays inactive.
    if (const ImRc missing = imFindActive(*txn, row, next)) return missing == imNoActive ? imOk : missing;
    // In these cases the active version may not be the direct successor. The first row found
    // between the two keys takes its place; if there is none, the active version remains. The id
    // plus 1 keeps the row itself out.
    if (isBase || (parms.mergeFilespaces && !isLater)) {
        const auto name = backupObjects.keyOf(row.node, row.fs, row.state, row.type, row.high, row.low, row.copyGroup);
        const auto behind =
            backupObjects.keyOf(row.node, row.fs, row.state, row.type, row.high, row.low, row.copyGroup, row.id + 1);
        for (const BackupObject& one : backupObjects.scanBetween(*txn, rc, {behind, name})) {
            next = one;
            break;
        }
    }
    if (isBase && row.inserted <= next.inserted) row.deactivated = next.inserted; // its row lacks the date
    // A version stored at 10:00 that ended at 10:05, when the next was stored, was replaced and
    // goes out as active. If it ended at 10:05 but the next came at 10:20, there was a deletion
    // between them, and it stays inactive unless FROMDATE is given.
    if (wasActive || (row.inserted < next.inserted && (isLater || row.deactivated == next.inserted)))
        row.state = ImState::active;
    return rc ? imInternal : imOk;
}

template <typename Row>
XiRc FileExport::readRow(const ExportObject& file, ImRc (*read)(TmTxnDesc*, std::uint64_t, Row&, StoredObject*))
{
    Row row;
    const ImRc missing = read(*txn, file.id, row, &stored);
    // Files are chosen long before they are read, so a missing row is no error.
    if (missing == imNotFound) haveExpired = true;
    if (missing) return missing == imNotFound ? xiOk : xiInternal;
    place = run.announced(row.node, row.fs);
    if (!place) {
        outDiagf(HERE, "The other server does not await files of filespace %u of node %u.", row.fs, row.node);
        return xiInternal;
    }
    Batch next{{row.node, row.fs, file.copyType}, file.size};
    // The row must be read first, as it tells node and filespace. endBatch closes the transaction
    // it was read in, and beginBatch opens a new one for the lookups below.
    if (isInBatch && !fits(next))
        if (const XiRc rc = endBatch()) return rc;
    if (!isInBatch)
        if (const XiRc rc = beginBatch(next)) return rc;

    if (row.inserted >= replaced.since) replaced.sent.insert(row.id);
    ImRc rc = imOk;
    if constexpr (std::is_same_v<Row, BackupObject>) rc = exportAsActive(row, file.wasActive);
    if (!rc) rc = imFetchInfo(*txn, row);
    if constexpr (std::is_same_v<Row, SpaceManagedObject>)
        shown = {row.name};
    else {
        if (!rc) rc = imFetchLongName(*txn, row.node, row.fs, row.high, row.low);
        shown = {row.high, row.low};
    }
    // Comes after shown is set, because skip names the file in its message.
    if (rc) return skip(bfDamaged);
    // A skipped file can also return xiOk, so only a change of this counter shows that the backup
    // failed.
    const std::uint32_t failed = batch.counts[xiFailedBackups];
    const XiRc result = isShreddable() ? skipShreddable() : exportRow(row);
    if constexpr (std::is_same_v<Row, BackupObject>)
        if (batch.counts[xiFailedBackups] != failed && imGetGroupMap(row) & (imPeerMember | imPeerLeader))
            outMsgf(XI_GROUP_INCOMPLETE, parms.command);
    batch.bytes += file.size;
    // Skipped files are entered, too, so noteExported gets them along with the rest.
    batch.files.push_back(file);
    batch.names.push_back(shown);
    return result;
}

XiRc FileExport::exportOne(const ExportObject& file)
{
    if (const XiRc rc = parms.whyStop()) return rc;
    // A row that was gone leaves its transaction open without a batch, so there may be one
    // already.
    if (!txn) txn = std::make_unique<TmTxn>(HERE);
    switch (static_cast<ImCopy>(file.copyType)) {
    case ImCopy::backup:
        return readRow<BackupObject>(file, imGetBackupRow);
    case ImCopy::archive:
        return readRow<ArchiveObject>(file, imGetArchiveRow);
    default:
        return readRow<SpaceManagedObject>(file, imGetSpaceMgRow);
    }
}

// ---- Transactions --------------------------------------------------------------------------------------------------

bool FileExport::fits(const Batch& next) const
{
    static constexpr std::uint64_t usualBytes = 25 << 20;
    const std::uint64_t mostBytes = run.output && run.output->mostBytes ? run.output->mostBytes : usualBytes;
    const std::size_t mostFiles =
        run.output && run.output->mostFiles ? run.output->mostFiles : static_cast<std::size_t>(options.txnGroupMax);
    // A batch of 20 MiB still takes a file of 5 MiB under the usual limit, but not one of 6. A
    // file above the limit goes alone, since readRow asks only while a batch is open.
    return batch.kind == next.kind && batch.files.size() < mostFiles && batch.bytes + next.bytes <= mostBytes;
}

XiRc FileExport::beginBatch(const Batch& next)
{
    batch = {next.kind};
    batch.sentBefore = parms.bytes;
    // Set before beginTxn, so that work treats a failed start as an open batch and takes back its
    // bytes.
    isInBatch = true;
    policy = pmOpenDomain(std::get<0>(next.kind));
    if (!txn) txn = std::make_unique<TmTxn>(HERE);
    return run.output ? run.output->beginTxn() : xiOk;
}

void FileExport::tellLeftOut(std::uint64_t id)
{
    const auto [node, fs, copy] = batch.kind;
    const XiFileKind& kind = xiKindOf(static_cast<ImCopy>(copy));
    const XiAnnounced* const from = run.announced(node, fs);
    // The id can stand for the whole filespace. The set lets the message appear once, though later
    // batches may report the same filespace.
    if (id == XiTxnAnswer::wholeFilespace && lost.insert(from).second)
        outMsgf(XI_FS_REFUSED, parms.command, parms.server, outDisplayName(from->filespace), from->node);
    for (std::size_t i = 0; i < batch.files.size(); i++) {
        if (batch.files[i].id != id || batch.failed.contains(id)) continue;
        // endBatch has already closed the batch's transaction, so building the name needs one of
        // its own.
        const TmTxn reads(HERE);
        outMsgf(XI_OBJECT_NOT_TAKEN, parms.server, from->node, kind.name, outDisplayName(from->filespace),
                imBuildDisplayName(reads, node, fs, batch.names[i]));
        // The file was counted as moved when it was sent. Of 10 backups with one refused, 9 stay
        // moved and 1 becomes failed.
        batch.counts[kind.moved]--;
        parms.count(kind.failed);
        parms.isIncomplete = true;
    }
}

XiRc FileExport::endBatch()
{
    if (!isInBatch) return xiOk;
    // Closed first, so that it is not held while the output ends its own transaction.
    txn.reset();
    if (POINT("xi.endBatch")) return xiSessionLost;
    std::vector<std::uint64_t> leftOut;
    // On an error the batch stays open: its counts are not added, and work sets the bytes back.
    if (const XiRc rc = run.output ? run.output->endTxn(leftOut) : xiOk) return rc;
    isInBatch = false;
    // Must come before the counts are added to parms, as tellLeftOut still corrects them.
    for (const std::uint64_t id : leftOut) tellLeftOut(id);
    for (std::size_t i = 0; i < batch.counts.size(); i++)
        if (batch.counts[i]) parms.count(static_cast<XiCount>(i), batch.counts[i]);
    // Only now has the output ended the transaction. Noted earlier, files could be passed over by
    // a restart though they never arrived.
    const XiRc rc = files->noteExported(batch.files);
    noteProgress(false);
    return rc;
}

// ---- Exports that can be taken up again ----------------------------------------------------------------------------

void FileExport::noteProgress(bool isAtEnd)
{
    static constexpr std::uint64_t interval = 10'000'000'000;
    const std::uint64_t now = clockMonotonicNs();
    // At most one note in 10 seconds, except at the end.
    if (!parms.isRestartable || (!isAtEnd && now - notedNs < interval)) return;
    notedNs = now;
    const TbRc rc = xiUpdateExportSession(parms.identifier, [&](ExportSession& row) {
        const auto& counts = parms.counts;
        // Writes totals, not increments, so noting the same state twice does no harm.
        row.archives = before.archives + counts[xiArchives];
        row.backups = before.backups + counts[xiBackups];
        row.spaceManaged = before.spaceManaged + counts[xiSpaceManaged];
        row.failedArchives = before.failedArchives + counts[xiFailedArchives];
        row.failedBackups = before.failedBackups + counts[xiFailedBackups];
        row.failedSpaceManaged = before.failedSpaceManaged + counts[xiFailedSpaceManaged];
        row.bytes = before.bytes + parms.bytes;
    });
    if (rc) TRACE(XI, "Export session %s: its progress cannot be noted: %d.", parms.identifier.c_str(), rc.code);
}

XiRc FileExport::choose()
{
    if (parms.isRestartable) {
        const TbRc rc = xiUpdateExportSession(parms.identifier, [&](const ExportSession& row) { before = row; });
        if (rc) return xiInternal;
        // Files that earlier runs left out keep the whole export incomplete.
        if (before.failedArchives + before.failedBackups + before.failedSpaceManaged) parms.isIncomplete = true;
    }
    replaced.since = parms.isRestarted ? before.started : parms.started;
    // The stored list is used again only if the phase shows that the choice was completed.
    const bool isChosen = parms.isRestarted && before.phase == XiPhase::files;
    files = std::make_unique<XiChosenFiles>(parms.identifier, parms.isRestartable);
    if (const XiRc rc = files->open(isChosen)) return rc;
    if (isChosen) return xiOk;
    // Of versions of the same second, an export has all or none: a later import could not tell a new one from its own.
    for (const Date now = latestDate(); latestDate() == now && !parms.whyStop() && !pkDelayThread(20);) continue;
    if (const XiRc rc = xiChooseFiles(run, *files)) return rc;
    if (!parms.isRestartable) return xiOk;
    // The phase is noted last: an export that breaks off before this chooses its files anew.
    const TbRc rc = xiUpdateExportSession(parms.identifier, [&](ExportSession& row) {
        row.phase = XiPhase::files;
        row.files = files->size();
    });
    return rc ? xiInternal : xiOk;
}

// Exports files again if their filespace is empty on the other server. That server reports some of the empty filespaces
// with each transaction.
XiRc FileExport::findEmptiedFilespaces()
{
    std::vector<std::uint64_t> told;
    std::set<std::pair<std::uint32_t, std::uint32_t>> empty;
    if (!parms.isRestarted || !run.output) return xiOk;
    // Empty transactions are run until one brings no news. If told grows from 0 to 3 to 5 entries,
    // a further round that leaves it at 5 ends the loop.
    for (std::size_t before = SIZE_MAX; before != told.size();) {
        before = told.size();
        if (const XiRc rc = run.output->beginTxn()) return rc;
        if (const XiRc rc = run.output->endTxn(told)) return rc;
    }
    if (POINT("xi.toldEmpty")) return xiSessionLost;
    for (const auto& [ids, fs] : run.filespaces)
        if (std::find(told.begin(), told.end(), XiTxnAnswer::isEmpty | fs.number) != told.end()) empty.insert(ids);
    if (const XiRc rc = empty.empty() ? xiOk : files->exportAgain(empty)) return rc;
    for (const auto& ids : empty) {
        const XiAnnounced& fs = run.filespaces[ids];
        outMsgf(XI_FS_EMPTY_AGAIN, parms.server, outDisplayName(fs.filespace), fs.node);
    }
    return xiOk;
}

XiRc FileExport::exportChosen()
{
    XiRc rc = xiOk;
    // next ends the loop at the end of the list and on an error; rc tells which.
    for (ExportObject file; !rc && files->next(file, rc);) rc = exportOne(file);
    return rc ? rc : endBatch();
}

// Exports the successors of chosen versions that expired during the export.
XiRc FileExport::exportReplaced()
{
    // Successors can expire as well, so this repeats until a pass finds every row. The flag is
    // cleared before the pass that may set it again.
    while (std::exchange(haveExpired, false)) {
        files = std::make_unique<XiChosenFiles>(parms.identifier, false);
        if (const XiRc rc = files->open(false)) return rc;
        if (const XiRc rc = xiChooseFiles(run, *files, &replaced)) return rc;
        if (const XiRc rc = exportChosen()) return rc;
    }
    return xiOk;
}

XiRc FileExport::work()
{
    if (const XiRc rc = choose()) return rc;
    if (const XiRc rc = findEmptiedFilespaces()) return rc;
    {
        // The block closes this transaction before the long export begins.
        const TmTxn reads(HERE);
        if (bfFindShreddingPools(reads, shreddingPools) != bfOk) return xiTxnFailed;
    }
    XiRc rc = exportChosen();
    if (!rc) rc = exportReplaced();
    if (isInBatch) parms.bytes = batch.sentBefore; // the other server discards the rest
    bfEndRtrv(storage);
    // Runs after a failure, too, and must follow the correction of the bytes, which it stores.
    noteProgress(true);
    return rc;
}

XiRc xiExportFileData(XiExport& run) { return FileExport(run).work(); }
