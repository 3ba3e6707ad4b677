// Verbs in the trace: a line for each, a drawing of who talks to whom, and the verbs' contents. A secret is shown by
// its length alone.
#include <algorithm>
#include <atomic>
#include <cstdio>

#include "kernel/strings.h"
#include "output/dump.h"
#include "session/session.h"
#include "session/verbs/verbcheck.h"
#include "session/verbs/verbinfo.h"
#include "session/verbs/verbs.h"

static constexpr std::size_t mostShown = 512; // bytes of a field, or of a whole verb

// ---- Contents of verbs ---------------------------------------------------------------------------------------------

static std::string hexText(std::span<const std::byte> bytes)
{
    const std::string text = hexDump(bytes.first(std::min(bytes.size(), mostShown)), dumpHex);
    return bytes.size() > mostShown ? text + "..." : text;
}

static std::string dateText(Date date)
{
    if (date.isNone()) return "none";
    if (date.isForever()) return "forever";
    return strFormat("%04d-%02d-%02d %02d:%02d:%02d", date.fullYear(), date.month, date.day, date.hour, date.minute,
                     date.second);
}

static std::string quotedText(std::string_view text)
{
    const auto isControl = [](char c) { return static_cast<unsigned char>(c) < ' ' || c == 127; };
    if (text.size() > mostShown || std::any_of(text.begin(), text.end(), isControl))
        return hexText(std::as_bytes(std::span(text)));
    return '"' + std::string(text) + '"';
}

static std::span<const std::byte> fieldBytes(const Verb& verb, const VerbFieldInfo& field)
{
    if (field.type == VerbType::rest) return verb[VerbRest{field.offset}];
    if (field.type == VerbType::fixed) return verb[VerbFixed{field.offset, static_cast<std::uint16_t>(field.longest)}];
    return verb[VerbBlock{field.offset}];
}

static std::string fieldText(const Verb& verb, const VerbFieldInfo& field)
{
    if (field.isSecret) return std::to_string(fieldBytes(verb, field).size()) + " bytes, secret";
    switch (field.type) {
    case VerbType::u8:
        return std::to_string(verb[VerbNumber<std::uint8_t>{field.offset}]);
    case VerbType::u16:
        return std::to_string(verb[VerbNumber<std::uint16_t>{field.offset}]);
    case VerbType::u32:
        return std::to_string(verb[VerbNumber<std::uint32_t>{field.offset}]);
    case VerbType::u64:
        return std::to_string(verb[VerbNumber<std::uint64_t>{field.offset}]);
    case VerbType::date:
        return dateText(verb[VerbDate{field.offset}]);
    case VerbType::text:
        return quotedText(verb[VerbText{field.offset}]);
    case VerbType::block:
    case VerbType::fixed:
    case VerbType::rest:
        break;
    }
    return hexText(fieldBytes(verb, field));
}

void smDumpVerb(const Verb& verb)
{
    TraceRecord record(HERE);
    const std::span<const std::byte> bytes = verb.bytes();
    record.printf("Verb dump for %s, code %X, %zu bytes\n", verb.name(), static_cast<unsigned>(verb.code()),
                  bytes.size());
    const VerbInfo* const info = verbFind(verb.code());
    if (info)
        for (const VerbFieldInfo& field : verbFieldsOf(*info))
            record.printf("  %-18s %s\n", field.name, fieldText(verb, field).c_str());
    if (info && info->isCovered) return;
    record.printf("%s", memDump(bytes.first(std::min(bytes.size(), mostShown))).c_str());
}

static bool isClientData(std::uint32_t code)
{
    return code == VB_Data || code == VB_ExtendedData || code == VB_FramedData || code == VB_PartialObjData;
}

// ---- The drawing ---------------------------------------------------------------------------------------------------

static std::string nameOf(int number, std::string_view names) // the word with this number in `names`, from 1
{
    for (std::string_view name = strNextWord(names); !name.empty(); name = strNextWord(names))
        if (--number == 0) return std::string(name);
    return "??";
}

// The operation that the verb requests, if the verb's name does not tell it.
static std::string operationOf(const Verb& verb)
{
    switch (verb.code()) {
    case VB_TbOp:
        return nameOf(verb[vb::TbOp::operation],
                      "GETATTR OPEN OPENSCAN CLOSESCAN INSERT UPDATE DELETE FETCH ABBREV FLOOR "
                      "CEIL SETBOUNDS FETCHNEXT FETCHPREV") +
               ' ' + hexDump(std::as_bytes(std::span(verb[vb::TbOp::table])), dumpCharacters);
    case VB_LFAgentOp:
        return nameOf(verb[vb::LFAgentOp::storeAction],
                      "STORE_ENTIRE STORE_OPEN_AGGR STORE_APPEND_AGGR STORE_CLOSE_AGGR");
    case VB_LFStoreMgr:
        return nameOf(verb[vb::LFStoreMgr::action],
                      "VOLMOUNTED SCRVOLNEEDED VOLTOUSE ENDOFDATA VOLMOUNTCONF PVRPOS VOLFULL "
                      "?? ?? ?? ?? ?? ?? ?? ?? ?? PRVVOLNEEDED");
    case VB_LFAttrMgr:
        return nameOf(verb[vb::LFAttrMgr::kind],
                      "GET_ADMGLOBALS GET_ADMGLOBALS_RESP OPEN_NODE OPEN_NODE_RESP CLOSE_NODE UPDATE_NODE_SIGNON "
                      "OPEN_ADMIN OPEN_ADMIN_RESP CLOSE_ADMIN UPDATE_ADMIN_SIGNON ADMIN_AUTH ADMIN_AUTH_RESP "
                      "GET_NODECONV GET_NODECONV_RESP GET_SERVER_ATTRS GET_SERVER_ATTRS_RESP ?? GET_VOL_DATA "
                      "GET_VOL_DATA_RESP BITFILE_DAMAGED BITFILE_DAMAGED_RESP TEST_VOL TEST_VOL_RESP FETCH_VOL_ATTR "
                      "FETCH_VOL_ATTR_RESP SET_VOL_READ REMOVE_VOL");
    default:
        return {};
    }
}

static std::string boxOf(const Verb& verb)
{
    static constexpr std::size_t width = 40;
    const std::string operation = operationOf(verb);
    std::string box = std::string("[") + verb.name() + (operation.empty() ? "" : " : " + operation);
    box.resize(width - 1, '_');
    return box + ']';
}

// Draws a verb as an arrow between columns: clients, threads that run sessions, all other threads, and servers.
static void drawVerb(const SmSession& sess, const Verb& verb, VerbWay way)
{
    static std::atomic<ThreadIndex> lastThread{-1};
    static constexpr char empty[] = "        "; // as wide as an arrow
    const ThreadIndex thread = pkGetThreadIndex();
    const std::string threadName = pkGetThreadName(thread);
    const std::string lane = thread == 0 || threadName.ends_with("SessionThread") ? "" : empty;
    if (lastThread.exchange(thread) != thread)
        trPrintf(HERE, "%s%s%s*** %s ***", empty, empty, lane.c_str(), threadName.c_str());

    const std::string who = way == VerbWay::handedOutAgain ? "(push )" : strFormat("(%05u)", sess.sessNum);
    const bool isWithServer = sess.isOutbound || thread == 0;
    const std::string arrow = isWithServer == (way == VerbWay::sent) ? " ----->> " : " <<----- ";
    if (isWithServer)
        trPrintf(HERE, "%s%s%s%s%s%s", empty, empty, lane.c_str(), boxOf(verb).c_str(), arrow.c_str(), who.c_str());
    else
        trPrintf(HERE, "%s%s%s%s", who.c_str(), arrow.c_str(), lane.c_str(), boxOf(verb).c_str());
}

// ---- The trace of a verb -------------------------------------------------------------------------------------------

static const char* wayText(VerbWay way)
{
    switch (way) {
    case VerbWay::sent:
        return "Send Verb";
    case VerbWay::received:
        return "Recv Verb";
    case VerbWay::handedOutAgain:
        break;
    }
    return "Recv Pushed Verb";
}

void smShowVerb(const SmSession& sess, const Verb& verb, VerbWay way)
{
    if (!verb) return;
    if (isTraced(TraceClass::SESSION))
        trPrintf(HERE, "%s: Session %u, Length=%zu, Code=%.4X, Type=%s.", wayText(way), sess.sessNum,
                 verbReadHeader(verb.bytes().data()).size, static_cast<unsigned>(verb.code()), verb.name());
    if (isTraced(TraceClass::INTERACTION)) drawVerb(sess, verb, way);
    const bool isNew = way != VerbWay::handedOutAgain;
    if (isTraced(TraceClass::VERBDUMP) && isNew && !isClientData(verb.code())) smDumpVerb(verb);
}
