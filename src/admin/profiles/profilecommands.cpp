// Commands on configuration profiles and their contents.
#include <algorithm>

#include "accounts/settings.h"
#include "admin/admquery.h"
#include "admin/managing.h"
#include "admin/profiles/profiles.h"
#include "command/change.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/schedule.h"

static constexpr std::size_t longestDescription = 255;

AdmValue aProfile(std::string& to) { return aPattern(to); }

AdmRc ccCheckProfile(const AdmCmdDesc& cmd, const std::string& name)
{
    return name.size() <= ccLongestProfile ? RC_OK
                                           : admRefuse(cmd, RC_SYNTAX, CC_MAX_PROFNAME_EXCEEDED, ccLongestProfile);
}

AdmRc ccReply(const AdmCmdDesc& cmd, TbRc tbRc, const std::string& profile)
{
    if (tbRc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, CC_PROFILE_NOT_FOUND, profile);
    return admReply(cmd, admAnswerOfTable(tbRc));
}

AdmRc ccChange(const AdmCmdDesc& cmd, bool asManager, const std::function<AdmRc(AdmChange&, const CcRole&)>& work)
{
    return admChange(cmd, [&](AdmChange& change) {
        CcRole role;
        if (ccLockUniverse(change, LockMode::exclusive) != lockGranted) return admReply(cmd, admLockConflict);
        if (const TbRc rc = ccReadRole(change, role)) return admReply(cmd, admAnswerOfTable(rc));
        if (asManager && !role.isManager) return admRefuse(cmd, RC_INVALIDUSE, CC_NOT_CONFIGMGR);
        if (!asManager && role.isManager) return admRefuse(cmd, RC_INVALIDUSE, CC_NOT_MANAGED);
        return work(change, role);
    });
}

// ---- Profiles ------------------------------------------------------------------------------------------------------

static AdmRc defineProfile(AdmCmdDesc& cmd)
{
    Profile profile;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aProfile(profile.name)}, {{"DESCRIPTION", aText(profile.description, SIZE_MAX)}}))
        return rc;
    if (const AdmRc rc = ccCheckProfile(cmd, profile.name)) return rc;
    if (!admIsObjectName(profile.name, ccLongestProfile)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, profile.name);
    if (profile.description.size() > longestDescription)
        return admRefuse(cmd, RC_SYNTAX, CC_MAX_PROFDESCR_EXCEEDED, longestDescription);
    return ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        const TbRc rc = profiles.insert(change, profile);
        if (rc == tbExists) return admRefuse(cmd, RC_SYNTAX, CC_PROFILE_EXISTS, profile.name);
        change.tell(CC_PROFILE_DEFINED, cmd.name, profile.name);
        return ccReply(cmd, rc, profile.name);
    });
}

static AdmRc updateProfile(AdmCmdDesc& cmd)
{
    Profile profile;
    std::optional<std::string> description;
    if (const AdmRc rc = admOperands(cmd, 1, {aProfile(profile.name)}, {{"DESCRIPTION", aText(description, SIZE_MAX)}}))
        return rc;
    if (const AdmRc rc = admNeed(cmd, {{description.has_value(), "DESCRIPTION"}})) return rc;
    if (description->size() > longestDescription)
        return admRefuse(cmd, RC_SYNTAX, CC_MAX_PROFDESCR_EXCEEDED, longestDescription);
    return ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        TbRc rc = profiles.fetch(change, profile);
        profile.description = *description;
        profile.version++;
        if (!rc) rc = profiles.replace(change, profile);
        change.tell(CC_PROFILE_UPDATED, cmd.name, profile.name);
        return ccReply(cmd, rc, profile.name);
    });
}

static AdmRc copyProfile(AdmCmdDesc& cmd)
{
    Profile profile;
    std::string from, to;
    if (const AdmRc rc = admOperands(cmd, 2, {aProfile(from), aProfile(to)})) return rc;
    for (const std::string& name : {from, to})
        if (const AdmRc rc = ccCheckProfile(cmd, name)) return rc;
    if (!admIsObjectName(to, ccLongestProfile)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, to);
    return ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        std::vector<ProfileObject> objects;
        profile.name = from;
        if (const TbRc rc = profiles.fetch(change, profile)) return ccReply(cmd, rc, from);
        profile.name = to;
        profile.version = Profile().version;
        TbRc rc = profiles.insert(change, profile);
        if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, CC_PROFILE_EXISTS, to);
        if (!rc) rc = profileObjects.list(change, objects, ccLocalServer, from);
        for (const ProfileObject& object : objects)
            if (!rc) rc = ccAddObject(change, {ccLocalServer, to, object.type, object.name, 1});
        change.tell(CC_PROFILE_COPIED, cmd.name, from, to);
        return ccReply(cmd, rc, to);
    });
}

static AdmRc deleteProfile(AdmCmdDesc& cmd)
{
    Profile profile;
    bool isForced = false;
    if (const AdmRc rc = admOperands(cmd, 1, {aProfile(profile.name)}, {{"FORCE", aYesNo(isForced)}})) return rc;
    return ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        bool isWanted = false;
        if (const TbRc rc = profiles.fetch(change, profile)) return ccReply(cmd, rc, profile.name);
        TbRc rc;
        for (const Subscription& row : subscriptions.scan(change, rc, ccLocalServer))
            isWanted = isWanted || row.profile == profile.name;
        if (isWanted && !isForced)
            return admRefuse(cmd, RC_INVALIDUSE, CC_DEL_PROFILE_SUBSCRIPTION_EXISTS, profile.name);
        if (profile.isLocked()) return admRefuse(cmd, RC_INVALIDUSE, CC_PROFILE_IS_LOCKED, profile.name);
        if (!rc) rc = ccDeleteProfile(change, ccLocalServer, profile.name);
        change.tell(CC_PROFILE_DELETED, cmd.name, profile.name);
        return ccReply(cmd, rc, profile.name);
    });
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

static AdmRc setLocks(const AdmCmdDesc& cmd, const std::string& pattern, std::optional<int> minutes)
{
    return ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        const AdmNames wanted = admNames(pattern);
        std::vector<Profile> all;
        bool isAny = false;
        TbRc rc = profiles.list(change, all, ccLocalServer);
        for (Profile& profile : all) {
            if (rc || !wanted.fits(profile.name)) continue;
            const Date until = !minutes   ? Date()
                               : *minutes ? addSeconds(localDate(), std::int64_t{*minutes} * 60)
                                          : foreverDate;
            isAny = true;
            if (minutes && until < profile.lockedUntil) {
                const std::int64_t left = secondsFromTo(localDate(), profile.lockedUntil) / 60 + 1;
                if (profile.lockedUntil == foreverDate)
                    change.tell(CC_PROFILE_LOCKED_FOREVER, cmd.name, profile.name);
                else
                    change.tell(CC_PROFILE_ALREADY_LOCKED, cmd.name, profile.name, left);
                continue;
            }
            profile.lockedUntil = until;
            profile.version++;
            rc = profiles.replace(change, profile);
            change.tell(minutes ? CC_PROFILE_LOCKED : CC_PROFILE_UNLOCKED, cmd.name, profile.name);
        }
        return ccReply(cmd, rc || isAny ? rc : tbNotFound, pattern);
    });
}

static AdmRc lockProfile(AdmCmdDesc& cmd)
{
    static constexpr int most = 10'000;
    std::string pattern, typed = "60";
    std::uint64_t minutes = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(pattern), aText(typed, SIZE_MAX)})) return rc;
    if (typed.size() > 5 || !admTakeNumber(typed, 0, most, minutes))
        return admRefuse(cmd, RC_SYNTAX, CC_INV_LOCK_TIMEOUT, 0, most);
    return setLocks(cmd, pattern, static_cast<int>(minutes));
}

static AdmRc unlockProfile(AdmCmdDesc& cmd)
{
    std::string pattern;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(pattern)})) return rc;
    return setLocks(cmd, pattern, std::nullopt);
}

// ---- Contents of profiles ------------------------------------------------------------------------------------------

namespace
{
struct TypeRow {
    CcType type;
    const char* keyword;
    Message<Text, Text> noMatch, all;
    Message<Text, Text, Text> added;
    Message<Text, Text> noneAdded, noneRemoved, allRemoved;
    Message<Text, Text, Text> removed;
};
using Lists = std::vector<std::vector<std::string>>; // one list for each object type
} // namespace

static constexpr TypeRow types[] = {
    {CcType::administrator, "ADMINS", CC_ADMIN_ASSOC_NO_MATCH, CC_ADMIN_ASSOC_ALL, CC_ADMIN_ASSOC,
     CC_ADMIN_ASSOC_NONE_ADDED, CC_ADMIN_DISASSOC_NO_MATCH, CC_ADMIN_DISASSOC_ALL, CC_ADMIN_DISASSOC},
    {CcType::domain, "DOMAINS", CC_DOMAIN_ASSOC_NO_MATCH, CC_DOMAIN_ASSOC_ALL, CC_DOMAIN_ASSOC,
     CC_DOMAIN_ASSOC_NONE_ADDED, CC_DOMAIN_DISASSOC_NO_MATCH, CC_DOMAIN_DISASSOC_ALL, CC_DOMAIN_DISASSOC},
    {CcType::adminSchedule, "ADSCHEDS", CC_ADMIN_SCHED_ASSOC_NO_MATCH, CC_ADMIN_SCHED_ASSOC_ALL, CC_ADMIN_SCHED_ASSOC,
     CC_ADMIN_SCHED_ASSOC_NONE_ADDED, CC_ADMIN_SCHED_DISASSOC_NO_MATCH, CC_ADMIN_SCHED_DISASSOC_ALL,
     CC_ADMIN_SCHED_DISASSOC},
    {CcType::script, "SCRIPTS", CC_SCRIPT_ASSOC_NO_MATCH, CC_SCRIPT_ASSOC_ALL, CC_SCRIPT_ASSOC,
     CC_SCRIPT_ASSOC_NONE_ADDED, CC_SCRIPT_DISASSOC_NO_MATCH, CC_SCRIPT_DISASSOC_ALL, CC_SCRIPT_DISASSOC},
    {CcType::optionSet, "CLOPTSETS", CC_OPTIONSET_ASSOC_NO_MATCH, CC_OPTIONSET_ASSOC_ALL, CC_OPTIONSET_ASSOC,
     CC_OPTIONSET_ASSOC_NONE_ADDED, CC_OPTIONSET_DISASSOC_NO_MATCH, CC_OPTIONSET_DISASSOC_ALL, CC_OPTIONSET_DISASSOC},
    {CcType::server, "SERVERS", CC_SERVER_ASSOC_NO_MATCH, CC_SERVER_ASSOC_ALL, CC_SERVER_ASSOC,
     CC_SERVER_ASSOC_NONE_ADDED, CC_SERVER_DISASSOC_NO_MATCH, CC_SERVER_DISASSOC_ALL, CC_SERVER_DISASSOC},
    {CcType::serverGroup, "SERVERGROUPS", CC_SRVGROUP_ASSOC_NO_MATCH, CC_SRVGROUP_ASSOC_ALL, CC_SRVGROUP_ASSOC,
     CC_SRVGROUP_ASSOC_NONE_ADDED, CC_SRVGROUP_DISASSOC_NO_MATCH, CC_SRVGROUP_DISASSOC_ALL, CC_SRVGROUP_DISASSOC}};

static AdmRc readLists(AdmCmdDesc& cmd, std::string& profile, Lists& lists)
{
    std::vector<AdmKeyword> keywords;
    lists.resize(std::size(types));
    for (std::size_t i = 0; i < std::size(types); i++) keywords.push_back({types[i].keyword, aPatternList(lists[i])});
    if (const AdmRc rc = admOperands(cmd, 1, {aProfile(profile)}, keywords)) return rc;
    if (const AdmRc rc = ccCheckProfile(cmd, profile)) return rc;
    const bool isEmpty = std::all_of(lists.begin(), lists.end(), [](const auto& list) { return list.empty(); });
    return isEmpty ? admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG) : RC_OK;
}

static bool meansAll(const std::vector<std::string>& items)
{
    return std::find(items.begin(), items.end(), "*") != items.end();
}

// Adds the object to the profile.
static TbRc addOne(TmTxnDesc* txn, const std::string& profile, CcType type, const std::string& name, bool& isNew)
{
    ProfileObject object{ccLocalServer, profile, type, name};
    const TbRc missing = profileObjects.fetch(txn, object);
    isNew = missing == tbNotFound;
    if (!isNew) return missing;
    const TbRc rc = ccBumpProfileVersion(txn, profile, object.version);
    return rc ? rc : ccAddObject(txn, object);
}

static AdmRc associate(const AdmCmdDesc& cmd, AdmChange& change, const std::string& profile, const TypeRow& row,
                       const std::vector<std::string>& items)
{
    const AdmNames wanted = admNames(items);
    const bool areAll = meansAll(items);
    std::vector<std::string> names;
    if (const TbRc rc = ccListExisting(change, row.type, names)) return admReply(cmd, admAnswerOfTable(rc));
    std::erase_if(names, [&](const std::string& name) { return !wanted.fits(name); });
    if (names.empty() && !areAll) return admRefuse(cmd, RC_SYNTAX, row.noMatch, profile);
    bool isAny = false;
    if (areAll) names.insert(names.begin(), ccAllObjects);
    for (const std::string& name : names) {
        bool isNew = false;
        if (const TbRc rc = addOne(change, profile, row.type, name, isNew)) return ccReply(cmd, rc, profile);
        isAny = isAny || isNew;
        if (!isNew) continue;
        if (name == ccAllObjects)
            change.tell(row.all, cmd.name, profile);
        else if (!areAll)
            change.tell(row.added, cmd.name, name, profile);
    }
    if (!isAny) change.tell(row.noneAdded, cmd.name, profile);
    return RC_OK;
}

static AdmRc defineAssociation(AdmCmdDesc& cmd)
{
    Lists lists;
    Profile profile;
    if (const AdmRc rc = readLists(cmd, profile.name, lists)) return rc;
    return ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        if (const TbRc rc = profiles.fetch(change, profile)) return ccReply(cmd, rc, profile.name);
        for (std::size_t i = 0; i < lists.size(); i++)
            if (!lists[i].empty())
                if (const AdmRc rc = associate(cmd, change, profile.name, types[i], lists[i])) return rc;
        return RC_OK;
    });
}

// Removes objects of one type from the profile. A profile with all objects of the type ("*") can only lose them all.
static AdmRc dissociate(const AdmCmdDesc& cmd, AdmChange& change, const std::string& profile, const TypeRow& row,
                        const std::vector<std::string>& items)
{
    const AdmNames wanted = admNames(items);
    const bool areAll = meansAll(items);
    std::vector<ProfileObject> objects;
    if (const TbRc rc = profileObjects.list(change, objects, ccLocalServer, profile)) return ccReply(cmd, rc, profile);
    std::erase_if(objects, [&](const ProfileObject& one) { return one.type != row.type; });
    const bool hasAll =
        std::any_of(objects.begin(), objects.end(), [](const ProfileObject& one) { return one.name == ccAllObjects; });
    std::erase_if(objects, [&](const ProfileObject& one) { return !areAll && (hasAll || !wanted.fits(one.name)); });
    if (objects.empty()) return admRefuse(cmd, RC_SYNTAX, row.noneRemoved, profile);
    std::uint64_t version = 0;
    for (const ProfileObject& object : objects) {
        if (const TbRc rc = ccRemoveObject(change, object)) return ccReply(cmd, rc, profile);
        if (!areAll) change.tell(row.removed, cmd.name, object.name, profile);
    }
    if (areAll) change.tell(row.allRemoved, cmd.name, profile);
    return ccReply(cmd, ccBumpProfileVersion(change, profile, version), profile);
}

static AdmRc deleteAssociation(AdmCmdDesc& cmd)
{
    Lists lists;
    Profile profile;
    if (const AdmRc rc = readLists(cmd, profile.name, lists)) return rc;
    if (const AdmRc rc = admConfirm(cmd, CC_DEL_PROFASSOC_CONF, profile.name)) return rc;
    return ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        if (const TbRc rc = profiles.fetch(change, profile)) return ccReply(cmd, rc, profile.name);
        for (std::size_t i = 0; i < lists.size(); i++)
            if (!lists[i].empty())
                if (const AdmRc rc = dissociate(cmd, change, profile.name, types[i], lists[i])) return rc;
        return RC_OK;
    });
}

// ---- QUERY ---------------------------------------------------------------------------------------------------------

Cell ccProfilesOf(CcType type, const std::string& name)
{
    std::vector<std::string> managing;
    TmTxn txn(HERE);
    return ccManagingProfiles(txn, type, name, managing) == tbOk ? admNameList(managing) : Cell();
}

namespace
{
struct Shown : CcRemoteProfile {
    std::string manager{};
};
using S = const Shown&;
} // namespace

template <CcType type> static Cell objectsOf(S profile)
{
    std::vector<std::string> names;
    for (const auto& [its, name] : profile.objects) {
        if (its != type) continue;
        if (name == ccAllObjects) return RESP_ALL_OBJECTS;
        names.push_back(name);
    }
    return admNameList(names);
}

static constexpr AdmColumn<Shown> columns[] = {
    {{HD_CONFIGMGR_NAME, 15}, inAll, [](S s) -> Cell { return s.manager; }},
    {{HD_PROFILE_NAME, 15}, inAll, [](S s) -> Cell { return s.name; }},
    {{HD_ID_LOCK_STATE, 3}, inAll, [](S s) { return admYesNo(s.isLocked); }},
    {{HD_DESCR, 20}, inLong, [](S s) { return admTextOrNone(s.description); }},
    {{HD_SQL_ADMINS, 15}, inLong, objectsOf<CcType::administrator>},
    {{HD_SQL_DOMAINS, 15}, inLong, objectsOf<CcType::domain>},
    {{HD_SQL_ASCH, 15}, inLong, objectsOf<CcType::adminSchedule>},
    {{HD_SQL_SCRIPTS, 15}, inLong, objectsOf<CcType::script>},
    {{HD_SQL_CLOPTSET, 25}, inLong, objectsOf<CcType::optionSet>},
    {{HD_SERVERS, 15}, inLong, objectsOf<CcType::server>},
    {{HD_SQL_SERVERGROUP, 15}, inLong, objectsOf<CcType::serverGroup>}};

static TbRc findHere(TmTxnDesc* txn, const std::string& manager, std::vector<CcRemoteProfile>& found)
{
    std::vector<Profile> all;
    TbRc rc = profiles.list(txn, all, manager);
    for (const Profile& profile : all) {
        std::vector<ProfileObject> objects;
        if (!rc) rc = profileObjects.list(txn, objects, manager, profile.name);
        CcRemoteProfile& one =
            found.emplace_back(CcRemoteProfile{profile.name, profile.description, profile.isLocked()});
        for (const ProfileObject& object : objects)
            if (!object.hasLeft()) one.objects.emplace_back(object.type, object.name);
    }
    return rc;
}

static AdmRc findThere(const AdmCmdDesc& cmd, const std::string& manager, std::vector<CcRemoteProfile>& found)
{
    const ServRc rc = ccQueryRemote(manager, true, found, cmd.out);
    if (!rc) return RC_OK;
    return rc == ccNoManager ? admRefuse(cmd, RC_INVALIDUSE, CC_SERVER_NOT_CONFIGMGR, manager)
                             : admRefuse(cmd, RC_NOTAVAILABLE, CC_SERVER_TO_SERVER_COMM_ERROR, manager);
}

static AdmRc queryProfile(AdmCmdDesc& cmd)
{
    std::string pattern = "*", server;
    AdmFormat format = AdmFormat::standard;
    bool isLocal = true;
    if (const AdmRc rc = admOperands(
            cmd, 0, {aPattern(pattern)},
            {{"SERVER", aPattern(server)}, {"FORMAT", aShortFormat(format)}, {"USELOCAL", aYesNo(isLocal)}}))
        return rc;
    if (const AdmRc rc = ccCheckProfile(cmd, pattern)) return rc;
    const std::string self = admGetServerName();
    const AdmNames wanted = admNames(pattern);
    std::vector<CcRemoteProfile> found;
    CcRole role;
    {
        TmTxn txn(HERE);
        if (ccReadRole(txn, role) != tbOk) return admReply(cmd, admInternal);
        if (server.empty()) server = role.isManager ? self : role.manager;
        if (server.empty()) return admRefuse(cmd, RC_SYNTAX, CC_INV_NOTCC_ARG, "SERVER");
        const bool isOwn = role.isManager && server == self;
        if (isOwn || (isLocal && server == role.manager))
            if (findHere(txn, isOwn ? ccLocalServer : server, found) != tbOk) return admReply(cmd, admInternal);
    }
    std::erase_if(found, [&wanted](const CcRemoteProfile& one) { return !wanted.fits(one.name); });
    if (found.empty() && server != self)
        if (const AdmRc rc = findThere(cmd, server, found)) return rc;
    AdmTable<Shown> table(cmd, columns, format);
    for (CcRemoteProfile& profile : found)
        if (wanted.fits(profile.name) && !table.put({std::move(profile), server})) break;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"DEFINE PROFILE", defineProfile},
                                  {"UPDATE PROFILE", updateProfile},
                                  {"COPY PROFILE", copyProfile},
                                  {"DELETE PROFILE", deleteProfile},
                                  {"LOCK PROFILE", lockProfile},
                                  {"UNLOCK PROFILE", unlockProfile},
                                  {"QUERY PROFILE", queryProfile},
                                  {"DEFINE PROFASSOCIATION", defineAssociation},
                                  {"DELETE PROFASSOCIATION", deleteAssociation}};
