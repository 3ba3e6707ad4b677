// The steps of the inventory's audit, and what they share.
#pragma once

#include <map>
#include <set>

#include "db/audittables.h"
#include "inventory/im_private.h"
#include "kernel/bytes.h"

// ---- Comparison of tables ------------------------------------------------------------------------------------------

// Checksums that compare two tables with the same information: rows of the first table are added, rows of the second
// are subtracted. Many ids share a checksum; their rows are read again only if it is not 0.
class AuditSums
{
public:
    // `times`: positive for one of the tables, negative for the other.
    template <typename... Told> void add(std::uint64_t times, std::uint64_t id, const Told&... told)
    {
        sums[id % sums.size()] += times * printOf(id, told...);
    }
    template <typename... Told> static std::uint64_t printOf(std::uint64_t id, const Told&... told)
    {
        std::uint64_t print = mix(id);
        ((print = mix(print ^ numberOf(told))), ...);
        return print;
    }
    bool agree(std::uint64_t id) const { return !sums[id % sums.size()]; }
    std::size_t faults() const
    {
        return static_cast<std::size_t>(std::count_if(sums.begin(), sums.end(), [](auto sum) { return sum != 0; }));
    }
    std::size_t size() const { return sums.size(); }

private:
    static std::uint64_t mix(std::uint64_t value)
    {
        value = (value ^ value >> 31) * 0x9E37'79B9'7F4A'7C15;
        value = (value ^ value >> 29) * 0xBF58'476D'1CE4'E5B9;
        return value ^ value >> 32;
    }
    template <typename Value> static std::uint64_t numberOf(const Value& value)
    {
        if constexpr (std::is_convertible_v<Value, std::string_view>)
            return std::hash<std::string_view>()(value);
        else if constexpr (std::is_same_v<Value, Date>)
            return numberOf(std::string_view(reinterpret_cast<const char*>(&value), sizeof value));
        else
            return static_cast<std::uint64_t>(value);
    }
    std::vector<std::uint64_t> sums = std::vector<std::uint64_t>(std::size_t{1} << 18);
};

struct AuditedObject { // all rows with this id
    std::optional<StoredObject> stored{};
    std::vector<BackupObject> backups{};
    std::vector<ArchiveObject> archives{};
    std::vector<SpaceManagedObject> migrated{};
    std::vector<ExpiringObject> entries{};
    std::vector<GroupMember> byLeader{}; // the object's memberships, from the table sorted by leader
    std::vector<GroupLeader> byMember{};
    std::optional<GroupMember> leads{}; // one of its members, if the object leads a group
    bool isUseless = false;             // a delta without its base file
    bool hasOwnRow() const { return !backups.empty() || !archives.empty() || !migrated.empty(); }
};
using AuditedObjects = std::map<std::uint64_t, AuditedObject>;

struct AuditFindings {
    std::set<FsKey> used{};               // filespaces with objects
    std::set<std::uint32_t> withDeltas{}; // nodes that have stored deltas of files
    std::set<FsKey> namesDiffer{};        // filespaces, perhaps with inconsistent long names
    std::uint64_t highNameId = 0;
    std::vector<ExternalId> externalIds{};      // perhaps without a migrated file
    std::vector<SpaceManagedObject> migrated{}; // perhaps without a row for their external id
};

class AuditComparison
{
public:
    AuditComparison(AuditControl& control, AuditTables& tables, AuditFindings& findings)
        : control(control), tables(tables), findings(findings)
    {
    }
    void run();
    // The number of further passes over all tables.
    std::size_t rounds() const { return roundCount; }
    void read(std::size_t round, AuditedObjects& objects);

private:
    template <typename Row> void countOwn(const Row& row);
    void checkDates(const BackupObject& row);
    void checkDates(const ArchiveObject& row);
    void count(const StoredObject& row);
    void count(const BackupObject& row);
    void count(const ArchiveObject& row);
    void count(const SpaceManagedObject& row);
    void count(const ExternalId& row);
    void count(const ExpiringObject& row);
    void count(const GroupMember& row);
    void count(const GroupLeader& row);
    void count(const NamePart& row);
    void count(const NamePartById& row);

    AuditControl& control;
    AuditTables& tables;
    AuditFindings& findings;
    AuditSums sums{}, names{};
    std::uint64_t objects = 0;
    std::size_t roundCount = 0;
    FsKey lastFs{};
    GroupMember lastLed{};
    GroupLeader lastMember{};
    NamePart lastPart{};
};

// ---- Objects -------------------------------------------------------------------------------------------------------

struct AuditedData { // the node and group under which an object's data is recorded, and its size
    std::uint32_t node = 0, group = 0;
    std::uint64_t size = 0;
};
bool imFindData(AuditTables& tables, std::uint64_t id, AuditedData& data);

// The columns that an object's own row and its row by id have in common. The texts point into the row.
struct AuditedName {
    ImCopy copy = ImCopy::any;
    std::uint32_t node = 0, fs = 0;
    ImObject type = ImObject::any;
    std::string_view high{}, low{};
    std::uint32_t copyGroup = 0;
    bool hasState = true; // the state is valid
    friend auto operator<=>(const AuditedName&, const AuditedName&) = default;
};
AuditedName imNameOf(const StoredObject& row);
AuditedName imNameOf(const BackupObject& row);
AuditedName imNameOf(const ArchiveObject& row);
AuditedName imNameOf(const SpaceManagedObject& row);

// The entry by which expiration finds the object, if it needs one.
std::optional<ExpiringObject> imEntryOf(const BackupObject& row);
std::optional<ExpiringObject> imEntryOf(const ArchiveObject& row);

// Each audits one kind of rows. What the first two correct is also corrected in `objects`.
void imAuditRows(AuditControl& control, AuditTables& tables, AuditedObjects& objects);
void imAuditGroups(AuditControl& control, AuditTables& tables, AuditedObjects& objects);
void imAuditEntries(AuditControl& control, AuditTables& tables, AuditedObjects& objects);
void imAuditExternalIds(AuditControl& control, AuditTables& tables, const AuditFindings& findings);

// ---- Other information about nodes ---------------------------------------------------------------------------------

void imAuditFilespaces(AuditControl& control, AuditTables& tables, const std::set<FsKey>& used);
void imAuditNames(AuditControl& control, AuditTables& tables, const FsKey& fs);
void imAuditDescriptions(AuditControl& control, AuditTables& tables);
