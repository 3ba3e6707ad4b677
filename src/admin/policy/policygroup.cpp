// Commands on copy groups, which define how the backups or the archives of a management class are kept.
#include <algorithm>

#include "accounts/settings.h"
#include "admin/policy/policychecks.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/policy.h"
#include "policy/policypools.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

static AdmValue aLimit(auto& to, std::uint64_t least, std::uint64_t most, std::uint16_t noLimit)
{
    // NOLIMIT is tried first, and any other text goes on to aNumber with the given range. The
    // value noLimit is stored without a range check, so least and most bind numbers only. The
    // reader keeps a reference to the target, which must therefore outlive it; the bounds are
    // copied because they end with this call.
    return [=, &to](std::string_view text) {
        if (!admFits(text, "NOLIMIT", 3)) return aNumber(to, least, most)(text);
        to = noLimit;
        return true;
    };
}

static AdmValue aSerialization(Serialization& to)
{
    return aWord<Serialization>(to, {{"STATIC", 2, Serialization::fixed},
                                     {"SHRSTATIC", 5, Serialization::sharedFixed},
                                     {"SHRDYNAMIC", 5, Serialization::sharedDynamic},
                                     {"DYNAMIC", 2, Serialization::dynamic}});
}

// Not static, because QUERY COPYGROUP reads its TYPE operand with it too.
AdmValue aCopyType(CopyType& to)
{
    return aWord<CopyType>(to, {{"BACKUP", 1, CopyType::backup}, {"ARCHIVE", 1, CopyType::archive}});
}

// Accepts an empty text as well as a name, so that UPDATE can take the pool away again. The text
// is stored before it is checked: after a refusal the target holds the rejected name, and the
// caller must give up the group.
static AdmValue aPoolOrNone(std::string& to)
{
    return [&to](std::string_view text) {
        to = strUpper(text);
        return to.empty() || admIsObjectName(to, pmLongestName);
    };
}

// Reads the type first, since it decides which other operands are valid.
static AdmRc readType(const AdmCmdDesc& cmd, CopyType& type)
{
    // Without a TYPE operand the loop changes nothing, and type keeps the value it had on entry.
    for (const AdmToken& token : cmd.tokens)
        if (admIsKeyword(cmd, token, "TYPE") && !aCopyType(type)(token.value))
            return admRefuse(cmd, RC_SYNTAX, PM_INV_COPYGROUP_TYPE, token.value);
    return RC_OK;
}

// readBackup and readArchive each know their own keywords. Checking for foreign ones first gives
// an answer that says which type the keyword belongs to. Example: RETVER with type backup finds
// the owner archive and is refused with PM_PARM_ARCHIVE_ONLY.
static AdmRc refuseOtherType(const AdmCmdDesc& cmd, CopyType type)
{
    // Keywords that both types read, such as DESTINATION, MODE and FREQUENCY, must stay out of
    // this table, even though the values they allow differ by type.
    static constexpr struct {
        const char* keyword;
        CopyType type;
    } only[] = {{"VEREXISTS", CopyType::backup}, {"VERDELETED", CopyType::backup}, {"RETEXTRA", CopyType::backup},
                {"RETONLY", CopyType::backup},   {"RETVER", CopyType::archive},    {"RETINIT", CopyType::archive},
                {"RETMIN", CopyType::archive}};
    // The outer loop follows the command, so the first foreign keyword that was typed is the one
    // reported.
    for (const AdmToken& token : cmd.tokens)
        for (const auto& [keyword, owner] : only)
            if (owner != type && admIsKeyword(cmd, token, keyword))
                return admRefuse(cmd, RC_SYNTAX, owner == CopyType::backup ? PM_PARM_BACKUP_ONLY : PM_PARM_ARCHIVE_ONLY,
                                 keyword);
    return RC_OK;
}

static AdmRc readBackup(AdmCmdDesc& cmd, CopyGroup& group)
{
    // Upper bound of the backup numbers. VEREXISTS starts at 1 and the others at 0, and FREQUENCY
    // goes through aNumber alone, so it has no NOLIMIT.
    static constexpr std::uint64_t most = 9999;
    return admOperands(
        cmd, 3, {aPattern(group.domain), aPattern(group.set), aPattern(group.className), aPattern(group.name)},
        {{"TYPE", aCopyType(group.type)},
         {"DESTINATION", aName(group.pool, pmLongestName), PM_INV_DESTINATION},
         {"TOCDESTINATION", aPoolOrNone(group.tocPool), PM_INV_DESTINATION},
         {"FREQUENCY", aNumber(group.frequencyDays, 0, most), PM_INV_FREQUENCY},
         {"VEREXISTS", aLimit(group.versionsExisting, 1, most, pmNoLimit), PM_INV_VEREXISTS},
         {"VERDELETED", aLimit(group.versionsDeleted, 0, most, pmNoLimit), PM_INV_VERDELETED},
         {"RETEXTRA", aLimit(group.extraDays, 0, most, pmNoLimit), PM_INV_RETEXTRA},
         {"RETONLY", aLimit(group.onlyDays, 0, most, pmNoLimit), PM_INV_RETONLY},
         {"MODE",
          aWord<CopyMode>(group.mode, {{"MODIFIED", 3, CopyMode::modified}, {"ABSOLUTE", 3, CopyMode::absolute}}),
          PM_INV_MODE},
         {"SERIALIZATION", aSerialization(group.serialization), PM_INV_SERIALIZATION}});
}

// FREQUENCY and MODE allow one word each, the same values that setDefaults gives; changesSomething
// relies on this. RETMIN goes into an optional that stays empty when the operand is missing, which
// settleRetention tells apart from a given 0.
static AdmRc readArchive(AdmCmdDesc& cmd, CopyGroup& group)
{
    // Archives may be kept for more days than the 9999 of backups. NOLIMIT is stored as
    // pmKeepForever here, not as pmNoLimit.
    static constexpr std::uint64_t most = 30000;
    return admOperands(
        cmd, 3, {aPattern(group.domain), aPattern(group.set), aPattern(group.className), aPattern(group.name)},
        {{"TYPE", aCopyType(group.type)},
         {"DESTINATION", aName(group.pool, pmLongestName), PM_INV_DESTINATION},
         {"FREQUENCY", aWord<std::uint16_t>(group.frequencyDays, {{"CMD", 1, pmOnCommand}}), PM_INV_ARCHIVE_FREQUENCY},
         {"RETVER", aLimit(group.archiveDays, 0, most, pmKeepForever), PM_INV_RETVER},
         {"RETINIT", aWord<bool>(group.beginsWithEvent, {{"CREATION", 5, false}, {"EVENT", 2, true}}), PM_INV_RETINIT},
         {"RETMIN", aNumber(group.leastDays, 0, most), PM_INV_RETMIN},
         {"MODE", aWord<CopyMode>(group.mode, {{"ABSOLUTE", 3, CopyMode::absolute}}), PM_INV_ARCHIVE_MODE},
         {"SERIALIZATION", aSerialization(group.serialization), PM_INV_SERIALIZATION}});
}

// Needs the type from readType, since the type selects the list of operands. Values that were not
// given stay as they are in group, so the same function can fill a new group and change a stored
// one.
static AdmRc readOperands(AdmCmdDesc& cmd, CopyGroup& group)
{
    if (const AdmRc rc = refuseOtherType(cmd, group.type)) return rc;
    if (const AdmRc rc = group.type == CopyType::backup ? readBackup(cmd, group) : readArchive(cmd, group)) return rc;
    // Checked after the operands are read, because the name is one of them. STANDARD is the one
    // name that passes.
    return group.name == "STANDARD" ? RC_OK : admRefuse(cmd, RC_SYNTAX, PM_INV_COPYGROUP_NAME, group.name);
}

// Has to run between readType and readOperands: it needs the type, and run later it would
// overwrite what the administrator gave. Example: DEFINE with only VEREXISTS=5 ends with the
// limits 5, 1, 30 and 60.
static void setDefaults(CopyGroup& group)
{
    if (group.type == CopyType::backup) {
        group.versionsExisting = 2;
        group.versionsDeleted = 1;
        group.extraDays = 30;
        group.onlyDays = 60;
    } else {
        group.frequencyDays = pmOnCommand;
        group.mode = CopyMode::absolute;
    }
}

// ---- Checks --------------------------------------------------------------------------------------------------------

std::string pmShowArchiveDays(std::uint16_t days) { return days == pmKeepForever ? "NOLIMIT" : std::to_string(days); }

// A pool that does not exist is no error: the administrator gets a message and the command goes
// on, so the pool can be defined afterwards. takesFiles becomes false only for a pool that exists
// and is not primary; the caller decides what follows from that.
AdmRc pmCheckDestination(const AdmCmdDesc& cmd, TmTxnDesc* txn, const CopyGroup& group, bool& takesFiles)
{
    std::optional<PolicyPool> pool;
    // A nonzero code means that the lookup itself failed. A missing pool shows only in the empty
    // optional.
    if (const TbRc rc = pmFindPool(txn, group.pool, pool)) return admReply(cmd, admAnswerOfTable(rc));
    takesFiles = !pool || pool->isPrimary();
    if (!pool)
        outTextf(cmd.out, group.type == CopyType::backup ? PM_BACKUP_DEST_NOT_DEFINED : PM_ARCHIVE_DEST_NOT_DEFINED,
                 group.className, group.pool, group.set);
    return RC_OK;
}

// Works like pmCheckDestination for a missing pool, which costs a message but not the command. For
// an existing pool the order decides the answer: one that fails both tests is refused for its
// contents, not for being a copy pool.
AdmRc pmCheckTocDestination(const AdmCmdDesc& cmd, TmTxnDesc* txn, const CopyGroup& group)
{
    std::optional<PolicyPool> pool;
    // An empty name means that the group has no such pool, so there is nothing to look up.
    if (group.tocPool.empty()) return RC_OK;
    if (const TbRc rc = pmFindPool(txn, group.tocPool, pool)) return admReply(cmd, admAnswerOfTable(rc));
    if (!pool) return admTell(cmd, RC_OK, PM_TOCDEST_NOT_DEFINED, group.className, group.tocPool, group.set);
    if (!pool->takesContents()) return admRefuse(cmd, RC_INVDEST, ADM_STGPOOL_NOT_NATIVE, group.tocPool);
    return pool->isPrimary() ? RC_OK : admRefuse(cmd, RC_INVDEST, PM_TOCDEST_COPYPOOL, group.tocPool);
}

static AdmRc checkPools(const AdmCmdDesc& cmd, TmTxnDesc* txn, const CopyGroup& group)
{
    bool takesFiles = false;
    if (const AdmRc rc = pmCheckDestination(cmd, txn, group, takesFiles)) return rc;
    // A destination that is not defined passes here, since takesFiles is then true.
    if (!takesFiles) return admRefuse(cmd, RC_SYNTAX, PM_DEST_IS_COPYPOOL, group.pool);
    return pmCheckTocDestination(cmd, txn, group);
}

// Afterwards an archive group has leastDays exactly when it begins with an event. UPDATE calls
// this on the stored values merged with the new ones, so RETINIT=EVENT alone is refused for a
// group already kept with NOLIMIT, and RETINIT=CREATION alone drops a stored minimum.
static AdmRc settleRetention(const AdmCmdDesc& cmd, AdmChange& change, CopyGroup& group)
{
    if (group.type == CopyType::backup) return RC_OK;
    if (group.beginsWithEvent) {
        if (group.archiveDays == pmKeepForever) return admRefuse(cmd, RC_SYNTAX, PM_EVENT_NOLIMIT);
        // Tests whether a value is present, not whether it is zero: RETMIN=0 stays 0, and only a
        // missing RETMIN becomes 365.
        if (!group.leastDays) group.leastDays = 365;
    } else if (group.leastDays) {
        // The message shows the number, so it has to come before the reset.
        change.tell(PM_RETMIN_IGNORED, cmd.name, std::to_string(*group.leastDays), group.domain, group.set,
                    group.className);
        group.leastDays.reset();
    }
    return RC_OK;
}

// Must run after settleRetention, which can still set or drop the minimum. It only warns; the
// change goes on.
static void warnOfShorterArchives(const AdmCmdDesc& cmd, AdmChange& change, const CopyGroup& before,
                                  const CopyGroup& now)
{
    if (now.type == CopyType::backup || !admIsArchRetProt()) return;
    // A plain comparison of numbers, so NOLIMIT counts as the longest time only while
    // pmKeepForever is larger than the 30000 that RETVER allows.
    if (now.archiveDays < before.archiveDays)
        change.tell(PM_RETVER_LOWERED, cmd.name, pmShowArchiveDays(now.archiveDays),
                    pmShowArchiveDays(before.archiveDays), now.domain, now.set, now.className);
    // An empty optional is less than any value, so dropping the minimum counts as lowering it.
    // Example: 365 before and none now is reported as 0 against 365.
    if (before.leastDays && now.leastDays < before.leastDays)
        change.tell(PM_RETMIN_LOWERED, cmd.name, std::to_string(now.leastDays.value_or(0)),
                    std::to_string(*before.leastDays), now.domain, now.set, now.className);
}

// ---- Commands ------------------------------------------------------------------------------------------------------

static AdmRc findOwner(const AdmCmdDesc& cmd, TmTxnDesc* txn, const CopyGroup& group, ManagementClass& owner)
{
    // The set is looked up before the class, so that a missing set is answered as such and not as
    // a missing class.
    PolicySet set{group.domain, group.set};
    if (const AdmRc rc = pmFind(cmd, txn, set)) return rc;
    // Only the key is filled in here. pmFind completes the row, from which defineGroup takes the
    // id.
    owner = {group.domain, group.set, group.className};
    return pmFind(cmd, txn, owner);
}

// On entry group needs its key fields and its type; on success it holds the whole stored row, and
// values set before are lost.
static AdmRc findGroup(const AdmCmdDesc& cmd, TmTxnDesc* txn, CopyGroup& group)
{
    ManagementClass owner;
    if (const AdmRc rc = findOwner(cmd, txn, group, owner)) return rc;
    const TbRc rc = copyGroups.fetch(txn, group);
    // Success and table errors both leave here. Only a missing group has a message of its own,
    // which depends on the type.
    if (rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
    return admRefuse(cmd, RC_NOTFOUND,
                     group.type == CopyType::backup ? PM_BACKUP_COPYGROUP_NOT_DEFINED
                                                    : PM_ARCHIVE_COPYGROUP_NOT_DEFINED,
                     group.name, group.domain, group.set, group.className);
}

static void tell(AdmChange& change, const CopyGroup& group, Message<Text, Text, Text, Text> ofBackup,
                 Message<Text, Text, Text, Text> ofArchive)
{
    change.tell(group.type == CopyType::backup ? ofBackup : ofArchive, group.name, group.domain, group.set,
                group.className);
}

static AdmRc insertGroup(const AdmCmdDesc& cmd, TmTxnDesc* txn, CopyGroup& group)
{
    // The mark and the signature are part of the row, so both must be set before the insert.
    group.isPending = true;
    admSign(group, cmd.administrator);
    const TbRc rc = copyGroups.insert(txn, group);
    if (rc != tbExists) return admReply(cmd, admAnswerOfTable(rc));
    return admRefuse(cmd, RC_EXISTS,
                     group.type == CopyType::backup ? PM_BACKUP_COPYGROUP_EXISTS : PM_ARCHIVE_COPYGROUP_EXISTS,
                     group.name, group.domain, group.set, group.className);
}

static AdmRc defineGroup(AdmCmdDesc& cmd)
{
    CopyGroup group;
    if (const AdmRc rc = readType(cmd, group.type)) return rc;
    setDefaults(group);
    if (const AdmRc rc = readOperands(cmd, group)) return rc;
    // Only DEFINE needs this check, since UPDATE takes a missing destination from the stored row.
    if (group.pool.empty()) return admRefuse(cmd, RC_SYNTAX, PM_NO_DESTINATION);
    // The operands are complete before the change begins, so a syntax error ends the command
    // without touching policy.
    return pmChangePolicy(cmd, {group.domain, group.set, group.className}, groupChanged, [&](AdmChange& change) {
        ManagementClass owner;
        if (const AdmRc rc = findOwner(cmd, change, group, owner)) return rc;
        // Ties the group to its class by id and has to be set before insertGroup stores the row.
        group.classId = owner.id;
        if (const AdmRc rc = settleRetention(cmd, change, group)) return rc;
        if (const AdmRc rc = checkPools(cmd, change, group)) return rc;
        tell(change, group, PM_BACKUP_COPYGROUP_DEFINED, PM_ARCHIVE_COPYGROUP_DEFINED);
        return insertGroup(cmd, change, group);
    });
}

// Looks at which keywords were given, not at whether values differ: VEREXISTS=2 counts even if 2
// is stored already. TYPE only selects the group. MODE and FREQUENCY have a single permitted value
// for archives, so MODE=ABSOLUTE alone is no update there, while RETVER=30 is.
static bool changesSomething(const AdmCmdDesc& cmd, CopyType type)
{
    return std::any_of(cmd.tokens.begin(), cmd.tokens.end(), [&](const AdmToken& token) {
        const bool isFixed =
            admIsKeyword(cmd, token, "TYPE") ||
            (type == CopyType::archive && (admIsKeyword(cmd, token, "MODE") || admIsKeyword(cmd, token, "FREQUENCY")));
        return token.isKeyword && !isFixed;
    });
}

static AdmRc updateGroup(AdmCmdDesc& cmd)
{
    CopyGroup group;
    if (const AdmRc rc = readType(cmd, group.type)) return rc;
    // This first reading checks the syntax and yields the key for the search. The other values are
    // read again after the row has been fetched.
    if (const AdmRc rc = readOperands(cmd, group)) return rc;
    if (!changesSomething(cmd, group.type)) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return pmChangePolicy(cmd, {group.domain, group.set, group.className}, groupChanged, [&](AdmChange& change) {
        if (const AdmRc rc = findGroup(cmd, change, group)) return rc;
        // Taken between the fetch and the second reading, the only point where group holds exactly
        // the stored values.
        const CopyGroup before = group;
        if (const AdmRc rc = readOperands(cmd, group)) return rc; // changes only the values that were given
        if (const AdmRc rc = settleRetention(cmd, change, group)) return rc;
        warnOfShorterArchives(cmd, change, before, group);
        if (const AdmRc rc = checkPools(cmd, change, group)) return rc;
        group.isPending = true;
        tell(change, group, PM_BACKUP_COPYGROUP_UPDATED, PM_ARCHIVE_COPYGROUP_UPDATED);
        return pmReplace(cmd, change, copyGroups, group);
    });
}

// Reads its operands itself, because TYPE is the only keyword allowed here, and so has to repeat
// the check of the name from readOperands.
static AdmRc deleteGroup(AdmCmdDesc& cmd)
{
    CopyGroup group;
    if (const AdmRc rc = readType(cmd, group.type)) return rc;
    if (const AdmRc rc = admOperands(
            cmd, 3, {aPattern(group.domain), aPattern(group.set), aPattern(group.className), aPattern(group.name)},
            {{"TYPE", aCopyType(group.type)}}))
        return rc;
    if (group.name != "STANDARD") return admRefuse(cmd, RC_SYNTAX, PM_INV_COPYGROUP_NAME, group.name);
    return pmChangePolicy(cmd, {group.domain, group.set, group.className}, groupChanged, [&](AdmChange& change) {
        // The search comes before the question, so nobody is asked to confirm the deletion of a
        // group that does not exist.
        if (const AdmRc rc = findGroup(cmd, change, group)) return rc;
        if (const AdmRc rc = admConfirm(cmd, PM_COPYGROUP_DELETE_CONF, group.className, group.domain, group.set))
            return rc;
        tell(change, group, PM_BACKUP_COPYGROUP_DELETED, PM_ARCHIVE_COPYGROUP_DELETED);
        return admReply(cmd, admAnswerOfTable(copyGroups.remove(change, group)));
    });
}

// The functions are static, so this table is the only way to reach them.
static const AdmCommands commands{
    {"DEFINE COPYGROUP", defineGroup}, {"UPDATE COPYGROUP", updateGroup}, {"DELETE COPYGROUP", deleteGroup}};
