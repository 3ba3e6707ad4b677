// The loop of sessions for library sharing, and the requests for libraries, their volumes and sessions.
#include "peers/library.h"

#include <map>
#include <set>

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsshared.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvrmanager.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/schedule.h"
#include "messages/session.h"
#include "nas/na.h"
#include "output/outmsg.h"
#include "peers/sessions.h"
#include "platform/clock.h"
#include "process/media.h"
#include "session/signon/outbound.h"
#include "session/smcancel.h"
#include "session/smview.h"

// ---- The loop ------------------------------------------------------------------------------------------------------

static std::map<std::uint32_t, LibraryHandler>& handlers()
{
    // Inside a function, so that the map exists as soon as the first LibraryVerbs object adds to
    // it. The order in which static objects of different source files are built is not fixed.
    static std::map<std::uint32_t, LibraryHandler> rows;
    return rows;
}

LibraryVerbs::LibraryVerbs(std::initializer_list<LibraryVerb> verbs)
{
    // If a code is registered twice, emplace() keeps the first handler and drops the second.
    for (const LibraryVerb& verb : verbs) handlers().emplace(verb.code, verb.handler);
}

bool LibrarySession::send(VerbBuilder& verb) const { return smSendVerb(sess, verb); }

bool LibrarySession::end(LibraryReason reason) const
{
    enum : std::uint8_t { commit = 1, abort = 2 };
    VerbBuilder verb(VB_EndTxn);
    // Zero votes commit; any other reason votes abort and is sent along. The flush is here and not
    // in send(), so an answer of many verbs asks for it once, at its end.
    verb.set(vb::EndTxn::vote, reason ? abort : commit).set(vb::EndTxn::reason, reason);
    return send(verb) && smFlushVerb(sess);
}

static bool isServedStandalone(VerbCode code) { return code == VB_GetIdleVolumeVerb || code == VB_Ping; }

// False ends the session, as the loop in peerLibraryServerSession() then returns. Handlers
// therefore return false when a send fails, and report a refused request through end(), which
// keeps the session open.
static bool serve(LibrarySession& session, const Verb& verb)
{
    if (smRefusesSessions() && !isServedStandalone(verb.code())) {
        outMsgf(SESS_REFUSED_STANDALONE);
        return false;
    }
    // A ping gets no answer, and it returns before the reset below, so it leaves confirmsSinceNs
    // as it is.
    if (verb.code() == VB_Ping) return true;
    const auto found = handlers().find(verb.code());
    if (found == handlers().end()) return smOutOfSequence(session.sess, verb);
    // The time survives only while the peer sends nothing but these two verbs and pings. Another
    // verb that has a handler sets it back to 0.
    if (verb.code() != VB_ConfirmMountPointVerb && verb.code() != VB_ReleaseAllDrivesVerb) session.confirmsSinceNs = 0;
    return found->second(session, verb);
}

void peerLibraryServerSession(SmSession& sess, SignOn&)
{
    LibrarySession session{sess};
    for (;;) {
        const Verb verb = smRecvVerb(sess);
        if (!verb) return outMsgf(CC_COMM_ERROR, sess.id);
        if (verbIsSignOff(verb.code())) return;
        if (!serve(session, verb)) return;
    }
}

// ---- Owners of volumes ---------------------------------------------------------------------------------------------

static bool isStorageAgentOfThisServer(const std::string& name)
{
    const std::vector<Session> all = smSessions();
    return std::any_of(all.begin(), all.end(), [&name](const Session& sess) {
        const Locked lock(sess->mutex);
        // A name counts only while its session is signed on and has not ended. Each session's
        // mutex is held just for its own test.
        return sess->kind == SessionKind::agentDatabase && sess->isSignedOn && !smHasEnded(*sess) && sess->id == name;
    });
}

// Asks another server whether the agent works for it.
static bool isStorageAgentOf(const std::string& server, const std::string& agent, const std::string& library)
{
    // Only a yes is remembered, and it stands for 300 seconds. A no is not stored, so the next
    // request asks the other server again.
    static constexpr std::uint64_t rememberedNs = 300 * nsPerSecond;
    static PkMutex mutex("agents of library clients");
    static std::map<std::pair<std::string, std::string>, std::uint64_t> known GUARDED_BY(mutex);
    {
        const Locked lock(mutex);
        const auto at = known.find({server, agent});
        if (at != known.end() && clockMonotonicNs() < at->second) return true;
    }
    // The mutex is free while the other server is asked, so a slow answer does not hold up other
    // sessions. If two threads ask at once, the later one just renews the entry.
    ServerSession session;
    bool isIt = false;
    if (smServOpenSession({.server = server, .mode = OpenMode::librarySharing}, session) != servOk ||
        smQueryLibraryPath(*session, library, agent, isIt) || !isIt)
        return false;
    const Locked lock(mutex);
    known[{server, agent}] = clockMonotonicNs() + rememberedNs;
    return true;
}

// Finds the server for which the peer acts. With no name, or its own, that is the peer itself. If
// AGENT1 names SRV2, the result is SRV2 when AGENT1 proves to be a storage agent of SRV2, and
// otherwise an empty string, which the caller must take as a refusal.
std::string libraryOwnerOf(const LibrarySession& session, const std::string& library, std::string_view named)
{
    const std::string owner(named);
    if (owner.empty() || owner == session.peer()) return session.peer();
    // For this server the list of its own sessions decides; only for another server may a session
    // have to be opened.
    const bool worksForOwner = owner == admGetServerName() ? isStorageAgentOfThisServer(session.peer())
                                                           : isStorageAgentOf(owner, session.peer(), library);
    return worksForOwner ? owner : std::string();
}

// ---- Libraries -----------------------------------------------------------------------------------------------------

static bool sendDrive(const LibrarySession& session, const std::string& library, const Drive& drive)
{
    using namespace vb::QueryDriveRespVerb;
    // A longer device name is cut: of 40 characters, the first 30 are sent.
    constexpr std::size_t longestDevice = 30; // in the verb
    // The result of the path search is ignored, so a drive to which the peer has no path is still
    // listed.
    std::string path;
    (void)mmsFindPathFrom(session.peer(), drive, path);
    VerbBuilder verb(VB_QueryDriveRespVerb);
    verb.set(vb::QueryDriveRespVerb::library, library)
        .set(vb::QueryDriveRespVerb::drive, drive.name)
        .set(device, std::string_view(path).substr(0, longestDevice))
        .set(online, drive.isOnline != 0)
        .set(element, drive.element.value_or(0))
        .set(acsDriveId, drive.acsDriveId.value_or(""))
        .set(owner, drive.owner.value_or(""));
    return session.send(verb);
}

static LibraryPointer findShared(const std::string& name)
{
    const LibraryPointer library = mmsFindLibDesc(name);
    // Null both for an unknown library and for one that is not shared, so callers give the peer
    // the same reason for either. An unset isShared counts as not shared.
    return library && library->isShared.value_or(0) ? library : nullptr;
}

// Answers with one verb for the library, one for each drive, and the closing end(). After a failed
// send there is no end(), since the session is given up.
static bool doQueryLib(LibrarySession& session, const Verb& verb)
{
    const LibraryPointer library = findShared(std::string(verb[vb::QueryLibVerb::library]));
    if (!library) return session.end(libraryNoLibrary);
    VerbBuilder answer(VB_QueryLibRespVerb);
    answer.set(vb::QueryLibRespVerb::library, library->name)
        .set(vb::QueryLibRespVerb::libType, mmsTypeOf(library->type).name);
    if (!session.send(answer)) return false;
    for (const DriveView& view : mmsListDrives(library->name))
        if (!sendDrive(session, library->name, *view.drive)) return false;
    return session.end(libraryOk);
}

static bool doLibraryPathQuery(LibrarySession& session, const Verb& verb)
{
    using namespace vb::QueryLibPathVerb;
    // An empty source name stands for the peer itself.
    const std::string server(verb[srcName].empty() ? std::string_view(session.peer()) : verb[srcName]);
    const LibraryPointer known = mmsFindLibDesc(std::string(verb[library]));
    // The manager of a shared library asks its clients only whether an agent is theirs.
    bool exists = known && known->type == LibraryType::shared && isStorageAgentOfThisServer(server);
    // If the agent has a live session here, the answer is already yes and the paths are not
    // searched. Otherwise naTestAnyDrivePath() decides, and its code is sent along with the
    // result.
    const NaRc missing = exists ? naOk : naTestAnyDrivePath(std::string(verb[library]), {server}, exists);
    VerbBuilder answer(VB_QueryLibPathRespVerb);
    answer.set(vb::QueryLibPathRespVerb::pathExists, exists)
        .set(vb::QueryLibPathRespVerb::rc, static_cast<std::uint32_t>(missing));
    return session.send(answer) && smFlushVerb(session.sess);
}

static bool doUpdatePathInfo(LibrarySession& session, const Verb& verb)
{
    using namespace vb::UpdatePathInfo;
    (void)naUpdateRemotePathInfo(session.peer(), verb[destType], {std::string(verb[library]), std::string(verb[drive])},
                                 std::string(verb[device]));
    return true; // this request has no answer
}

// ---- Audits --------------------------------------------------------------------------------------------------------

static PkMutex mutex("audits of library clients");
// Libraries, and servers whose last audit has asked for the volumes here, and then claimed none.
static std::set<std::pair<std::string, std::string>> audited GUARDED_BY(mutex);

static bool isAudited(const std::string& library, const std::string& server)
{
    const Locked lock(mutex);
    return audited.contains({library, server});
}

static bool isStorageAgentThere(const std::string& server) // which has no volumes of its own
{
    ServerSession session;
    // A server that cannot be reached gives false, so libraryAwaitsAudits() goes on listing it.
    return smServOpenSession({.server = server, .mode = OpenMode::librarySharing}, session) == servOk &&
           !session->targetFunctions.has(isDatabaseServer);
}

// Goes through the paths of each server in the directory and names the shared libraries that have
// no mark in `audited`, as in "LIB1 on SRV1, LIB2 on SRV1". Libraries of type file are left out.
// An empty string means that no audit is awaited.
std::string libraryAwaitsAudits()
{
    std::vector<std::string> missing;
    for (const auto& server : serverDirectory.all()) {
        std::vector<PathPointer> paths;
        // A set, because several paths of one server can lead to the same library, which is to be
        // named once.
        std::set<std::string> ofServer;
        (void)naListPathsFrom({server->name}, paths);
        for (const PathPointer& path : paths) {
            const LibraryPointer library = findShared(path->library);
            if (library && library->type != LibraryType::file && !isAudited(library->name, server->name))
                ofServer.insert(library->name + " on " + server->name);
        }
        // Tested last, as it opens a session: only servers with something missing are contacted.
        if (!ofServer.empty() && !isStorageAgentThere(server->name))
            missing.insert(missing.end(), ofServer.begin(), ofServer.end());
    }
    return strJoin(missing, ", ");
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

static bool doQueryLibVol(LibrarySession& session, const Verb& verb)
{
    using namespace vb::QueryLibVolVerb;
    std::vector<MmsSharedVolume> volumes;
    // Only a request for all volumes that also asks for the check counts as an audit; one that
    // names a volume does not. The mutex is released before the volumes are queried.
    if (verb[checkVolHist] && verb[volume].empty()) {
        const Locked lock(mutex);
        audited.emplace(verb[library], session.peer());
    }
    const MmsRc rc =
        mmsQuerySharedLibVols(std::string(verb[library]), std::string(verb[volume]), verb[checkVolHist] != 0, volumes);
    if (rc)
        return session.end(rc == mmsNoLibrary ? libraryNoLibrary : rc == mmsNoMemory ? libraryFailed : libraryOther);
    for (const MmsSharedVolume& one : volumes) {
        VerbBuilder answer(VB_QueryLibVolRespVerb);
        answer.set(vb::QueryLibVolRespVerb::volume, one.name).set(vb::QueryLibVolRespVerb::owner, one.owner);
        if (!session.send(answer)) return false;
    }
    return session.end(libraryOk);
}

static LibraryReason reasonOf(MmsRc rc)
{
    // Several results share one reason: the peer cannot tell a volume that is not there from one
    // whose owner was refused.
    switch (rc) {
    case mmsOk:
        return libraryOk;
    case mmsNoLibrary:
    case mmsVolumeIsNotThere:
    case mmsOwnerRefused:
    case mmsVolumeIsKnown:
        return libraryNotFound;
    default:
        return libraryFailed;
    }
}

static bool doAcquireLibVol(LibrarySession& session, const Verb& verb)
{
    using namespace vb::AcquireLibVolVerb;
    const std::string name(verb[library]);
    if (!findShared(name)) return session.end(libraryNotFound);
    {
        const Locked lock(mutex);
        // Claiming a volume takes the mark away, whatever the claim then yields.
        // libraryAwaitsAudits() can list the pair again until the peer next asks for all volumes.
        audited.erase({name, session.peer()});
    }
    return session.end(reasonOf(mmsAcquireSharedLibVol(name, std::string(verb[volume]), session.peer())));
}

static bool doReleaseLibVol(LibrarySession& session, const Verb& verb)
{
    using namespace vb::ReleaseLibVolVerb;
    // A storage agent may release a volume for the server it works for. If it does not work for
    // the named owner, `server` is empty and the request is refused below.
    const std::string name(verb[library]), server = libraryOwnerOf(session, name, verb[owner]);
    if (!findShared(name) || server.empty()) return session.end(libraryNotFound);
    return session.end(reasonOf(mmsReleaseSharedLibVol(name, std::string(verb[volume]), server)));
}

static bool doCheckoutVolume(LibrarySession& session, const Verb& verb)
{
    using namespace vb::CheckoutVolumeVerb;
    const std::string name(verb[library]);
    MmsCheckout request{{.library = name}, std::string(verb[volume])};
    request.checksLabel = verb[option1] != 0;
    request.forces = verb[option2] != 0;
    request.removes = verb[option3] != 0;
    request.waitsForPort = verb[option4] != 0;
    // The owner must be the peer itself; unlike a release, this request names no other owner. The
    // test comes before mmsCheckOut(), so a refused request starts no work in the library.
    if (!findShared(name) || mmsCheckSharedLibVolOwner(name, request.volume, session.peer()) != mmsOk)
        return session.end(libraryNotFound);
    const MediaNote note({MediaState::inputAccessWait, {}, request.volume}); // ends the work when the client leaves
    const MmsRc rc = mmsCheckOut(request);
    // mmsFailed is picked out first, because reasonOf() would turn it into libraryFailed.
    return session.end(rc == mmsFailed ? libraryLabelUnread : reasonOf(rc));
}

static bool doVolumeUsed(LibrarySession& session, const Verb& verb)
{
    return session.end(mmsIsVolumeUsed(std::string(verb[vb::VolumeUsedVerb::volume])) ? libraryOk : libraryNotFound);
}

// ---- Sessions ------------------------------------------------------------------------------------------------------

static bool mayCancel(const LibrarySession& session, const SessionWho& target)
{
    // On a storage agent, the server it belongs to may cancel any session. Otherwise a peer
    // reaches only sessions that carry its name, as their id or as their agent.
    if (isStorageAgent() && session.peer() == options.agentServerName.get()) return true;
    return target.agentName == session.peer() || target.id == session.peer();
}

static std::uint16_t cancel(const LibrarySession& session, const Verb& verb)
{
    using namespace vb::SrvCancelSess;
    enum : std::uint16_t { done = 0, none = 1, notTheSame = 2, failed = 3 };
    const std::string_view name = verb[sessId];
    // Names and number must all be given; an empty name or the number 0 counts as no request for a
    // session.
    if (verb[reqName].empty() || name.empty() || !verb[sessNum]) {
        outDiagf(HERE, "Invalid session cancel request.");
        return none;
    }
    const Session target = smFindSession(verb[sessNum]);
    if (!target) {
        const std::vector<Session> all = smSessions();
        // The number is unknown, so the name decides the answer: if number 42 is gone but another
        // session has the given name, the answer is notTheSame, and if none has it, none.
        return std::any_of(all.begin(), all.end(), [name](const Session& one) { return smGetWho(*one).id == name; })
                   ? notTheSame
                   : none;
    }
    const SessionWho who = smGetWho(*target);
    // The number finds the session, but the name must fit too, so an outdated number does not end
    // someone else's session. A peer without the right to cancel gets the same answer as for a
    // wrong name.
    if (who.id != name || !mayCancel(session, who)) return notTheSame;
    const int rc = verb[preempt] ? smPreemptSession(*target, std::string(verb[volume])) : smCancelSessionPtr(*target);
    return rc ? failed : done;
}

static bool doSrvCancelSession(LibrarySession& session, const Verb& verb)
{
    VerbBuilder answer(VB_SrvCancelSessResp);
    answer.set(vb::SrvCancelSessResp::rc, cancel(session, verb));
    return session.send(answer) && smFlushVerb(session.sess);
}

// Built before main() runs, this enters the rows in the map that serve() searches. A code without
// a row in any such table goes to smOutOfSequence().
static const LibraryVerbs verbs{{VB_QueryLibVerb, doQueryLib},
                                {VB_QueryLibPathVerb, doLibraryPathQuery},
                                {VB_UpdatePathInfo, doUpdatePathInfo},
                                {VB_QueryLibVolVerb, doQueryLibVol},
                                {VB_AcquireLibVolVerb, doAcquireLibVol},
                                {VB_ReleaseLibVolVerb, doReleaseLibVol},
                                {VB_CheckoutVolumeVerb, doCheckoutVolume},
                                {VB_VolumeUsedVerb, doVolumeUsed},
                                {VB_SrvCancelSess, doSrvCancelSession}};
