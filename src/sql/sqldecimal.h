// Exact numbers of up to 36 digits: plain integers. Whoever holds one keeps its scale beside it, the digits behind the
// point: 12.5 is 125 with scale 1. Results with more digits are refused, and the number is then left as it was.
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
// The quotient of two integers with this many digits behind the point (0 to 36), the rest dropped; not by zero.
[[nodiscard]] bool sqlDecDivide(SqlDecimal& number, SqlDecimal divisor, int digits);

// To another scale. Digits that are lost are rounded half away from zero, or dropped. False when more digits would
// result than the precision allows.
[[nodiscard]] bool sqlDecFit(SqlDecimal& number, int scale, int precision, int targetScale, bool rounds);

bool sqlIsReal(double real); // 0, or what a FLOAT holds with all its digits
double sqlDecToDouble(SqlDecimal number, int scale);
[[nodiscard]] bool sqlDecFromDouble(double real, SqlDecimal& number, int& scale); // its first 16 digits

// Numbers as people write them: -12.5, 1.5E3, with "." or the decimal point of the machine's settings.
[[nodiscard]] bool sqlParseDecimal(std::string_view text, SqlDecimal& number, int& scale);
[[nodiscard]] bool sqlParseReal(std::string_view text, double& real);

void sqlAppendInteger(std::string& out, SqlDecimal number);
// A plain point is "."; else it is that of the machine's settings. DECIMAL(2,2) shows .05, DECIMAL(3,2) shows 0.05.
void sqlAppendDecimal(std::string& out, SqlDecimal number, int precision, int scale, bool plainPoint);
std::string sqlDecPacked(SqlDecimal number, int precision); // two digits a byte, the sign in the last half byte
