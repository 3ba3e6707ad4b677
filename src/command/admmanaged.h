// Objects that a configuration manager hands out, for those who own their kinds: why one goes, and what became of it.
#pragma once

// Who has changed them last. He counts as an administrator with system authority, and nobody signs on as him.
inline constexpr const char* admConfigManager = "$$CONFIG_MANAGER$$"; // fixed: stored

enum class CcDeletion {
    replacesLocal,   // the managed one of its name takes its place
    replacesManaged, // its newer version does
    leftProfile,
    discarded, // with the subscription
    byCommand,
};
constexpr bool ccReplaces(CcDeletion reason) { return reason <= CcDeletion::replacesManaged; }

enum CcFate : int {
    ccGone = 0,        // or free to be replaced where it is
    ccAbsent,          // there was none
    ccLeavesSchedules, // gone, and with him the rights with which some run
    ccReplacedGroup,   // gone, and the server group of that name as well
    // It stays:
    ccInUse,
    ccLastSystemAdmin,
    ccEventServer,
    ccHasPaths,
    ccNotReplaceable, // by its definition
    ccNameTaken,      // by a server: there can be no group
};
constexpr bool ccStays(CcFate fate) { return fate >= ccInUse; }
