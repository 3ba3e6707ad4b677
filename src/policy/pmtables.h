// The rows of policy: a domain has policy sets, a set has management classes, and a class says with its copy groups how
// the backups and archives of its objects are kept. The set "ACTIVE" is in force.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "db/table.h"
#include "kernel/date.h"

inline constexpr const char* pmActiveSet = "ACTIVE";
inline constexpr std::size_t pmLongestName = 30;

enum PmChange : std::uint16_t { setChanged = 2, classChanged = 4, groupChanged = 8 }; // fixed: stored

struct PolicyDomain {
    std::string name{}; // the key
    std::string description{};
    std::uint32_t nodeCount = 0;
    std::string activatedSet{}; // the set of which ACTIVE is a copy; empty: no set is in force
    std::string defaultClass{};
    std::uint32_t defaultClassId = 0;
    std::optional<Date> activated{};
    std::uint16_t backupGraceDays = 30, archiveGraceDays = 365; // for objects that have lost their copy group
    Date changed{};
    std::string changedBy{};
    std::optional<std::uint16_t> pending{}; // what was changed since the activation, as PmChange
    std::string activePools{};              // see pmEncodePools
};
extern const Table<PolicyDomain> policyDomains;

struct PolicySet {
    std::string domain{}, name{}; // the key
    std::string description{};
    std::string defaultClass{};
    Date changed{};
    std::string changedBy{};
    bool isPending = false; // changed since the last activation
};
extern const Table<PolicySet> policySets;

enum class SpaceTechnique : std::uint16_t { automatic = 1, selective = 2, none = 3 }; // fixed: stored
struct ManagementClass {
    std::string domain{}, set{}, name{}; // the key
    std::uint32_t id = 0;                // belongs to the name, in all domains
    std::string description{};
    Date changed{};
    std::string changedBy{};
    SpaceTechnique technique = SpaceTechnique::none;
    std::uint16_t migrateAfterDays = 0; // days without use
    std::uint16_t needsBackup = 1;      // before an object migrates: 1 yes, 2 no
    std::string migrationPool = "SPACEMGPOOL";
    bool isPending = false;
};
extern const Table<ManagementClass> managementClasses;

enum class CopyType : std::uint16_t { backup = 1, archive = 2 }; // these are fixed: stored and sent
enum class CopyMode : std::uint16_t { modified = 1, absolute = 2 };
enum class Serialization : std::uint16_t { fixed = 1, sharedFixed = 2, sharedDynamic = 3, dynamic = 4 };
// pmNoLimit: any number of versions, or of days for them. pmKeepForever: the days of archives that never expire.
inline constexpr std::uint16_t pmNoLimit = 10000, pmKeepForever = 32767;
inline constexpr std::uint16_t pmOnCommand = 10000; // as a frequency: only on command

struct CopyGroup {
    std::string domain{}, set{}, className{}; // the key, with the next two
    CopyType type = CopyType::backup;
    std::string name = "STANDARD"; // all groups have this name
    std::uint32_t classId = 0, id = 1;
    std::uint16_t frequencyDays = 0;
    CopyMode mode = CopyMode::modified;
    Serialization serialization = Serialization::sharedFixed;
    std::optional<std::uint16_t> versionsExisting{}, versionsDeleted{}; // these four are only for backups
    std::optional<std::uint16_t> extraDays{}, onlyDays{};
    std::uint16_t archiveDays = 365;
    std::string pool{};
    Date changed{};
    std::string changedBy{};
    std::string tocPool{};                    // for tables of contents
    bool beginsWithEvent = false;             // an archive's retention begins with an event
    std::optional<std::uint16_t> leastDays{}; // minimum retention of an archive
    bool isPending = false;
};
extern const Table<CopyGroup> copyGroups;

struct ClassId { // a name keeps its id for good
    std::string name{};
    std::uint32_t id = 0;
};
extern const Table<ClassId> classIds;

struct PolicyAttributes {
    std::string key = "PMGAKEY";
    std::uint32_t nextClassId = 16;
};
extern const Table<PolicyAttributes> policyAttributes;
