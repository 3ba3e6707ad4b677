// The rows of the inventory. An object has a row in "Object.Ids" and one in the table of its kind.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "db/table.h"
#include "kernel/date.h"

// The values of these enumerations are fixed: stored and sent.
enum class ImCopy : std::uint16_t { any = 0, backup = 1, archive = 2, spaceManaged = 4, objectSet = 5 };
enum class ImObject : std::uint8_t {
    any = 0,
    directory = 1,
    file = 2,
    image = 5,
    objectSet = 6,
    fileDelta = 9,
    fileBase = 10,
    imageBase = 11,
    imageDelta = 12,
    imageBaseExtents = 13,
    imageBaseData = 14,
    imageDeltaExtents = 15,
    imageDeltaData = 16,
    tableOfContents = 17,
    groupBase = 18,
    groupDifference = 19,
    groupList = 20,
    objectSetDifference = 22,
    filespace = 24, // as a member of an object set
};
enum class ImState : std::uint8_t { active = 1, inactive = 2 };
enum class ImGroup : std::uint8_t { delta = 1, peer = 2, attribute = 4, setAndFilespace = 5, setAndContainer = 6 };

inline bool imIsObjectSet(ImObject type)
{
    return type == ImObject::objectSet || type == ImObject::objectSetDifference;
}

inline constexpr std::uint32_t imObjectSetFs = 0x3FFFFFFF; // the filespace of all object sets; has no row
inline constexpr std::size_t imLongestFsName = 1024, imLongestFsType = 32, imLongestFsInfo = 512;
inline constexpr std::size_t imLongestHighName = 1024, imLongestLowName = 512;
inline constexpr const char* imLongNameMark = "$$OBJ_NMT$$"; // replaces a long high-level name

// ---- Objects -------------------------------------------------------------------------------------------------------

struct StoredObject {
    std::uint64_t id = 0; // the key
    ImCopy copy = ImCopy::any;
    std::uint32_t node = 0, fs = 0;
    ImObject type = ImObject::any;
    std::string high{}, low{}; // space-managed files have their external id and name here
    std::uint32_t copyGroup = 0;
    std::uint64_t size = 0;                    // on the server
    std::optional<std::uint16_t> headerSize{}; // 0xFFFF: unknown
    std::optional<std::uint64_t> sharesWith{}; // the object whose data this one uses
    std::optional<std::uint8_t> attribute{};   // null when 0
    std::optional<std::string> clientKey{};    // encrypted
};
extern const Table<StoredObject> storedObjects;

struct BackupObject {
    std::uint32_t node = 0, fs = 0; // key: the columns up to `id`
    ImState state = ImState::active;
    ImObject type = ImObject::any;
    std::string high{}, low{};
    std::uint32_t copyGroup = 0;
    std::uint64_t id = 0;
    Date inserted{};
    std::optional<Date> deactivated{}; // null: never; noDate: expires at once
    std::string info{};                // from the client, or a reference: see imlonginfo.h
    std::string owner{};
    std::uint32_t managementClass = 0;
    std::optional<std::uint32_t> attributeSize{};
    std::optional<std::string> externalId{}; // of space-managed files
    TableValue externalToken{};              // text; for a table of contents the number of its entries
    std::optional<std::uint32_t> groupMap{};
    std::optional<std::uint64_t> groupId{}; // the leader of the backup's group
    std::optional<std::string> recognitionToken{};
    std::optional<std::string> clientKey{};
    std::optional<std::uint8_t> bypassesToken{};

    Date end() const { return deactivated.value_or(foreverDate); }
};
extern const Table<BackupObject> backupObjects;

struct ArchiveObject {              // archives and object sets
    std::uint32_t node = 0, fs = 0; // key: the columns up to `id`
    ImObject type = ImObject::any;
    std::string high{}, low{}; // object sets have their name and filespace here
    std::uint32_t copyGroup = 0;
    std::uint64_t id = 0;
    Date inserted{};
    std::string info{};
    std::string owner{}, description{};
    std::uint32_t managementClass = 0;
    std::optional<std::uint8_t> attribute{}; // of sets: 1 if there is a table of contents
    std::optional<std::uint32_t> setDays{};  // retention of sets; 32767: forever
    std::optional<std::uint8_t> setData{};   // 1 or null: files, 2: images, 3: application data
    std::optional<std::uint8_t> hold{};      // 1: on hold, 0: released; of sets: see imLacksFiles
    std::optional<std::uint32_t> setTime{};  // seconds since 1970
    std::optional<std::string> clientKey{};
    TableValue retention{};                      // when it began; noDate: deleted; of sets: the container's id
    std::optional<std::uint32_t> setStream{};    // not used
    std::optional<std::string> setStreamPlace{}; // where the set begins on its volumes
};
extern const Table<ArchiveObject> archiveObjects;

struct SpaceManagedObject {
    std::uint32_t node = 0, fs = 0; // key: the columns up to `externalId`
    ImState state = ImState::active;
    std::string externalId{};
    std::uint64_t id = 0;
    Date inserted{};
    std::optional<Date> deleted{};
    std::string info{}, name{};
    std::uint32_t managementClass = 0;
};
extern const Table<SpaceManagedObject> spaceManagedObjects;

struct ExternalId { // finds the filespace of an external id
    std::string externalId{};
    std::uint32_t node = 0, fs = 0;
};
extern const Table<ExternalId> externalIds;

struct ExpiringObject {
    std::uint32_t node = 0, fs = 0; // key: the columns up to `id`
    ImCopy copy = ImCopy::any;
    std::uint32_t copyGroup = 0, managementClass = 0;
    Date since{}; // when a backup became inactive, or an archive's retention began; noDate: expires at once
    std::uint64_t id = 0;
    std::optional<std::uint8_t> hasActive{}; // 1: the file has an active version
};
extern const Table<ExpiringObject> expiringObjects;

// ---- Filespaces ----------------------------------------------------------------------------------------------------

struct Filespace {
    std::uint32_t node = 0, id = 0; // the key
    std::string name{}, type{}, info{};
    std::optional<std::uint8_t> delimiter{};
    std::optional<std::uint16_t> nameCode{};
    std::uint64_t capacity = 0, occupancy = 0;      // bytes
    std::optional<Date> backupStart{}, backupEnd{}; // of the last backup of the whole filespace
    std::optional<std::uint16_t> localPolicy{};
    std::optional<Date> imageDate{};
    std::optional<std::uint16_t> renamePrompt{}; // null counts as 1
    std::optional<Date> deletionDate{};          // of objects; a full backup that began earlier is not complete
    std::optional<Date> savedImageDate{};        // when a running image backup began
    std::optional<std::uint8_t> encrypted{};     // 1: may have objects with managed client keys
    std::optional<std::uint32_t> longestPath{}, objectCount{};
    std::optional<std::uint8_t> longNames{}; // 1: may have long names, see NamePart
    bool isUnicode() const { return nameCode == 0x7000; }
};
// Rows are only added by imInsertFs and deleted by imRemoveFs.
extern const Table<Filespace> filespaces;

struct FilespaceName {
    std::uint32_t node = 0; // key: node and name
    std::string name{};
    std::uint32_t id = 0;
};
extern const Table<FilespaceName> filespaceNames;

enum class ImPath : std::uint8_t { text = 1, hexadecimal = 2 }; // fixed: stored; the notation of a path
struct VirtualFilespace {                                       // a name for a path in a node's file system
    std::uint32_t node = 0;                                     // key: node and name
    std::string name{};
    std::string fsName{}, path{};
    std::optional<ImPath> pathType{}; // null: text
};
extern const Table<VirtualFilespace> virtualFilespaces;

struct NodeCounters {
    std::uint32_t node = 0;
    std::uint32_t nextFs = 1, nextRule = 1;
    std::optional<std::uint32_t> nextDescription = 1;
};
extern const Table<NodeCounters> nodeCounters;

struct AccessRule {         // allows others to read a node's objects
    std::uint32_t node = 0; // key: the columns up to `number`
    std::string owner{};    // empty: any
    std::uint32_t number = 0;
    ImCopy copy = ImCopy::any;
    std::uint32_t fs = 0; // 0: any
    std::string high{}, low{};
    std::string accessNode{}, accessOwner{};
    std::optional<std::uint16_t> attribute{};
};
extern const Table<AccessRule> accessRules;

// ---- Long names and texts ------------------------------------------------------------------------------------------

struct NamePart {                   // a part of a long name, found by its parent
    std::uint32_t node = 0, fs = 0; // key: the columns up to `text`
    std::uint64_t parent = 0;       // 0: the name begins here
    std::string text{};
    std::uint64_t id = 0;
    std::uint64_t uses = 0; // number of uses of the name that ends here
};
extern const Table<NamePart> nameParts;

struct NamePartById {               // a part of a long name, found by its id
    std::uint32_t node = 0, fs = 0; // key: the columns up to `id`
    std::uint64_t id = 0;
    std::uint64_t parent = 0;
    std::string text{};
};
extern const Table<NamePartById> namePartsById;

enum class ImLongText : std::uint16_t {
    restoreOptions = 1,
    restoreHigh = 2,
    restoreLow = 3,
    accessPattern = 4,
    objectInfo = 5, // here `number` is the object's id
};
struct LongText {                   // a piece of a text that is too long for its column
    std::uint32_t node = 0, fs = 0; // key: the columns up to `piece`
    ImLongText kind = ImLongText::accessPattern;
    std::uint64_t number = 0;
    std::uint32_t piece = 0;
    std::uint32_t size = 0;
    std::string data{};
};
extern const Table<LongText> longTexts;

// ---- Groups --------------------------------------------------------------------------------------------------------

struct GroupMember {                // a membership in a group, found by the leader
    std::uint32_t node = 0, fs = 0; // key: the columns up to `member`
    std::uint64_t leader = 0;
    ImGroup type = ImGroup::delta;
    std::uint64_t member = 0;
    std::optional<ImObject> memberType{};
};
extern const Table<GroupMember> groupMembers;

struct GroupLeader { // a membership in a group, found by the member
    std::uint32_t node = 0, fs = 0;
    std::uint64_t member = 0;
    ImGroup type = ImGroup::delta;
    std::uint64_t leader = 0;
};
extern const Table<GroupLeader> groupLeaders;

struct MixedGroupMember {           // as GroupMember, for groups with object sets
    std::uint32_t node = 0, fs = 0; // key: the columns up to `member`
    std::uint64_t leader = 0;
    ImGroup type = ImGroup::delta;
    std::uint64_t member = 0;
    ImObject memberType = ImObject::any;
    ImCopy leaderCopy = ImCopy::any, memberCopy = ImCopy::any;
};
extern const Table<MixedGroupMember> mixedGroupMembers;

struct MixedGroupLeader {
    std::uint32_t node = 0, fs = 0;
    std::uint64_t member = 0;
    ImGroup type = ImGroup::delta;
    std::uint64_t leader = 0;
    ImCopy leaderCopy = ImCopy::any, memberCopy = ImCopy::any;
};
extern const Table<MixedGroupLeader> mixedGroupLeaders;

struct ObjectSetFilespace {
    std::uint64_t set = 0;
    std::string name{};                // the filespace's name when the set was made
    std::optional<std::uint32_t> fs{}; // null: stored by an older release
};
extern const Table<ObjectSetFilespace> objectSetFilespaces;

// ---- Descriptions of archives --------------------------------------------------------------------------------------

// If a node's archives are sorted by descriptions, there is a row for the node number `0 - node`.
struct ArchiveDescription {
    std::uint32_t node = 0; // key: node, text and owner
    std::string text{}, owner{};
    std::optional<std::uint32_t> id{};
    std::optional<std::uint32_t> objects{};
    std::optional<std::uint32_t> objectsWithoutAttribute{};
    std::optional<Date> first{};
    std::optional<std::uint32_t> sets{};
    std::optional<std::uint16_t> fsCode{}; // name code of the last archive's filespace; 0xF0F0: undetermined
};
extern const Table<ArchiveDescription> archiveDescriptions;

struct DescribedArchive {
    std::uint32_t node = 0, description = 0, fs = 0;
    std::uint64_t id = 0;
    std::optional<ImObject> setType{}; // null: not an object set
};
extern const Table<DescribedArchive> describedArchives;

struct DescribedObject { // a DescribedArchive in the older table
    std::uint32_t node = 0, description = 0, fs = 0;
    ImObject type = ImObject::any;
    std::string high{}, low{};
    std::uint32_t copyGroup = 0;
    std::uint64_t id = 0;
};
extern const Table<DescribedObject> describedObjects;

struct ArchiveCleanup { // not used
    std::uint32_t key1 = 0, key2 = 0;
    std::uint32_t nextJob = 0;
};
extern const Table<ArchiveCleanup> archiveCleanups;

// ---- Restores ------------------------------------------------------------------------------------------------------

struct RestoreSession {
    std::uint32_t node = 0, fs = 0; // key: the columns up to `sessionOwner`
    std::string owner{}, high{}, low{};
    std::uint32_t sessionNode = 0;
    std::string sessionOwner{};
    std::int32_t number = 0; // negative: interrupted
    Date stamp{};            // identifies the restore
    std::uint16_t version = 1;
    std::uint8_t fromActive = 0, sinkCount = 0, objectClass = 0;
    Date pointInTime{};
    std::uint8_t describeMigrated = 0, confirmAll = 0, selector = 0, mountWait = 0;
    std::uint8_t subdirectories = 0;
    std::uint32_t txnByteLimit = 0, confirmSize = 0;
    std::string options{}; // stored as a long text
    std::optional<std::uint8_t> restartState1{}, restartState2{};
    std::optional<std::string> restartHigh{}, restartLow{};
    std::optional<std::uint8_t> restartPhase{};
    std::uint16_t lanFreeVolumes = 0, lanVolumes = 0;
    std::optional<std::uint64_t> restartId{};
};
extern const Table<RestoreSession> restoreSessions;

struct RestoreObject {
    Date stamp{}; // key: the columns up to `volume`
    std::uint32_t sequence = 0;
    std::uint32_t volume = 0; // 0: on disk
    std::uint32_t start = 0;  // this and `bitfile` ascend with the place on the volume
    std::uint64_t bitfile = 0;
    std::uint64_t id = 0;
    std::uint8_t isDone = 0, isLanFree = 0;
};
extern const Table<RestoreObject> restoreObjects;

// ---- Imports and maintenance ---------------------------------------------------------------------------------------

struct UnresolvedObject { // an imported group member whose leader has not been imported yet
    std::string import{};
    std::uint64_t sourceLeader = 0, id = 0;
};
extern const Table<UnresolvedObject> unresolvedObjects;

struct UnresolvedLeader {
    std::string import{};
    std::uint64_t leader = 0;
    ImGroup type = ImGroup::delta;
    std::uint64_t sourceLeader = 0;
};
extern const Table<UnresolvedLeader> unresolvedLeaders;

struct DamagedReclamation { // an object that may have been damaged by a reclamation
    std::uint16_t isPossible = 0;
    std::string node{}, fs{};
    ImCopy copy = ImCopy::any;
    std::string high{}, low{};
    ImObject type = ImObject::any;
    std::uint64_t id = 0;
    std::uint16_t isMarked = 0;
};
extern const Table<DamagedReclamation> damagedReclamations;

struct FsConversion {
    std::string key = "IMCSKEY";
    std::uint64_t restartId = 0;
    std::optional<std::uint64_t> highId{};
};
extern const Table<FsConversion> fsConversions;

// ---- Attributes: one row of each -----------------------------------------------------------------------------------

struct ImAttributes {
    std::string key = "IMGAKEY";
    std::uint64_t highId = 1;                       // the highest object id that may be in use
    std::optional<std::uint32_t> fsConversion = 2;  // 1: running, 2: done
    std::optional<std::uint16_t> setsConverted = 1; // 1: sets without a limit have 32767 in setDays
};
extern const Table<ImAttributes> imAttributes;

struct RetentionVerified { // exists if no archive lacks the date on which its retention began
    std::string key = "IMGA_RETINIT_GOOD_KEY";
};
extern const Table<RetentionVerified> retentionVerified;

struct LongNamesInPieces { // exists if the name tree has no names of older releases
    std::string key = "IMGA_LONGNAMES_KEY";
};
extern const Table<LongNamesInPieces> longNamesInPieces;

struct ObjectRange { // limits some commands to these objects
    std::string key = "IMGA_OBJRANGE_KEY";
    Date begin{}, end{};
    std::uint64_t low = 0, high = 0;
};
extern const Table<ObjectRange> objectRanges;

struct ExpirationRestart {
    std::string key = "IMGA_EXPRESTART_KEY";
    std::optional<std::string> position{};
    std::uint16_t version = 1;
};
extern const Table<ExpirationRestart> expirationRestarts;

struct GroupCleanup {
    std::string key = "IMGA_CLNPBKPGRP_KEY";
    std::uint8_t pass = 1; // 1: leaders, 2: members
    std::uint32_t node = 0, fs = 0;
    std::uint64_t id = 0;
};
extern const Table<GroupCleanup> groupCleanups;
