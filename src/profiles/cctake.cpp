// Refreshes the profiles of a managed server. The new version of a profile is stored last, after all of its objects.
#include <set>

#include "accounts/settings.h"
#include "command/txn.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "profiles/ccexchange.h"
#include "profiles/ccobjects.h"
#include "profiles/ccrefresh.h"
#include "session/verbs/verbs.h"

// Opens a session in which this server presents itself under its own name. ccQueryRemote and
// ccNotifyServer begin with it; a refresh is handed a session that is already open.
ServRc ccOpenSession(const std::string& server, ServerSession& session, OutStreamDesc* out)
{
    return smServOpenSession(
        {.server = server, .mode = OpenMode::configManager, .connectAs = admGetServerName(), .out = out}, session);
}

// ---- One refresh ---------------------------------------------------------------------------------------------------

namespace
{
using Pieces = std::vector<std::vector<std::byte>>; // the messages that describe an object

// run drives one refresh: askFor sends the subscriptions, takeProfile handles one offered profile
// after another, and finish settles what was not offered. Within a profile the order matters:
// objects are stored as they arrive, then come deleteRemovedObjects, apply and confirm. objects,
// left and hasFailed describe the current profile and are reset by takeProfile, while offered and
// isLocked gather over the whole refresh, so an instance serves for one run.
class Refresh
{
public:
    Refresh(SmServSess& server, std::string manager) : server(server), manager(std::move(manager)) {}
    ServRc run();

private:
    ServRc askFor();
    ServRc takeProfile(const Verb& offer);
    ServRc takeObject(const Profile& profile, const Verb& head, bool& isTaken);
    ServRc receivePieces(Pieces& pieces);
    ServRc store(const Profile& profile, CcType type, const std::string& name, Pieces& pieces, bool& isTaken);
    bool needs(TmTxnDesc* txn, const Profile& profile) const;
    ServRc apply(Profile profile, bool isWanted, bool isWhole);
    ServRc deleteRemovedObjects(const Profile& profile);
    ServRc noteLocked(Profile profile);
    ServRc confirm(const Profile& profile, bool isWanted, bool isApplied);
    ServRc finish(const Verb& end);
    Verb next();

    SmServSess& server;
    const std::string manager;
    // Holds locked profiles too, because finish deletes a profile that is missing here and has no
    // subscription.
    std::set<std::string> offered;
    std::set<std::pair<CcType, std::string>> objects; // of the profile that is being received
    std::vector<ProfileObject> left; // objects that the profile no longer has, but that could not be deleted
    // One subscribed profile that is locked at the manager sets this for the rest of the refresh;
    // finish then leaves lastRefresh unchanged.
    bool isLocked = false;
    // While this is set, apply leaves the subscription row alone and takeProfile has the profile
    // confirmed as not applied.
    bool hasFailed = false;
};
} // namespace

// An empty verb means that nothing could be received. The message for it is issued here, so
// callers need only pass the verb on to breakOff.
Verb Refresh::next()
{
    const Verb verb = server.receiveAny();
    if (!verb) outMsgf(CC_RECEIVE_ERROR, manager);
    return verb;
}

// Turns a verb that does not fit into a return code. An empty one becomes servUnreachable without
// a further message; one of the wrong kind is a protocol error and becomes servFailed.
static ServRc breakOff(const Verb& verb)
{
    if (!verb) return servUnreachable;
    outDiagf(HERE, "Protocol Error, server-to-server, verbType=%d.", static_cast<int>(verb.code()));
    return servFailed;
}

ServRc Refresh::askFor()
{
    std::vector<Subscription> wanted;
    // The temporary transaction ends with this condition, so it is not held open while the verbs
    // are sent.
    if (subscriptions.list(TmTxn(HERE), wanted, manager, ccLocalServer) != tbOk) return servFailed;
    VerbBuilder begin(VB_RefConfig), end(VB_EndRefConfig);
    if (!server.send(begin)) return servUnreachable;
    for (const Subscription& row : wanted) {
        using namespace vb::ProfileObject;
        VerbBuilder verb(VB_ProfileObject);
        // The version is the one in the subscription row. It stays old after a failed or
        // incomplete refresh, so the next request names the old version again.
        verb.set(profile, server.toTarget(row.profile)).set(profileVersion, row.version).set(subscribed, 1);
        if (!server.send(verb)) return servUnreachable;
    }
    return server.send(end) ? servOk : servUnreachable;
}

// ---- Objects -------------------------------------------------------------------------------------------------------

// Receives all pieces of an object, so that no lock is held while the server waits for them.
ServRc Refresh::receivePieces(Pieces& pieces)
{
    for (Verb piece = next(); piece.code() != VB_EndAssocObject; piece = next()) {
        // VB_EndRefConfigResp is tested so that a manager that gives up in the middle of an object
        // ends the loop. Other verbs are kept unexamined and judged by kind.take in store.
        if (!piece || piece.code() == VB_EndRefConfigResp) return breakOff(piece);
        pieces.emplace_back(piece.bytes().begin(), piece.bytes().end());
    }
    return servOk;
}

// Both signs count: an error in the answer, or a fate by which the present object stays although
// there was no error. store asks again after its steps, since they can change either one.
static bool isLeftOut(const CcReceived& object, AdmAnswer answer) { return answer || admStays(object.fate); }

// Records the object at once: DELETE SUBSCRIPTION must find it even if the refresh fails later.
static AdmAnswer note(TmTxnDesc* txn, const Profile& profile, const ProfileObject& object)
{
    // tbExists is no error for either insert: the profile may be known from an earlier refresh or
    // from its previous object, and the object may be noted already.
    TbRc rc = profiles.insert(txn, profile);
    if (!rc || rc == tbExists) rc = ccAddObject(txn, object);
    return rc == tbExists ? admOk : admAnswerOfTable(rc);
}

// Replaces one object in a transaction of its own: the old object is removed, the pieces go to the
// kind's take, and the object is noted. txn.end() is reached only if no step left the object out.
// An object that fails still gives servOk, so the refresh goes on with the next one and hasFailed
// remembers it; another return code ends the whole refresh.
ServRc Refresh::store(const Profile& profile, CcType type, const std::string& name, Pieces& pieces, bool& isTaken)
{
    AdmCmdTxn txn;
    if (ccLockUniverse(txn, LockMode::shared) != lockGranted) return servFailed;
    // Asked anew for each object and under the lock, because the subscription can disappear or a
    // pause can begin while pieces arrive. isTaken keeps the value that takeObject gave it, so
    // this case is not counted as a failure.
    if (!needs(txn, profile)) return servOk;
    bool isFrom = false;
    // This has to be asked before note records the object as one of this manager's.
    if (ccIsFromManager(txn, type, name, isFrom) != tbOk) return servFailed;
    const CcDeletion reason = isFrom ? CcDeletion::replacesManaged : CcDeletion::replacesLocal;
    const CcObjectKind& kind = ccObjectKind(type);
    CcReceived object{txn, server, name};
    AdmAnswer answer = kind.remove(txn, name, reason, object.fate);
    for (std::vector<std::byte>& piece : pieces) {
        // This also skips the first piece if the removal has failed or the old object stays.
        if (isLeftOut(object, answer)) break;
        answer = kind.take(object, Verb(piece));
        // admNoRow is treated as a malformed message and ends the refresh; other errors cost just
        // this object.
        if (answer == admNoRow) return breakOff(Verb(piece));
        object.isFirst = false;
    }
    if (kind.end && !isLeftOut(object, answer)) answer = kind.end(object);
    txn.changesDevices = type == CcType::server;
    if (!isLeftOut(object, answer)) answer = note(txn, profile, {manager, profile.name, type, name});
    if (!isLeftOut(object, answer)) answer = admAnswerOfTxn(txn.end());
    // Decided after the commit, which can fail as well. With no error and the fate
    // ccNotReplaceable, isTaken becomes false but hasFailed is not set: the profile is then
    // incomplete, not failed.
    isTaken = !isLeftOut(object, answer);
    // It is no failure if an object must not be replaced.
    hasFailed |= !isTaken && (answer || object.fate != ccNotReplaceable);
    if (answer)
        ccTellFailure(nullptr, answer, name);
    else
        ccTellFate(nullptr, type, reason, object.fate, name);
    return servOk;
}

// Whether the profile's objects are still to be stored.
bool Refresh::needs(TmTxnDesc* txn, const Profile& profile) const
{
    Subscription mine{manager, ccLocalServer, profile.name};
    // Equal versions pass, so a version can be stored again: with a subscription at 4, offers of 4
    // and 5 are stored and an offer of 3 is not. A subscription that cannot be read counts as
    // absent.
    return !ccWasRefreshPaused() && subscriptions.fetch(txn, mine) == tbOk && mine.version <= profile.version;
}

ServRc Refresh::takeObject(const Profile& profile, const Verb& head, bool& isTaken)
{
    const std::uint16_t sent = head[vb::AssocObject::objectType];
    const std::string name = server.fromTarget(head[vb::AssocObject::object]);
    Pieces pieces;
    // The pieces are read before the type is checked. Left unread, those of an unknown type would
    // reach takeProfile, which would break off the refresh.
    if (const ServRc rc = receivePieces(pieces)) return rc;
    // The number sent is an index into ccAllTypes, so this test must come before the accesses
    // below.
    isTaken = sent < std::size(ccAllTypes);
    hasFailed |= !isTaken;
    if (!isTaken) outMsgf(CC_OBJECT_NOT_SUPPORTED);
    if (!isTaken) return servOk;
    // Entered before store and whatever its outcome, because the profile still contains the
    // object. Otherwise deleteRemovedObjects would try to delete the copy that is present here.
    objects.emplace(ccAllTypes[sent], name);
    // An object without pieces is just listed as a member of the profile; nothing is stored and it
    // counts as taken.
    return pieces.empty() ? servOk : store(profile, ccAllTypes[sent], name, pieces, isTaken);
}

// Deletes objects that were removed from the profile, unless another profile contains them.
ServRc Refresh::deleteRemovedObjects(const Profile& profile)
{
    std::vector<ProfileObject> known;
    {
        // The list must be read before apply rebuilds it. The block ends this transaction before
        // the deletions, which are not made part of it.
        TmTxn txn(HERE);
        if (ccLockUniverse(txn, LockMode::shared) != lockGranted) return servFailed;
        if (!needs(txn, profile)) return servOk;
        if (profileObjects.list(txn, known, manager, profile.name) != tbOk) return servFailed;
    }
    // Whatever cannot be deleted goes to left, and apply notes it after it has rebuilt the
    // profile's rows.
    for (const ProfileObject& object : known)
        if (object.name != ccAllObjects && !objects.contains({object.type, object.name}))
            if (!ccDropObject(nullptr, object, CcDeletion::leftProfile)) left.push_back(object);
    return servOk;
}

// ---- Profiles ------------------------------------------------------------------------------------------------------

ServRc Refresh::apply(Profile profile, bool isWanted, bool isWhole)
{
    TmTxn txn(HERE);
    CcRole role;
    if (ccLockUniverse(txn, LockMode::exclusive) != lockGranted || ccReadRole(txn, role) != tbOk) return servFailed;
    if (role.manager != manager) return servOk; // the last subscription has been deleted meanwhile
    if (ccWasRefreshPaused()) return servOk;    // the next refresh takes the profile
    Subscription mine{manager, ccLocalServer, profile.name};
    // For an unwanted profile tbNotFound is set without a read. Its row is still stored below, but
    // no subscription is written.
    TbRc rc = isWanted ? subscriptions.fetch(txn, mine) : tbNotFound;
    if (rc && rc != tbNotFound) return servFailed;
    // The subscription is checked again under the exclusive lock, since it may have changed after
    // takeProfile looked at it.
    isWanted = !rc && mine.version <= profile.version;
    // An incomplete profile keeps the old version: with a subscription at 3 and an offer of 5, the
    // row is stored as 3, and the next askFor sends 3 again.
    if (isWanted && !isWhole) profile.version = mine.version;
    // The old entries have to go first, because below, unlike in note, tbExists is an error.
    // tbNotFound merely means that the profile is new here.
    rc = ccDeleteProfile(txn, manager, profile.name);
    if (!rc || rc == tbNotFound) rc = profiles.insert(txn, profile);
    for (const auto& [type, name] : objects)
        if (!rc) rc = ccAddObject(txn, {manager, profile.name, type, name});
    for (const ProfileObject& object : left)
        if (!rc) rc = ccNoteUndeletedObject(txn, object);
    if (!rc && isWanted && !hasFailed)
        rc = subscriptions.replace(txn, {manager, ccLocalServer, profile.name, profile.version, localDate()});
    return !rc && txn.end() == tmOk ? servOk : servFailed;
}

ServRc Refresh::noteLocked(Profile profile)
{
    TmTxn txn(HERE);
    if (ccLockUniverse(txn, LockMode::exclusive) != lockGranted) return servFailed;
    // The fetch fills this copy from the stored row and the update names lockedUntil, so the
    // values from the offer do not get into the table. A profile that is unknown here needs no
    // mark.
    TbRc rc = profiles.fetch(txn, profile);
    if (rc == tbNotFound) return servOk;
    profile.lockedUntil = foreverDate;
    if (!rc) rc = profiles.update(txn, profile, &Profile::lockedUntil);
    return !rc && txn.end() == tmOk ? servOk : servFailed;
}

ServRc Refresh::confirm(const Profile& profile, bool isWanted, bool isApplied)
{
    using namespace vb::RefConfigConfirm;
    VerbBuilder verb(VB_RefConfigConfirm);
    // The field must be qualified because the parameter of the same name hides it.
    verb.set(vb::RefConfigConfirm::profile, server.toTarget(profile.name)).set(subscribed, isWanted);
    // The status is the reverse of isApplied: 0 if the profile was applied, 1 if not.
    return server.send(verb.set(profileVersion, profile.version).set(status, !isApplied)) ? servOk : servUnreachable;
}

ServRc Refresh::takeProfile(const Verb& offer)
{
    Profile profile{manager, server.fromTarget(offer[vb::ProfileObject::profile]),
                    server.fromTarget(offer[vb::ProfileObject::description]), offer[vb::ProfileObject::profileVersion]};
    bool isSent = offer[vb::ProfileObject::locked] != 1, isWanted = offer[vb::ProfileObject::subscribed] == 1;
    offered.insert(profile.name);
    hasFailed = false;
    objects.clear();
    left.clear();
    if (!isSent) {
        isLocked |= isWanted;
        if (isWanted) outMsgf(CC_REF_PROFILE_IS_LOCKED, profile.name, manager);
        if (const ServRc rc = noteLocked(profile)) return rc;
    }
    if (isWanted) {
        TmTxn txn(HERE);
        Subscription mine{manager, ccLocalServer, profile.name};
        const TbRc rc = subscriptions.fetch(txn, mine);
        if (rc && rc != tbNotFound) return servFailed;
        isWanted = !rc;
        // With a local version of 7 and an offer of 5, the profile is neither applied nor searched
        // for removed objects, and needs turns its objects away for the same reason.
        if (isWanted && mine.version > profile.version) {
            outMsgf(CC_UPLEVEL, profile.name, manager);
            isSent = false;
        }
    }
    bool isWhole = true;
    // Objects are read even if isSent is false, so that the session has reached the end of the
    // profile before confirm answers.
    Verb verb = next();
    for (; verb && verb.code() == VB_AssocObject; verb = next()) {
        bool isTaken = false;
        if (const ServRc rc = takeObject(profile, verb, isTaken)) return rc;
        isWhole = isWhole && isTaken;
    }
    if (!verb || verb.code() != VB_EndProfileObject) return breakOff(verb);
    // The deletion must precede apply: it compares with the old list of objects, which apply
    // replaces, and it fills left, which apply writes.
    ServRc rc = isSent && isWanted ? deleteRemovedObjects(profile) : servOk;
    if (isSent && !rc) rc = apply(profile, isWanted, isWhole);
    if (rc) return rc;
    return confirm(profile, isWanted, isSent && !hasFailed && !ccWasRefreshPaused());
}

ServRc Refresh::finish(const Verb& end)
{
    static constexpr std::uint16_t skipped = 6;
    static constexpr std::pair<std::uint16_t, Message<Text>> reasons[] = {{1, CC_NO_MEMORY},
                                                                          {2, CC_INTERNAL_ERROR},
                                                                          {3, CC_LOCK_CONFLICT},
                                                                          {5, CC_PROTOCOL_ERROR},
                                                                          {skipped, CC_OBJECTS_SKIPPED}};
    // 0 means that the manager finished normally. A code without an entry in the table, such as 4,
    // gives no message but still fails below.
    const std::uint16_t reason = end[vb::EndRefConfigResp::abortCode];
    for (const auto& [code, message] : reasons)
        if (code == reason) outMsgf(message, manager);
    // After skipped objects the list of offers is still used for the cleanup below, although the
    // refresh ends as failed.
    if (reason && reason != skipped) return servFailed;
    std::vector<Profile> all;
    TmTxn txn(HERE);
    if (ccLockUniverse(txn, LockMode::exclusive) != lockGranted) return servFailed;
    TbRc rc = profiles.list(txn, all, manager);
    for (const Profile& profile : all) {
        if (rc || offered.contains(profile.name)) continue;
        Subscription mine{manager, ccLocalServer, profile.name};
        const TbRc missing = subscriptions.fetch(txn, mine);
        // A profile that was not offered but still has a subscription is reported and kept;
        // without a subscription it is deleted.
        if (!missing)
            outMsgf(CC_SUB_EXISTS, profile.name);
        else
            rc = ccDeleteProfile(txn, manager, profile.name);
    }
    if (!rc && !isLocked && !reason) rc = ccWriteSettings(txn, [](CcSettings& row) { row.lastRefresh = localDate(); });
    // txn.end() is evaluated before reason, so the deletions are committed even if skipped objects
    // make the result servFailed.
    return rc || txn.end() != tmOk || reason ? servFailed : servOk;
}

ServRc Refresh::run()
{
    if (const ServRc rc = askFor()) return rc;
    Verb verb = next();
    if (!verb || verb.code() != VB_RefConfigResp) return breakOff(verb);
    // Leaving takeProfile with an error ends the refresh without finish, so no profile is deleted
    // on the strength of an unfinished list of offers.
    for (verb = next(); verb && verb.code() == VB_ProfileObject; verb = next())
        if (const ServRc rc = takeProfile(verb)) return rc;
    return verb && verb.code() == VB_EndRefConfigResp ? finish(verb) : breakOff(verb);
}

ServRc ccRefreshConfig(SmServSess& server, const std::string& manager) { return Refresh(server, manager).run(); }

// ---- Questions -----------------------------------------------------------------------------------------------------

ServRc ccQueryRemote(const std::string& manager, bool withObjects, std::vector<CcRemoteProfile>& found,
                     OutStreamDesc* out)
{
    constexpr std::uint16_t managesNobody = 7;
    ServerSession server;
    VerbBuilder question(VB_QryProfile);
    if (const ServRc rc = ccOpenSession(manager, server, out)) return rc;
    question.set(vb::QryProfile::detail, withObjects);
    if (!server->send(question)) return servUnreachable;
    // Ends with the closing verb or with a lost connection. In the second case found keeps what
    // has arrived so far.
    for (;;) {
        const Verb verb = server->receiveAny();
        if (!verb) return servUnreachable;
        if (verb.code() == VB_EndQryProfileResp)
            return verb[vb::EndQryProfileResp::status] == managesNobody ? ccNoManager : servOk;
        if (verb.code() == VB_ProfileObject)
            found.push_back({server->fromTarget(verb[vb::ProfileObject::profile]),
                             server->fromTarget(verb[vb::ProfileObject::description]),
                             verb[vb::ProfileObject::locked] == 1});
        // 0xFFFF stands for a verb that is not an object and fails the range test below. An object
        // belongs to the profile received last; one that comes before the first profile is
        // dropped.
        const std::uint16_t type = verb.code() == VB_AssocObject ? verb[vb::AssocObject::objectType] : 0xFFFF;
        if (type < std::size(ccAllTypes) && !found.empty())
            found.back().objects.emplace_back(ccAllTypes[type], server->fromTarget(verb[vb::AssocObject::object]));
    }
}

int ccNotifyServer(const std::string& name)
{
    constexpr std::uint16_t isNoSubscriber = 65535;
    ServerSession server;
    VerbBuilder call(VB_PingSubscriber);
    if (const int rc = ccOpenSession(name, server)) return rc;
    if (!server->send(call.set(vb::PingSubscriber::refresh, 1))) return servUnreachable;
    const Verb answer = server->receive(VB_PingSubscriberAck);
    if (!answer) return servUnreachable;
    // Any status but isNoSubscriber counts as success. That one means the other server does not
    // regard itself as a subscriber, so its subscriptions are removed here too.
    if (answer[vb::PingSubscriberAck::status] != isNoSubscriber) return servOk;
    TmTxn txn(HERE);
    if (ccLockUniverse(txn, LockMode::exclusive) != lockGranted) return servFailed;
    const TbRc rc = subscriptions.removeAll(txn, ccLocalServer, name);
    return !rc && txn.end() == tmOk ? servOk : servFailed;
}
