// Connects lower layers with upper ones: a lower layer declares the routines that it needs, and this file sets them.
#include "start/hooks.h"

#include "accounts/agentserver.h"
#include "accounts/watch.h"
#include "admin/profiles/profiles.h"
#include "admin/servers/servers.h"
#include "admin/sessions/adminsession.h"
#include "db/tmwaits.h"
#include "export/xiexchange.h"
#include "inventory/imfs.h"
#include "inventory/imservices.h"
#include "lanfree/agentclient.h"
#include "lanfree/remote.h"
#include "node/mediamount.h"
#include "node/nodesession.h"
#include "peers/sessions.h"
#include "profiles/ccexchange.h"
#include "schedule/cssession.h"
#include "session/assignid.h"
#include "session/data/smdata.h"
#include "session/signon/smpw.h"
#include "session/smcancel.h"
#include "session/smconsole.h"
#include "session/smmonitor.h"
#include "storage/ss.h"
#include "storage/sslibraries.h"
#include "web/http.h"

// ---- Services ------------------------------------------------------------------------------------------------------

constinit const TmUsers tmUsers{smWatchLockWait, smIsSessionOver, smMonitorSoon};
// A function, unlike its neighbours: imServices() runs at each call and not while the program's
// constants are set up.
BfInventory& bfInventory() { return imServices(); }
// The braces fill the members by position. Two routines of the same type in the wrong order would
// still compile, so a change to the order in the struct must be repeated here.
constinit const AdmInventory admInventory{imAddNode, imNodeHasUnicodeFs};
constinit const MmsPools mmsPools{ssIsVolumeUsed, ssIsUsedWithoutDatabase, ssLocationOf, ssListLibraryVolumes};
// A const at namespace level is local to its file unless an earlier declaration says extern, so
// the lower layer's header must be included here. The pointer cannot be changed later, unlike what
// joinServer() sets.
PvrRc (*const pvrAskClient)(const Media& what) = nodeMayWaitForMedia;
// The caller holds a PvrKeep without knowing its type; the shared pointer still destroys it as a
// PvrKeep when the last copy goes.
std::shared_ptr<void> (*const mediaKeepDrives)() = []() -> std::shared_ptr<void> {
    return std::make_shared<PvrKeep>();
};

constinit const AdmWatch admWatch{admMayChange, admNoteChange, admNoteAdmin, admManagerOf};
constinit const std::span<const CcObjectKind> ccObjectKinds = ccKinds;
AdmRc (*const admRunElsewhere)(AdmCmdDesc& cmd, std::string_view servers) = admRouteCommand;

bool (*const smIsAgent)(const std::string& server) = peerHasAgentPath;
bool (*const smKeepServerAwake)() = lfPing;

// ---- Sessions ------------------------------------------------------------------------------------------------------

constinit ScheduledSessions smScheduledSessions{csStartSession, csEndSession};

// Filled in by the compiler, so it is complete before any code runs. It is not const, because
// joinServer() replaces the entries for nodes.
constinit SessionRoutines smSessionRoutines = [] {
    SessionRoutines of;
    of[SessionKind::none] = htProxySession;
    of[SessionKind::openRegistration] = [](SmSession& sess, SignOn&) { smOpenRegSession(sess); };
    of[SessionKind::nodePassword] = of[SessionKind::adminPassword] = [](SmSession& sess, SignOn&) {
        (void)smPwUpdateSession(sess, true); // the peer knows the result
    };
    of[SessionKind::node] = of[SessionKind::scheduledNode] = of[SessionKind::serverNode] = nodeServeSession;
    of[SessionKind::admin] = of[SessionKind::exportImport] = of[SessionKind::snmpAdmin] = smAdminSession;
    of[SessionKind::remoteConsole] = [](SmSession& sess, SignOn&) { smRemoteConsoleSession(sess); };
    of[SessionKind::mountConsole] = [](SmSession& sess, SignOn&) { smMountConsoleSession(sess); };
    of[SessionKind::eventServer] = peerEventLogSession;
    of[SessionKind::configManager] = ccConfigSession;
    of[SessionKind::libraryClient] = peerLibraryServerSession;
    of[SessionKind::serverExport] = xiImportSession;
    of[SessionKind::agentDatabase] = peerDatabaseServerSession;
    of[SessionKind::agentNode] = of[SessionKind::agentProxy] = peerAgentSession;
    return of;
}();

// ---- Storage agents ------------------------------------------------------------------------------------------------

void joinServer()
{
    tmInit(&lfServersTxns());
    tbSetRemote(lfTableOpen);
    smSetIdSource(IdKind::object, lfAssignObjectId);
    smSetIdSource(IdKind::volume, lfAssignVolumeId);
    pmSetSource(lfLoadDomain);
    admSetRemote(&lfServersAccounts());
    smSetCancelNote(lfTellCancelled);
    // A storage agent serves nodes in its own way; the kinds not named here keep their routines
    // from the table above.
    smSessionRoutines[SessionKind::node] = smSessionRoutines[SessionKind::scheduledNode] = lfStgAgentSession;
    smSessionRoutines[SessionKind::serverNode] = nullptr; // servers that store data must sign on at the server itself
}

void leaveServer()
{
    // Comes first, as tmInit() does in joinServer(), so that the transaction service does not run
    // on while the table source is already gone.
    tmEndService();
    // The id sources and the session routines are not reset: they stay as joinServer() set them.
    tbSetRemote(nullptr);
    pmSetSource(nullptr);
    admSetRemote(nullptr);
    smSetCancelNote(nullptr);
}
