// Checks whether profiles, their objects and subscriptions match each other.
#include "profiles/ccaudit.h"

#include <algorithm>
#include <map>
#include <set>

#include "db/audittables.h"
#include "messages/schedule.h"
#include "profiles/cc.h"

namespace
{
class ProfileAudit
{
public:
    explicit ProfileAudit(AuditControl& control) : control(control) {}
    int run();

private:
    void checkSettings();
    void checkOwner(const Profile& profile);
    void checkObjects();
    void checkAll(const ProfileObject& all);
    void checkVersions(std::map<std::string, std::uint64_t> highest);
    void checkSubscriptions();
    const std::vector<std::string>& existing(CcType type);

    AuditControl& control;
    AuditTables tables;
    std::vector<Profile> known{};
    std::set<std::string> managers{}; // configuration managers to which this server subscribes
    std::map<CcType, std::vector<std::string>> lists{};
};
} // namespace

const std::vector<std::string>& ProfileAudit::existing(CcType type)
{
    const auto [list, isNew] = lists.try_emplace(type);
    if (isNew)
        if (const TbRc rc = ccListExisting(tables.txn(), type, list->second)) tables.fail(rc);
    return list->second;
}

void ProfileAudit::checkSettings()
{
    static constexpr std::uint32_t mostMinutes = 10'000;
    const bool hasOwn = std::any_of(known.begin(), known.end(),
                                    [](const Profile& profile) { return profile.manager == ccLocalServer; });
    CcSettings row;
    if (!tables.find(ccSettings, row)) {
        // A server without profiles needs no settings.
        if (tables.hasFailed() || known.empty() || !control.found(CC_AUD_NO_GLOBALS, CC_AUD_NO_GLOBALS_FIX)) return;
        row.isManager = hasOwn;
        return tables.insert(ccSettings, row);
    }
    const bool isWrong = row.isManager > 1 || row.refreshMinutes > mostMinutes, isLate = row.lastRefresh > localDate();
    if ((!isWrong && !isLate) || !control.found(CC_AUD_INV_GLOBALS, CC_AUD_INV_GLOBALS_FIX)) return;
    if (isLate) row.lastRefresh = {};
    if (isWrong) row.isManager = hasOwn;
    if (isWrong) row.refreshMinutes = CcSettings().refreshMinutes;
    tables.replace(ccSettings, row);
}

void ProfileAudit::checkOwner(const Profile& profile)
{
    CcSettings row;
    const bool isOwn = profile.manager == ccLocalServer;
    const bool isManager = tables.find(ccSettings, row) && row.isManager == 1;
    if (isOwn ? isManager : managers.contains(profile.manager)) return;
    if (tables.hasFailed() || !control.found(CC_AUD_EXTRA_PROFILE, CC_AUD_EXTRA_PROFILE_FIX)) return;
    tables.write([&profile](TmTxnDesc* txn) { return ccDeleteProfile(txn, profile.manager, profile.name); });
}

// ---- Objects in profiles -------------------------------------------------------------------------------------------

void ProfileAudit::checkAll(const ProfileObject& all)
{
    for (const std::string& name : existing(all.type)) {
        ProfileObject object{all.manager, all.profile, all.type, name, all.version};
        if (tables.find(profileObjects, object) || tables.hasFailed()) continue;
        if (control.found(CC_AUD_MISSING_PROFASSOC, CC_AUD_MISSING_PROFASSOC_FIX))
            tables.write([&object](TmTxnDesc* txn) { return ccAddObject(txn, object); });
    }
}

void ProfileAudit::checkVersions(std::map<std::string, std::uint64_t> highest)
{
    for (Profile profile : known) {
        if (profile.manager != ccLocalServer || profile.version >= highest[profile.name]) continue;
        if (!control.found(CC_AUD_BAD_PROFILE, CC_AUD_BAD_PROFILE_FIX)) continue;
        profile.version = highest[profile.name];
        tables.replace(profiles, profile);
    }
}

void ProfileAudit::checkObjects()
{
    std::map<std::string, std::uint64_t> highest; // the highest version of an object, by profile
    for (const ProfileObject& object : tables.all(profileObjects)) {
        Profile profile{object.manager, object.profile};
        const bool isOwn = object.manager == ccLocalServer, isAll = object.name == ccAllObjects;
        bool isGood = tables.find(profiles, profile);
        if (isGood && isOwn && !isAll) {
            const std::vector<std::string>& names = existing(object.type);
            isGood = std::find(names.begin(), names.end(), object.name) != names.end();
        }
        if (tables.hasFailed()) return;
        ObjectProfile back{object.manager, object.name, object.type, object.profile};
        if (!isGood) {
            if (control.found(CC_AUD_EXTRA_PROFASSOC, CC_AUD_EXTRA_PROFASSOC_FIX))
                tables.remove(profileObjects, object);
            continue;
        }
        if (!object.hasLeft() && !tables.find(objectProfiles, back) && !tables.hasFailed() &&
            control.found(CC_AUD_MISSING_PROFASSOC, CC_AUD_MISSING_PROFASSOC_FIX))
            tables.insert(objectProfiles, back);
        if (isOwn) highest[object.profile] = std::max(highest[object.profile], object.version);
        if (isOwn && isAll) checkAll(object);
    }
    checkVersions(std::move(highest));
    (void)tables.end(); // commits
    tables.each(objectProfiles, [this](const ObjectProfile& row) {
        ProfileObject object{row.manager, row.profile, row.type, row.name};
        if (!tables.find(profileObjects, object) && !tables.hasFailed() &&
            control.found(CC_AUD_EXTRA_PROFASSOC, CC_AUD_EXTRA_PROFASSOC_FIX))
            tables.remove(objectProfiles, row);
    });
}

// ---- Subscriptions -------------------------------------------------------------------------------------------------

void ProfileAudit::checkSubscriptions()
{
    tables.each(subscriptions, [this](const Subscription& row) {
        Profile profile{row.manager, row.profile};
        if (row.manager == ccLocalServer || !row.version) return;
        const bool isThere = tables.find(profiles, profile);
        if (tables.hasFailed() || (isThere && profile.version == row.version)) return;
        Subscription again = row;
        again.version = 0;
        if (control.found(CC_AUD_BAD_SUBSCRIPTION, CC_AUD_BAD_SUBSCRIPTION_FIX)) tables.replace(subscriptions, again);
    });
    if (managers.size() > 1) control.found(CC_AUD_MULT_CONFIGMGRS);
}

int ProfileAudit::run()
{
    control.tell(CC_AUDIT_BEGIN);
    known = tables.all(profiles);
    tables.each(subscriptions, [this](const Subscription& row) {
        if (row.manager != ccLocalServer) managers.insert(row.manager);
    });
    checkSettings();
    (void)tables.end(); // commits
    for (const Profile& profile : known) checkOwner(profile);
    (void)tables.end();
    checkObjects();
    checkSubscriptions();
    return tables.end();
}

int ccAudit(AuditControl& control) { return ProfileAudit(control).run(); }
