// Intervals. The amount counts months for intervals of years and months, and microseconds for all others. The type
// defines the fields, and thus the smallest unit that is kept.
#pragma once

#include "sql/sqlvalue.h"

SqlDecimal sqlIntervalUnit(SqlField field); // months or microseconds in one unit of the field

// Drops what is smaller than the last field; seconds can be rounded. False: the first field has too many digits.
[[nodiscard]] bool sqlFitInterval(SqlDecimal& amount, const SqlType& type, bool rounds);

// "1 02:03:04.5" with exactly the fields of the type.
[[nodiscard]] bool sqlParseInterval(std::string_view text, const SqlType& type, bool rounds, SqlDecimal& amount);
void sqlAppendInterval(std::string& out, SqlDecimal amount, const SqlType& type);

// The field's value; 0: the type lacks the field. Seconds include the fraction; scale: the type's fraction digits.
SqlDecimal sqlIntervalField(SqlDecimal amount, const SqlType& type, SqlField field);
