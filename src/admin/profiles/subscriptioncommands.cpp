// Commands on subscriptions and on the server's role as configuration manager, and the SQL tables of profiles.
#include "accounts/settings.h"
#include "admin/admquery.h"
#include "admin/profiles/profiles.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "messages/schedule.h"
#include "output/format.h"
#include "output/stream.h"
#include "profiles/ccobjects.h"
#include "profiles/ccrefresh.h"

// Lets a server take up or lay down the role of configuration manager, subscribe to another
// manager's profiles, and list subscriptions for commands and for SQL. A row in subscriptions ties
// a manager, a subscriber and a profile together, with ccLocalServer standing for this server on
// either side. The role from ccReadRole decides which commands are allowed: a manager deals with
// its subscribers, a managed server with its one manager. Checks that a change depends on are made
// under the lock on the profiles, while asking the manager comes before that lock, and refreshes
// and notices are started after the change has succeeded.
static constexpr std::size_t longestServer = 64;

// ---- Settings ------------------------------------------------------------------------------------------------------

// Defines the profile that managed servers get with their first subscription.
static TbRc makeDefaultProfile(TmTxnDesc* txn)
{
    Profile profile{.name = ccDefaultProfile};
    // From here on rc carries the first failure: later steps test it and do nothing, so the loops
    // may run on harmlessly and the caller gets the original code.
    TbRc rc = profiles.insert(txn, profile);
    for (const CcType type : {CcType::server, CcType::serverGroup}) {
        // The list starts with ccAllObjects, so that the profile holds an entry for all objects of
        // the type beside the entries for single names. listObjects leaves the single ones out
        // again when it finds the general one.
        std::vector<std::string> names{ccAllObjects};
        if (!rc) rc = ccListExisting(txn, type, names);
        for (const std::string& name : names) {
            ProfileObject object{ccLocalServer, profile.name, type, name};
            // The profile gets a new version for each object, and the object takes that version
            // before it is stored. Adding first and raising the version later would store the
            // object with a version that is not the profile's.
            if (!rc) rc = ccBumpProfileVersion(txn, profile.name, object.version);
            if (!rc) rc = ccAddObject(txn, object);
        }
    }
    return rc;
}

// Clears the way for laying down the role. The server must not own profiles any more, so they have
// to be deleted first; the rows of its subscribers are then removed here. It works in the
// transaction of setManager, so the rows and the role change together or not at all.
static AdmRc endManager(const AdmCmdDesc& cmd, TmTxnDesc* txn)
{
    std::vector<Profile> all;
    if (const TbRc rc = profiles.list(txn, all, ccLocalServer)) return admReply(cmd, admAnswerOfTable(rc));
    if (!all.empty()) return admRefuse(cmd, RC_INVALIDUSE, CC_SET_CONFIGMAN_PROFILES_EXISTS);
    return admReply(cmd, admAnswerOfTable(subscriptions.removeAll(txn, ccLocalServer)));
}

static AdmRc setManager(AdmCmdDesc& cmd)
{
    bool isOn = false;
    if (const AdmRc rc = admOperands(cmd, 1, {aWord<bool>(isOn, {{"ON", 2, true}, {"OFF", 2, false}})})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        CcRole role;
        const char* const word = isOn ? "ON" : "OFF";
        // The lock comes before the role is read. Otherwise another session could subscribe this
        // server or switch the role between the checks below and the writing of the settings.
        if (ccLockUniverse(change, LockMode::exclusive) != lockGranted) return admReply(cmd, admLockConflict);
        if (const TbRc rc = ccReadRole(change, role)) return admReply(cmd, admAnswerOfTable(rc));
        if (role.isManager == isOn) return admRefuse(cmd, RC_EXISTS, CC_SET_CONFIGMAN_ALREADY, word);
        // A server that is itself managed cannot become a manager; its subscriptions must go
        // first. Together with chooseManager, which refuses subscriptions on a manager, this keeps
        // the two roles apart.
        if (!role.manager.empty()) return admRefuse(cmd, RC_INVALIDUSE, CC_SET_CONFIGMAN_SUBSCRIPTION_EXISTS);
        if (!isOn)
            if (const AdmRc rc = endManager(cmd, change)) return rc;
        TbRc rc = ccWriteSettings(change, [isOn](CcSettings& row) { row.isManager = isOn; });
        // Switching on also creates the default profile, in the same transaction, so a failure
        // here is answered as a failure of the whole command.
        if (!rc && isOn) rc = makeDefaultProfile(change);
        change.tell(CC_SET_CONFIGMAN, cmd.name, word);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

static AdmRc setRefresh(AdmCmdDesc& cmd)
{
    static constexpr int most = 10'000;
    std::string typed;
    std::uint64_t minutes = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(typed, SIZE_MAX)})) return rc;
    // The length is checked as well as the value, because the typed text itself goes into the
    // message. 10000 has five characters and passes, 10001 is over the limit, and 000010 is
    // refused for its six characters although its value would fit.
    if (typed.size() > 5 || !admTakeNumber(typed, 0, most, minutes))
        return admRefuse(cmd, RC_SYNTAX, CC_INV_REFRESH, 0, most);
    const AdmRc rc = admChange(cmd, [&](AdmChange& change) {
        if (ccLockUniverse(change, LockMode::exclusive) != lockGranted) return admReply(cmd, admLockConflict);
        change.tell(CC_SET_CONFIGREF, cmd.name, typed);
        return admReply(cmd, admAnswerOfTable(ccWriteSettings(change, [minutes](CcSettings& row) {
                            row.refreshMinutes = static_cast<std::uint32_t>(minutes);
                        })));
    });
    // The refresh starts after admChange has returned without an error, so it works with the
    // stored settings. An interval of 0 is stored too, but starts no refresh.
    if (!rc && minutes) ccDoRefresh();
    return rc;
}

// ---- Subscriptions of this server ----------------------------------------------------------------------------------

static AdmRc chooseManager(const AdmCmdDesc& cmd, const CcRole& role, std::string& server)
{
    // The argument server is both input and output: if it is empty, it gets the name of the
    // present manager. With HUB as manager, an empty name becomes HUB, HUB is accepted and EDGE is
    // refused, since a server has one manager at a time. Without a manager, EDGE is accepted, but
    // an empty name or this server's own name is not.
    if (role.isManager) return admRefuse(cmd, RC_INVALIDUSE, CC_NOT_MANAGED);
    if (server.empty()) server = role.manager;
    if (server.empty()) return admRefuse(cmd, RC_NOTFOUND, CC_SERVER_NOT_SPECIFIED);
    if (server == admGetServerName()) return admRefuse(cmd, RC_INVALIDUSE, CC_SERVER_INVALID, server);
    if (role.manager.empty() || server == role.manager) return RC_OK;
    return admRefuse(cmd, RC_INVALIDUSE, CC_SERVER_WRONG, server);
}

// Gets the names of the configuration manager's profiles. If the manager does not answer, the profiles known
// from earlier refreshes are used.
static AdmRc listOffers(const AdmCmdDesc& cmd, const CcRole& role, const std::string& server,
                        std::vector<std::string>& names)
{
    std::vector<CcRemoteProfile> offers;
    const ServRc rc = ccQueryRemote(server, false, offers, cmd.out);
    // The names go into the list before the result is checked, so offers that arrived before a
    // failure still count, and the profiles known from earlier are added to them below.
    for (const CcRemoteProfile& one : offers) names.push_back(one.name);
    if (!rc) return RC_OK;
    // This answer is final and does not fall back on the stored profiles: the server is not a
    // configuration manager, so there is nothing to subscribe to.
    if (rc == ccNoManager) return admRefuse(cmd, RC_INVALIDUSE, CC_SERVER_NOT_CONFIGMGR, server);
    // Without a manager there has been no subscription through which profiles could have become
    // known, so a first subscription needs a manager that answers.
    if (role.manager.empty()) return admRefuse(cmd, RC_NOTAVAILABLE, CC_SERVER_TO_SERVER_COMM_ERROR, server);
    TmTxn txn(HERE);
    std::vector<Profile> known;
    if (profiles.list(txn, known, server) != tbOk) return admReply(cmd, admInternal);
    for (const Profile& one : known) names.push_back(one.name);
    return RC_OK;
}

// Works in two stages. The first reads the role without the lock, settles the manager and asks it
// for its profiles; the second checks the role again under the lock and stores the rows. The
// refresh that fetches the objects is started last.
static AdmRc defineSubscription(AdmCmdDesc& cmd)
{
    std::string profile, server;
    std::vector<std::string> offers;
    CcRole role;
    if (const AdmRc rc = admOperands(cmd, 1, {aProfile(profile)}, {{"SERVER", aPattern(server)}})) return rc;
    if (const AdmRc rc = ccCheckProfile(cmd, profile)) return rc;
    if (server.size() > longestServer) return admRefuse(cmd, RC_SYNTAX, CC_MAX_SERVERNAME_EXCEEDED, longestServer);
    // This reading of the role serves only to find the manager to ask. It may be out of date by
    // the time the lock is held, and so it is not used for the change itself.
    if (ccReadRole(TmTxn(HERE), role) != tbOk) return admReply(cmd, admInternal);
    if (const AdmRc rc = chooseManager(cmd, role, server)) return rc;
    if (const AdmRc rc = listOffers(cmd, role, server, offers)) return rc; // may take long, so it comes before the lock
    const auto isOffered = [&offers](const std::string& name) {
        return std::find(offers.begin(), offers.end(), name) != offers.end();
    };
    if (!isOffered(profile)) return admRefuse(cmd, RC_NOTFOUND, CC_PROFILE_NOT_FOUND, profile);
    const AdmRc rc = ccChange(cmd, false, [&](AdmChange& change, const CcRole& now) {
        // By now server is filled in, so this call only checks it against the role under the lock.
        // It catches another session that has meanwhile subscribed to a different manager or made
        // this server a manager.
        if (const AdmRc wrong = chooseManager(cmd, now, server)) return wrong;
        TbRc failed = subscriptions.insert(change, {server, ccLocalServer, profile});
        if (failed == tbExists) return admRefuse(cmd, RC_EXISTS, CC_SUBSCRIPTION_EXISTS, profile);
        // A first subscription brings the manager's default profile with it, if that is offered.
        // Subscribing to P1 without a manager stores two rows, P1 and the default profile;
        // subscribing to P2 afterwards stores one. The test uses the role as it was before the
        // first insert.
        if (!failed && now.manager.empty() && profile != ccDefaultProfile && isOffered(ccDefaultProfile))
            failed = subscriptions.insert(change, {server, ccLocalServer, ccDefaultProfile});
        change.tell(CC_SUBSCRIPTION_DEFINED, cmd.name, profile);
        return ccReply(cmd, failed, profile);
    });
    if (!rc) ccDoRefresh();
    return rc;
}

// Lists the profile's objects. The subscription's version is set back, so that the next refresh can restore the
// objects if some deletions fail.
static TbRc beginDiscard(const std::string& profile, std::vector<ProfileObject>& objects)
{
    TmTxn txn(HERE);
    CcRole role;
    if (ccLockUniverse(txn, LockMode::exclusive) != lockGranted) return tbInUse;
    TbRc rc = ccReadRole(txn, role);
    Subscription mine{role.manager, ccLocalServer, profile};
    if (!rc) rc = subscriptions.fetch(txn, mine);
    mine.version = 0;
    if (!rc) rc = subscriptions.replace(txn, mine);
    if (!rc) rc = profileObjects.list(txn, objects, role.manager, profile);
    // The transaction must end successfully before discard() deletes anything, since the version
    // set back has to be on record by then. A failing end is reported as tbInUse.
    return rc ? rc : txn.end() == tmOk ? tbOk : tbInUse;
}

// Drops the objects one by one, outside the transaction of beginDiscard. A subscription that does
// not exist is no error here: the list is then empty, and deleteSubscription gives the message
// when it fails to remove the row.
static AdmRc discard(const AdmCmdDesc& cmd, const std::string& profile)
{
    std::vector<ProfileObject> objects;
    const TbRc rc = beginDiscard(profile, objects);
    if (rc && rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
    bool areAllGone = true;
    // The entry for ccAllObjects is a mark and not an object, so it is passed over. The &= calls
    // ccDropObject for the remaining objects even after one has failed, so one object in use does
    // not keep the others.
    for (const ProfileObject& object : objects)
        if (object.name != ccAllObjects) areAllGone &= ccDropObject(cmd.out, object, CcDeletion::discarded);
    return areAllGone ? RC_OK : admRefuse(cmd, RC_INUSE, CC_SUBSCR_DISCARD_FAILED, profile);
}

// Removes one subscription, on request with its objects. If an object cannot be dropped, the
// command stops before the row is removed, so the subscription stays and a later refresh can bring
// the objects back.
static AdmRc deleteSubscription(AdmCmdDesc& cmd)
{
    std::string profile;
    bool discards = false;
    if (const AdmRc rc = admOperands(cmd, 1, {aProfile(profile)}, {{"DISCARDOBJECTS", aYesNo(discards)}})) return rc;
    std::optional<CcRefreshPause> pause;
    if (discards) {
        // The pause begins before discard() and lasts beyond the removal of the row. A refresh
        // between the two would find the version set back and restore the objects just dropped.
        pause.emplace();
        if (const AdmRc rc = discard(cmd, profile)) return rc;
    }
    const AdmRc rc = ccChange(cmd, false, [&](AdmChange& change, const CcRole& role) {
        TbRc failed = subscriptions.remove(change, {role.manager, ccLocalServer, profile});
        if (failed == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, CC_SUBSCRIPTION_NOT_FOUND, profile);
        CcRole now;
        // The role is read a second time, after the removal, because an empty manager now shows
        // that this was the last subscription. The older role still has the manager's name, which
        // the clean-up below needs.
        if (!failed) failed = ccReadRole(change, now);
        std::vector<Profile> known;
        // Only with the last subscription gone are the former manager's profiles listed and
        // deleted. As long as another subscription remains, known stays empty and the loop does
        // nothing.
        if (!failed && now.manager.empty()) failed = profiles.list(change, known, role.manager);
        for (const Profile& one : known)
            if (!failed) failed = ccDeleteProfile(change, role.manager, one.name);
        // Without a manager the time of the last refresh means nothing, and it would otherwise be
        // taken for that of the next manager.
        if (!failed && now.manager.empty())
            failed = ccWriteSettings(change, [](CcSettings& row) { row.lastRefresh = {}; });
        change.tell(CC_SUBSCRIPTION_DELETED, cmd.name, profile);
        return ccReply(cmd, failed, profile);
    });
    if (!rc) ccDoRefresh();
    return rc;
}

// ---- Subscribers of this server ------------------------------------------------------------------------------------

static AdmRc deleteSubscriber(AdmCmdDesc& cmd)
{
    std::string server;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(server)})) return rc;
    if (!admIsObjectName(server, longestServer)) return admRefuse(cmd, RC_SYNTAX, ADM_VVOLS_INV_SERVER_NAME, server);
    return ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        std::vector<Subscription> rows;
        // A subscriber has one row for each profile, and all of them are removed in this one
        // change. If one removal fails, the rest are skipped and the error is the answer.
        TbRc rc = subscriptions.list(change, rows, ccLocalServer, server);
        if (!rc && rows.empty()) return admRefuse(cmd, RC_NOTFOUND, CC_SUBSCRIBER_NOT_FOUND, server);
        for (const Subscription& row : rows)
            if (!rc) rc = subscriptions.remove(change, row);
        change.tell(CC_SUBSCRIBER_DELETED, cmd.name, server);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

// Collects the servers under the lock and sends the notices after it is released, so slow
// connections do not hold up other work on profiles.
static AdmRc notifySubscribers(AdmCmdDesc& cmd)
{
    std::string profile;
    std::vector<std::string> servers;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"PROFILE", aProfile(profile)}})) return rc;
    if (const AdmRc rc = ccCheckProfile(cmd, profile)) return rc;
    const AdmRc rc = ccChange(cmd, true, [&](AdmChange& change, const CcRole&) {
        std::vector<Subscription> rows;
        // No profile means all of them. The empty name was let through by ccCheckProfile and is
        // turned into a pattern here.
        const AdmNames wanted = admNames(profile.empty() ? "*" : profile);
        if (const TbRc failed = subscriptions.list(change, rows, ccLocalServer)) return ccReply(cmd, failed, profile);
        for (const Subscription& row : rows)
            if (wanted.fits(row.profile) && (servers.empty() || servers.back() != row.subscriber))
                servers.push_back(row.subscriber);
        return servers.empty() ? admRefuse(cmd, RC_NOTFOUND, CC_NO_SUBSCRIPTION) : RC_OK;
    });
    if (rc) return rc;
    ccDoNotify(servers);
    // This says only that the sending has started; the command does not report which servers were
    // reached.
    return admTell(cmd, RC_OK, CC_START_NOTIFY, cmd.name);
}

// ---- Queries -------------------------------------------------------------------------------------------------------

namespace
{
// A subscription with what is needed to judge whether it is up to date. The queries and the SQL
// table both work on this type, filled by listShown.
struct Shown : Subscription {
    std::optional<std::uint64_t> offered{}; // the profile's present version, if this server offers it
};
using S = const Shown&;
} // namespace

static std::string nameOf(const std::string& stored) { return stored == ccLocalServer ? admGetServerName() : stored; }

// The cell stays empty if the present version is not known. If the profile is at version 7, a
// subscriber at 7 gives yes, one at 5 gives no, and one at 9 gives uncertain, because it is ahead
// of the manager. The SQL column IS_CURRENT repeats this rule and must change with it.
static Cell isCurrent(S row)
{
    if (!row.offered) return Cell();
    return row.version == *row.offered ? RESP_YES : row.version < *row.offered ? RESP_NO : RESP_UNCERTAIN;
}

static Cell updated(S row) { return row.updated.isNone() ? Cell() : Cell(row.updated); }

static constexpr AdmColumn<Shown> ownColumns[] = {
    {{HD_CONFIGMGR_NAME, 15}, inAll, [](S s) -> Cell { return s.manager; }},
    {{HD_PROFILE_NAME, 15}, inAll, [](S s) -> Cell { return s.profile; }},
    {{HD_SQL_LAST_UPDDATE, 20}, inAll, updated}};
static constexpr AdmColumn<Shown> subscriberColumns[] = {
    {{HD_SUBSCRIBER, 15}, inAll, [](S s) -> Cell { return s.subscriber; }},
    {{HD_PROFILE_NAME, 15}, inAll, [](S s) -> Cell { return s.profile; }},
    {{HD_ISCURRENT, 12}, inAll, isCurrent},
    {{HD_SQL_LAST_UPDDATE, 20}, inAll, updated}};

// Lists rows from the side that the role prescribes: a manager sees its subscribers, a managed
// server its own subscriptions. Only a manager can compare versions, so on a managed server, or
// when the profile is missing, offered stays empty.
static TbRc listShown(TmTxnDesc* txn, std::vector<Shown>& found)
{
    std::vector<Subscription> rows;
    CcRole role;
    TbRc rc = ccReadRole(txn, role);
    if (!rc) rc = subscriptions.list(txn, rows, role.isManager ? ccLocalServer : role.manager);
    for (const Subscription& row : rows) {
        Profile profile{.name = row.profile};
        const TbRc missing = role.isManager ? profiles.fetch(txn, profile) : tbNotFound;
        found.push_back({row, missing ? std::nullopt : std::optional(profile.version)});
    }
    return rc;
}

// Shared by both queries. The role is checked first, so that a manager is not shown an empty list
// of its own subscriptions, nor a managed server one of subscribers. Role and rows are read in the
// same transaction.
static AdmRc show(const AdmCmdDesc& cmd, bool asManager, const AdmNames& servers, const AdmNames& names)
{
    std::vector<Shown> found;
    CcRole role;
    TmTxn txn(HERE);
    if (ccReadRole(txn, role) != tbOk) return admReply(cmd, admInternal);
    if (asManager && !role.isManager) return admRefuse(cmd, RC_INVALIDUSE, CC_NOT_CONFIGMGR);
    if (!asManager && role.isManager) return admRefuse(cmd, RC_INVALIDUSE, CC_NOT_MANAGED);
    if (listShown(txn, found) != tbOk) return admReply(cmd, admInternal);
    AdmTable<Shown> table(cmd, asManager ? std::span<const AdmColumn<Shown>>(subscriberColumns) : ownColumns,
                          AdmFormat::standard);
    // The server names are looked at only for a manager, which is why querySubscription can pass
    // an empty set. The loop ends early when the table takes no more rows.
    for (S row : found)
        if ((!asManager || servers.fits(row.subscriber)) && names.fits(row.profile) && !table.put(row)) break;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc querySubscription(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)})) return rc;
    if (const AdmRc rc = ccCheckProfile(cmd, pattern)) return rc;
    return show(cmd, false, {}, admNames(pattern));
}

static AdmRc querySubscriber(AdmCmdDesc& cmd)
{
    std::string server = "*", pattern = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(server)}, {{"PROFILE", aPattern(pattern)}})) return rc;
    if (const AdmRc rc = ccCheckProfile(cmd, pattern)) return rc;
    if (server.size() > longestServer) return admRefuse(cmd, RC_SYNTAX, CC_MAX_SERVERNAME_EXCEEDED, longestServer);
    return show(cmd, true, admNames(server), admNames(pattern));
}

static AdmRc showRole(AdmCmdDesc& cmd)
{
    CcRole role;
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    TmTxn txn(HERE);
    if (ccReadRole(txn, role) != tbOk) return admReply(cmd, admInternal);
    outPrintf(cmd.out, "Configuration manager: %s~Managed by: %s~Refresh: every %u minutes, last at %s~",
              role.isManager ? "yes" : "no", role.manager.empty() ? "nobody" : role.manager.c_str(),
              role.refreshMinutes, dateTimeStr(role.lastRefresh).c_str());
    return RC_OK;
}

static const AdmCommands commands{{"SHOW CCVARS", showRole},
                                  {"SET CONFIGMANAGER", setManager},
                                  {"SET CONFIGREFRESH", setRefresh},
                                  {"DEFINE SUBSCRIPTION", defineSubscription},
                                  {"DELETE SUBSCRIPTION", deleteSubscription},
                                  {"DELETE SUBSCRIBER", deleteSubscriber},
                                  {"NOTIFY SUBSCRIBERS", notifySubscribers},
                                  {"QUERY SUBSCRIPTION", querySubscription},
                                  {"QUERY SUBSCRIBER", querySubscriber}};

// ---- SQL -----------------------------------------------------------------------------------------------------------

static TbRc listProfiles(TmTxnDesc* txn, std::vector<Profile>& found) { return profiles.list(txn, found); }

static TbRc listObjects(TmTxnDesc* txn, std::vector<ProfileObject>& found) // omits objects that ccAllObjects includes
{
    TbRc rc;
    for (const ProfileObject& row : profileObjects.scan(txn, rc)) {
        // Compares with the last row kept, which works because an omitted row is not pushed. This
        // needs the scan to give the ccAllObjects row before the others of the same manager,
        // profile and type. With the rows all, S1, S2 for one type, only the first is kept; the
        // next type starts afresh.
        const bool isMeant = !found.empty() && found.back().name == ccAllObjects && found.back().type == row.type &&
                             found.back().profile == row.profile && found.back().manager == row.manager;
        if (!isMeant) found.push_back(row);
    }
    return rc;
}

// Declares three tables. SUBSCRIPTIONS is filled by listShown and so shows subscribers or own
// subscriptions, depending on the role at the time of the query.
int sqlDeclareProfiles(SqlDb& db)
{
    using P = const Profile&;
    using O = const ProfileObject&;
    static const SqlRecords<Profile> all{"PROFILES",
                                         listProfiles,
                                         {{"CONFIG_MANAGER", [](P p) { return nameOf(p.manager); }},
                                          {"PROFILE_NAME", &Profile::name},
                                          {"LOCKED", [](P p) { return p.isLocked(); }},
                                          {"DESCRIPTION", &Profile::description}}};
    static const SqlRecords<ProfileObject> objects{
        "PROF_ASSOCIATIONS",
        listObjects,
        {{"CONFIG_MANAGER", [](O o) { return nameOf(o.manager); }},
         {"PROFILE_NAME", &ProfileObject::profile},
         {"ASSOC_OBJECT", [](O o) { return SqlOrdinal{static_cast<int>(o.type) - 1}; }},
         {"OBJECT_NAME",
          [](O o) { return o.name == ccAllObjects ? strUpper(outGetMsgText(RESP_ALL_OBJECTS)) : o.name; }}}};
    static const SqlRecords<Shown> subscribed{
        "SUBSCRIPTIONS",
        listShown,
        {{"CONFIG_MANAGER", [](S s) { return nameOf(s.manager); }},
         {"PROFILE_NAME", &Subscription::profile},
         {"SUBSCRIBER", [](S s) { return nameOf(s.subscriber); }},
         {"IS_CURRENT",
          [](S s) {
              // The order gives the stored numbers: no is 0, yes is 1 and uncertain is 2. Moving a
              // name here changes what queries return.
              enum { no, yes, uncertain };
              return !s.offered ? std::nullopt
                                : std::optional(SqlOrdinal{s.version == *s.offered  ? yes
                                                           : s.version < *s.offered ? no
                                                                                    : uncertain});
          }},
         {"LAST_UPDATE", &Subscription::updated}}};
    return sqlDeclareAll(db, all, objects, subscribed);
}
