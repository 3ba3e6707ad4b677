#include "profiles/cc.h"

#include "profiles/ccobjects.h"

LockRc ccLockUniverse(TmTxnDesc* txn, LockMode mode) { return tmLock(HERE, txn, LockType::profiles, 0, {}, mode); }

// A server is managed if it has subscriptions to profiles of another server.
TbRc ccReadRole(TmTxnDesc* txn, CcRole& role)
{
    CcSettings row;
    const TbRc missing = ccSettings.fetch(txn, row);
    if (missing && missing != tbNotFound) return missing;
    role = {row.isManager != 0, "", row.refreshMinutes, row.lastRefresh};
    TbRc rc;
    for (const Subscription& one : subscriptions.scan(txn, rc)) {
        if (one.manager == ccLocalServer || one.subscriber != ccLocalServer) continue;
        role.manager = one.manager;
        break;
    }
    return rc;
}

TbRc ccWriteSettings(TmTxnDesc* txn, const std::function<void(CcSettings&)>& change)
{
    CcSettings row;
    const TbRc rc = ccSettings.fetch(txn, row);
    if (rc && rc != tbNotFound) return rc;
    change(row);
    return rc ? ccSettings.insert(txn, row) : ccSettings.replace(txn, row);
}

// ---- Profiles ------------------------------------------------------------------------------------------------------

TbRc ccBumpProfileVersion(TmTxnDesc* txn, const std::string& name, std::uint64_t& version)
{
    Profile profile{.name = name};
    if (const TbRc rc = profiles.fetch(txn, profile)) return rc;
    version = ++profile.version;
    return profiles.update(txn, profile, &Profile::version);
}

TbRc ccAddObject(TmTxnDesc* txn, const ProfileObject& object)
{
    if (const TbRc rc = profileObjects.insert(txn, object)) return rc;
    const TbRc rc = objectProfiles.insert(txn, {object.manager, object.name, object.type, object.profile});
    return rc == tbExists ? tbOk : rc; // an audit adds objects of which only this row is left
}

TbRc ccRemoveObject(TmTxnDesc* txn, const ProfileObject& object)
{
    TbRc rc = profileObjects.remove(txn, object);
    if (!rc) rc = objectProfiles.remove(txn, {object.manager, object.name, object.type, object.profile});
    return rc == tbNotFound && object.hasLeft() ? tbOk : rc;
}

TbRc ccNoteUndeletedObject(TmTxnDesc* txn, ProfileObject object)
{
    object.version = ProfileObject::left;
    return profileObjects.insert(txn, object);
}

TbRc ccDeleteProfile(TmTxnDesc* txn, const std::string& manager, const std::string& profile)
{
    std::vector<ProfileObject> objects;
    TbRc rc = profileObjects.list(txn, objects, manager, profile);
    for (const ProfileObject& object : objects)
        if (!rc) rc = ccRemoveObject(txn, object);
    return rc ? rc : profiles.remove(txn, {.manager = manager, .name = profile});
}

// ---- Objects -------------------------------------------------------------------------------------------------------

static TbRc profilesWith(TmTxnDesc* txn, const std::string& manager, CcType type, const std::string& name,
                         std::vector<std::string>& found)
{
    TbRc rc;
    for (const ObjectProfile& row : objectProfiles.scan(txn, rc, manager, name, type)) found.push_back(row.profile);
    return rc;
}

TbRc ccManagingProfiles(TmTxnDesc* txn, CcType type, const std::string& name, std::vector<std::string>& found)
{
    CcRole role;
    bool isFrom = false;
    std::vector<std::string> all;
    if (const TbRc rc = ccReadRole(txn, role); rc || role.manager.empty()) return rc;
    if (const TbRc rc = profilesWith(txn, role.manager, type, name, all); rc || all.empty()) return rc;
    if (const TbRc rc = ccIsFromManager(txn, type, name, isFrom); rc || !isFrom) return rc;
    for (const std::string& profile : all) {
        Subscription subscription{role.manager, ccLocalServer, profile};
        const TbRc rc = subscriptions.fetch(txn, subscription);
        if (rc && rc != tbNotFound) return rc;
        if (!rc) found.push_back(profile);
    }
    return tbOk;
}

TbRc ccNamingProfiles(TmTxnDesc* txn, CcType type, const std::string& name, std::vector<std::string>& found)
{
    std::vector<std::string> withAll;
    TbRc rc = profilesWith(txn, ccLocalServer, type, name, found);
    if (!rc) rc = profilesWith(txn, ccLocalServer, type, ccAllObjects, withAll);
    for (const std::string& profile : withAll) std::erase(found, profile);
    return rc;
}

TbRc ccChangeObject(TmTxnDesc* txn, CcType type, const std::string& name, CcChange change)
{
    std::vector<std::string> holding;
    const bool isNew = change == CcChange::defined;
    if (const TbRc rc = profilesWith(txn, ccLocalServer, type, isNew ? ccAllObjects : name, holding)) return rc;
    for (const std::string& profile : holding) {
        ProfileObject object{ccLocalServer, profile, type, name};
        TbRc rc = ccBumpProfileVersion(txn, profile, object.version);
        if (!rc && isNew && (rc = ccAddObject(txn, object)) == tbExists) rc = tbOk;
        if (!rc && change == CcChange::updated) rc = profileObjects.replace(txn, object);
        if (!rc && change == CcChange::deleted) rc = ccRemoveObject(txn, object);
        if (rc) return rc;
    }
    return tbOk;
}

TbRc ccListExisting(TmTxnDesc* txn, CcType type, std::vector<std::string>& names)
{
    return ccObjectKind(type).list(txn, names);
}
