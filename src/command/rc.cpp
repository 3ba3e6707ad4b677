#include "command/rc.h"

#include <charconv>

#include "command/outcome.h"
#include "kernel/pkthread.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/streamerror.h"

static constexpr std::size_t conditionLimit = 1950;

static constexpr std::string_view ok = "OK", warning = "WARNING", error = "ERROR";

static constexpr AdmRcRow admRcTable[] = {
    {"RC_OK", ok},
    {"", ok},
    {"RC_UNKNOWN", error},
    {"RC_SYNTAX", error},
    {"RC_ERROR", error},
    {"RC_NOMEMORY", error},
    {"RC_NOLOG", error},
    {"RC_NODB", error},
    {"RC_NOSTORAGE", error},
    {"RC_NOAUTH", error},
    {"RC_EXISTS", error},
    {"RC_NOTFOUND", warning},
    {"RC_INUSE", error},
    {"RC_ISREFERENCED", error},
    {"RC_NOTAVAILABLE", error},
    {"RC_IOERROR", error},
    {"RC_NOTXN", error},
    {"RC_NOLOCK", error},
    {"", error},
    {"RC_NOTHREAD", error},
    {"", ""},
    {"RC_INVDEST", error},
    {"RC_IFILEOPEN", error},
    {"RC_OFILEOPEN", error},
    {"RC_OFILEWRITE", error},
    {"RC_INVADMIN", error},
    {"RC_SQLERROR", error},
    {"RC_INVALIDUSE", error},
    {"RC_NOTABLE", error},
    {"RC_FS_NOTCAP", error},
    {"RC_INVALIDADDR", error},
    {"RC_INVALIDCG", error},
    {"RC_OVERSIZE_VOL", error},
    {"RC_DEFVOL_FAIL", error},
    {"RC_DELVOL_FAIL", error},
    {"RC_CANCELED", warning},
    {"RC_INVPOLICY", error},
};
static_assert(std::size(admRcTable) == RC_INVPOLICY + 1);

AdmRcRow admRcName(int returnCode)
{
    const bool isKnown = returnCode >= 0 && returnCode < static_cast<int>(std::size(admRcTable));
    return isKnown ? admRcTable[returnCode] : AdmRcRow{};
}

static int leadingNumber(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Calls use(word) for each word until a call returns true.
template <typename Use> static bool anyWord(std::string_view list, Use use)
{
    constexpr std::string_view separators = ", ";
    for (std::size_t begin = list.find_first_not_of(separators); begin != list.npos;) {
        const std::size_t end = std::min(list.find_first_of(separators, begin), list.size());
        if (use(list.substr(begin, end - begin))) return true;
        begin = list.find_first_not_of(separators, end);
    }
    return false;
}

static bool isNamedBy(const AdmRcRow& row, std::string_view word) { return word == row.severity || word == row.name; }

bool admConditionMatches(std::string_view condition, int returnCode)
{
    if (const int number = leadingNumber(condition); number > 0) return number == returnCode;
    if (returnCode < 0 || returnCode >= static_cast<int>(std::size(admRcTable))) {
        outDiagf(HERE, "Invalid administrative command return code encountered: %d.~", returnCode);
        return false;
    }
    return anyWord(condition, [&](std::string_view word) { return isNamedBy(admRcTable[returnCode], word); });
}

bool admConditionIsValid(std::string_view condition)
{
    if (condition.size() >= conditionLimit) {
        outDiagf(HERE, "Condition List is too long: %.*s.~", static_cast<int>(condition.size()), condition.data());
        return false;
    }
    if (leadingNumber(condition) > 0) return true;
    const auto isUnknown = [](std::string_view word) {
        for (const AdmRcRow& row : admRcTable)
            if (isNamedBy(row, word)) return false;
        return true;
    };
    return condition.find_first_not_of(", ") != condition.npos && !anyWord(condition, isUnknown);
}

bool admAwaitTurn(const OutStreamDesc* out, bool waits)
{
    return waits && !pkDelayThread(1000) && !(out && outStreamIsCancelled(*out));
}

bool admHasFailed(OutStreamDesc* out, int returnCode)
{
    const bool hasError = out && outTakeError(*out);
    return hasError || (returnCode != RC_OK && returnCode != RC_NOTFOUND);
}
