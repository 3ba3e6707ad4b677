#include "schedule/cswords.h"

#include "messages/output.h"
#include "messages/schedule.h"
#include "output/outmsg.h"

template <typename Number, std::size_t count> static const char* word(const char* const (&words)[count], Number number)
{
    const auto index = static_cast<std::size_t>(number);
    return index < count && words[index] ? words[index] : "(?)";
}

const char* csActionText(ScheduleAction action)
{
    static constexpr const char* words[] = {"INCREMENTAL", "SELECTIVE", "ARCHIVE", "RESTORE",     "RETRIEVE",
                                            "MACRO",       "COMMAND",   nullptr,   "IMAGEBACKUP", "IMAGERESTORE"};
    return word(words, action);
}

const char* csDayOfWeekText(std::uint32_t day)
{
    static constexpr const char* days[] = {"SUNDAY",   "MONDAY", "TUESDAY", "WEDNESDAY",
                                           "THURSDAY", "FRIDAY", "SATURDAY"};
    static constexpr const char* groups[] = {"ANY", "WEEKDAY", "WEEKEND"};
    return day < csAnyDay ? word(days, day) : word(groups, day - csAnyDay);
}

const char* csTimeUnitText(TimeUnit unit)
{
    static constexpr const char* words[] = {"SECONDS", "MINUTES", "HOURS",      "DAYS",   "WEEKS",
                                            "MONTHS",  "YEARS",   "INDEFINITE", "ONETIME"};
    return word(words, unit);
}

// ---- Sets ----------------------------------------------------------------------------------------------------------

namespace
{
struct MemberWord {
    const char* keyword;
    Message<> text;
};
} // namespace

template <typename Text> static std::string list(const DaySet& set, Text text)
{
    static constexpr std::size_t room = 250;
    std::string all;
    for (unsigned bit = 0; bit < set.size() * 8; bit++) {
        if (!csHas(set, bit)) continue;
        const std::string member = text(bit);
        if (all.size() + member.size() + 2 >= room) return all + "+";
        all += (all.empty() ? "" : ",") + member;
    }
    return all;
}

template <std::size_t count>
static std::string list(const DaySet& set, SetWords words, const MemberWord (&members)[count])
{
    return list(set, [&](unsigned bit) -> std::string {
        if (bit >= count) return "?";
        return words == SetWords::asKeywords ? members[bit].keyword : outGetMsgText(members[bit].text);
    });
}

std::string csFormatMonths(const DaySet& set, SetWords words)
{
    static constexpr MemberWord members[] = {
        {"ANY", RESP_ANY},
        {"JAN", RESP_JANUARY_ABBREV},
        {"FEB", RESP_FEBRUARY_ABBREV},
        {"MAR", RESP_MARCH_ABBREV},
        {"APR", RESP_APRIL_ABBREV},
        {"MAY", RESP_MAY_ABBREV},
        {"JUN", RESP_JUNE_ABBREV},
        {"JUL", RESP_JULY_ABBREV},
        {"AUG", RESP_AUGUST_ABBREV},
        {"SEP", RESP_SEPTEMBER_ABBREV},
        {"OCT", RESP_OCTOBER_ABBREV},
        {"NOV", RESP_NOVEMBER_ABBREV},
        {"DEC", RESP_DECEMBER_ABBREV},
    };
    return list(set, words, members);
}

std::string csFormatWeeksOfMonth(const DaySet& set, SetWords words)
{
    static constexpr MemberWord members[] = {{"ANY", RESP_ANY},     {"FIRST", RESP_FIRST},   {"SECOND", RESP_SECOND},
                                             {"THIRD", RESP_THIRD}, {"FOURTH", RESP_FOURTH}, {"LAST", RESP_LAST}};
    return list(set, words, members);
}

std::string csFormatDaysOfWeek(const DaySet& set, SetWords words)
{
    static constexpr MemberWord members[] = {
        {"ANY", RESP_ANY},
        {"WEEKDAY", RESP_WEEKDAY_ABBREV},
        {"WEEKEND", RESP_WEEKEND_ABBREV},
        {"SUN", RESP_SUNDAY_ABBREV},
        {"MON", RESP_MONDAY_ABBREV},
        {"TUE", RESP_TUESDAY_ABBREV},
        {"WED", RESP_WEDNESDAY_ABBREV},
        {"THU", RESP_THURSDAY_ABBREV},
        {"FRI", RESP_FRIDAY_ABBREV},
        {"SAT", RESP_SATURDAY_ABBREV},
    };
    return list(set, words, members);
}

std::string csFormatDaysOfMonth(const DaySet& set)
{
    return list(set, [](unsigned bit) {
        if (bit == csAny) return outGetMsgText(RESP_ANY);
        const int number = static_cast<int>(bit) - static_cast<int>(csLastDay);
        return std::to_string(number > 0 ? number : number - 1);
    });
}
