/*
 * Turns the policy records of an export into administrative commands for domains, policy sets,
 * management classes and copy groups. A reader decodes a record with its layout, passes over it if
 * its domain was not selected, looks for an existing object, builds the words shared by DEFINE and
 * UPDATE, and lets defineOrUpdate choose the command. XiDefinitions, reached through the import,
 * carries the state that outlives a record. Classes and copy groups get the name of their policy
 * set from setOf, as the set itself does, so that all three address the same set.
 */
#include "export/xiimportdefs.h"
#include "messages/export.h"
#include "policy/pmtables.h"

// The marker xiNoLimit becomes the word NOLIMIT; any other value is written in decimal digits, so
// 7 gives "7".
static std::string limited(std::uint16_t value) { return value == xiNoLimit ? "NOLIMIT" : std::to_string(value); }

// ---- Domains and policy sets ---------------------------------------------------------------------------------------

static XiRc readDomain(XiImport& import)
{
    XiDomain domain;
    XiOutcome outcome;
    bool exists = false;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = xiRead(import, xiDomainLayout, domain)) return rc;
    // A domain outside the selection is no error: xiOk is returned before any message or command.
    if (!definitions.fits(import.parms.domains, domain.name)) return xiOk;
    outMsgf(XI_OP_PROC_DOMAIN, import.parms.command, domain.name);
    if (const XiRc rc = xiLookFor(policyDomains, {domain.name}, exists)) return rc;
    XiDefinition definition{"DEFINE DOMAIN", "UPDATE DOMAIN", xiWords({domain.name})};
    definition.add("DESCRIPTION", domain.description)
        .add("BACKRETENTION", domain.backupGraceDays)
        .add("ARCHRETENTION", domain.archiveGraceDays);
    const XiRc rc = definitions.defineOrUpdate(definition, exists, outcome);
    if (outcome == XiOutcome::left) outMsgf(XI_IMP_DOMAIN_STAYS, import.parms.command, domain.name);
    // A domain that was left alone returns xiOk here, so it is neither counted nor entered in
    // definitions.domains.
    if (rc || !xiIsDone(outcome)) return rc;
    definitions.domains.insert(domain.name);
    definitions.count(xiDomains);
    return xiOk;
}

static XiRc readPolicySet(XiImport& import)
{
    XiPolicySet set;
    XiOutcome outcome;
    bool exists = false;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = xiRead(import, xiPolicySetLayout, set)) return rc;
    if (!definitions.fits(import.parms.domains, set.domain)) return xiOk;
    outMsgf(XI_OP_PROC_POLICY_SET, import.parms.command, set.name, set.domain);
    // Look-up and commands use the name that setOf gives, while messages show the name in the
    // record. A set marked isLeft is passed over without an error.
    const XiDefinitions::Set here = definitions.setOf(set.domain, set.name, set.isActive);
    if (here.isLeft) return xiOk;
    if (const XiRc rc = xiLookFor(policySets, {set.domain, here.name}, exists)) return rc;
    if (set.isActive && exists && !import.parms.preview) { // left by an interrupted import
        if (const XiRc rc = definitions.give("DELETE POLICYSET " + xiWords({set.domain, here.name}))) return rc;
        // With the old set deleted, the command has to be a DEFINE, because an UPDATE would find
        // nothing. A preview deletes nothing and keeps exists as it was found.
        exists = false;
    }
    XiDefinition definition{"DEFINE POLICYSET", "UPDATE POLICYSET", xiWords({set.domain, here.name})};
    definition.add("DESCRIPTION", set.description);
    const XiRc rc = definitions.defineOrUpdate(definition, exists, outcome);
    if (!rc && xiIsDone(outcome)) definitions.count(xiPolicySets);
    return rc;
}

// ---- Management classes --------------------------------------------------------------------------------------------

static XiRc takeClass(XiImport& import, const XiMgmtClass& one, bool hasSpaceManagement)
{
    static constexpr const char* techniques[] = {"AUTOMATIC", "SELECTIVE", "NONE"};
    // Codes 34, 35 and 36 stand for AUTOMATIC, SELECTIVE and NONE, so the order of the array must
    // not change.
    constexpr std::uint16_t firstTechnique = 34;
    static constexpr Message<Text, Text, Text, Text> invalidTechnique[] = {
        XI_IMP_INV_MC_SPACEMGTECHNIQUE, XI_IMP_INV_MC_SPACEMGTECHNIQUE_DEF, XI_IMP_INV_MC_SPACEMGTECHNIQUE_UPD};
    static constexpr Message<Text, Text, Text, Text> invalidBackup[] = {
        XI_IMP_INV_MC_MIGREQUIRESBKUP, XI_IMP_INV_MC_MIGREQUIRESBKUP_DEF, XI_IMP_INV_MC_MIGREQUIRESBKUP_UPD};
    XiOutcome outcome;
    bool exists = false;
    XiParms& parms = import.parms;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (!definitions.fits(parms.domains, one.domain)) return xiOk;
    outMsgf(XI_OP_PROC_MGMTCLAS, parms.command, one.name, one.domain, one.set);
    const XiDefinitions::Set here = definitions.setOf(one.domain, one.set, one.isActive);
    if (here.isLeft) return xiOk;
    if (const XiRc rc = xiLookFor(managementClasses, {one.domain, here.name, one.name}, exists)) return rc;
    const std::string name = xiWords({one.domain, here.name, one.name});
    XiDefinition definition{"DEFINE MGMTCLASS", "UPDATE MGMTCLASS", name};
    definition.add("DESCRIPTION", one.description);
    // A code that is too low wraps to a huge number: 33 - 34 is -1, which as size_t fails the
    // range test just as 37 does, giving 3. One comparison covers both ends.
    const auto technique = static_cast<std::size_t>(one.technique - firstTechnique);
    const bool hasTechnique = technique < std::size(techniques), knowsBackup = one.needsBackup <= 1;
    // For a record read with the old layout these words are omitted, so an update says nothing
    // about space management. An invalid technique or backup flag is omitted too, instead of
    // failing the whole class.
    if (hasSpaceManagement) {
        if (hasTechnique) definition.add("SPACEMGTECHNIQUE", techniques[technique]);
        definition.add("AUTOMIGNONUSE", one.migrateAfterDays);
        if (knowsBackup) definition.add("MIGREQUIRESBKUP", one.needsBackup ? "YES" : "NO");
        definition.addGiven("MIGDESTINATION", one.migrationPool);
    }
    const XiRc rc = definitions.defineOrUpdate(definition, exists, outcome);
    if (rc || !xiIsDone(outcome)) return rc;
    // Told only now because the message depends on the outcome, and a class that was left alone
    // needs none.
    if (hasSpaceManagement && !hasTechnique)
        xiTellInvalid(parms, outcome, invalidTechnique, one.name, one.domain, one.set);
    if (hasSpaceManagement && !knowsBackup) xiTellInvalid(parms, outcome, invalidBackup, one.name, one.domain, one.set);
    definitions.count(xiMgmtClasses);
    // A preview stops here, because the assignment would change the server.
    if (!one.isDefault || parms.preview) return xiOk;
    PolicySet set{one.domain, here.name};
    // Unless definitions are being replaced, a default class that the set already has is kept. A
    // failed fetch or an empty defaultClass leads on to the assignment.
    if (!parms.replaceDefs && policySets.fetch(TmTxn(HERE), set) == tbOk && !set.defaultClass.empty()) return xiOk;
    return definitions.give("ASSIGN DEFMGMTCLASS " + name);
}

// Differs from readOldClass only in the layout and in the flag that makes takeClass use the space
// management values.
static XiRc readClass(XiImport& import)
{
    XiMgmtClass one;
    const XiRc rc = xiRead(import, xiMgmtClassLayout, one);
    return rc ? rc : takeClass(import, one, true);
}

static XiRc readOldClass(XiImport& import)
{
    XiMgmtClass one;
    const XiRc rc = xiRead(import, xiOldMgmtClassLayout, one);
    return rc ? rc : takeClass(import, one, false);
}

// ---- Copy groups ---------------------------------------------------------------------------------------------------

static void addBackupWords(const XiCopyGroup& group, XiDefinition& definition)
{
    // VEREXISTS and VERDELETED count versions while RETEXTRA and RETONLY count days, but each of
    // the four can be NOLIMIT.
    definition.add("TYPE", "BACKUP")
        .add("FREQUENCY", group.frequencyDays)
        .add("VEREXISTS", limited(group.versionsExisting))
        .add("VERDELETED", limited(group.versionsDeleted))
        .add("RETEXTRA", limited(group.extraDays))
        .add("RETONLY", limited(group.onlyDays))
        .add("TOCDESTINATION", group.tocPool);
}

static void addArchiveWords(const XiCopyGroup& group, XiDefinition& definition)
{
    definition.add("TYPE", "ARCHIVE").add("RETVER", limited(group.archiveDays));
    // xiNoLeastDays marks a group without this value; written out, it would be taken for a real
    // number of days.
    if (group.leastDays != xiNoLeastDays) definition.add("RETMIN", group.leastDays);
    // RETINIT goes into the onlyWhenNew list, apart from the words that serve both commands.
    definition.onlyWhenNew.push_back(group.beginsWithEvent ? "RETINIT=EVENT" : "RETINIT=CREATION");
}

// Corrects an invalid type. False: the type cannot be determined.
static bool findType(XiParms& parms, XiCopyGroup& group)
{
    if (group.type <= 1) return true;
    // With an unknown type, versionsExisting decides: if it is 3, the group is imported as a
    // backup group; if it is 0, the caller drops the record. An error is counted in both cases.
    const bool isBackup = group.versionsExisting != 0;
    outMsgf(isBackup ? XI_IMP_INV_COPYTYPE_BACKUP : XI_IMP_INV_COPYTYPE, parms.command, group.name, group.domain,
            group.set, group.className);
    parms.count(xiErrors);
    group.type = 0;
    return isBackup;
}

using AboutGroup = Message<Text, Text, Text, Text, Text>;
// The first index is group.type, 0 for backup and 1 for archive, and the second follows the
// outcome. findType must have run before, since it rules out any other type.
static constexpr AboutGroup invalidMode[2][3] = {
    {XI_IMP_INV_BACK_CG_MODE, XI_IMP_INV_BACK_CG_MODE_DEF, XI_IMP_INV_BACK_CG_MODE_UPD},
    {XI_IMP_INV_ARCH_CG_MODE, XI_IMP_INV_ARCH_CG_MODE_DEF, XI_IMP_INV_ARCH_CG_MODE_UPD}};
static constexpr AboutGroup invalidSerialization[2][3] = {
    {XI_IMP_INV_BACK_CG_SER, XI_IMP_INV_BACK_CG_SER_DEF, XI_IMP_INV_BACK_CG_SER_UPD},
    {XI_IMP_INV_ARCH_CG_SER, XI_IMP_INV_ARCH_CG_SER_DEF, XI_IMP_INV_ARCH_CG_SER_UPD}};

static XiRc readCopyGroup(XiImport& import)
{
    static constexpr const char* modes[] = {"MODIFIED", "ABSOLUTE"};
    static constexpr const char* serializations[] = {"STATIC", "SHRSTATIC", "SHRDYNAMIC", "DYNAMIC"};
    // Mode 2 is MODIFIED and 3 is ABSOLUTE; serializations 4 to 7 run from STATIC to DYNAMIC in
    // the order of the array.
    constexpr std::uint16_t firstMode = 2, firstSerialization = 4;
    XiCopyGroup group;
    XiOutcome outcome;
    bool exists = false;
    XiParms& parms = import.parms;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = xiRead(import, xiCopyGroupLayout, group)) return rc;
    // The domain is tested first, so an invalid type in a domain that was not selected is neither
    // reported nor counted.
    if (!definitions.fits(parms.domains, group.domain) || !findType(parms, group)) return xiOk;
    outMsgf(group.type ? XI_OP_PROC_ARCH_COPYGROUP : XI_OP_PROC_BACK_COPYGROUP, parms.command, group.domain, group.set,
            group.className);
    const XiDefinitions::Set here = definitions.setOf(group.domain, group.set, group.isActive);
    if (here.isLeft) return xiOk;
    const CopyType type = group.type ? CopyType::archive : CopyType::backup;
    if (const XiRc rc = xiLookFor(copyGroups, {group.domain, here.name, group.className, type, group.name}, exists))
        return rc;
    XiDefinition definition{"DEFINE COPYGROUP", "UPDATE COPYGROUP",
                            xiWords({group.domain, here.name, group.className, group.name})};
    group.type ? addArchiveWords(group, definition) : addBackupWords(group, definition);
    // As in takeClass, a code below the first wraps: mode 1 gives -1, a huge size_t, and is
    // rejected like mode 4.
    const auto mode = static_cast<std::size_t>(group.mode - firstMode);
    const auto serialization = static_cast<std::size_t>(group.serialization - firstSerialization);
    const bool hasMode = mode < std::size(modes), hasSerialization = serialization < std::size(serializations);
    if (hasMode) definition.add("MODE", modes[mode]);
    if (hasSerialization) definition.add("SERIALIZATION", serializations[serialization]);
    definition.addGiven("DESTINATION", group.pool);
    const XiRc rc = definitions.defineOrUpdate(definition, exists, outcome);
    if (rc || !xiIsDone(outcome)) return rc;
    const auto tell = [&](const AboutGroup(&messages)[3]) {
        xiTellInvalid(parms, outcome, messages, group.name, group.domain, group.set, group.className);
    };
    // The group has been stored without the invalid word by now; the message tells what was
    // omitted.
    if (!hasMode) tell(invalidMode[group.type]);
    if (!hasSerialization) tell(invalidSerialization[group.type]);
    definitions.count(xiCopyGroups);
    return xiOk;
}

// ---- Record types --------------------------------------------------------------------------------------------------

static constexpr unsigned ofPolicy = xiIn(XiKind::server, XiKind::policy);
static constexpr XiRecordRow rows[] = {
    {XiType::domain, "Domain", ofPolicy, readDomain},
    {XiType::policySet, "Domain Policy", ofPolicy, readPolicySet},
    {XiType::managementClass, "Mgmt Class SM", ofPolicy, readClass},
    {XiType::oldManagementClass, "Mgmt Class", ofPolicy, readOldClass},
    {XiType::copyGroup, "Copy Group", ofPolicy, readCopyGroup},
};
// The comma expression registers the rows while static objects are initialized. The variable
// exists to make that call happen.
static const bool areRegistered = (xiRegisterRecords(rows), true);
