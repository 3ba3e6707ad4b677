// Sends and receives policy. Older peers can keep archives only for less than 10000 days, or forever.
#include "policy/pmverbs.h"

#include "messages/server.h"
#include "output/outmsg.h"
#include "session/signon/outbound.h"
#include "session/verbs/verbs.h"

// ---- Fields --------------------------------------------------------------------------------------------------------

// A field's place in verbs with this code. The older verbs lack the last fields, and have all others one byte earlier.
template <typename Field> static Field placeIn(VerbCode code, Field field)
{
    // The bool counts as 0 or 1: a field at offset 20 is found at 19 in these three verbs and at
    // 20 in others. The domain verbs are not among them, so their fields can be used directly.
    const bool isOlder = code == VB_PolicySetDef || code == VB_MgmtClassDef || code == VB_CopyGroupDef;
    return {static_cast<std::uint16_t>(field.offset - isOlder)};
}
// For fields that the older and newer verbs share. Fields that only the newer verbs have are set
// directly, and only in those verbs.
template <typename Field, typename T> static void put(VerbBuilder& verb, Field field, const T& value)
{
    verb.set(placeIn(verb.code(), field), value);
}
template <typename T> static std::uint16_t get(const Verb& verb, VerbNumber<T> field)
{
    return verb[placeIn(verb.code(), field)];
}

namespace
{
class Texts // of a verb, in the character set of this machine
{
public:
    Texts(const SmServSess& from, const Verb& verb) : from(from), verb(verb) {}
    std::string operator[](VerbText field) const { return from.fromTarget(verb[placeIn(verb.code(), field)]); }

private:
    // Only references are kept, so a Texts must not outlive the session or the verb.
    const SmServSess& from;
    const Verb& verb;
};
} // namespace

// ---- Sending -------------------------------------------------------------------------------------------------------

static std::uint16_t archiveDaysFor(const SmSession& sess, const PolicyDomain& domain)
{
    constexpr std::uint16_t oldMostDays = 9999;
    // A grace period of 20000 days goes unchanged to a peer of level 5.2, but as 9999 and with a
    // message to one of level 5.1. Up to 9999 days go unchanged to any peer.
    if (domain.archiveGraceDays <= oldMostDays || sess.clientLevel >= ClientLevel{5, 2}) return domain.archiveGraceDays;
    outMsgf(SM_ARCHRETENTION_NOT_PROPAGATED, domain.name);
    return oldMostDays;
}

// Tells whether the peer understands the domain verb with pools. Only sessions of the
// configuration manager qualify.
static bool takesPools(const SmSession& sess)
{
    const auto& [version, release, level, sublevel] = sess.clientLevel;
    if (sess.kind != SessionKind::configManager) return false;
    if (version != 5) return version > 5;
    // Support began at different levels of each release: 5.4.4 and 5.5.1 take pools, 5.4.3, 5.5.0
    // and 5.3.9 do not. Versions above 5 were accepted one line earlier.
    return release == 4 ? level >= 4 : release > 4 && level >= 1;
}

static bool sendDomain(SmSession& sess, const PolicyDomain& domain, const std::vector<std::string>& activePools)
{
    using namespace vb::DomainDefV3; // the other versions begin with the same fields
    const bool isNew = takesPools(sess);
    // The domain is still sent, only without its pools, and the message says so.
    if (!isNew && !activePools.empty()) outMsgf(SM_ADPNAME_NOT_PROPAGATED, domain.name, sess.id);
    VerbBuilder verb(isNew ? VB_DomainDefV3 : VB_DomainDef);
    verb.set(vb::DomainDefV3::domain, domain.name)
        .set(description, domain.description)
        .set(backupRetention, domain.backupGraceDays)
        .set(archiveRetention, archiveDaysFor(sess, domain));
    if (!isNew || activePools.empty()) return smSendVerb(sess, verb);
    std::string names;
    // Each name ends with a zero byte, the last one too: A and BC become five bytes, with a count
    // of 2. pmReadDomain splits them at the zeros.
    for (const std::string& name : activePools) names.append(name).push_back('\0');
    verb.set(activePoolCount, static_cast<std::uint32_t>(activePools.size()))
        .set(vb::DomainDefV3::activePools, std::as_bytes(std::span(names)));
    return smSendVerb(sess, verb);
}

// Sets only what both verbs for a set have. pmSendPolicy adds the default class's id and the
// activation date itself, as the older verb has no place for them.
static void putSet(VerbBuilder& verb, const PolicySet& set)
{
    using namespace vb::PolicySetDefEx;
    put(verb, domain, set.domain);
    put(verb, policySet, set.name);
    put(verb, description, set.description);
    put(verb, defaultClass, set.defaultClass);
}

static void putClass(VerbBuilder& verb, const ManagementClass& one)
{
    using namespace vb::MgmtClassDefEx;
    put(verb, domain, one.domain);
    put(verb, policySet, one.set);
    put(verb, mgmtClass, one.name);
    put(verb, description, one.description);
    put(verb, migrTechnique, static_cast<std::uint16_t>(one.technique));
    put(verb, autoMigrNonUse, one.migrateAfterDays);
    put(verb, migrNeedsBackup, one.needsBackup);
    put(verb, migrDestination, one.migrationPool);
}

// Stands in the verb for a group without a minimum retention; readArchive turns it back into an
// empty value.
static constexpr std::uint16_t noLeastDays = 65534;
static constexpr std::uint16_t oldKeepForever = 10000; // "forever" in the older verbs

// Newer verbs carry the days unchanged. In the older one, 365 days stay 365, and pmKeepForever
// becomes 10000. What it cannot express also becomes 10000, but with a message: 12000 days, or 365
// days that begin with an event. The peer then keeps such archives forever rather than too
// briefly.
static std::uint16_t archiveDaysFor(VerbCode code, const CopyGroup& group)
{
    if (code != VB_CopyGroupDef) return group.archiveDays;
    if (group.archiveDays < oldKeepForever && !group.beginsWithEvent) return group.archiveDays;
    if (group.archiveDays != pmKeepForever)
        outMsgf(SM_ARCHRETVER_NOT_PROPAGATED, group.domain, group.set, group.className, group.name);
    return oldKeepForever;
}

static bool sendGroup(SmSession& sess, const CopyGroup& group)
{
    using namespace vb::CopyGroupDefEx;
    // Only a managed server below level 5.2 gets the older verb. Other kinds of session get the
    // newer one at any level, which is also the only group verb that pmTakePolicy accepts.
    const bool isNew = sess.kind != SessionKind::configManager || sess.clientLevel >= ClientLevel{5, 2};
    VerbBuilder verb(isNew ? VB_CopyGroupDefEx : VB_CopyGroupDef);
    put(verb, domain, group.domain);
    put(verb, policySet, group.set);
    put(verb, mgmtClass, group.className);
    put(verb, copyGroup, group.name);
    put(verb, copyType, static_cast<std::uint16_t>(group.type));
    put(verb, frequency, group.frequencyDays);
    put(verb, mode, static_cast<std::uint16_t>(group.mode));
    put(verb, serialization, static_cast<std::uint16_t>(group.serialization));
    // Numbers have no empty state in the verb, so a missing value goes as 0. For an archive group
    // the reader does not look at these four fields.
    put(verb, verExists, group.versionsExisting.value_or(0));
    put(verb, verDeleted, group.versionsDeleted.value_or(0));
    put(verb, retExtra, group.extraDays.value_or(0));
    put(verb, retOnly, group.onlyDays.value_or(0));
    put(verb, retVer, group.type == CopyType::archive ? archiveDaysFor(verb.code(), group) : std::uint16_t{0});
    put(verb, destination, group.pool);
    // The older verb ends before these fields, so they may be set only here.
    if (isNew)
        verb.set(mgmtClassId, group.classId)
            .set(copyGroupId, group.id)
            .set(tocDestination, group.tocPool)
            .set(retInit, group.beginsWithEvent)
            .set(retMin, group.leastDays.value_or(noLeastDays));
    return smSendVerb(sess, verb);
}

// Sends the policy in force, with class ids, in the order that pmTakePolicy needs: domain, set,
// and then each class before its own copy groups, because a group is filed under a class that has
// already come. The first failed send ends the work with false.
bool pmSendPolicy(SmSession& sess, const Policy& policy)
{
    PolicyDomain domain{policy.name, " "};
    domain.backupGraceDays = policy.backupGraceDays;
    domain.archiveGraceDays = policy.archiveGraceDays;
    if (!sendDomain(sess, domain, {})) return false;

    // The default class is looked up by its special id. If the policy has none, the name is sent
    // empty.
    const PolicyClass* const standard = policy.findClass(pmDefaultClass);
    VerbBuilder set(VB_PolicySetDefEx);
    putSet(set, {policy.name, policy.activatedSet, " ", standard ? standard->name : ""});
    set.set(vb::PolicySetDefEx::defaultClassId, policy.defaultClassId)
        .set(vb::PolicySetDefEx::activated, policy.activated);
    if (!smSendVerb(sess, set)) return false;

    for (const auto& [id, one] : policy.classes) {
        VerbBuilder verb(VB_MgmtClassDefEx);
        putClass(verb, one);
        verb.set(vb::MgmtClassDefEx::mgmtClassId, id);
        if (!smSendVerb(sess, verb)) return false;
        if (one.backup && !sendGroup(sess, *one.backup)) return false;
        if (one.archive && !sendGroup(sess, *one.archive)) return false;
    }
    return true;
}

// Sends the drafts of a managed domain. Parents go before children over the whole domain, because
// the functions that add a set, class or group first fetch the row above it. Sets and classes go
// in the older verbs, without ids, since the managed server assigns its own.
bool pmSendRows(SmSession& sess, const PolicyRows& rows)
{
    if (!sendDomain(sess, rows.domain, rows.activePools)) return false;
    for (const PolicySet& set : rows.sets) {
        VerbBuilder verb(VB_PolicySetDef);
        putSet(verb, set);
        if (!smSendVerb(sess, verb)) return false;
    }
    for (const ManagementClass& one : rows.classes) {
        VerbBuilder verb(VB_MgmtClassDef);
        putClass(verb, one);
        if (!smSendVerb(sess, verb)) return false;
    }
    for (const CopyGroup& group : rows.groups)
        if (!sendGroup(sess, group)) return false;
    return true;
}

// ---- Receiving -----------------------------------------------------------------------------------------------------

ReceivedDomain pmReadDomain(const SmServSess& from, const Verb& verb)
{
    using namespace vb::DomainDefV3;
    const Texts texts(from, verb);
    ReceivedDomain received;
    received.domain.name = texts[domain];
    received.domain.description = texts[description];
    received.domain.backupGraceDays = verb[backupRetention];
    received.domain.archiveGraceDays = verb[archiveRetention];
    // Pools in the second version of the verb are not used, and a message is given if there are
    // any. Only the third version is read further.
    if (verb.code() == VB_DomainDefV2 && verb[activePoolCount]) outMsgf(SM_ADPINFO_NOT_USED, received.domain.name);
    if (verb.code() != VB_DomainDefV3) return received;
    std::string name;
    // A zero byte ends a name, and the exchange leaves an empty one for the next: A, 0, B, C, 0
    // gives A and BC. The zeros decide, not the count in the verb, and bytes after the last zero
    // are dropped.
    for (const std::byte one : verb[activePools]) {
        if (one != std::byte{0})
            name.push_back(static_cast<char>(one));
        else
            received.activePools.push_back(from.fromTarget(std::exchange(name, {})));
    }
    return received;
}

// Reads either verb for a set, as Texts finds the right places. Dates and the pending mark keep
// their defaults.
PolicySet pmReadSet(const SmServSess& from, const Verb& verb)
{
    using namespace vb::PolicySetDefEx;
    const Texts texts(from, verb);
    return {texts[domain], texts[policySet], texts[description], texts[defaultClass]};
}

ManagementClass pmReadClass(const SmServSess& from, const Verb& verb)
{
    using namespace vb::MgmtClassDefEx;
    const Texts texts(from, verb);
    // The id stays 0 here. pmAddManagedMgmtClass gets one by name, and pmTakePolicy takes it from
    // the verb.
    ManagementClass one{texts[domain], texts[policySet], texts[mgmtClass]};
    one.description = texts[description];
    one.technique = static_cast<SpaceTechnique>(get(verb, migrTechnique));
    one.migrateAfterDays = get(verb, autoMigrNonUse);
    one.needsBackup = get(verb, migrNeedsBackup);
    one.migrationPool = texts[migrDestination];
    return one;
}

static void readArchive(const Verb& verb, CopyGroup& group)
{
    using namespace vb::CopyGroupDefEx;
    const bool isOlder = verb.code() == VB_CopyGroupDef;
    group.archiveDays = get(verb, retVer);
    // Reverses archiveDaysFor: in the older verb 10000 means forever and becomes 32767. In the
    // newer verb 10000 is a plain number of days.
    if (isOlder && group.archiveDays == oldKeepForever) group.archiveDays = pmKeepForever;
    // The older verb has no retInit, so its code must be tested first. The minimum retention is
    // read only if the retention begins with an event.
    if (isOlder || !verb[retInit]) return;
    group.beginsWithEvent = true;
    if (verb[retMin] != noLeastDays) group.leastDays = verb[retMin];
}

// Runs only for groups that are not for archives, so an archive group keeps these four values
// empty instead of the zeros in its verb.
static void readBackup(const Verb& verb, CopyGroup& group)
{
    using namespace vb::CopyGroupDefEx;
    group.versionsExisting = get(verb, verExists);
    group.versionsDeleted = get(verb, verDeleted);
    group.extraDays = get(verb, retExtra);
    group.onlyDays = get(verb, retOnly);
}

CopyGroup pmReadGroup(const SmServSess& from, const Verb& verb)
{
    using namespace vb::CopyGroupDefEx;
    const Texts texts(from, verb);
    // The type is not checked here; takeGroup and pmAddManagedCopyGroup refuse unknown ones. The
    // ids are left at their defaults, for the caller to fill.
    CopyGroup group{texts[domain], texts[policySet], texts[mgmtClass], static_cast<CopyType>(get(verb, copyType)),
                    texts[copyGroup]};
    group.frequencyDays = get(verb, frequency);
    group.mode = static_cast<CopyMode>(get(verb, mode));
    group.serialization = static_cast<Serialization>(get(verb, serialization));
    group.pool = texts[destination];
    if (verb.code() == VB_CopyGroupDefEx) group.tocPool = texts[tocDestination];
    group.type == CopyType::archive ? readArchive(verb, group) : readBackup(verb, group);
    return group;
}

// Files a group under its class by id. It fails if that class has not come yet or the type is
// unknown; a second group of the same type replaces the first.
static bool takeGroup(CopyGroup group, Policy& policy)
{
    const auto owner = policy.classes.find(group.classId);
    const bool isKnown = group.type == CopyType::backup || group.type == CopyType::archive;
    if (owner == policy.classes.end() || !isKnown) return false;
    (group.type == CopyType::backup ? owner->second.backup : owner->second.archive) = std::move(group);
    return true;
}

// Takes one verb for each call and builds up the policy that pmSendPolicy sends. False means a
// verb that does not belong here, or a group that takeGroup refused.
bool pmTakePolicy(const SmServSess& from, const Verb& verb, Policy& policy)
{
    switch (verb.code()) {
    case VB_DomainDef:
    case VB_DomainDefV2: {
        const PolicyDomain domain = pmReadDomain(from, verb).domain;
        policy.name = domain.name;
        policy.backupGraceDays = domain.backupGraceDays;
        policy.archiveGraceDays = domain.archiveGraceDays;
        return true;
    }
    case VB_PolicySetDefEx:
        policy.activatedSet = pmReadSet(from, verb).name;
        policy.activated = verb[vb::PolicySetDefEx::activated];
        policy.defaultClassId = verb[vb::PolicySetDefEx::defaultClassId];
        return true;
    case VB_MgmtClassDefEx: {
        const std::uint32_t id = verb[vb::MgmtClassDefEx::mgmtClassId];
        PolicyClass& one = policy.classes[id];
        // Only the ManagementClass part is assigned, so copy groups already filed in this entry
        // stay. The assignment also sets the id to 0, so the id must be set after it.
        static_cast<ManagementClass&>(one) = pmReadClass(from, verb);
        one.id = id;
        return true;
    }
    case VB_CopyGroupDefEx: {
        CopyGroup group = pmReadGroup(from, verb);
        // takeGroup searches by this id, and pmReadGroup does not read it.
        group.classId = verb[vb::CopyGroupDefEx::mgmtClassId];
        group.id = verb[vb::CopyGroupDefEx::copyGroupId];
        if (group.classId == pmDefaultClass) return true; // the default class's groups can come a second time
        return takeGroup(std::move(group), policy);
    }
    default:
        return false;
    }
}
