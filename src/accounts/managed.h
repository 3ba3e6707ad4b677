// Deleting objects that a configuration manager distributes: the reasons, and what becomes of the object.
#pragma once

// The configuration manager as an administrator: objects that it distributes have this name as their last changer.
inline constexpr const char* admConfigManager = "$$CONFIG_MANAGER$$"; // fixed: stored

enum class CcDeletion {
    replacesLocal,
    replacesManaged,
    leftProfile,
    discarded, // the object is deleted with the subscription
    byCommand,
};
constexpr bool admReplaces(CcDeletion reason) { return reason <= CcDeletion::replacesManaged; }

enum CcFate : int {
    ccGone = 0, // the object is deleted, or ready to be replaced in place
    ccAbsent,
    ccLeavesSchedules, // deleted; schedules that ran with the administrator's rights remain
    ccReplacedGroup,   // there was no such server, but a server group of that name, which is deleted
    // The object stays:
    ccInUse,
    ccLastSystemAdmin,
    ccEventServer,
    ccHasPaths,
    ccNotReplaceable,
    ccNameTaken, // a server has the name
};
constexpr bool admStays(CcFate fate) { return fate >= ccInUse; }
