// Deletes objects that the configuration manager has removed from its profiles.
#include "command/txn.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "profiles/cc.h"
#include "profiles/ccobjects.h"

namespace
{
// One row of the message table: what to say when an object of this type, given up for this reason,
// has met this fate.
struct News {
    CcType type;
    CcDeletion reason;
    CcFate fate;
    Message<Text> message;
};
using enum CcType;
constexpr CcDeletion local = CcDeletion::replacesLocal, managed = CcDeletion::replacesManaged,
                     left = CcDeletion::leftProfile, discarded = CcDeletion::discarded;

// A combination that has no row is passed over in silence. For example, an administrator with
// `discarded` and ccGone has none, so a discard that succeeds is not reported, while `left` and
// ccGone give CC_MANAGED_ADMIN_DELETED. A new type, reason or fate needs its rows here to be heard
// of.
constexpr News all[] = {
    {administrator, local, ccGone, CC_LOCAL_ADMIN_REPLACED},
    {administrator, local, ccLastSystemAdmin, CC_ADMIN_LAST_SYSTEM},
    {administrator, managed, ccLastSystemAdmin, CC_ADMIN_LAST_SYSTEM},
    {administrator, left, ccGone, CC_MANAGED_ADMIN_DELETED},
    {administrator, left, ccLeavesSchedules, CC_MANAGED_ADMIN_SCHEDS},
    {administrator, left, ccInUse, CC_ADMIN_IN_USE_DISCARD_FAILED},
    {administrator, left, ccLastSystemAdmin, CC_SYSTEM_ADMIN_DISCARD_FAILED},
    {administrator, discarded, ccLeavesSchedules, CC_MANAGED_ADMIN_SCHEDS},
    {administrator, discarded, ccInUse, CC_ADMIN_IN_USE_DISCARD_FAILED},
    {administrator, discarded, ccLastSystemAdmin, CC_SYSTEM_ADMIN_DISCARD_FAILED},
    {domain, local, ccGone, CC_LOCAL_DOMAIN_REPLACED},
    {domain, local, ccInUse, CC_LOCAL_DOMAIN_HAS_NODES},
    {domain, left, ccGone, CC_MANAGED_DOMAIN_DELETED},
    {domain, left, ccInUse, CC_MANAGED_DOMAIN_HAS_NODES},
    {domain, discarded, ccInUse, CC_DOMAIN_DISCARD_FAILED},
    {adminSchedule, local, ccGone, CC_LOCAL_ADMIN_SCHED_REPLACED},
    {adminSchedule, local, ccInUse, CC_LOCAL_ACTIVE_ADMIN_SCHED},
    {adminSchedule, left, ccGone, CC_MANAGED_ADMIN_SCHED_DELETED},
    {adminSchedule, left, ccInUse, CC_MANAGED_ACTIVE_ADMIN_SCHED},
    {adminSchedule, discarded, ccInUse, CC_ADMIN_SCHED_DISCARD_FAILED},
    {script, local, ccGone, CC_LOCAL_SCRIPT_REPLACED},
    {script, left, ccGone, CC_MANAGED_SCRIPT_DELETED},
    {optionSet, local, ccGone, CC_LOCAL_OPTSET_REPLACED},
    {optionSet, left, ccGone, CC_MANAGED_OPTSET_DELETED},
    {optionSet, left, ccInUse, CC_OPTSET_IN_USE},
    {optionSet, discarded, ccInUse, CC_OPTSET_IN_USE},
    {server, local, ccGone, CC_LOCAL_SERVER_REPLACED},
    {server, local, ccNotReplaceable, CC_SERVER_REPLACE_NOT_ALLOWED},
    {server, left, ccGone, CC_SERVER_DELETED},
    {server, left, ccInUse, CC_SERVER_IN_USE},
    {server, left, ccHasPaths, CC_SERVER_IN_USE},
    {server, left, ccEventServer, CC_EVENT_SERVER},
    {server, discarded, ccInUse, CC_SERVER_IN_USE_DISCARD_FAILED},
    {server, discarded, ccHasPaths, CC_SERVER_IN_USE_DISCARD_FAILED},
    {server, discarded, ccEventServer, CC_EVENT_SERVER_DISCARD_FAILED},
    {serverGroup, local, ccGone, CC_LOCAL_SRVGROUP_REPLACED},
    {serverGroup, local, ccNameTaken, CC_SRVGROUP_NAME_CONFLICT},
    {serverGroup, managed, ccNameTaken, CC_SRVGROUP_NAME_CONFLICT},
    {serverGroup, left, ccGone, CC_MANAGED_SRVGROUP_DELETED},
};
} // namespace

// Searches the table from the top and stops at the first row that matches on all three values.
void ccTellFate(OutStreamDesc* out, CcType type, CcDeletion reason, CcFate fate, const std::string& name)
{
    // This fate is tested ahead of the table, whatever the type and reason. The message takes two
    // names, and both are `name`, as the server and the group it replaces are called the same.
    if (fate == ccReplacedGroup) return outTextf(out, CC_SERVER_REPLACED_SRVGROUP, name, name);
    for (const News& one : all)
        if (one.type == type && one.reason == reason && one.fate == fate) return outTextf(out, one.message, name);
}

void ccTellFailure(OutStreamDesc* out, AdmAnswer answer, const std::string& name)
{
    if (answer == admLockConflict) return outTextf(out, CC_OBJECT_IN_USE, name);
    outTextf(out, CC_OBJECT_FAILED, name, answer);
}

bool ccDropObject(OutStreamDesc* out, const ProfileObject& object, CcDeletion reason)
{
    CcFate fate = ccAbsent;
    bool isFrom = false;
    std::vector<std::string> managing;
    AdmCmdTxn txn;
    // Must be known before the work begins; it is set for servers and for no other type.
    txn.changesDevices = object.type == server;
    // Any outcome but a granted lock becomes tbInUse. From here on, an error in `rc` skips the
    // remaining lookups and also the removal.
    TbRc rc = ccLockUniverse(txn, LockMode::shared) == lockGranted ? tbOk : tbInUse;
    if (!rc) rc = ccManagingProfiles(txn, object.type, object.name, managing);
    if (!rc) rc = ccIsFromManager(txn, object.type, object.name, isFrom);
    // The profile that gives up the object may still be listed, and it must not keep the object
    // alive. With A and B listed and A giving it up, B remains and the object is kept.
    std::erase(managing, object.profile);
    // Nothing has been changed yet, so this returns without ending the transaction. It counts as
    // success, because the object is meant to stay.
    if (!rc && (!isFrom || !managing.empty())) return true;
    AdmAnswer answer = rc ? admAnswerOfTable(rc) : ccObjectKind(object.type).remove(txn, object.name, reason, fate);
    // Ends the transaction only if the removal gave no error and the object does not stay. An
    // error from end() becomes the answer, so the report below cannot announce a deletion that was
    // not committed.
    if (!answer && !admStays(fate)) answer = admAnswerOfTxn(txn.end());
    if (answer)
        ccTellFailure(out, answer, object.name);
    else
        ccTellFate(out, object.type, reason, fate, object.name);
    return !answer && !admStays(fate);
}
