// Spans of time. The amount counts months for the intervals of years and months, and microseconds for all others; the
// type tells which fields are shown, and so which part of a unit is not kept.
#pragma once

#include "sql/sqlvalue.h"

SqlDecimal sqlIntervalUnit(SqlField field); // how many months or microseconds it has

// Drops what is finer than the last field, but seconds may be rounded. False: the first field has too many digits.
[[nodiscard]] bool sqlFitInterval(SqlDecimal& amount, const SqlType& type, bool rounds);

// "1 02:03:04.5" with exactly the fields of the type.
[[nodiscard]] bool sqlParseInterval(std::string_view text, const SqlType& type, bool rounds, SqlDecimal& amount);
void sqlAppendInterval(std::string& out, SqlDecimal amount, const SqlType& type);

// Its value, and for seconds the fraction behind it: the type's fraction digits are the scale. 0 for a field that the
// type lacks.
SqlDecimal sqlIntervalField(SqlDecimal amount, const SqlType& type, SqlField field);
