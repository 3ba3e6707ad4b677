// LSNs as texts.
#include <charconv>

#include "kernel/strings.h"
#include "log/log.h"
#include "output/stream.h"

// Converts LSNs to text and back as hexadecimal, decimal or segment.page.offset. One atomic
// setting governs both directions, so a text is read in the form that is printed at the time. The
// parsers accept only complete texts, and logParseLsn changes the caller's LSN only on success.
static std::atomic<LsnFormat> lsnFormat{LsnFormat::dotted};

void logSetLsnFormat(LsnFormat format) { lsnFormat = format; }

static std::string hexadecimal(LogLsn lsn)
{
    return strFormat(lsn >> 32 ? "0x%016llX" : "0x%08llX", static_cast<unsigned long long>(lsn));
}

std::string logLsnToString(LogLsn lsn)
{
    switch (lsnFormat.load()) {
    case LsnFormat::hex:
        return hexadecimal(lsn);
    case LsnFormat::decimal:
        return std::to_string(lsn);
    case LsnFormat::dotted:
        break;
    }
    // 0x1234567 becomes 18.52.1383: segment 0x12, page 0x34, offset 0x567.
    return std::to_string(lsn >> 20) + "." + std::to_string(lsn >> 12 & 255) + "." + std::to_string(lsn & 4095);
}

static bool parseNumber(std::string_view text, int base, LogLsn most, LogLsn& number)
{
    // Empty text, signs, spaces, trailing characters and overflow all fail.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    return error == std::errc{} && end == text.data() + text.size() && number <= most;
}

// Parses a number with "0x", or the high and the low 32 bits with a point between them.
static bool parseHex(std::string_view text, LogLsn& lsn)
{
    if (text.starts_with("0x")) return parseNumber(text.substr(2), 16, ~LogLsn{0}, lsn);
    const std::size_t point = text.find('.');
    LogLsn high = 0, low = 0;
    if (point == text.npos || !parseNumber(text.substr(0, point), 16, UINT32_MAX, high) ||
        !parseNumber(text.substr(point + 1), 16, UINT32_MAX, low))
        return false;
    // "1.A0" gives 0x1000000A0.
    lsn = high << 32 | low;
    return true;
}

static bool parseDotted(std::string_view text, LogLsn& lsn)
{
    // Without any point, first + 1 wraps to 0; the check of first below rejects the text anyway.
    const std::size_t first = text.find('.'), second = text.find('.', first + 1);
    LogLsn segment = 0, page = 0, offset = 0;
    if (first == text.npos || second == text.npos ||
        !parseNumber(text.substr(0, first), 10, ~LogLsn{0} >> 20, segment) ||
        !parseNumber(text.substr(first + 1, second - first - 1), 10, 255, page) ||
        !parseNumber(text.substr(second + 1), 10, 4095, offset))
        return false;
    lsn = segment << 20 | page << 12 | offset;
    return true;
}

int logParseLsn(OutStreamDesc* out, std::string_view text, LogLsn& lsn)
{
    // Indexed by LsnFormat, so the order must follow its values.
    static constexpr const char* forms[] = {"0x and hexadecimal digits", "segment.page.offset", "a decimal number"};
    // Read once, so that the message names the form that was tried even if the setting changes
    // meanwhile.
    const LsnFormat format = lsnFormat;
    LogLsn parsed = 0;
    const bool isOne = format == LsnFormat::hex      ? parseHex(text, parsed)
                       : format == LsnFormat::dotted ? parseDotted(text, parsed)
                                                     : parseNumber(text, 10, ~LogLsn{0}, parsed);
    if (isOne) {
        lsn = parsed;
        return 0;
    }
    outPrintf(out, "%.*s is no LSN; expected is %s.~", static_cast<int>(text.size()), text.data(),
              forms[static_cast<int>(format)]);
    return -1;
}
