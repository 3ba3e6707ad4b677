// SHOW commands for the server as a whole.
#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "admin/events/actlog.h"
#include "admin/show.h"
#include "command/change.h"
#include "db/dbshow.h"
#include "kernel/crypt.h"
#include "kernel/latch.h"
#include "kernel/numbers.h"
#include "kernel/options.h"
#include "kernel/pkmem.h"
#include "kernel/product.h"
#include "messages/admin.h"
#include "output/format.h"
#include "output/repository.h"
#include "output/stream.h"
#include "session/memtrend.h"
#include "session/resourcewait.h"
#include "session/session.h"
#include "session/smruncommand.h"

static void showProduct(OutStreamDesc* out)
{
    outPrintf(out, "Name: %s~Platform: %s~", product.acronym, product.platform);
    outPrintf(out, "Version %d, release %d, level %d.%d~", product.version, product.release, product.level,
              product.sublevel);
}

static void showActivityLogSize(OutStreamDesc* out)
{
    const ServerSettings settings = admGetSettings();
    const ActivityLogSize size = admGetActivityLogSize();
    outPrintf(out, "The activity log keeps %d %s.~", settings.activityLogRetention,
              settings.activityLogBySize ? "megabytes" : "days");
    outPrintf(out, "It has %s entries with %s bytes (%.1f megabytes).~", outFmtNumber64(size.entries).c_str(),
              outFmtNumber64(size.bytes).c_str(), int64ToMB(size.bytes));
}

static void showRetentionOptions(OutStreamDesc* out)
{
    outPrintf(out, "TESTSNAPLOCK: %s~", options.testSnapLock ? "on" : "off");
    outPrintf(out, "RECLAIMPERIOD: %d days~", static_cast<int>(options.reclaimPeriodDays));
    outPrintf(out, "RECLAIMDELAY: %d days~", static_cast<int>(options.reclaimDelayDays));
    outPrintf(out, "RETENTIONEXTENSION: %d days~", static_cast<int>(options.retentionExtensionDays));
}

static void showTransactions(OutStreamDesc* out)
{
    dbShowTxnTable(out);
    tmShowTxnTable(out);
    tmShowLocks(out);
}

static void showOpenNodes(OutStreamDesc* out)
{
    unsigned count = 0;
    for (const auto& node : nodeDirectory.all())
        if (const int uses = nodeDirectory.usesOf(node->name)) {
            outPrintf(out, "%s: %d~", node->name.c_str(), uses);
            count++;
        }
    outPrintf(out, "%u nodes are in use by sessions or commands.~", count);
}

static void showSessionCount(OutStreamDesc* out)
{
    const std::vector<Session> all = smSessions();
    const auto isOfClient = [](const Session& sess) {
        const Locked lock(sess->mutex);
        return sess->clientType == ClientType::node;
    };
    outPrintf(out, "Client sessions: %d~", static_cast<int>(std::count_if(all.begin(), all.end(), isOfClient)));
}

static void showDevelopers(OutStreamDesc* out) { outPrintf(out, "~Server Development Team:~The Korb maintainers~"); }

template <std::string (*describe)()> static void write(OutStreamDesc* out) { outWriteText(out, describe()); }

static AdmRc showFunction(AdmCmdDesc& cmd)
{
    static constexpr unsigned highest = 8 * FunctionMap::size - 1;
    std::string name;
    unsigned number = 0;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(name), aNumber(number, 1, highest)})) return rc;
    const auto server = serverDirectory.find(name);
    if (!server) return admRefuse(cmd, RC_NOTFOUND, ADM_VVOLS_SERVER_NOT_DEFINED, name);
    FunctionMap functions;
    functions.assign(std::as_bytes(std::span(server->functions)));
    outPrintf(cmd.out, "Server %s, version %u.%u.%u.%u, %s function %u.~", name.c_str(), server->version.value_or(0),
              server->release.value_or(0), server->level.value_or(0), server->sublevel.value_or(0),
              functions.has(static_cast<Capability>(number)) ? "has" : "does not have", number);
    return RC_OK;
}

static AdmRc showMessages(AdmCmdDesc& cmd) // has nothing to show
{
    std::string number, text;
    return admOperands(cmd, 0, {aText(number, 40), aText(text, 1024)});
}

static void refuseWaiterTest(OutStreamDesc* out) { outPrintf(out, "This command can only be run on a debug server~"); }

static void pointToCleanup(OutStreamDesc* out)
{
    outPrintf(out, "The SHOW VERIFYEXPTABLE utility is obsolete.  Use CLEANUP EXPTABLE instead.~");
}

static const AdmCommands commands{
    {"SHOW ACTLOGSTATS", show<showActivityLogSize>},
    {"SHOW AESCRYPTO", show<write<showCryptoInfo>>},
    {"SHOW ALLOC", show<write<pkShowMemory>>},
    {"SHOW ALLOPEN", show<showOpenNodes>},
    {"SHOW ALLTXNINFO", show<showTransactions>},
    {"SHOW BANNERS", show<smVersionText>},
    {"SHOW DEVELOPERS", show<showDevelopers>},
    {"SHOW LANGUAGES", show<outShowLanguages>},
    {"SHOW LATCH", show<write<latchShowMonitor>>},
    {"SHOW MEMTREND", show<smShowMemoryTrend>},
    {"SHOW MESSAGES", showMessages},
    {"SHOW NUMSESSIONS", show<showSessionCount>},
    {"SHOW OUTQUEUES", show<outShowStreams>},
    {"SHOW PRODUCT", show<showProduct>},
    {"SHOW RESQUEUE", show<smResShowWaiters>},
    {"SHOW RESTEST", show<refuseWaiterTest>},
    {"SHOW SNAPLOCK", show<showRetentionOptions>},
    {"SHOW SRVSUPPORTS", showFunction},
    {"SHOW VERIFYEXPTABLE", show<pointToCleanup>},
};
