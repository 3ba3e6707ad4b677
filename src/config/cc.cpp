/*
 * Keeps roles, profiles, their objects and subscriptions in tables, always in the caller's
 * transaction. Membership of an object is normally stored twice, by profile and by object, and
 * ccAddObject and ccRemoveObject keep both rows in step. A changed object is looked up by its own
 * key, then the version of each profile found is raised. No routine here takes the lock by itself,
 * so a caller that changes something gets it from ccLockUniverse beforehand.
 */
#include "config/cc.h"

#include "config/ccobjects.h"

LockRc ccLockUniverse(TmTxnDesc* txn, LockMode mode) { return tmLock(HERE, txn, LockType::profiles, 0, {}, mode); }

// A server is managed if it has subscriptions to profiles of another server.
int ccReadRole(TmTxnDesc* txn, CcRole& role)
{
    CcSettings row;
    const int missing = ccSettings.fetch(txn, row);
    // Without a stored row the defaults of CcSettings hold: no manager, a refresh every 60
    // minutes.
    if (missing && missing != tbNotFound) return missing;
    role = {row.isManager != 0, "", row.refreshMinutes, row.lastRefresh};
    int rc;
    for (const Subscription& one : subscriptions.scan(txn, rc)) {
        // The table also has the subscriptions of other servers to this one's profiles; they say
        // nothing about who manages this server.
        if (one.manager == ccLocalServer || one.subscriber != ccLocalServer) continue;
        role.manager = one.manager;
        break;
    }
    return rc;
}

int ccWriteSettings(TmTxnDesc* txn, const std::function<void(CcSettings&)>& change)
{
    CcSettings row;
    const int rc = ccSettings.fetch(txn, row);
    if (rc && rc != tbNotFound) return rc;
    change(row);
    // Here rc is either 0 or tbNotFound, so the first change inserts the row and later ones
    // replace it.
    return rc ? ccSettings.insert(txn, row) : ccSettings.replace(txn, row);
}

// ---- Profiles ------------------------------------------------------------------------------------------------------

int ccListProfiles(TmTxnDesc* txn, const std::string& manager, std::vector<Profile>& found)
{
    int rc;
    for (const Profile& profile : profiles.scan(txn, rc, manager)) found.push_back(profile);
    return rc;
}

int ccBumpProfileVersion(TmTxnDesc* txn, const std::string& name, std::uint64_t& version)
{
    Profile profile{.name = name};
    if (const int rc = profiles.fetch(txn, profile)) return rc;
    // A stored version of 4 becomes 5, both in the row and for the caller, who stamps it on the
    // changed object.
    version = ++profile.version;
    return profiles.update(txn, profile, &Profile::version);
}

int ccListObjects(TmTxnDesc* txn, const std::string& manager, const std::string& profile,
                  std::vector<ProfileObject>& found)
{
    int rc;
    for (const ProfileObject& object : profileObjects.scan(txn, rc, manager, profile)) found.push_back(object);
    return rc;
}

int ccAddObject(TmTxnDesc* txn, const ProfileObject& object)
{
    const int rc = profileObjects.insert(txn, object);
    return rc ? rc : objectProfiles.insert(txn, {object.manager, object.name, object.type, object.profile});
}

int ccRemoveObject(TmTxnDesc* txn, const ProfileObject& object)
{
    int rc = profileObjects.remove(txn, object);
    if (!rc) rc = objectProfiles.remove(txn, {object.manager, object.name, object.type, object.profile});
    // An object noted as left has a row in profileObjects only, so the second removal finds
    // nothing. That counts as done, provided the caller passes the version as it was read.
    return rc == tbNotFound && object.hasLeft() ? int{tbOk} : rc;
}

int ccNoteUndeletedObject(TmTxnDesc* txn, ProfileObject object)
{
    object.version = ProfileObject::left;
    return profileObjects.insert(txn, object);
}

int ccDeleteProfile(TmTxnDesc* txn, const std::string& manager, const std::string& profile)
{
    std::vector<ProfileObject> objects;
    // The objects are collected first, so that no scan is running while their rows go. After a
    // failure the remaining ones and the profile itself stay.
    int rc = ccListObjects(txn, manager, profile, objects);
    for (const ProfileObject& object : objects)
        if (!rc) rc = ccRemoveObject(txn, object);
    return rc ? rc : profiles.remove(txn, {.manager = manager, .name = profile});
}

// ---- Objects -------------------------------------------------------------------------------------------------------

static int profilesWith(TmTxnDesc* txn, const std::string& manager, CcType type, const std::string& name,
                        std::vector<std::string>& found)
{
    int rc;
    for (const ObjectProfile& row : objectProfiles.scan(txn, rc, manager, name, type)) found.push_back(row.profile);
    return rc;
}

int ccManagingProfiles(TmTxnDesc* txn, CcType type, const std::string& name, std::vector<std::string>& found)
{
    CcRole role;
    bool isFrom = false;
    std::vector<std::string> all;
    if (const int rc = ccReadRole(txn, role); rc || role.manager.empty()) return rc;
    // An empty result with code 0 means that the object is this server's own.
    if (const int rc = profilesWith(txn, role.manager, type, name, all); rc || all.empty()) return rc;
    if (const int rc = ccIsFromManager(txn, type, name, isFrom); rc || !isFrom) return rc;
    for (const std::string& profile : all) {
        Subscription subscription{role.manager, ccLocalServer, profile};
        // A profile's rows count only while this server still subscribes to it.
        const int rc = subscriptions.fetch(txn, subscription);
        if (rc && rc != tbNotFound) return rc;
        if (!rc) found.push_back(profile);
    }
    return tbOk;
}

int ccNamingProfiles(TmTxnDesc* txn, CcType type, const std::string& name, std::vector<std::string>& found)
{
    std::vector<std::string> withAll;
    int rc = profilesWith(txn, ccLocalServer, type, name, found);
    if (!rc) rc = profilesWith(txn, ccLocalServer, type, ccAllObjects, withAll);
    // If A and B name the object and B also has the entry for all of the type, only A remains.
    for (const std::string& profile : withAll) std::erase(found, profile);
    return rc;
}

int ccChangeObject(TmTxnDesc* txn, CcType type, const std::string& name, CcChange change)
{
    std::vector<std::string> holding;
    const bool isNew = change == CcChange::defined;
    // No profile need name a new object yet, so it joins those that hold all of its type.
    if (const int rc = profilesWith(txn, ccLocalServer, type, isNew ? ccAllObjects : name, holding)) return rc;
    for (const std::string& profile : holding) {
        ProfileObject object{ccLocalServer, profile, type, name};
        // Comes first because the object's row takes the new version: a profile at 7 goes to 8,
        // and an updated object is stored with 8.
        int rc = ccBumpProfileVersion(txn, profile, object.version);
        if (!rc && isNew && (rc = ccAddObject(txn, object)) == tbExists) rc = tbOk;
        if (!rc && change == CcChange::updated) rc = profileObjects.replace(txn, object);
        if (!rc && change == CcChange::deleted) rc = ccRemoveObject(txn, object);
        if (rc) return rc;
    }
    return tbOk;
}

int ccListExisting(TmTxnDesc* txn, CcType type, std::vector<std::string>& names)
{
    return ccObjectKind(type).list(txn, names);
}
