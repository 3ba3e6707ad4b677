// The configuration manager: profiles, the objects in them, and who subscribes to them. A server hands profiles out, or
// gets them from one other server, or does neither.
//
// Whoever changes any of these tables locks them all first; the answers are TbRc unless something else is told.
#pragma once

#include <functional>
#include <vector>

#include "config/cctables.h"

struct CcRole {
    bool isManager = false;
    std::string manager{}; // of this server; empty: it is not managed
    std::uint32_t refreshMinutes = 60;
    Date lastRefresh{};
};
[[nodiscard]] int ccReadRole(tmTxnDesc* txn, CcRole& role);
[[nodiscard]] int ccWriteSettings(tmTxnDesc* txn, const std::function<void(CcSettings&)>& change);
[[nodiscard]] LockRc ccLockUniverse(tmTxnDesc* txn, LockMode mode);

// ---- Profiles ------------------------------------------------------------------------------------------------------

[[nodiscard]] int ccBumpProfileVersion(tmTxnDesc* txn, const std::string& profile, std::uint64_t& version);
[[nodiscard]] int ccDeleteProfile(tmTxnDesc* txn, const std::string& manager, const std::string& profile); // as it is
[[nodiscard]] int ccListProfiles(tmTxnDesc* txn, const std::string& manager, std::vector<Profile>& found);

[[nodiscard]] int ccListObjects(tmTxnDesc* txn, const std::string& manager, const std::string& profile,
                                std::vector<ProfileObject>& found);
[[nodiscard]] int ccAddObject(tmTxnDesc* txn, const ProfileObject& object);    // tbExists
[[nodiscard]] int ccRemoveObject(tmTxnDesc* txn, const ProfileObject& object); // tbNotFound
// It is managed no longer, but each refresh tries again to delete it.
[[nodiscard]] int ccNoteLeft(tmTxnDesc* txn, ProfileObject object);

// ---- Objects -------------------------------------------------------------------------------------------------------

// An administrative command changes an object that can be in profiles. On a managed server it must not, when the object
// has come with a profile.
enum class CcChange { defined, updated, deleted };
[[nodiscard]] int ccChangeObject(tmTxnDesc* txn, CcType type, const std::string& name, CcChange change);
// The profiles by which this server has got it; none: it is its own.
[[nodiscard]] int ccManagingProfiles(tmTxnDesc* txn, CcType type, const std::string& name,
                                     std::vector<std::string>& found);
// The profiles of this configuration manager that name it; none of those that have all of its type.
[[nodiscard]] int ccNamingProfiles(tmTxnDesc* txn, CcType type, const std::string& name,
                                   std::vector<std::string>& found);
// All objects of the type that exist here.
[[nodiscard]] int ccListExisting(tmTxnDesc* txn, CcType type, std::vector<std::string>& names);
