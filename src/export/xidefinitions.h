// The records of definitions, filespaces and access rules, as exports write and imports read them. Enumerated values
// have the numbers of the streams, not of the tables.
#pragma once

#include "export/xi.h"

inline constexpr std::uint16_t xiNoLimit = 0xFF9D, xiOnCommand = 0xFFFD, xiNoLeastDays = 0xFFFE; // -99, -3, -2
inline constexpr std::uint32_t xiAlways = 0xFFFFFFFF; // -1: a password never expires

// ---- Policy --------------------------------------------------------------------------------------------------------

struct XiDomain {
    std::string name{}, description{};
    std::uint16_t backupGraceDays = 0, archiveGraceDays = 0;
};
extern const XiLayout<XiDomain> xiDomainLayout;

struct XiPolicySet {
    std::string domain{}, name{}, description{};
    std::uint8_t isActive = 0;
};
extern const XiLayout<XiPolicySet> xiPolicySetLayout;

struct XiMgmtClass {
    std::string domain{}, set{}, name{}, description{};
    std::uint8_t isActive = 0, isDefault = 0;
    std::uint16_t technique = 36; // 34 automatic, 35 selective, 36 none
    std::uint16_t migrateAfterDays = 0, needsBackup = 1;
    std::string migrationPool{};
};
extern const XiLayout<XiMgmtClass> xiMgmtClassLayout, xiOldMgmtClassLayout;

struct XiCopyGroup {
    std::string domain{}, set{}, className{}, name{};
    std::uint8_t isActive = 0;
    std::uint16_t type = 0; // 0 backup, 1 archive
    std::uint16_t frequencyDays = 0;
    std::uint16_t mode = 2;          // 2 modified, 3 absolute
    std::uint16_t serialization = 5; // 4 static, 5 shared static, 6 shared dynamic, 7 dynamic
    std::uint16_t versionsExisting = 0, versionsDeleted = 0, extraDays = 0, onlyDays = 0, archiveDays = 0;
    std::string pool{}, tocPool{};
    std::uint8_t beginsWithEvent = 0;
    std::uint16_t leastDays = xiNoLeastDays;
};
extern const XiLayout<XiCopyGroup> xiCopyGroupLayout;

// ---- Schedules -----------------------------------------------------------------------------------------------------

struct XiSchedule { // of clients, or of the server's own commands
    std::string domain{}, name{}, description{};
    std::uint16_t isActive = 0; // only for commands of the server
    std::uint16_t priority = 5;
    Date start{}, expiration{};
    std::uint32_t dayOfWeek = 29;
    std::uint32_t duration = 1, durationUnits = 12, period = 1, periodUnits = 11;
    std::uint32_t action = 8;
    std::string options{}, objects{}; // objects: also the command of a server's schedule
    std::uint32_t isEnhanced = 0;
    std::string months{}, daysOfMonth{}, weeksOfMonth{}, daysOfWeek{};
};
extern const XiLayout<XiSchedule> xiScheduleLayout, xiAdminScheduleLayout;

struct XiAssociation {
    std::string domain{}, schedule{}, node{};
};
extern const XiLayout<XiAssociation> xiAssociationLayout;

// Enciphers the server's command in a schedule if it contains a password.
[[nodiscard]] bool xiHideCommand(XiSchedule& schedule, XiCipher cipher);
[[nodiscard]] bool xiShowCommand(XiSchedule& schedule); // deciphers it again; both return false on a failure

// The number of a unit, a day or an action in streams. 0: streams have no number for it.
enum class XiWords { units, days, actions };
std::uint32_t xiCodeOf(XiWords words, std::uint32_t value);
const char* xiWordOf(XiWords words, std::uint32_t code); // the word in commands; null: an unknown number

// ---- Nodes and administrators --------------------------------------------------------------------------------------

struct XiOptionSet {
    std::string name{}, description{};
};
extern const XiLayout<XiOptionSet> xiOptionSetLayout;

struct XiClientOption {
    std::string set{}, name{}, value{};
    std::string force{}; // "Yes" or "No"
    std::uint32_t number = 0;
};
extern const XiLayout<XiClientOption> xiClientOptionLayout;

struct XiAdmin {
    std::string name{}, password{}, contact{};
    std::uint16_t isLocked = 0;
    std::uint32_t passwordDays = 0; // 0: as set for the server
    std::uint32_t cipher = 0;
    std::uint16_t passwordSize = 0;
    std::string emails{};
};
extern const XiLayout<XiAdmin> xiAdminLayout;

struct XiAuthority {
    std::string admin{};
    std::string scope{}; // a domain, a storage pool or a node; empty: all
};
const XiLayout<XiAuthority>& xiAuthorityLayout(XiType type);

struct XiNode {
    std::string name{}, domain{}, password{}, contact{}, platform{};
    std::uint16_t compression = 2; // 0 no, 1 yes, 2 the client decides
    std::uint8_t conversionState = 0;
    std::uint8_t mountPoints = 0; // one more than MAXNUMMP, at most 255; 0: from an older server
    std::uint16_t mayDeleteArchives = 1, mayDeleteBackups = 0, isLocked = 0;
    std::uint8_t hasNoOwner = 0; // 1: no administrator of this name owns the node
    std::uint8_t keepsMountPoint = 0;
    std::string url{}, optionSet{};
    std::uint16_t aggregates = 1;
    std::uint16_t type = 0; // 0 client, 1 server, 2 file server
    std::uint32_t passwordDays = 0;
    std::uint16_t autoFsRename = 0, validateProtocol = 0; // protocol: 0 no, 1 all, 2 data
    std::uint32_t txnGroupMax = 0;
    std::string writePath{}, readPath{};
    std::uint16_t sessionsByServerOnly = 0;
    std::string highAddress{}, lowAddress{};
    std::string agents{}, targets{}; // each name with a comma behind it
    std::uint32_t cipher = 0;
    std::uint16_t passwordSize = 0;
    std::string emails{};
};
extern const XiLayout<XiNode> xiNodeLayout;

// ---- Filespaces ----------------------------------------------------------------------------------------------------

struct XiFilespace {
    std::string node{}, name{}, type{}, info{};
    std::uint8_t delimiter = 0;
    std::uint16_t nameCode = 0;
    std::uint64_t occupancy = 0, capacity = 0;
    std::uint8_t flag = 0;
    std::string nameOnTarget{}; // its name on the importing server, from an earlier run
};
extern const XiLayout<XiFilespace> xiFilespaceLayout;

struct XiAccessRule {
    std::string node{}, owner{};
    std::uint8_t copy = 0; // 0 both, 1 backups, 2 archives
    std::string accessNode{}, accessOwner{};
    std::string filespace{}; // empty: all
    std::string high{}, low{};
};
extern const XiLayout<XiAccessRule> xiAccessRuleLayout;
