// Table cells that several queries have in common.
#include "admin/admquery.h"

#include "accounts/settings.h"
#include "messages/output.h"
#include "messages/policy.h"

// Turns plain values into table cells, with an empty cell where a text, a list or a date is
// missing.
Cell admYesNo(bool value) { return value ? RESP_YES : RESP_NO; }

Cell admTextOrNone(const std::string& text) { return text.empty() ? Cell() : Cell(text); }

Cell admNameList(const std::vector<std::string>& names)
{
    return names.empty() ? Cell() : Cell::list({names.begin(), names.end()});
}

Cell admByteCount(std::uint64_t bytes)
{
    constexpr std::uint64_t megabyte = 1 << 20;
    // 1048576 bytes still show as a plain number; 1572864 bytes show as 1.5 megabytes.
    if (bytes <= megabyte) return bytes;
    return Cell::list({Cell(static_cast<double>(bytes) / megabyte, 2), RESP_MBYTES});
}

static int daysSince(Date date)
{
    const Date today = localDate();
    return date < today ? daysBetween(today, date) : 0; // a future date counts as today: the clock may have been ahead
}

Cell admDaysSince(const std::optional<Date>& date)
{
    if (!date) return {};
    const int days = daysSince(*date);
    // Zero, which also stands for a future date, becomes a text here.
    return days ? Cell(days) : Cell(RESP_LESSTHAN_ONE_UNIT);
}

Cell admDaysSinceNumber(const std::optional<Date>& date) { return date ? Cell(daysSince(*date)) : Cell(); }

// A stored 0 is kept; only a missing value falls back to the server's setting.
Cell admPasswordDays(std::optional<std::uint32_t> ownDays) { return ownDays.value_or(admGetSettings().passwordDays); }
