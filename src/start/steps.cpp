// The ordered list of all start steps. A new component adds its row where its needs are met: everything above it runs
// when it starts, and still runs while it halts.
#include "start/steps.h"

#include "accounts/eventrules.h"
#include "accounts/keyring.h"
#include "accounts/serverdate.h"
#include "accounts/settings.h"
#include "admin/database/backuptrigger.h"
#include "admin/database/dbcommands.h"
#include "admin/deviceconfig/devconfig.h"
#include "admin/events/actlog.h"
#include "admin/sqlcatalog.h"
#include "admin/storage/spacetriggers.h"
#include "bitfile/bf.h"
#include "command/txn.h"
#include "device/centera/spicentera.h"
#include "device/mms/mms.h"
#include "device/mms/mmsmounted.h"
#include "export/xisessions.h"
#include "inventory/im.h"
#include "inventory/imexpire.h"
#include "inventory/imfsdelete.h"
#include "inventory/imimport.h"
#include "inventory/imupgrade.h"
#include "kernel/optionfile.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/product.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "lanfree/dbsession.h"
#include "messages/command.h"
#include "messages/kernel.h"
#include "messages/start.h"
#include "movement/migration.h"
#include "movement/shredding.h"
#include "movement/toc/toc.h"
#include "nas/nacatalogue.h"
#include "nas/nfs/nfs.h"
#include "output/events.h"
#include "output/outmsg.h"
#include "output/output.h"
#include "output/trace.h"
#include "peers/agenttxns.h"
#include "peers/eventserver.h"
#include "peers/snmp.h"
#include "platform/file.h"
#include "platform/thread.h"
#include "policy/pmdomain.h"
#include "process/process.h"
#include "profiles/ccrefresh.h"
#include "schedule/csmanager.h"
#include "schedule/cssettings.h"
#include "session/localconsole.h"
#include "session/methods/comminit.h"
#include "session/methods/ssl.h"
#include "session/session.h"
#include "session/signon/smkind.h"
#include "session/smmonitor.h"
#include "session/volumes/virtualvolume.h"
#include "start/agentstart.h"
#include "start/engine.h"
#include "start/hooks.h"
#include "start/instance.h"
#include "start/keptvolumes.h"
#include "storage/ss.h"
#include "web/id.h"

template <int (*routine)()> static int startBy(const StartRequest&) { return routine(); }

static int startInstance(const StartRequest& request) { return takeInstance(request) ? 0 : 1; }

static int startOptions(const StartRequest&)
{
    if (const int rc = optReadFile(optFileName())) return rc;
    for (const auto* lists :
         {&options.volumeHistoryFiles, &options.deviceConfigFiles}) // a crash can have left unfinished new files
        for (const std::string& file : lists->get()) fileRemoveUnfinished(psInInstance(file));
    const std::string language = options.language.get();
    if (strUpper(language) != "AMENG") outMsgf(OPT_NO_LANGUAGE, language);
    if (options.messageStackTrace) outMsgStackTraceEnable(SERVER_INTERNAL_ERROR.number);
    return 0;
}

static int startOutput(const StartRequest&) { return outStart(psRegGetValue("ConsoleLog")); }

static void haltOutput()
{
    outMsgf(START_ENDED);
    outStop();
}

static int startEvents(const StartRequest&)
{
    outElInit();
    outElStartReceivers();
    if (!isStorageAgent()) admOpenActivityLog(); // so that the log also has the messages of the start
    return 0;
}

static void haltEvents() { outElHalt(); }

static int showBanner(const StartRequest& request)
{
    outMsgf(PROGRAM_VERSION, product.version, product.release, product.level);
    if (request.kind == InstanceKind::server)
        outMsgf(SERVER_PLATFORM, product.platform);
    else
        outMsgf(AGENT_PLATFORM, product.platform);
    outMsgf(SERVER_VERSION, product.version, product.release, product.level, product.sublevel);
    for (const Message<> line : {BANNER_LINE_1, BANNER_LINE_2, BANNER_LINE_3, BANNER_LINE_4}) outMsgf(line);
    return 0;
}

static int startRemoteTables(const StartRequest&)
{
    joinServer();
    return lfStartTbSessPool();
}

static void haltRemoteTables()
{
    lfHaltTbSessPool();
    leaveServer();
}

// The server's date is also watched when sessions end: the server can be killed soon after it has stored data.
static const bool isDateWatched =
    (smAtMonitorPass(admWatchServerDate), smAtSessionEnd([](SmSession&) { admWatchServerDate(); }), true);

static int startAdministration(const StartRequest&)
{
    if (const int rc = admInit()) return rc;
    if (!admCheckPasswordKeys()) return 1;
    if (!admCheckServerDate()) outMsgf(ADM_BAD_DATE, admBothDates());
    sslSetKeyringSource(admGetKeyring);
    return admElStartRules();
}

static void haltAdministration()
{
    admNoteHalt();
    admHaltSettings();
}

static int startSpaceTriggers(const StartRequest&)
{
    admStartSpaceTriggers();
    admStartBackupTrigger();
    return 0;
}

static int removeOldGroups(const StartRequest&)
{
    (void)imRemoveOldGroups(); // groups that cannot be removed are tried again at the next start
    return 0;
}

static int startExpiration(const StartRequest&)
{
    imCleanUpImports();
    return imStartExpiration();
}

// Processes and sessions can wait for each other, so all sessions are aborted when the processes do not end at once. If
// a process still runs minutes later, the program ends without closing the database.
static void haltProcesses()
{
    static constexpr std::uint32_t momentMs = 1000, patienceMs = 5 * 60 * 1000;
    if (procHalt(momentMs)) return;
    smAbortAll();
    if (procHalt(patienceMs)) return;
    outMsgf(SERVER_SEVERE_7851);
    (void)outFlush(momentMs);
    processLeave(1);
}

static int startDeviceConfig(const StartRequest&)
{
    ssKeepKeysInDevConfig();
    admOnDeviceChange([] { ssWriteDevConfig(); });
    return 0;
}

static void haltDeviceConfig() { admOnDeviceChange(nullptr); }

static int startCluster(const StartRequest& request)
{
    return smCheckClusterStart(request.clusterBase, !request.console);
}

static int startConsole(const StartRequest& request) { return request.console ? smStartLocalConsole() : 0; }

static int openSessions(const StartRequest& request)
{
    pkSetSessionsEnabled(allSessions | systemSessions);
    smServeEarly = nullptr;
    outMsgf(START_READY, request.key);
    return 0;
}

static void closeSessions() { pkSetSessionsEnabled(noSessions); }

static constexpr StartStep allSteps[] = {
    {"instance", inBoth, startInstance, leaveInstance},
    {"options", inBoth, startOptions, nullptr},
    {"output", inBoth, startOutput, haltOutput},
    {"event receivers", inBoth, startEvents, haltEvents},
    {"banner", inBoth, showBanner, nullptr},
    {"volumes", inServer, startVolumes, haltVolumes},
    {"recovery log", inServer, startLog, haltLog},
    {"transactions", inServer, startTransactions, haltTransactions},
    {"database", inServer, startDatabase, haltDatabase},
    {"identity", inAgent, startBy<startIdentity>, admHaltSettings},
    {"administration", inServer, startAdministration, haltAdministration},
    {"space triggers", inServer, startSpaceTriggers, nullptr},
    {"activity log", inServer, startBy<admStartActivityLog>, admHaltActivityLog},
    {"policy", inServer, startBy<pmInit>, pmHalt},
    {"inventory", inServer, [](const StartRequest&) { return imInit(); }, imHalt},
    {"storage pools", inServer, startBy<ssInit>, ssHalt},
    {"privacy", inBoth, [](const StartRequest&) { return makeFilesPrivate(), 0; }, nullptr},
    {"kept volumes", inServer, startKeptVolumes, nullptr}, // before scratch volumes are chosen
    {"modules", inServer, startBy<spiInit>, spiHalt},
    {"libraries", inServer, startBy<mmsInit>, mmsHalt},
    {"paths and data movers", inServer, startBy<naInit>, naHalt},
    {"mounted volumes", inBoth, startBy<mmsStartMounted>, mmsHaltMounted},
    {"bitfiles", inServer, startBy<bfInitVars>, bfHalt},
    {"device configuration", inServer, startDeviceConfig, haltDeviceConfig},
    {"SQL", inServer, startBy<admSqlInit>, admSqlHalt},
    {"old groups", inServer, removeOldGroups, nullptr}, // once data can be deleted
    {"expiration", inServer, startExpiration, imEndExpiration},
    {"storage agents", inServer, nullptr, peerAbortAllStaTxns},
    {"server's tables", inAgent, startRemoteTables, haltRemoteTables},
    {"volumes on other servers", inServer, nullptr, smEndVolumeDeletions},
    {"refresh of the configuration", inServer, nullptr, ccHaltRefresh}, // halted when its session has ended
    {"session manager", inBoth, [](const StartRequest&) { return smInit(); }, smHalt},
    {"session monitor", inBoth, startBy<smMonitorStart>, smMonitorStop},
    {"session with the event server", inBoth, nullptr, peerHaltEventReceiver}, // events are sent until this halt
    {"schedules", inServer, startBy<csInit>, csHalt}, // commands can wait for processes, which are halted first
    {"processes", inBoth, nullptr, haltProcesses},
    {"migration", inServer, startBy<bfStartMigration>, bfHaltMigration}, // halted before the processes that it begins
    {"shredding", inServer, startBy<bfStartShredding>, bfHaltShredding},
    {"tables of contents", inServer, startBy<tocStart>, tocHalt},
    {"exports", inServer, startBy<xiInit>, nullptr},
    {"console", inBoth, startConsole, smEndLocalConsole},
    {"web interface", inServer, startBy<idInit>, nullptr},
    {"communication", inBoth, startBy<smCommInit>, smCommHalt},
    {"server", inAgent, startBy<connectToServer>, nullptr},
    {"event rules", inAgent, startBy<admElStartRules>, nullptr},
    {"event server", inBoth, [](const StartRequest&) { return peerStartEventReceiver(), 0; }, nullptr},
    {"SNMP", inServer, startBy<peerSnmpStart>, peerSnmpHalt},
    {"NFS", inServer, startBy<nfsStart>, nfsServiceHalt},
    // These two come late, since a start that fails would cancel them.
    {"deletions of filespaces", inServer, startBy<imResumeFsDeletions>, nullptr},
    {"copies of volumes", inServer, [](const StartRequest&) { return lvmStartStaleSync(), 0; }, nullptr},
    {"sessions", inBoth, openSessions, closeSessions},
    {"shared libraries", inBoth, startBy<mmsStartPolling>, nullptr}, // halted with the mounted volumes
    {"scheduler", inServer, startBy<csStartManager>, nullptr},
    {"configuration refresh", inServer, startBy<ccStartRefresh>, nullptr},
    {"cluster", inServer, startCluster, nullptr},
    {"holds of the database", inServer, nullptr, admEndHolds}, // ended first, since other halts change the database
    {"server's answers", inAgent, nullptr, lfLimitTbSessWaits},
};

static std::size_t stepsDone; // of allSteps; only the main thread starts and halts

static bool isUsed(const StartStep& step) { return step.use & (isStorageAgent() ? inAgent : inServer); }

int startSteps(const StartRequest& request)
{
    pkSetStartDate(localDate());
    for (stepsDone = 0; stepsDone < std::size(allSteps); stepsDone++) {
        const StartStep& step = allSteps[stepsDone];
        if (pkIsHalting()) break;
        if (!isUsed(step) || !step.start) continue;
        TRACE(STARTUP, "start step %s", step.name);
        if (const int rc = step.start(request)) {
            TRACE(STARTUP, "start step %s failed with %d", step.name, rc);
            haltSteps();
            return rc;
        }
    }
    return 0;
}

void haltSteps()
{
    while (stepsDone) {
        const StartStep& step = allSteps[--stepsDone];
        TRACE(STARTUP, "halt step %s", step.name);
        if (isUsed(step) && step.halt) step.halt();
    }
}
