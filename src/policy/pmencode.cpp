// Encodes policy for clients. Codes and order are fixed: clients read them.
#include "policy/pmencode.h"

#include "kernel/bytes.h"
#include "session/verbs/verb.h"

namespace
{
// Builds the policy of a domain as a chain of fields, each with a length, a code and a value, with
// the numbers in big-endian order. A value may itself be a chain: a class is one field that
// contains its copy groups as further fields. pmEncodePolicy begins with the fields of the domain,
// appends the classes and starts a new piece where the next class would not fit.
class Fields
{
public:
    void text(std::uint16_t code, std::string_view value)
    {
        char head[4];
        // The length includes the head of 4 bytes: STANDARD under code 2010 becomes 00 0C 07 DA
        // and then its 8 characters. With 16 bits for the length, a value can have at most 65531
        // bytes.
        putBe16(head, static_cast<std::uint16_t>(sizeof head + value.size()));
        putBe16(head + 2, code);
        bytes.append(head, sizeof head).append(value);
    }
    void number8(std::uint16_t code, unsigned value) { text(code, std::string(1, static_cast<char>(value))); }
    void number16(std::uint16_t code, unsigned value)
    {
        char field[2];
        putBe16(field, static_cast<std::uint16_t>(value));
        text(code, {field, sizeof field});
    }
    void number32(std::uint16_t code, std::uint32_t value)
    {
        char field[4];
        putBe32(field, value);
        text(code, {field, sizeof field});
    }
    void date(std::uint16_t code, Date value)
    {
        std::byte field[verbDateSize];
        smDateToVerb(value, field);
        text(code, {reinterpret_cast<const char*>(field), sizeof field});
    }

    std::string bytes;
};
} // namespace

static std::string encodeDomain(const Policy& policy)
{
    const PolicyClass* const standard = policy.findClass(pmDefaultClass);
    Fields fields;
    fields.text(2010, policy.name);
    fields.text(2020, policy.activatedSet);
    fields.date(2030, policy.activated);
    // Without a default class the field is still sent, with an empty value.
    fields.text(2040, standard ? standard->name : "");
    fields.number32(2050, pmDefaultClass);
    fields.number32(2060, pmGraceClass);
    fields.number16(2070, policy.backupGraceDays);
    fields.number16(2080, policy.archiveGraceDays);
    return fields.bytes;
}

static std::string encodeGroup(const CopyGroup& group, const PoolPaths& paths)
{
    const bool isBackup = group.type == CopyType::backup;
    const PoolPath path = paths(group.pool);
    Fields fields;
    fields.text(4010, group.name);
    fields.number32(4020, group.id);
    fields.number16(4030, group.frequencyDays);
    if (isBackup) {
        // Absent limits go out as pmNoLimit, since the field always carries a number.
        fields.number16(4040, group.versionsExisting.value_or(pmNoLimit));
        fields.number16(4050, group.versionsDeleted.value_or(pmNoLimit));
        fields.number16(4060, group.extraDays.value_or(pmNoLimit));
        fields.number16(4070, group.onlyDays.value_or(pmNoLimit));
    } else {
        fields.number16(4080, group.archiveDays);
    }
    fields.number8(4090, static_cast<unsigned>(group.serialization));
    fields.number8(4100, static_cast<unsigned>(group.mode));
    fields.text(4110, group.pool);
    if (isBackup) fields.text(4126, group.tocPool);
    fields.number8(4120, path.isLanFree);
    fields.number8(4125, path.hasOwnFormat);
    fields.number8(4130, 0);
    if (!isBackup) {
        // Tells the client that the group has no leastDays.
        constexpr std::uint16_t noLeastDays = 65534;
        fields.number8(4140, group.beginsWithEvent);
        fields.number16(4150, group.leastDays.value_or(noLeastDays));
    }
    return fields.bytes;
}

static std::string encodeClass(const PolicyClass& one, const PoolPaths& paths)
{
    const PoolPath path = paths(one.migrationPool);
    Fields fields, whole;
    fields.text(3010, one.name);
    fields.text(3030, one.description);
    fields.number32(3020, one.id);
    fields.number8(3040, static_cast<unsigned>(one.technique));
    fields.number16(3050, one.migrateAfterDays);
    fields.number8(3060, one.needsBackup);
    fields.text(3070, one.migrationPool);
    fields.number8(3080, path.isLanFree);
    fields.number8(3085, path.hasOwnFormat);
    fields.number8(3090, 0);
    // A class without a backup or archive group has no such field, not an empty one.
    if (one.backup) fields.text(4000, encodeGroup(*one.backup, paths));
    if (one.archive) fields.text(4001, encodeGroup(*one.archive, paths));
    // The wrapping comes last, because the head needs the length of everything inside.
    whole.text(3000, fields.bytes);
    return whole.bytes;
}

std::vector<std::string> pmEncodePolicy(const Policy& policy, const PoolPaths& paths)
{
    std::vector<std::string> pieces{encodeDomain(policy)};
    for (const auto& [id, one] : policy.classes) {
        const std::string encoded = encodeClass(one, paths);
        // A class is never split between pieces. With 32000 bytes in the piece, a class of 700
        // still fits, while one of 800 would make 32800 and begins a new piece. The first piece
        // exists from the start, so back() is always valid.
        if (pieces.back().size() + encoded.size() > pmLargestPiece) pieces.emplace_back();
        pieces.back() += encoded;
    }
    return pieces;
}
