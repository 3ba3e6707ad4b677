// Words for the codes and sets in a schedule's row.
#pragma once

#include "schedule/cstables.h"

const char* csActionText(ScheduleAction action); // this and the next two return keywords
const char* csDayOfWeekText(std::uint32_t day);
const char* csTimeUnitText(TimeUnit unit);

enum class SetWords { forPeople, asKeywords };
// The members of a set, divided by commas.
std::string csFormatMonths(const DaySet& set, SetWords words);
std::string csFormatDaysOfMonth(const DaySet& set);
std::string csFormatWeeksOfMonth(const DaySet& set, SetWords words);
std::string csFormatDaysOfWeek(const DaySet& set, SetWords words);
