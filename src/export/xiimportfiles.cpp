// The objects of an import. Each object is bound to its node's policy on this server, and gets a new id and header.
#include "export/xiimportfiles.h"

#include <algorithm>

#include "accounts/node.h"
#include "inventory/imids.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "inventory/imspacemgquery.h"
#include "kernel/bytes.h"
#include "messages/export.h"
#include "node/nodesession.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "session/verbs/verbs.h"
#include "storage/ss.h"

XiFileImport::XiFileImport(XiImport& import) : import(import), parms(import.parms) {}

XiRc XiFileImport::refuseRecord()
{
    outDiagf(HERE, "%s: a record of type %d is damaged.", parms.command.c_str(),
             static_cast<int>(import.records.type()));
    return xiProtocol;
}

// ---- Archives ------------------------------------------------------------------------------------------------------

static std::string shownNames(const std::string& high, const std::string& low)
{
    return outDisplayName(high) + " " + outDisplayName(low);
}

// Whether a client could have sent these texts.
template <typename Record> static bool isSound(const Record& record)
{
    return !imIsLongNameReference(record.high) && record.high.size() <= imLongestPathName &&
           record.low.size() <= imLongestLowName && record.owner.size() <= imLongestOwner &&
           record.info.size() <= imLongestInfo;
}

static std::uint8_t wireType(ImObject type) { return smObjTypeToWire(static_cast<std::uint8_t>(type)); }

bool XiFileImport::takeKey(const XiObjectRecord& record, std::uint8_t cipher, const std::string& content,
                           std::string& key) const
{
    if (content.empty()) return true;
    const auto size = static_cast<std::uint8_t>(content[0]);
    if (xiRecover(record.node, static_cast<XiCipher>(cipher), content.substr(1), size, key)) return true;
    outMsgf(XI_DECRYPTION_ERROR, parms.command);
    return false;
}

// Finds a new file's filespace, and prepares the transaction. False: the file is left out or, in a preview, only
// counted, or `rc` ends the import.
bool XiFileImport::admit(XiNewFile& file, XiRc& rc)
{
    rc = xiOk;
    if (parms.preview) {
        parms.count(file.kind.moved);
        parms.bytes += file.recordSize + file.size;
        return false;
    }
    if ((rc = openPlace(file.record))) return false;
    if (!place.fs) {
        if (leftOut.empty()) noteLeftOut(XiTxnAnswer::wholeFilespace);
        rc = skip(file, nodeNotFound);
        return false;
    }
    moveDates(file.record.inserted);
    rc = makeRoom(file);
    return !rc;
}

XiRc XiFileImport::assignId(XiNewFile& file)
{
    prepare();
    if (imAssignObjId(file.id) != imOk) return giveUp(xiInternal);
    if (!firstId) firstId = file.id;
    ownIds.resize(file.id - firstId + 1);
    ownIds.back() = true;
    const XiBinding& to = file.binding;
    const XiRc rc = import.input.accept({place.nodeId, place.fs, to.classId, to.copyGroup, to.pool, file.id});
    return rc ? giveUp(rc) : xiOk;
}

// Whether the archive is here already. Then it takes over a hold, and the event for which it waits.
ImRc XiFileImport::updateKnown(const XiArchiveRecord& record, ImObject type, const XiBinding& binding, bool& isHere)
{
    ArchiveObject known{place.nodeId, place.fs, type, record.high, record.low, binding.copyGroup};
    known.inserted = record.inserted;
    known.owner = record.owner;
    known.description = record.description;
    known.managementClass = binding.classId;
    const TmTxn reads(HERE);
    const ImRc rc = imArchiveObjectExists(reads, known, isOwn, isHere);
    if (isHere && record.cipher & XiArchiveRecord::isHeld) held.insert(known.id);
    if (isHere && known.retention.isNull() && !record.retention.isNone()) events[known.id] = record.retention;
    return rc;
}

VerbBuilder XiFileImport::headerOf(const XiArchiveRecord& record, ImObject type) const
{
    namespace V = vb::ArchInsNorm;
    VerbBuilder header(VB_ArchInsNorm);
    header.set(V::version, 2).set(V::node, place.node).set(V::domain, place.policy->name);
    header.set(V::filespace, place.name).set(V::objType, wireType(type)).set(V::copyGroup, record.copyGroup);
    header.set(V::mgmtClass, record.managementClass).set(V::hl, record.high).set(V::ll, record.low);
    header.set(V::owner, record.owner).set(V::objInfo, textAsBytes(record.info)).set(V::size, record.size);
    header.set(V::description, record.description).set(V::insertDate, record.inserted);
    header.set(V::objAttr, record.attribute);
    return header;
}

XiRc XiFileImport::importArchive(XiArchiveRecord& record, XiNewFile& file)
{
    static constexpr int firstWithRetention = 14;
    ImArchiveImport change;
    ImArchiveInsert& archive = change.archive;
    const ImObject type = xiStreamToObjType(record.type);
    if (!bind(record, CopyType::archive, file.binding)) return skip(file, nodeNoDestination);
    const auto cipher = static_cast<std::uint8_t>(record.cipher & ~XiArchiveRecord::isHeld);
    if (!isSound(record) || record.description.size() > imLongestDescription ||
        !takeKey(record, cipher, record.key, archive.clientKey))
        return skip(file, nodeInternal);
    if (parms.streamVersion < firstWithRetention)
        record.retention = record.inserted;
    else
        moveDates(record.retention);
    bool isStored = false;
    if (parms.mergeFilespaces)
        if (const ImRc rc = updateKnown(record, type, file.binding, isStored)) return leaveOut(file, rc);
    if (isStored) return skipKnown(file);
    VerbBuilder header = headerOf(record, type);
    file.group = imGroupOf(ImCopy::archive, place.fs);
    if (const XiRc rc = assignId(file)) return rc;
    if (const std::optional<ArchiveDays> kept = place.policy->archiveDays(file.binding.classId); kept && file.size)
        ssKeepArchives(*txn, std::max(kept->days, kept->least.value_or(0)));
    if (const XiRc rc = store(file, header, isStored); rc || !isStored) return rc;
    archive.object = {place.nodeId, place.fs, type, record.high, record.low, file.binding.copyGroup};
    archive.id = file.id;
    archive.size = file.size;
    archive.owner = record.owner;
    archive.description = record.description;
    archive.info = record.info;
    archive.managementClass = file.binding.classId;
    archive.headerSize = file.headerSize;
    archive.attribute = record.attribute;
    change.inserted = record.inserted;
    if (record.cipher & XiArchiveRecord::isHeld) held.insert(file.id);
    if (!record.retention.isNone()) change.retention = record.retention;
    return done(file, std::move(change));
}

XiRc XiFileImport::readArchive()
{
    XiRc rc;
    XiArchiveRecord record;
    if (!xiArchiveRecords.get(import.records.record(), parms.streamVersion, record)) return refuseRecord();
    if (!xiTakes(parms.fileData, ImCopy::archive) || !isWanted(record)) return xiOk;
    XiNewFile file{xiKindOf(ImCopy::archive), record, shownNames(record.high, record.low),
                   import.records.record().size()};
    return admit(file, rc) ? importArchive(record, file) : rc;
}

// ---- Backups -------------------------------------------------------------------------------------------------------

static std::vector<ImSourceGroup> groupsOf(const XiBackupRecord& record, int version)
{
    static constexpr int firstWithList = 13, firstThatCountsItself = 9;
    std::vector<ImSourceGroup> groups;
    std::string content = record.groups;
    if (version < firstWithList && record.oldGroupType) {
        const std::uint32_t tooMany = version >= firstThatCountsItself && record.oldMembers ? 1 : 0;
        content.assign(13, static_cast<char>(record.oldGroupType));
        putBe64(&content[1], record.oldLeader);
        putBe32(&content[9], record.oldMembers - tooMany);
    }
    for (const XiGroupDesc& group : xiTakeGroups(content)) groups.push_back({group.type, group.leader, group.members});
    return groups;
}

// Whether to import a backup. If only active versions are wanted, inactive versions that they need are taken, too.
static bool takesBackup(const XiParms& parms, const XiBackupRecord& record, const std::vector<ImSourceGroup>& groups)
{
    static constexpr int firstWithGroups = 7;
    if (!xiTakes(parms.fileData, ImCopy::backup)) return false;
    const bool onlyActive = parms.fileData == XiFileData::activeBackup || parms.fileData == XiFileData::allActive;
    if (!onlyActive || record.deactivated.isForever() || parms.streamVersion < firstWithGroups) return true;
    const ImObject type = xiStreamToObjType(record.type);
    return type == ImObject::fileBase || type == ImObject::imageBase ||
           std::any_of(groups.begin(), groups.end(), [&record](const ImSourceGroup& group) {
               return group.type != ImGroup::delta && group.leader != record.id;
           });
}

XiRc XiFileImport::mergeKnown(const XiBackupRecord& record, const XiNewFile& file, const BackupObject& known,
                              ImBackupImport change, const std::vector<ImSourceGroup>& sources)
{
    prepare();
    change.known = known.id;
    if (record.deactivated < known.end() && record.deactivated != record.inserted) // else it may be its successor
        changes->add(std::move(change));
    std::vector<ImImportedGroup> resolved;
    if (groups.resolve(*txn, record.id, known.id, false, sources, resolved) != imOk) return giveUp(xiTxnFailed);
    return skipKnown(file);
}

ImRc XiFileImport::findKnown(const ImBackupImport& change, BackupObject& known, bool& isHere)
{
    const ImObjectDesc& object = change.backup.object;
    known = {object.node,      object.fs, ImState::active, object.type,        object.high,       object.low,
             object.copyGroup, 0,         change.inserted, change.deactivated, change.backup.info};
    if (known.type == ImObject::fileDelta) known.type = ImObject::file;
    const TmTxn reads(HERE);
    return imBackupObjectExists(reads, known, isOwn, isHere);
}

VerbBuilder XiFileImport::headerOf(const XiBackupRecord& record, ImObject type) const
{
    namespace V = vb::BackInsNormEnhanced;
    VerbBuilder header(VB_BackInsNormEnhanced);
    header.set(V::version, 1).set(V::node, place.node).set(V::platform, record.platform);
    header.set(V::domain, place.policy->name).set(V::filespace, place.name).set(V::objType, wireType(type));
    header.set(V::copyGroup, record.copyGroup).set(V::mgmtClass, record.managementClass);
    header.set(V::hl, record.high).set(V::ll, record.low).set(V::owner, record.owner);
    header.set(V::objInfo, textAsBytes(record.info)).set(V::size, record.size).set(V::insertDate, record.inserted);
    header.set(V::objAttr, record.attribute).set(V::mountWait, record.mountWait);
    header.set(V::hasClientHeader, record.hasClientHeader).set(V::clientHeader, textAsBytes(record.clientHeader));
    return header;
}

XiRc XiFileImport::importBackup(XiBackupRecord& record, XiNewFile& file, const std::vector<ImSourceGroup>& sources)
{
    ImBackupImport change;
    ImBackupInsert& backup = change.backup;
    ImObject type = xiStreamToObjType(record.type);
    if (type == ImObject::fileBase) type = ImObject::file; // its groups show that it is a base
    if (!bind(record, CopyType::backup, file.binding)) return skip(file, nodeNoDestination);
    if (!isSound(record) || !takeKey(record, record.cipher, record.key, backup.clientKey))
        return skip(file, nodeInternal);
    moveDates(record.deactivated);
    backup.object = {place.nodeId, place.fs, type, record.high, record.low, file.binding.copyGroup};
    backup.managementClass = file.binding.classId;
    backup.info = record.info;
    change.inserted = record.inserted;
    change.deactivated = record.deactivated;
    change.name = groups.name();
    change.isMerged = parms.mergeFilespaces;
    change.withoutActive = &withoutActive;
    BackupObject known;
    bool isStored = false;
    if (parms.mergeFilespaces || record.onlyDeactivates)
        if (const ImRc rc = findKnown(change, known, isStored)) return leaveOut(file, rc);
    if (isStored) return mergeKnown(record, file, known, std::move(change), sources);
    if (record.onlyDeactivates) return xiOk;
    VerbBuilder header = headerOf(record, type);
    file.group = imGroupOf(ImCopy::backup, place.fs);
    if (record.deactivated.isForever() && !parms.mergeFilespaces) file.activePools = place.policy->activePools;
    if (const XiRc rc = assignId(file)) return rc;
    if (const XiRc rc = store(file, header, isStored); rc || !isStored) return rc;
    if (groups.resolve(*txn, record.id, file.id, true, sources, change.groups) != imOk) return giveUp(xiTxnFailed);
    if (type == ImObject::fileDelta && !std::exchange(place.hasSubfiles, true))
        if (admSetDeltaStored(*txn, admNodeNameForId(place.nodeId)) != admOk) return giveUp(xiTxnFailed);
    backup.id = file.id;
    backup.size = file.size;
    backup.owner = record.owner;
    backup.headerSize = file.headerSize;
    backup.attribute = record.hasClientHeader;
    return done(file, std::move(change));
}

XiRc XiFileImport::readBackup()
{
    XiRc rc;
    XiBackupRecord record;
    if (!xiBackupRecords.get(import.records.record(), parms.streamVersion, record)) return refuseRecord();
    const std::vector<ImSourceGroup> sources = groupsOf(record, parms.streamVersion);
    if (!takesBackup(parms, record, sources) || !isWanted(record)) return xiOk;
    XiNewFile file{xiKindOf(ImCopy::backup), record, shownNames(record.high, record.low),
                   import.records.record().size()};
    if (record.hasClientHeader && record.clientHeader.empty()) {
        const std::string version = std::to_string(parms.streamVersion);
        outMsgf(XI_INVALID_IMPORT_OBJECT, parms.command, version, file.kind.name, std::to_string(record.type));
        return skip(file, nodeInternal);
    }
    return admit(file, rc) ? importBackup(record, file, sources) : rc;
}

// ---- Files that have migrated from their clients -------------------------------------------------------------------

VerbBuilder XiFileImport::headerOf(const XiSpaceMgRecord& record) const
{
    namespace V = vb::MigrInsNorm;
    VerbBuilder header(VB_MigrInsNorm);
    header.set(V::node, place.node).set(V::domain, place.policy->name).set(V::filespace, place.name);
    header.set(V::extObjId, textAsBytes(record.externalId)).set(V::mgmtClass, record.managementClass);
    header.set(V::alias, record.alias).set(V::objInfo, textAsBytes(record.info)).set(V::size, record.size);
    header.set(V::insertDate, record.inserted);
    return header;
}

static bool isSound(const XiSpaceMgRecord& record)
{
    return record.externalId.size() <= imLongestExternalId && record.alias.size() <= imLongestHighName &&
           record.info.size() <= imLongestInfo;
}

// imNotFound: the file can come. imOk, imWrongOwner: it is here already, which was reported.
static ImRc findMigrated(std::uint32_t node, const XiSpaceMgRecord& record)
{
    SpaceManagedObject known;
    const ImRc rc = imRtrvSpaceMg(TmTxn(HERE), node, record.externalId, known);
    if (rc == imOk || rc == imWrongOwner)
        outMsgf(XI_IMP_SM_EXISTS, outDisplayName(record.alias), record.node, outDisplayName(record.filespace));
    return rc;
}

XiRc XiFileImport::importSpaceManaged(const XiSpaceMgRecord& record, XiNewFile& file)
{
    if (!isSound(record)) return skip(file, nodeInternal);
    const ImRc known = findMigrated(place.nodeId, record);
    if (known == imOk) return skipKnown(file);
    if (known == imWrongOwner) return skip(file, nodeDuplicate);
    if (known != imNotFound) return giveUp(xiInternal);
    if (!bindMigrated(record, file.binding)) return skip(file, nodeNoDestination);
    VerbBuilder header = headerOf(record);
    bool isStored = false;
    file.group = imGroupOf(ImCopy::spaceManaged, place.fs);
    if (!file.size) return skip(file, nodeNoData);
    if (const XiRc rc = assignId(file)) return rc;
    if (const XiRc rc = store(file, header, isStored); rc || !isStored) return rc;
    ImSpaceMgImport change{{{place.nodeId, place.fs, record.externalId}, file.id}, record.inserted};
    change.file.size = file.size;
    change.file.info = record.info;
    change.file.name = record.alias;
    change.file.managementClass = file.binding.classId;
    change.file.headerSize = file.headerSize;
    return done(file, std::move(change));
}

XiRc XiFileImport::readSpaceManaged()
{
    XiRc rc;
    XiSpaceMgRecord record;
    if (!xiSpaceMgRecords.get(import.records.record(), parms.streamVersion, record)) return refuseRecord();
    if (!xiTakes(parms.fileData, ImCopy::spaceManaged) || !isWanted(record)) return xiOk;
    if (parms.preview && findMigrated(admGetNodeId(record.node).value_or(0), record) != imNotFound) {
        parms.count(xiKnown);
        return xiOk;
    }
    XiNewFile file{xiKindOf(ImCopy::spaceManaged), record, outDisplayName(record.alias),
                   import.records.record().size()};
    return admit(file, rc) ? importSpaceManaged(record, file) : rc;
}

// ---- Record types --------------------------------------------------------------------------------------------------

template <XiRc (XiFileImport::*read)()> static XiRc by(XiImport& import)
{
    if (!import.files) import.files = std::make_unique<XiFileImport>(import);
    return (static_cast<XiFileImport&>(*import.files).*read)();
}

static XiRc stop(XiImport& import)
{
    const bool isCancelled = import.records.type() == XiType::cancel;
    if (!import.parms.isRestartable) return xiProtocol;
    if (isCancelled) outMsgf(XI_SOURCE_CANCELLED, static_cast<int>(pkGetThreadContext().process), import.parms.command);
    return isCancelled ? xiCancelled : xiSuspended;
}

static constexpr unsigned withNodes = xiIn(XiKind::node, XiKind::server);
static constexpr XiRecordRow rows[] = {
    {XiType::filespace, "File System", withNodes, by<&XiFileImport::readFilespace>, true},
    {XiType::accessRule, "FS Auth", withNodes, by<&XiFileImport::readAccessRule>, true},
    {XiType::archive, "Archive File", withNodes, by<&XiFileImport::readArchive>, true},
    {XiType::backup, "Backup File", withNodes, by<&XiFileImport::readBackup>, true},
    {XiType::spaceManaged, "SM File", withNodes, by<&XiFileImport::readSpaceManaged>, true},
    {XiType::beginTxn, "XI BeginTxn", withNodes, by<&XiFileImport::beginTxn>},
    {XiType::endTxn, "XI EndTxn", withNodes, by<&XiFileImport::endTxn>},
    {XiType::suspend, "XI Suspend", withNodes, stop},
    {XiType::cancel, "XI Cancel", withNodes, stop},
};
static const bool areRead = (xiRegisterRecords(rows), true);
