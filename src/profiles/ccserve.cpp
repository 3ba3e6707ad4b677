// Serves the requests of managed servers and, on a managed server, the ping of its configuration manager.
#include <map>

#include "messages/schedule.h"
#include "output/outmsg.h"
#include "profiles/ccexchange.h"
#include "profiles/ccobjects.h"
#include "profiles/ccrefresh.h"
#include "session/verbs/verbs.h"

enum CcAbort : std::uint16_t { ccWell = 0, ccFailed = 2, ccBusy = 3, ccSkipped = 6 }; // fixed: sent

// Reports the loss and returns servUnreachable, by which callers know that nothing more can be
// sent in this session.
static ServRc loseSession(const SmSession& sess)
{
    outMsgf(CC_COMM_ERROR, sess.id);
    return servUnreachable;
}

static ServRc end(SmSession& sess, VerbCode code, VerbNumber<std::uint16_t> field, std::uint16_t status)
{
    VerbBuilder verb(code);
    return smSendVerb(sess, verb.set(field, status)) ? servOk : loseSession(sess);
}

// ---- Subscriptions of the other server -----------------------------------------------------------------------------

static TbRc noteSubscription(TmTxnDesc* txn, const std::string& subscriber, const std::string& profile,
                             std::uint64_t version)
{
    // Tries to replace the row first, and inserts it if there was none, so the caller need not
    // know whether the subscription is new.
    const Subscription row{ccLocalServer, subscriber, profile, version, localDate()};
    const TbRc rc = subscriptions.replace(txn, row);
    return rc == tbNotFound ? subscriptions.insert(txn, row) : rc;
}

// Stores the subscriptions that the managed server sends, and deletes its other subscriptions.
static ServRc takeSubscriptions(SmSession& sess, bool& hasAny)
{
    // The whole list is received before the transaction begins, so no lock is held while waiting
    // for the other server. If a profile is sent twice, the later version counts.
    std::map<std::string, std::uint64_t> wanted;
    Verb verb = smRecvVerb(sess);
    for (; verb && verb.code() == VB_ProfileObject; verb = smRecvVerb(sess))
        wanted[std::string(verb[vb::ProfileObject::profile])] = verb[vb::ProfileObject::profileVersion];
    if (!verb) return loseSession(sess);
    // An unexpected verb or a nonzero abort code ends this before the table is touched, so a
    // partial list cannot delete subscriptions.
    if (verb.code() != VB_EndRefConfig || verb[vb::EndRefConfig::abortCode]) return servFailed;
    hasAny = !wanted.empty();
    TmTxn txn(HERE);
    if (ccLockUniverse(txn, LockMode::exclusive) != lockGranted) return servFailed;
    // If A and B are stored and the server sends B and C, A is deleted, B is replaced and C is
    // inserted, all in one transaction.
    const auto isGone = [&wanted](const Subscription& row) { return !wanted.contains(row.profile); };
    TbRc rc = subscriptions.removeIf(txn, isGone, ccLocalServer, sess.id);
    for (const auto& [profile, version] : wanted)
        if (!rc) rc = noteSubscription(txn, sess.id, profile, version);
    return !rc && txn.end() == tmOk ? servOk : servFailed;
}

// ---- Profiles ------------------------------------------------------------------------------------------------------

namespace
{
struct Offer { // a profile for one subscriber
    Profile profile{};
    bool isWanted = false, isNewer = false, isTooOld = false; // newer, or older, than what the subscriber has
    std::vector<ProfileObject> objects{};
};
} // namespace

// Collects this server's profiles, or just the one named by `only` if that is not empty, under a
// shared lock. Profiles without a subscription are included, with isWanted false.
static ServRc makeOffers(const std::string& subscriber, const std::string& only, std::vector<Offer>& offers)
{
    std::vector<Profile> all;
    TmTxn txn(HERE);
    if (ccLockUniverse(txn, LockMode::shared) != lockGranted) return servFailed;
    TbRc rc = profiles.list(txn, all, ccLocalServer);
    for (Profile& profile : all) {
        Subscription subscription{ccLocalServer, subscriber, profile.name};
        Offer offer{std::move(profile)};
        const TbRc missing = rc ? rc : subscriptions.fetch(txn, subscription);
        // A missing subscription is a normal result here; other errors give up the whole list.
        if (missing && missing != tbNotFound) return servFailed;
        if (!only.empty() && offer.profile.name != only) continue;
        offer.isWanted = !missing;
        // With the profile at version 5, a subscriber at 0 gets isNewer, one at 5 neither flag,
        // and one at 7 isTooOld. The last two are sent no definitions.
        offer.isNewer = offer.isWanted && subscription.version < offer.profile.version;
        offer.isTooOld = offer.isWanted && subscription.version > offer.profile.version;
        if ((rc = profileObjects.list(txn, offer.objects, ccLocalServer, offer.profile.name))) return servFailed;
        // The partition is stable, so apart from this the objects keep the order in which the
        // table listed them.
        std::stable_partition(offer.objects.begin(), offer.objects.end(), [](const ProfileObject& object) {
            return object.type != CcType::adminSchedule; // schedules come last
        });
        offers.push_back(std::move(offer));
    }
    return rc ? servFailed : servOk;
}

static ServRc sendObject(SmSession& sess, const ProfileObject& object, bool withDefinition)
{
    // The number that is sent starts at 0: a domain, stored as 2, goes out as 1.
    const auto type = static_cast<std::uint16_t>(static_cast<int>(object.type) - 1);
    const auto frame = [&](VerbCode code) { // the messages before and after an object have the same fields
        VerbBuilder verb(code);
        verb.set(vb::AssocObject::profile, object.profile).set(vb::AssocObject::object, object.name);
        return smSendVerb(sess, verb.set(vb::AssocObject::objectType, type));
    };
    if (!frame(VB_AssocObject)) return loseSession(sess);
    // The name that stands for all objects has no definition of its own, so just the two framing
    // messages are sent for it.
    if (withDefinition && object.name != ccAllObjects) {
        TmTxn txn(HERE);
        // A false result can mean a lost session or a failure on this side. The difference
        // matters: after a mere failure, handleRefConfig still sends its closing message.
        if (!ccObjectKind(object.type).send(txn, sess, object.name))
            return smHasEnded(sess) ? loseSession(sess) : servFailed;
    }
    return frame(VB_EndAssocObject) ? servOk : loseSession(sess);
}

static ServRc sendOffer(SmSession& sess, const Offer& offer, bool withObjects, bool withDefinitions)
{
    using namespace vb::ProfileObject;
    // A locked profile, or one older than the subscriber's, is still announced and closed, but
    // with an empty description and no objects.
    const bool isLocked = offer.profile.isLocked(), isWhole = !isLocked && !offer.isTooOld;
    VerbBuilder verb(VB_ProfileObject), last(VB_EndProfileObject);
    verb.set(profile, offer.profile.name).set(description, isWhole ? offer.profile.description : "");
    verb.set(locked, isLocked).set(profileVersion, offer.profile.version).set(subscribed, offer.isWanted);
    if (!smSendVerb(sess, verb)) return loseSession(sess);
    // The names of objects go out even if the subscriber is up to date; definitions follow for a
    // newer profile alone.
    for (const ProfileObject& object : offer.objects)
        if (withObjects && isWhole)
            if (const ServRc rc = sendObject(sess, object, withDefinitions && offer.isNewer)) return rc;
    return smSendVerb(sess, last.set(vb::EndProfileObject::profile, offer.profile.name)) ? servOk : loseSession(sess);
}

// Reads the answer to one offer and notes the new version if the profile was applied.
static ServRc takeConfirmation(SmSession& sess, bool& isApplied)
{
    using namespace vb::RefConfigConfirm;
    const Verb verb = smRecvVerb(sess);
    if (!verb) return loseSession(sess);
    if (verb.code() != VB_RefConfigConfirm) {
        outMsgf(CC_CONFIG_REFRESH_ENDED_PREMATURE, sess.id);
        return servFailed;
    }
    isApplied = verb[status] == 0;
    // A refusal is no error of the exchange: the caller learns of it through isApplied. The
    // version is noted for subscribed profiles only.
    if (!isApplied || verb[subscribed] != 1) return servOk;
    TmTxn txn(HERE);
    // Notes the version that the answer names, without reading the profile again. It is committed
    // here, profile by profile, so it stays noted if a later one fails.
    const bool isNoted = ccLockUniverse(txn, LockMode::exclusive) == lockGranted &&
                         noteSubscription(txn, sess.id, std::string(verb[profile]), verb[profileVersion]) == tbOk;
    return isNoted && txn.end() == tmOk ? servOk : servFailed;
}

static ServRc sendProfiles(SmSession& sess, bool hasSubscriptions, bool& isWhole)
{
    std::vector<Offer> offers;
    VerbBuilder begin(VB_RefConfigResp);
    // Sent before the offers are made, so a server without subscriptions gets this and then the
    // closing message.
    if (!smSendVerb(sess, begin)) return loseSession(sess);
    if (hasSubscriptions)
        if (const ServRc rc = makeOffers(sess.id, "", offers)) return rc;
    // The two sides take turns: the answer to one profile must be read before the next is sent.
    for (const Offer& offer : offers) {
        bool isApplied = false;
        if (offer.isTooOld) outMsgf(CC_CONFIG_UPLEVEL, sess.id, offer.profile.name);
        if (offer.isWanted && offer.profile.isLocked())
            outMsgf(CC_CONFIG_PROFILE_IS_LOCKED, offer.profile.name, sess.id);
        if (const ServRc rc = sendOffer(sess, offer, true, true)) return rc;
        if (const ServRc rc = takeConfirmation(sess, isApplied)) return rc;
        // Turns false for good once a subscribed, unlocked profile is not applied. Locked and
        // unsubscribed ones do not count against the refresh.
        isWhole = isWhole && (isApplied || !offer.isWanted || offer.profile.isLocked());
    }
    return servOk;
}

static ServRc handleRefConfig(SmSession& sess)
{
    bool hasSubscriptions = false, isWhole = true;
    ServRc rc = takeSubscriptions(sess, hasSubscriptions);
    if (!rc) rc = sendProfiles(sess, hasSubscriptions, isWhole);
    // With the session lost, there is nobody to send the closing message to. After other failures
    // it is sent, with ccFailed.
    if (rc == servUnreachable) return rc;
    const ServRc failed = end(sess, VB_EndRefConfigResp, vb::EndRefConfigResp::abortCode,
                              rc        ? ccFailed
                              : isWhole ? ccWell
                                        : ccSkipped);
    // The earliest error wins. A skipped profile makes the refresh count as failed, although the
    // versions of applied ones have been noted.
    return rc ? rc : failed ? failed : isWhole ? servOk : servFailed;
}

// ---- Other requests ------------------------------------------------------------------------------------------------

static void handleQryProfile(SmSession& sess, const Verb& question)
{
    enum : std::uint16_t { done = 0, managesNobody = 7 };
    const std::string only(question[vb::QryProfile::profile]);
    const bool withObjects = question[vb::QryProfile::detail] == 1;
    std::vector<Offer> offers;
    CcRole role;
    if (ccReadRole(TmTxn(HERE), role) != tbOk) return;
    VerbBuilder begin(VB_QryProfileResp);
    if (!smSendVerb(sess, begin)) return;
    // A server that is not a configuration manager makes no offers, yet still answers with an
    // empty list and the status managesNobody.
    if (role.isManager && makeOffers(sess.id, only, offers) != servOk) return;
    for (const Offer& offer : offers)
        if (sendOffer(sess, offer, withObjects, false) != servOk) return;
    (void)end(sess, VB_EndQryProfileResp, vb::EndQryProfileResp::status, role.isManager ? done : managesNobody);
}

static void handlePingSubscriber(SmSession& sess, const Verb& call)
{
    CcRole role;
    if (ccReadRole(TmTxn(HERE), role) != tbOk) return;
    // A ping from any server but the configured manager starts nothing and is answered with 65535.
    const bool isOurs = role.manager == sess.id;
    // This just leaves a request for the refresh thread, so the answer does not wait for the
    // refresh and says nothing of its outcome.
    if (isOurs && call[vb::PingSubscriber::refresh] == 1) ccDoRefresh();
    (void)end(sess, VB_PingSubscriberAck, vb::PingSubscriberAck::status, isOurs ? 0 : 65535);
}

// Reads one verb, serves it and returns, so a further request needs a new session. Errors end up
// in the log, as there is no result to return.
void ccConfigSession(SmSession& sess, SignOn&)
{
    const Verb verb = smRecvVerb(sess);
    if (!verb) return void(loseSession(sess));
    switch (verb.code()) {
    case VB_RefConfig:
        outMsgf(CC_CONFIG_REFRESH_STARTED, sess.id);
        if (handleRefConfig(sess) != servOk)
            outMsgf(CC_CONFIG_REFRESH_FAILED, sess.id);
        else
            outMsgf(CC_CONFIG_REFRESH_ENDED, sess.id);
        return;
    case VB_QryProfile:
        return handleQryProfile(sess, verb);
    case VB_PingSubscriber:
        return handlePingSubscriber(sess, verb);
    case VB_SignOff:
        return;
    default:
        outDiagf(HERE, "Server-to-Server protocol error. unknown verbType=%d.", static_cast<int>(verb.code()));
    }
}
