// BEGIN and END EVENTLOGGING, and the commands that define, delete and show the event server.
#include <functional>

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "command/change.h"
#include "kernel/pkthread.h"
#include "messages/admin.h"
#include "messages/server.h"
#include "output/events.h"
#include "output/output.h"

template <typename... I>
static void tell(const AdmCmdDesc& cmd, Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    outMsgf(message, inserts...);
    if (cmd.administrator != serverConsole) outTextf(cmd.out, message, inserts...);
}

static AdmRc readReceivers(AdmCmdDesc& cmd, std::vector<std::string>& items, bool& isAll)
{
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(items)})) return rc;
    isAll = items.empty() || std::find(items.begin(), items.end(), "ALL") != items.end();
    return admDemand(cmd, admAuthSystem);
}

// ---- BEGIN EVENTLOGGING --------------------------------------------------------------------------------------------

// Waits until a receiver has written its remaining events after END EVENTLOGGING.
static bool hasEnded(int receiver)
{
    constexpr std::uint32_t restMs = 100, patienceMs = 10'000;
    for (std::uint32_t waitedMs = 0; outElIsRunning(receiver); waitedMs += restMs)
        if (waitedMs >= patienceMs || pkDelayThread(restMs)) return false;
    return true;
}

static bool mayBegin(const AdmCmdDesc& cmd, int receiver, bool quiet)
{
    if (receiver != receiverEventServer) return true;
    if (!admGetSettings().eventServer.empty()) return true;
    if (!quiet) tell(cmd, ADM_NO_EVENT_SERVER_DEFINED);
    return false;
}

static bool beginReceiver(const AdmCmdDesc& cmd, int receiver, bool quiet)
{
    const bool isActive = outGetActiveReceivers() >> receiver & 1;
    if (receiver < receiverFile || isActive) return true;
    if (!hasEnded(receiver)) {
        tell(cmd, EVENTLOG_STARTED_WARN, outElReceiverName(receiver));
        return false;
    }
    OutStreamDesc* const out = cmd.administrator == serverConsole ? nullptr : cmd.out;
    return mayBegin(cmd, receiver, quiet) && outStartEventReceiver(receiver, quiet, out) == 0;
}

static void begin(const AdmCmdDesc& cmd, int receiver, bool quiet)
{
    if (!beginReceiver(cmd, receiver, quiet)) return;
    outElSetActive(receiver, true);
    if (receiver != receiverAdmin) tell(cmd, EVENTLOG_STARTED, outElReceiverName(receiver));
}

static AdmRc beginLogging(AdmCmdDesc& cmd)
{
    std::vector<std::string> items;
    bool isAll = false;
    if (const AdmRc rc = readReceivers(cmd, items, isAll)) return rc;
    if (isAll) {
        for (int receiver = 0; receiver < receiverAny; receiver++) begin(cmd, receiver, true);
        return RC_OK;
    }
    for (const std::string& item : items)
        if (const std::optional<int> receiver = outElLookupReceiver(item))
            begin(cmd, *receiver, false);
        else
            outTextf(cmd.out, EVENTLOG_INVALID_RECEIVER, cmd.name, item);
    return RC_OK;
}

// ---- END EVENTLOGGING ----------------------------------------------------------------------------------------------

// Ends receivers after they have received all earlier messages and the message about their end.
static void end(ReceiverSet receivers, const std::function<void()>& tellIt)
{
    constexpr std::uint32_t patienceMs = 1000;
    (void)outFlush(patienceMs);
    for (int receiver = 0; receiver < receiverCount; receiver++)
        if (receivers >> receiver & 1) outElSetActive(receiver, false);
    tellIt();
    (void)outFlush(patienceMs);
    for (int receiver = 0; receiver < receiverCount; receiver++)
        if (receivers >> receiver & 1) outEndEventReceiver(receiver);
}

static AdmRc endAll(const AdmCmdDesc& cmd)
{
    constexpr ReceiverSet all = (1u << receiverCount) - 1;
    if (outGetActiveReceivers() >> receiverAny & 1)
        end(all & ~(1u << receiverAdmin), [&] { tell(cmd, EVENTLOG_ENDED_ALL); });
    else
        outTextf(cmd.out, EVENTLOG_NOT_ACTIVE, "any receiver");
    return RC_OK;
}

static bool endOne(const AdmCmdDesc& cmd, const std::string& name)
{
    const std::optional<int> receiver = outElLookupReceiver(name);
    if (!receiver)
        outTextf(cmd.out, EVENTLOG_INVALID_RECEIVER, cmd.name, name);
    else if (!(outGetActiveReceivers() >> *receiver & 1))
        outTextf(cmd.out, EVENTLOG_NOT_ACTIVE, name);
    else {
        end(1u << *receiver, [&] {
            if (receiver == receiverActlog)
                tell(cmd, EVENTLOG_ENDED_ACTLOG);
            else
                tell(cmd, EVENTLOG_ENDED, name);
        });
        return true;
    }
    return false;
}

static AdmRc endLogging(AdmCmdDesc& cmd)
{
    std::vector<std::string> items;
    bool isAll = false;
    if (const AdmRc rc = readReceivers(cmd, items, isAll)) return rc;
    if (isAll) return endAll(cmd);
    for (const std::string& item : items)
        if (!endOne(cmd, item)) break;
    return RC_OK;
}

// ---- The event server ----------------------------------------------------------------------------------------------

static AdmRc defineEventServer(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        ServerSettings settings;
        if (const AdmAnswer answer = admGetSettingsForChange(change, settings)) return admReply(cmd, answer);
        if (!settings.eventServer.empty())
            return admTell(cmd, RC_OK, ADM_EVENT_SERVER_ALREADY_DEFINED, settings.eventServer);
        if (!serverDirectory.find(name)) return admRefuse(cmd, RC_NOTFOUND, ADM_VVOLS_SERVER_NOT_DEFINED, name);
        settings.eventServer = name;
        change.tell(ADM_EVENT_SERVER_DEFINED, name);
        return admReply(cmd, admChangeSettings(change, settings));
    });
}

static AdmRc deleteEventServer(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        ServerSettings settings;
        if (const AdmAnswer answer = admGetSettingsForChange(change, settings)) return admReply(cmd, answer);
        const bool isActive = outGetActiveReceivers() >> receiverEventServer & 1;
        if (settings.eventServer.empty() || isActive)
            return admTell(cmd, RC_OK, isActive ? ADM_EVENT_SERVER_ACTIVE : ADM_NO_EVENT_SERVER_DEFINED);
        settings.eventServer.clear();
        change.tell(ADM_EVENT_SERVER_DELETED);
        return admReply(cmd, admChangeSettings(change, settings));
    });
}

static AdmRc queryEventServer(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    const std::string name = admGetSettings().eventServer;
    if (name.empty())
        outTextf(cmd.out, ADM_NO_EVENT_SERVER_DEFINED);
    else
        outTextf(cmd.out, ADM_EVENT_SERVER_DEFINED, name);
    return RC_OK;
}

static const AdmCommands commands{
    {"BEGIN EVENTLOGGING", beginLogging},      {"END EVENTLOGGING", endLogging},
    {"DEFINE EVENTSERVER", defineEventServer}, {"DELETE EVENTSERVER", deleteEventServer},
    {"QUERY EVENTSERVER", queryEventServer},
};
