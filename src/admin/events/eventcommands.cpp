// ENABLE and DISABLE EVENTS, QUERY ENABLED and QUERY EVENTRULES.

#include "accounts/accounts.h"
#include "accounts/eventrules.h"
#include "admin/admquery.h"
#include "command/change.h"
#include "kernel/pattern.h"
#include "messages/admin.h"
#include "messages/schedule.h"
#include "messages/storage.h"
#include "output/format.h"
#include "output/stream.h"

using Words = std::vector<std::string>;

// ---- Sources of events ---------------------------------------------------------------------------------------------

template <typename Entry> static bool anyFits(const Directory<Entry>& directory, const std::string& item)
{
    const std::string pattern = encodePattern(item);
    if (!patternHasWildcards(pattern)) return directory.find(item) != nullptr;
    const auto all = directory.all();
    return std::any_of(all.begin(), all.end(), [&](const auto& entry) { return matchPattern(entry->name, pattern); });
}

static bool isPartner(const AdmCmdDesc& cmd, EventSource source, const std::string& item)
{
    const bool isPattern = textHasWildcards(item), isNode = source == EventSource::node;
    if (isNode ? anyFits(nodeDirectory, item) : anyFits(serverDirectory, item)) return true;
    if (isPattern)
        outTextf(cmd.out, isNode ? CS_NO_MATCHING_NODES : ADM_NO_MATCHING_SERVERS, cmd.name);
    else
        outTextf(cmd.out, isNode ? ADM_NODE_NOT_DEFINED : ADM_VVOLS_SERVER_NOT_DEFINED, cmd.name, item);
    return false;
}

template <typename Operand> static EventSource sourceOf(const Operand& node, const Operand& server)
{
    if (!node.empty()) return EventSource::node;
    return server.empty() ? EventSource::own : EventSource::server;
}

// ---- ENABLE EVENTS, DISABLE EVENTS ---------------------------------------------------------------------------------

static bool isReceiver(const std::string& item) { return item == "ALL" || outElLookupReceiver(item); }

// The receivers that the command names. For this server's messages, "ALL" does not include the activity log.
static Words receiversOf(const AdmCmdDesc& cmd, const Words& items, EventSource source, bool enables)
{
    Words receivers;
    const bool isAll = std::find(items.begin(), items.end(), "ALL") != items.end();
    for (int receiver = 0; isAll && receiver < receiverAny; receiver++)
        if (receiver != receiverAdmin && !(source == EventSource::own && receiver == receiverActlog))
            receivers.emplace_back(outElReceiverName(receiver));
    if (isAll) return receivers;
    for (const std::string& item : items) {
        const std::optional<int> receiver = outElLookupReceiver(item);
        if (!receiver)
            outTextf(cmd.out, EVENTLOG_INVALID_RECEIVER, cmd.name, item);
        else if (receiver == receiverActlog && source == EventSource::own && !enables)
            outTextf(cmd.out, EVENTLOG_INV_RECEIVER_ACTLOG, cmd.name);
        else
            receivers.push_back(item);
    }
    return receivers;
}

// The listed events that the source can have.
static Words eventsOf(const AdmCmdDesc& cmd, const Words& items, EventSource source, const Words& receivers)
{
    const bool takesApplications = source == EventSource::node && receivers == Words{"VELTRA"};
    Words events;
    for (const std::string& item : items) {
        EventSet set;
        const bool isKnown = admElParseEvent(item, set) && (takesApplications || !admElIsOfApplication(item));
        if (isKnown && (source != EventSource::own || set.server.any()) &&
            (source != EventSource::node || set.client.any()))
            events.push_back(item);
        else
            outTextf(cmd.out, EVENTLOG_INVALID_CLASS, cmd.name, item);
    }
    return events;
}

static AdmRc changeEvents(AdmCmdDesc& cmd, bool enables)
{
    static constexpr std::uint32_t enable = 255, disable = 0;
    Words receiverItems, eventItems, nodeItems, serverItems, partners;
    if (const AdmRc rc =
            admOperands(cmd, 2, {aPatternList(receiverItems), aPatternList(eventItems)},
                        {{"NODENAMES", aPatternList(nodeItems)}, {"SERVERNAMES", aPatternList(serverItems)}}))
        return rc;
    if (!nodeItems.empty() && !serverItems.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_NODE_AND_SERVER_SPECIFIED);
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;

    const EventSource source = sourceOf(nodeItems, serverItems);
    for (const std::string& item : source == EventSource::node ? nodeItems : serverItems)
        if (isPartner(cmd, source, item)) partners.push_back(item);
    if (source == EventSource::own) partners = {admElOwnEvents};
    const Words receivers = receiversOf(cmd, receiverItems, source, enables),
                events = eventsOf(cmd, eventItems, source, receivers);
    if (std::none_of(receiverItems.begin(), receiverItems.end(), isReceiver))
        return admRefuse(cmd, RC_SYNTAX, EVENTLOG_NO_VALID_RECEIVER);
    if (partners.empty()) return RC_NOTFOUND; // invalid names have been reported
    if (events.empty()) return RC_SYNTAX;
    return admChange(cmd, [&](AdmChange& change) {
        for (const std::string& partner : partners)
            for (const std::string& receiver : receivers)
                for (const std::string& event : events) {
                    const EventRule rule{{}, 0, receiver, event, enables ? enable : disable, partner};
                    if (const AdmAnswer answer = admElAddRule(change, source, rule)) return admReply(cmd, answer);
                }
        change.tell(EVENTLOG_COMMAND_PROCESSED, cmd.name);
        return RC_OK;
    });
}

static AdmRc enableEvents(AdmCmdDesc& cmd) { return changeEvents(cmd, true); }
static AdmRc disableEvents(AdmCmdDesc& cmd) { return changeEvents(cmd, false); }

// ---- QUERY ENABLED -------------------------------------------------------------------------------------------------

namespace
{
struct EnabledTexts { // numbers of messages
    std::uint16_t all, none, enabled, disabled;
    std::uint16_t most; // a message with the number of events as the first insert
};
} // namespace
static constexpr EnabledTexts enabledTexts[] = {
    {EVENTLOG_ALL_ENABLED.number, EVENTLOG_NONE_ENABLED.number, EVENTLOG_ENABLED_LIST.number,
     EVENTLOG_DISABLED_LIST.number, EVENTLOG_MOST_ENABLED.number},
    {EVENTLOG_ALL_ENABLED_SERVER.number, EVENTLOG_NONE_ENABLED_SERVER.number, EVENTLOG_ENABLED_LIST_SERVER.number,
     EVENTLOG_DISABLED_LIST_SERVER.number, EVENTLOG_MOST_ENABLED_SERVER.number},
    {EVENTLOG_ALL_ENABLED_NODE.number, EVENTLOG_NONE_ENABLED_NODE.number, EVENTLOG_ENABLED_LIST_NODE.number,
     EVENTLOG_DISABLED_LIST_NODE.number, EVENTLOG_MOST_ENABLED_NODE.number},
};

static void showNames(OutStreamDesc* out, const EventSet& events)
{
    constexpr std::size_t inLine = 8;
    Words names;
    for (std::size_t place = 0; place < events.client.size(); place++)
        if (events.client[place]) names.push_back(admElClientEventName(place));
    for (std::size_t number = 0; number < events.server.size(); number++)
        if (events.server[number]) names.push_back("KVQ" + std::to_string(10'000 + number).substr(1));
    std::erase(names, "");
    std::string lines;
    for (std::size_t i = 0; i < names.size(); i++) {
        if (i > 0) lines += i % inLine == 0 ? ",\n" : ", ";
        if (i % inLine == 0) lines += "  ";
        lines += names[i];
    }
    outWriteText(out, lines + "\n\n");
}

static EventSet allOf(EventSource source)
{
    EventSet all;
    if (source != EventSource::node) all.server.set();
    if (source != EventSource::own) all.client.set();
    return all;
}

// Shows the enabled or the disabled events, whichever list is shorter.
static void showEnabled(OutStreamDesc* out, const std::string& receiver, EventSource source, const std::string& partner)
{
    const EnabledTexts& texts = enabledTexts[static_cast<int>(source)];
    const auto tell = [&](std::uint16_t message) {
        if (partner.empty())
            outPutText(out, message, {Text(receiver)});
        else
            outPutText(out, message, {Text(receiver), Text(partner)});
    };
    const EventSet all = allOf(source);
    EventSet others = all, events = all;
    others.remove(admElEventsFor(*outElLookupReceiver(receiver), source, partner));
    events.remove(others);
    if (others.count() == 0) return tell(texts.all);
    if (events.count() == 0) return tell(texts.none);
    if (2 * events.count() <= all.count()) {
        tell(texts.enabled);
        return showNames(out, events);
    }
    const std::string count = outFmtNumber64(events.count());
    if (partner.empty())
        outPutText(out, texts.most, {Text(count), Text(receiver)});
    else
        outPutText(out, texts.most, {Text(count), Text(receiver), Text(partner)});
    tell(texts.disabled);
    showNames(out, others);
}

static AdmRc queryEnabled(AdmCmdDesc& cmd)
{
    std::string receiver, node, server;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aPattern(receiver)}, {{"NODENAME", aPattern(node)}, {"SERVERNAME", aPattern(server)}}))
        return rc;
    if (const AdmAnswer answer = admElFollowServer()) return admReply(cmd, answer);
    if (!node.empty() && !server.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_NODE_AND_SERVER_SPECIFIED);
    if (!outElLookupReceiver(receiver)) return admRefuse(cmd, RC_SYNTAX, EVENTLOG_INVALID_RECEIVER, receiver);
    if (!node.empty() && !nodeDirectory.find(node)) return admRefuse(cmd, RC_SYNTAX, ADM_NODE_NOT_DEFINED, node);
    if (!server.empty() && !serverDirectory.find(server))
        return admRefuse(cmd, RC_SYNTAX, ADM_VVOLS_SERVER_NOT_DEFINED, server);
    showEnabled(cmd.out, receiver, sourceOf(node, server), node + server);
    return RC_OK;
}

// ---- QUERY EVENTRULES ----------------------------------------------------------------------------------------------

static std::string ruleText(const EventRule& rule, EventSource source)
{
    static constexpr const char* keywords[] = {"", " SERVERNAMES=", " NODENAMES="};
    return (rule.operation ? "ENABLE EVENTS " : "DISABLE EVENTS ") + rule.receiver + " " + rule.event +
           keywords[static_cast<int>(source)] + (source == EventSource::own ? "" : rule.partner);
}

static AdmRc queryRules(AdmCmdDesc& cmd)
{
    Words receivers;
    std::string node, server;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(receivers)},
                                     {{"NODENAME", aPattern(node)}, {"SERVERNAME", aPattern(server)}}))
        return rc;
    if (const AdmAnswer answer = admElFollowServer()) return admReply(cmd, answer);
    const EventSource source = sourceOf(node, server);
    const std::string partner = encodePattern(source == EventSource::node ? node : server);
    const auto isAskedFor = [&](const EventRule& rule) {
        const auto fits = [&](const std::string& item) { return matchPattern(rule.receiver, encodePattern(item)); };
        if (!receivers.empty() && std::none_of(receivers.begin(), receivers.end(), fits)) return false;
        return source == EventSource::own || rule.partner == "*" || matchPattern(rule.partner, partner);
    };
    const Column columns[] = {{HD_MSG_DATE, 20},
                              {source == EventSource::node ? HD_CLI_EVENT_RULES : HD_SERV_EVENT_RULES, 58}};
    std::optional<OutputTable> table;
    for (const EventRule& rule : admElRules(source)) {
        if (!isAskedFor(rule)) continue;
        if (!table) table.emplace(cmd.out, columns);
        table->row(rule.date, ruleText(rule, source));
    }
    return table ? RC_OK : admNothingFits(cmd);
}

static const AdmCommands commands{
    {"ENABLE EVENTS", enableEvents},
    {"DISABLE EVENTS", disableEvents},
    {"QUERY ENABLED", queryEnabled},
    {"QUERY EVENTRULES", queryRules},
};
