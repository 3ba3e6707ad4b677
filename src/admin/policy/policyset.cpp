// Commands on policy sets: versions of a domain's policy.
#include "admin/policy/policycommands.h"
#include "messages/admin.h"
#include "messages/policy.h"

// Carries out the commands that define, update, copy and delete policy sets and assign their
// default class. A handler first reads its operands into local rows, then passes its work as a
// lambda to pmChangePolicy, which checks names and authority, locks the domain, runs the lambda
// and marks the domain as changed. Work that alters an existing set fetches it first, so that
// fields the command does not name keep their values. A nonzero AdmRc ends the command at that
// step.
static AdmRc readOperands(AdmCmdDesc& cmd, PolicySet& set)
{
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(set.domain), aPattern(set.name)},
                                     {{"DESCRIPTION", aText(set.description, SIZE_MAX)}}))
        return rc;
    return pmCheckDescription(cmd, PM_POLICYSET_DESC_TOO_LONG, set.description);
}

// Finds a duplicate from the result of the insert itself, without looking first. The caller's row
// is stamped as pending and signed on the way.
static AdmRc insertSet(const AdmCmdDesc& cmd, TmTxnDesc* txn, PolicySet& set)
{
    set.isPending = true;
    admSign(set, cmd.administrator);
    const TbRc rc = policySets.insert(txn, set);
    if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, PM_POLICYSET_EXISTS, set.name, set.domain);
    return admReply(cmd, admAnswerOfTable(rc));
}

// Expects a complete row, because the stored one is replaced whole. Callers therefore run pmFind
// before they alter a field.
static AdmRc replaceSet(const AdmCmdDesc& cmd, TmTxnDesc* txn, PolicySet& set)
{
    set.isPending = true;
    return pmReplace(cmd, txn, policySets, set);
}

static AdmRc defineSet(AdmCmdDesc& cmd)
{
    PolicySet set;
    if (const AdmRc rc = readOperands(cmd, set)) return rc;
    return pmChangePolicy(cmd, {set.domain, set.name}, setChanged, [&](AdmChange& change) {
        change.tell(PM_POLICYSET_DEFINED, set.name, set.domain);
        return insertSet(cmd, change, set);
    });
}

static AdmRc updateSet(AdmCmdDesc& cmd)
{
    PolicySet set;
    if (const AdmRc rc = readOperands(cmd, set)) return rc;
    // Without this refusal, an update that gives no keyword would go on to store an empty
    // description.
    if (!pmHasKeywords(cmd)) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return pmChangePolicy(cmd, {set.domain, set.name}, setChanged, [&](AdmChange& change) {
        // pmFind overwrites the whole row, including the description just read from the command,
        // so the new text is kept aside and put back afterwards.
        const std::string description = set.description;
        if (const AdmRc rc = pmFind(cmd, change, set)) return rc;
        set.description = description;
        change.tell(PM_POLICYSET_UPDATED, set.name, set.domain);
        return replaceSet(cmd, change, set);
    });
}

static AdmRc copySet(AdmCmdDesc& cmd)
{
    PolicySet from;
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 3, {aPattern(from.domain), aPattern(from.name), aPattern(name)})) return rc;
    // The names checked are the domain and the new set, not the source. The active set can
    // therefore be copied from, but not copied to.
    return pmChangePolicy(cmd, {from.domain, name}, setChanged, [&](AdmChange& change) {
        if (const AdmRc rc = pmFind(cmd, change, from)) return rc;
        PolicySet to = from;
        to.name = name;
        // The new set is inserted before its contents are copied, so an existing target is refused
        // before pmCopyInside runs.
        if (const AdmRc rc = insertSet(cmd, change, to)) return rc;
        change.tell(PM_POLICYSET_COPIED, from.name, name, from.domain);
        return admReply(cmd, pmCopyInside(change, from, to, {cmd.administrator}));
    });
}

static AdmRc assignDefaultClass(AdmCmdDesc& cmd)
{
    PolicySet set;
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 3, {aPattern(set.domain), aPattern(set.name), aPattern(name)})) return rc;
    return pmChangePolicy(cmd, {set.domain, set.name, name}, setChanged, [&](AdmChange& change) {
        ManagementClass one{set.domain, set.name, name};
        if (const AdmRc rc = pmFind(cmd, change, set)) return rc;
        // The key holds domain, set and class, so a class of that name in another set does not
        // count.
        if (const AdmRc rc = pmFind(cmd, change, one)) return rc;
        set.defaultClass = name;
        change.tell(PM_DEFAULT_MGMTCLASS_SET, name, set.domain, set.name);
        return replaceSet(cmd, change, set);
    });
}

static AdmRc deleteSet(AdmCmdDesc& cmd)
{
    PolicySet set;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(set.domain), aPattern(set.name)})) return rc;
    return pmChangePolicy(cmd, {set.domain, set.name}, setChanged, [&](AdmChange& change) {
        if (const AdmRc rc = pmFind(cmd, change, set)) return rc;
        // Asked after the look-up, so that nobody has to confirm the deletion of a set that does
        // not exist.
        if (const AdmRc rc = admConfirm(cmd, PM_POLICYSET_DELETE_CONF, set.name, set.domain)) return rc;
        change.tell(PM_POLICYSET_DELETED, set.name, set.domain);
        return admReply(cmd, pmDelete(change, set));
    });
}

static const AdmCommands commands{{"DEFINE POLICYSET", defineSet},
                                  {"UPDATE POLICYSET", updateSet},
                                  {"COPY POLICYSET", copySet},
                                  {"DELETE POLICYSET", deleteSet},
                                  {"ASSIGN DEFMGMTCLASS", assignDefaultClass}};
