// Exact numbers of up to 36 digits, as plain integers. The scale is stored separately: 12.5 is 125 with scale 1. A
// function whose result is longer returns false, and changes nothing.
#pragma once

#include <string>
#include <string_view>

using SqlDecimal = __int128;

inline constexpr int sqlMaxDigits = 36;
inline constexpr int sqlMaxPrecision = 31; // of a column or a result

SqlDecimal sqlPowerOf10(int exponent); // 0 to 36
int sqlDigitCount(SqlDecimal number);  // 0 for zero
inline int sqlSignOf(SqlDecimal number) { return (number > 0) - (number < 0); }

[[nodiscard]] bool sqlDecAdd(SqlDecimal& number, SqlDecimal other);
[[nodiscard]] bool sqlDecMultiply(SqlDecimal& number, SqlDecimal other);
// Divides two integers, not by 0. The result has `digits` digits after the point; the rest is dropped.
[[nodiscard]] bool sqlDecDivide(SqlDecimal& number, SqlDecimal divisor, int digits);

// Changes the scale. Without `rounds`, digits are cut off. False: the result has more than `precision` digits.
[[nodiscard]] bool sqlDecFit(SqlDecimal& number, int scale, int precision, int targetScale, bool rounds);

bool sqlIsReal(double real); // false: infinite, no number, or too small for full precision
double sqlDecToDouble(SqlDecimal number, int scale);
[[nodiscard]] bool sqlDecFromDouble(double real, SqlDecimal& number, int& scale); // keeps at most 16 digits

// Read numbers with "." or the decimal point of the machine's settings.
[[nodiscard]] bool sqlParseDecimal(std::string_view text, SqlDecimal& number, int& scale);
[[nodiscard]] bool sqlParseReal(std::string_view text, double& real);

void sqlAppendInteger(std::string& out, SqlDecimal number);
// Writes "." with `plainPoint`, else the decimal point of the machine. DECIMAL(2,2) shows .05, DECIMAL(3,2) 0.05.
void sqlAppendDecimal(std::string& out, SqlDecimal number, int precision, int scale, bool plainPoint);
std::string sqlDecPacked(SqlDecimal number, int precision); // two digits per byte, the sign in the last half byte
