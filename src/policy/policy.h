// The policy that is in force. Code that stores or expires a node's objects takes the policy of the node's domain once,
// and asks it for each object without a lock:
//
//     const PolicyPointer policy = pmOpenDomain(node.id);
//     if (!policy) ...                                        // the node is gone, or its domain has no active set
//     const CopyGroup* const group = policy->group(object.classId, CopyType::backup);
//     if (group) ... group->pool ... group->versionsExisting ...
//
// A Policy never changes. An activation makes a new one.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "policy/pmpools.h"
#include "policy/pmtables.h"

// Ids that objects can have in place of a real class's id.
inline constexpr std::uint32_t pmDefaultClass = 1; // the domain's default class at any time: "DEFAULT"
inline constexpr std::uint32_t pmGraceClass = 2;   // the class no longer exists: "GRACE_PERIOD"

struct PolicyClass : ManagementClass {
    std::optional<CopyGroup> backup{}, archive{};
};

using PolicyClasses = std::map<std::uint32_t, PolicyClass>; // by id
[[nodiscard]] TbRc pmReadSet(TmTxnDesc* txn, const std::string& domain, const std::string& set, PolicyClasses& classes);

struct BackupDays { // see pmNoLimit
    std::uint16_t extra = 0, only = 0;
};
struct ArchiveDays { // see pmKeepForever
    std::uint16_t days = 0;
    bool beginWithEvent = false;
    std::optional<std::uint16_t> least{};
};

class Policy // of one domain
{
public:
    std::string name{};   // of the domain
    std::uint32_t id = 0; // changes with each change of the domain; never used again while the server runs
    std::string activatedSet{};
    Date activated{};
    std::uint32_t defaultClassId = 0;
    std::uint16_t backupGraceDays = 0, archiveGraceDays = 0;
    PoolIds activePools{};
    PolicyClasses classes{};

    // Find a class of the active set, or its copy group; null: none.
    const PolicyClass* findClass(std::uint32_t classId) const;
    const PolicyClass* findClass(std::string_view className) const;
    const CopyGroup* group(std::uint32_t classId, CopyType type) const;

    // How long a class's objects are kept; pmGraceClass: the domain's grace period. None: no such class or copy group.
    std::optional<BackupDays> backupDays(std::uint32_t classId) const;
    std::optional<ArchiveDays> archiveDays(std::uint32_t classId) const;

    bool isActivated() const { return !activatedSet.empty(); }
};
using PolicyPointer = std::shared_ptr<const Policy>;

PolicyPointer pmOpenDomain(std::uint32_t nodeId);
PolicyPointer pmOpenDomain(std::string_view domain);

// Sets where the policy of nodes comes from. Null: from this server's own tables.
using PolicySource = PolicyPointer (*)(std::uint32_t nodeId);
void pmSetSource(PolicySource source);
