// The configuration manager: profiles, their objects, and their subscribers. Call ccLockUniverse before any change of
// the tables in cctables.h.
#pragma once

#include <functional>
#include <vector>

#include "profiles/cctables.h"

struct CcRole {
    bool isManager = false;
    std::string manager{}; // the configuration manager of this server; empty: none
    std::uint32_t refreshMinutes = 60;
    Date lastRefresh{};
};
[[nodiscard]] TbRc ccReadRole(TmTxnDesc* txn, CcRole& role);
[[nodiscard]] TbRc ccWriteSettings(TmTxnDesc* txn, const std::function<void(CcSettings&)>& change);
[[nodiscard]] LockRc ccLockUniverse(TmTxnDesc* txn, LockMode mode);

// ---- Profiles ------------------------------------------------------------------------------------------------------

[[nodiscard]] TbRc ccBumpProfileVersion(TmTxnDesc* txn, const std::string& profile, std::uint64_t& version);
[[nodiscard]] TbRc ccDeleteProfile(TmTxnDesc* txn, const std::string& manager, const std::string& profile);

[[nodiscard]] TbRc ccAddObject(TmTxnDesc* txn, const ProfileObject& object);    // tbExists: the profile has it
[[nodiscard]] TbRc ccRemoveObject(TmTxnDesc* txn, const ProfileObject& object); // tbNotFound: the profile lacks it
// Records an object that was removed from its profile but could not be deleted on this server.
[[nodiscard]] TbRc ccNoteUndeletedObject(TmTxnDesc* txn, ProfileObject object);

// ---- Objects -------------------------------------------------------------------------------------------------------

// Call this after a change of an object. It raises the version of each profile on this server that contains the object.
enum class CcChange { defined, updated, deleted };
[[nodiscard]] TbRc ccChangeObject(TmTxnDesc* txn, CcType type, const std::string& name, CcChange change);
// The profiles that manage the object on this server.
[[nodiscard]] TbRc ccManagingProfiles(TmTxnDesc* txn, CcType type, const std::string& name,
                                      std::vector<std::string>& found);
// The profiles of this server that list the object by name. Profiles that contain all objects of its type are left out.
[[nodiscard]] TbRc ccNamingProfiles(TmTxnDesc* txn, CcType type, const std::string& name,
                                    std::vector<std::string>& found);
[[nodiscard]] TbRc ccListExisting(TmTxnDesc* txn, CcType type, std::vector<std::string>& names);
