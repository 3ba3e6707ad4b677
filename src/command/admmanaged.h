// Deleting objects that a configuration manager distributes: the reasons, and what becomes of the object.
#pragma once

// The configuration manager as an administrator: objects that it distributes have this name as their last changer. The
// name has system authority, and nobody can sign on with it.
inline constexpr const char* admConfigManager = "$$CONFIG_MANAGER$$"; // fixed: stored

enum class CcDeletion {
    replacesLocal,   // a managed object takes the place of a local one
    replacesManaged, // a newer version takes the place of a managed object
    leftProfile,
    discarded, // the object is deleted with the subscription
    byCommand,
};
constexpr bool ccReplaces(CcDeletion reason) { return reason <= CcDeletion::replacesManaged; }

enum CcFate : int {
    ccGone = 0,        // the object is deleted, or ready to be replaced in place
    ccAbsent,          // there was no such object
    ccLeavesSchedules, // deleted; schedules that ran with the administrator's rights remain
    ccReplacedGroup,   // there was no such server, but a server group of that name, which is deleted
    // The object stays:
    ccInUse,
    ccLastSystemAdmin,
    ccEventServer,
    ccHasPaths,
    ccNotReplaceable, // the object's definition does not allow it
    ccNameTaken,      // a server has the name, so there can be no group
};
constexpr bool ccStays(CcFate fate) { return fate >= ccInUse; }
