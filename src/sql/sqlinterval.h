// Intervals. The amount counts months for intervals of years and months, and microseconds for all others.
#pragma once

#include "sql/sqlvalue.h"

SqlDecimal sqlIntervalUnit(SqlField field); // months or microseconds in one unit of the field

// Drops what is below the type's smallest unit. False: the first field has too many digits.
[[nodiscard]] bool sqlFitInterval(SqlDecimal& amount, const SqlType& type, bool rounds);

// Reads a text such as "1 02:03:04.5", which must have exactly the fields of the type.
[[nodiscard]] bool sqlParseInterval(std::string_view text, const SqlType& type, bool rounds, SqlDecimal& amount);
void sqlAppendInterval(std::string& out, SqlDecimal amount, const SqlType& type);

// Returns the value of a field, or 0 if the type lacks it. Seconds include the type's fraction digits: 4.5 is 45.
SqlDecimal sqlIntervalField(SqlDecimal amount, const SqlType& type, SqlField field);
