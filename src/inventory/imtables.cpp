// The columns of the inventory's tables. Their numbers are fixed: databases and storage agents rely on them.
#include "inventory/imtables.h"

// ---- Objects -------------------------------------------------------------------------------------------------------

const Table<StoredObject> storedObjects{
    "Object.Ids",
    1,
    {&StoredObject::id, &StoredObject::copy, &StoredObject::node, &StoredObject::fs, &StoredObject::type,
     &StoredObject::high, &StoredObject::low, &StoredObject::copyGroup, &StoredObject::size, &StoredObject::headerSize,
     &StoredObject::sharesWith, &StoredObject::attribute, &StoredObject::clientKey}};

// The number after the name counts the key columns, which come first in the list: here the eight
// from node to id. State stands before the names, so active and inactive versions of a file lie
// apart, and a change of state changes the key. Versions with the same name, state and copy group
// differ only in id. The nullptr at the end stands for a column without a field.
const Table<BackupObject> backupObjects{"Backup.Objects",
                                        8,
                                        {&BackupObject::node,
                                         &BackupObject::fs,
                                         &BackupObject::state,
                                         &BackupObject::type,
                                         &BackupObject::high,
                                         &BackupObject::low,
                                         &BackupObject::copyGroup,
                                         &BackupObject::id,
                                         &BackupObject::inserted,
                                         &BackupObject::deactivated,
                                         &BackupObject::info,
                                         &BackupObject::owner,
                                         &BackupObject::managementClass,
                                         &BackupObject::attributeSize,
                                         &BackupObject::externalId,
                                         &BackupObject::externalToken,
                                         &BackupObject::groupMap,
                                         &BackupObject::groupId,
                                         &BackupObject::recognitionToken,
                                         &BackupObject::clientKey,
                                         &BackupObject::bypassesToken,
                                         nullptr},
                                        4};

// Seven key columns, without a state. The type precedes the names, so object sets and files are
// separate ranges within a filespace. The description is not part of the key; archives are found
// by it through describedArchives.
const Table<ArchiveObject> archiveObjects{"Archive.Objects",
                                          7,
                                          {&ArchiveObject::node,
                                           &ArchiveObject::fs,
                                           &ArchiveObject::type,
                                           &ArchiveObject::high,
                                           &ArchiveObject::low,
                                           &ArchiveObject::copyGroup,
                                           &ArchiveObject::id,
                                           &ArchiveObject::inserted,
                                           &ArchiveObject::info,
                                           &ArchiveObject::owner,
                                           &ArchiveObject::description,
                                           &ArchiveObject::managementClass,
                                           &ArchiveObject::attribute,
                                           &ArchiveObject::setDays,
                                           &ArchiveObject::setData,
                                           &ArchiveObject::hold,
                                           &ArchiveObject::setTime,
                                           &ArchiveObject::clientKey,
                                           &ArchiveObject::retention,
                                           &ArchiveObject::setStream,
                                           &ArchiveObject::setStreamPlace,
                                           nullptr},
                                          3};

// The key ends with externalId and leaves out id, so a filespace can have one active and one
// inactive file with the same external id, but not two active ones. With state as the third
// column, ImSpaceMgQuery can scan either a whole filespace or one state of it.
const Table<SpaceManagedObject> spaceManagedObjects{
    "SpaceMan.Objects",
    4,
    {&SpaceManagedObject::node, &SpaceManagedObject::fs, &SpaceManagedObject::state, &SpaceManagedObject::externalId,
     &SpaceManagedObject::id, &SpaceManagedObject::inserted, &SpaceManagedObject::deleted, &SpaceManagedObject::info,
     &SpaceManagedObject::name, &SpaceManagedObject::managementClass, nullptr, nullptr},
    3};

// Only the external id is the key, so it can occur once among all nodes and filespaces. Node and
// fs are the result of the lookup and give the start of the key in spaceManagedObjects.
const Table<ExternalId> externalIds{
    "SpaceManExt.Objects", 1, {&ExternalId::externalId, &ExternalId::node, &ExternalId::fs, nullptr, nullptr}};

// The key groups objects by filespace, kind, copy group and management class, which are what a
// retention rule depends on. Within such a group since comes before id, so id only separates
// objects with the same date. A new management class or date changes the key; hasActive can change
// in place.
const Table<ExpiringObject> expiringObjects{"Expiring.Objects",
                                            7,
                                            {&ExpiringObject::node, &ExpiringObject::fs, &ExpiringObject::copy,
                                             &ExpiringObject::copyGroup, &ExpiringObject::managementClass,
                                             &ExpiringObject::since, &ExpiringObject::id, &ExpiringObject::hasActive},
                                            5};

// ---- Filespaces ----------------------------------------------------------------------------------------------------

const Table<Filespace> filespaces{
    "Filespaces",
    2,
    {&Filespace::node,      &Filespace::id,           &Filespace::name,         &Filespace::type,
     &Filespace::info,      &Filespace::delimiter,    &Filespace::nameCode,     &Filespace::capacity,
     &Filespace::occupancy, &Filespace::backupStart,  &Filespace::backupEnd,    &Filespace::localPolicy,
     &Filespace::imageDate, &Filespace::renamePrompt, &Filespace::deletionDate, &Filespace::savedImageDate,
     &Filespace::encrypted, &Filespace::longestPath,  &Filespace::objectCount,  &Filespace::longNames}};

// The way back from a name to the number that filespaces has in its key. The name is part of the
// key, so a node cannot have two filespaces of one name, and renaming a filespace changes the key
// here but not in filespaces.
const Table<FilespaceName> filespaceNames{
    "Filespace.Names", 2, {&FilespaceName::node, &FilespaceName::name, &FilespaceName::id}};

// Only node and name are the key, so several names may stand for the same path. Four columns at
// the end have no field.
const Table<VirtualFilespace> virtualFilespaces{"VFSMappings",
                                                2,
                                                {&VirtualFilespace::node, &VirtualFilespace::name,
                                                 &VirtualFilespace::fsName, &VirtualFilespace::path,
                                                 &VirtualFilespace::pathType, nullptr, nullptr, nullptr, nullptr}};

// One row for each node. The counters start at 1 in a new row, which leaves 0 free for special
// meanings, such as any filespace in AccessRule::fs.
const Table<NodeCounters> nodeCounters{
    "NodeId.Assignment",
    1,
    {&NodeCounters::node, &NodeCounters::nextFs, &NodeCounters::nextRule, &NodeCounters::nextDescription}};

// The owner precedes the number, so the rules of one owner form a range of their own. Rules for
// any owner are in another range, under the empty owner, and a check of access has to consider
// both.
const Table<AccessRule> accessRules{"Authorization.Rules",
                                    3,
                                    {&AccessRule::node, &AccessRule::owner, &AccessRule::number, &AccessRule::copy,
                                     &AccessRule::fs, &AccessRule::high, &AccessRule::low, &AccessRule::accessNode,
                                     &AccessRule::accessOwner, &AccessRule::attribute, nullptr, nullptr}};

// ---- Long names and texts ------------------------------------------------------------------------------------------

const Table<NamePart> nameParts{
    "NameTree",
    4,
    {&NamePart::node, &NamePart::fs, &NamePart::parent, &NamePart::text, &NamePart::id, &NamePart::uses}};

// Holds the same parts as nameParts, with id and text exchanged in the key. A name is rebuilt from
// its end: if part 2 is "/b" with parent 1, and part 1 is "/a" with parent 0, then id 2 leads to
// "/b", then "/a", and stops at 0, giving "/a/b". A part needs its row in both tables; the number
// of uses is only in nameParts.
const Table<NamePartById> namePartsById{
    "NameTree.Inverted",
    3,
    {&NamePartById::node, &NamePartById::fs, &NamePartById::id, &NamePartById::parent, &NamePartById::text}};

// The piece is the last key column, so a scan over the first four columns gets the pieces of one
// text in order. The kind is part of the key too, so the options of restore 7 and the info of
// object 7 do not collide.
const Table<LongText> longTexts{"Long.Objects",
                                5,
                                {&LongText::node, &LongText::fs, &LongText::kind, &LongText::number, &LongText::piece,
                                 &LongText::size, &LongText::data}};

// ---- Groups --------------------------------------------------------------------------------------------------------

const Table<GroupMember> groupMembers{"Group.Leaders",
                                      5,
                                      {&GroupMember::node, &GroupMember::fs, &GroupMember::leader, &GroupMember::type,
                                       &GroupMember::member, &GroupMember::memberType}};

// The reverse of groupMembers: member and leader have changed places, and all five columns are the
// key. The names in the database run crosswise: rows found by leader are in "Group.Leaders", those
// found by member in "Group.Members2". A membership needs a row in each, and only the other one
// has the member's type.
const Table<GroupLeader> groupLeaders{
    "Group.Members2",
    5,
    {&GroupLeader::node, &GroupLeader::fs, &GroupLeader::member, &GroupLeader::type, &GroupLeader::leader}};

// The two copy columns tell of which kind leader and member are, and so which table has their
// rows. They are outside the key, as is the member's type.
const Table<MixedGroupMember> mixedGroupMembers{"Group.Objects.ByLeader",
                                                5,
                                                {&MixedGroupMember::node, &MixedGroupMember::fs,
                                                 &MixedGroupMember::leader, &MixedGroupMember::type,
                                                 &MixedGroupMember::member, &MixedGroupMember::memberType,
                                                 &MixedGroupMember::leaderCopy, &MixedGroupMember::memberCopy}};

// The same memberships with member and leader exchanged in the key, to find the groups of an
// object. It repeats both copy columns but not the member's type, which has to be read from
// mixedGroupMembers.
const Table<MixedGroupLeader> mixedGroupLeaders{
    "Group.Objects.ByMember",
    5,
    {&MixedGroupLeader::node, &MixedGroupLeader::fs, &MixedGroupLeader::member, &MixedGroupLeader::type,
     &MixedGroupLeader::leader, &MixedGroupLeader::leaderCopy, &MixedGroupLeader::memberCopy}};

// A set has one row for each filespace name in it. The key has the name and not the number, since
// the number can be null.
const Table<ObjectSetFilespace> objectSetFilespaces{
    "Object.Set.Filespaces", 2, {&ObjectSetFilespace::set, &ObjectSetFilespace::name, &ObjectSetFilespace::fs}};

// ---- Descriptions of archives --------------------------------------------------------------------------------------

using Description = ArchiveDescription;
// The owner is part of the key, so the same text used by two owners has two rows, each with its
// own id and counts. The row that marks a node as sorted uses unsigned arithmetic: for node 5 its
// number is 0 - 5 = 4294967291, far from the rows of the node itself.
const Table<ArchiveDescription> archiveDescriptions{"Archive.Descriptions",
                                                    3,
                                                    {&Description::node, &Description::text, &Description::owner,
                                                     &Description::id, &Description::objects,
                                                     &Description::objectsWithoutAttribute, &Description::first,
                                                     &Description::sets, &Description::fsCode, nullptr, nullptr}};

// The second column is the id from archiveDescriptions, not the text. A scan over node and
// description thus lists the archives of one description, by filespace and then by object id.
// Names are not here and must be read through the object id.
const Table<DescribedArchive> describedArchives{"Arch.Objs.ByDescription",
                                                4,
                                                {&DescribedArchive::node, &DescribedArchive::description,
                                                 &DescribedArchive::fs, &DescribedArchive::id,
                                                 &DescribedArchive::setType}};

// All eight columns are the key. Names come before the id, so the objects of a description are in
// the order of type and name within a filespace, while describedArchives has them by id.
const Table<DescribedObject> describedObjects{
    "Arch.Description.Objects",
    8,
    {&DescribedObject::node, &DescribedObject::description, &DescribedObject::fs, &DescribedObject::type,
     &DescribedObject::high, &DescribedObject::low, &DescribedObject::copyGroup, &DescribedObject::id}};

const Table<ArchiveCleanup> archiveCleanups{"ArchDir.Cleanup.Nodes",
                                            2,
                                            {&ArchiveCleanup::key1, &ArchiveCleanup::key2, &ArchiveCleanup::nextJob,
                                             nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                             nullptr}};

// ---- Restores ------------------------------------------------------------------------------------------------------

const Table<RestoreSession> restoreSessions{"Restore.Sessions",
                                            7,
                                            {&RestoreSession::node,
                                             &RestoreSession::fs,
                                             &RestoreSession::owner,
                                             &RestoreSession::high,
                                             &RestoreSession::low,
                                             &RestoreSession::sessionNode,
                                             &RestoreSession::sessionOwner,
                                             &RestoreSession::number,
                                             &RestoreSession::stamp,
                                             &RestoreSession::version,
                                             &RestoreSession::fromActive,
                                             &RestoreSession::sinkCount,
                                             &RestoreSession::objectClass,
                                             &RestoreSession::pointInTime,
                                             &RestoreSession::describeMigrated,
                                             &RestoreSession::confirmAll,
                                             &RestoreSession::selector,
                                             &RestoreSession::mountWait,
                                             &RestoreSession::subdirectories,
                                             &RestoreSession::txnByteLimit,
                                             &RestoreSession::confirmSize,
                                             &RestoreSession::options,
                                             &RestoreSession::restartState1,
                                             &RestoreSession::restartState2,
                                             &RestoreSession::restartHigh,
                                             &RestoreSession::restartLow,
                                             &RestoreSession::restartPhase,
                                             &RestoreSession::lanFreeVolumes,
                                             &RestoreSession::lanVolumes,
                                             &RestoreSession::restartId,
                                             nullptr}};

// Rows belong to the restore session with the same stamp, although restoreSessions itself has
// another key. isDone is outside the key, so an object can be marked as done without moving its
// row. Three columns at the end have no field.
const Table<RestoreObject> restoreObjects{"Restore.Objects",
                                          3,
                                          {&RestoreObject::stamp, &RestoreObject::sequence, &RestoreObject::volume,
                                           &RestoreObject::start, &RestoreObject::bitfile, &RestoreObject::id,
                                           &RestoreObject::isDone, &RestoreObject::isLanFree, nullptr, nullptr,
                                           nullptr}};

// ---- Imports and maintenance ---------------------------------------------------------------------------------------

const Table<UnresolvedObject> unresolvedObjects{
    "Unresolved.Objects", 3, {&UnresolvedObject::import, &UnresolvedObject::sourceLeader, &UnresolvedObject::id}};

// Leads from a leader to sourceLeader, the number under which unresolvedObjects lists the members
// that wait for it. Both tables begin with the import, so equal numbers from different imports are
// kept apart.
const Table<UnresolvedLeader> unresolvedLeaders{
    "Unresolved.Leaders",
    3,
    {&UnresolvedLeader::import, &UnresolvedLeader::leader, &UnresolvedLeader::type, &UnresolvedLeader::sourceLeader}};

// Node and filespace are texts here, not numbers as in most other tables. isPossible is the first
// key column, so it divides the table into ranges, and changing it changes the key; isMarked can
// change in place.
const Table<DamagedReclamation> damagedReclamations{
    "Reclamation.Analysis",
    8,
    {&DamagedReclamation::isPossible, &DamagedReclamation::node, &DamagedReclamation::fs, &DamagedReclamation::copy,
     &DamagedReclamation::high, &DamagedReclamation::low, &DamagedReclamation::type, &DamagedReclamation::id,
     &DamagedReclamation::isMarked, nullptr, nullptr}};

// A single row, whose key is the default value of the field. A default FsConversion therefore
// already has the right key for a fetch.
const Table<FsConversion> fsConversions{
    "ZPXConversion.Status",
    1,
    {&FsConversion::key, &FsConversion::restartId, &FsConversion::highId, nullptr, nullptr, nullptr}};

// Unused tables of older releases.
static const TableBase others[] = {
    {"Sorted.Objects", {6, 4, 0}}, {"Compression.Test.Attrs", {3, 1, 0}}, {"Compression.Test.Status", {13, 1, 0}}};

// ---- Attributes ----------------------------------------------------------------------------------------------------

static constexpr const char* attributes = "Inventory.Attributes";

// This and the next five tables are views of one table with six columns; the default key of each
// struct picks its row. A nullptr in the middle keeps the later columns in place: fsConversion is
// column 4 and setsConverted column 6, and without the first nullptr they would become 3 and 5.
const Table<ImAttributes> imAttributes{attributes,
                                       1,
                                       {&ImAttributes::key, &ImAttributes::highId, nullptr, &ImAttributes::fsConversion,
                                        nullptr, &ImAttributes::setsConverted}};
// Only the key has a field: the row carries no value, and whether a fetch finds it is the whole
// answer.
const Table<RetentionVerified> retentionVerified{
    attributes, 1, {&RetentionVerified::key, nullptr, nullptr, nullptr, nullptr, nullptr}};
// Like retentionVerified, a mark that counts by its existence. The two differ only in their keys,
// so neither key may change.
const Table<LongNamesInPieces> longNamesInPieces{
    attributes, 1, {&LongNamesInPieces::key, nullptr, nullptr, nullptr, nullptr, nullptr}};
// Column 2 is a date here but the highest object id in imAttributes. What a column holds depends
// on the row, so a row must be read through the table that matches its key.
const Table<ObjectRange> objectRanges{
    attributes,
    1,
    {&ObjectRange::key, &ObjectRange::begin, &ObjectRange::end, &ObjectRange::low, &ObjectRange::high, nullptr}};
// Columns 2 to 4 are left out, so that position stays column 5 and version column 6.
const Table<ExpirationRestart> expirationRestarts{
    attributes,
    1,
    {&ExpirationRestart::key, nullptr, nullptr, nullptr, &ExpirationRestart::position, &ExpirationRestart::version}};
// Pass, node, fs and id together are a place in the cleanup. A new row has pass 1 and zeros, which
// is the start of the first pass.
const Table<GroupCleanup> groupCleanups{
    attributes,
    1,
    {&GroupCleanup::key, &GroupCleanup::pass, &GroupCleanup::node, &GroupCleanup::fs, &GroupCleanup::id, nullptr}};

// The initialiser is there for its calls, which hide the encrypted client keys in the three tables
// that have them. It must stay below these tables, because objects in one source file are
// initialised in the order of their definitions. The calls are joined by &&, so each runs only if
// the one before returned true.
static const bool areKeysHidden = storedObjects.hide(&StoredObject::clientKey) &&
                                  backupObjects.hide(&BackupObject::clientKey) &&
                                  archiveObjects.hide(&ArchiveObject::clientKey);
