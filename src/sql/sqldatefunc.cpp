// Conversions between types, functions on dates and times, CURRENT_DATE and the like, and the row counter.
#include "sql/sqlbound.h"

// ---- Conversions ---------------------------------------------------------------------------------------------------

static bool canBecome(const SqlType& from, const SqlType& to)
{
    using enum SqlFamily;
    const SqlFamily a = from.family(), b = to.family();
    // Text converts to and from every family except none, and a family converts into itself. This
    // looks only at the types; whether a given value fits shows when sqlConvert() runs.
    if (a == b || a == text || b == text) return a != none && b != none;
    switch (a) {
    case number:
        return b == date || b == months || b == interval || b == enumerated;
    case date:
        return b == number || b == timestamp;
    case time:
        return b == timestamp;
    case timestamp:
        return b == date || b == time;
    case months:
    case interval:
    case enumerated:
        return b == number;
    default:
        return false;
    }
}

static bool hasOneField(const SqlType& interval) { return interval.leadingField() == interval.trailingField(); }

namespace
{
// The target type comes with the constructor, so prepare() has no type to choose and only checks
// that the operand can become it.
class Conversion : public SqlBound
{
public:
    using SqlBound::SqlBound;
    bool prepare() override
    {
        if (operands.empty()) return true; // CAST(NULL AS type)
        const SqlType& from = operands[0]->type;
        if (!canBecome(from, type)) return failIncompatible(from, type);
        // A single number cannot fill several fields, such as those of DAY TO MINUTE, and in the
        // other direction several fields do not make one plain number.
        if (from.isNumber() && type.isInterval() && !hasOneField(type)) return fail(sqlNumberToComplexInterval);
        if (from.isInterval() && type.isNumber() && !hasOneField(from))
            return failAt(*operands[0], sqlWantsSimpleInterval);
        return true;
    }

protected:
    bool evaluate() override
    {
        bool known = false;
        if (operands.empty()) return value.setNull(), true;
        if (!read(0, known)) return false;
        if (!known) return true;
        const SqlNode& from = *operands[0];
        const SqlResult result = sqlConvert(from.value, from.type, value, type, run.settings);
        // Shortening is reported with the full source text but does not end the evaluation, as the
        // result below is still true.
        if (result == SqlResult::cut) run.status.set(sqlStringCut, &run.tokens[from.token], textOf(from));
        return result == SqlResult::ok || result == SqlResult::cut || failConversion(from, type);
    }
};
} // namespace

SqlBoundPtr sqlMakeCast(SqlRun& run, int token, const SqlType& type)
{
    return std::make_unique<Conversion>(run, token, type);
}

// Replaces the size only if the operand is written, so the caller must have put the default there
// first. An operand that is not a constant integer is an error, because the type is settled before
// any value is computed.
static bool readSize(SqlScalar& node, std::size_t operand, int& size)
{
    if (!node.has(operand) || sqlReadConstant(*node.operands[operand], size)) return true;
    return node.run.status.set(sqlWantsIntegerConstant, &node.run.tokens[node[operand].token], node.word());
}

// Without written sizes, an exact number keeps its precision and scale, an interval counts its
// digits, and other operands get the largest precision. An interval with a length of 2 and 6
// fraction digits becomes a number with precision 8 and scale 6.
static bool prepareDecimal(SqlScalar& node)
{
    const SqlType& from = node[0].type;
    int precision = sqlMaxPrecision, scale = 0;
    if (from.isExact())
        precision = from.precision(), scale = from.scale;
    else if (from.isInterval())
        precision = from.length + from.fractionDigits(), scale = from.fractionDigits();
    else if (from.isReal())
        scale = 6;
    if (!readSize(node, 1, precision) || !readSize(node, 2, scale)) return false;
    // The variant in the function table is the code of the target type, so one routine serves
    // several names.
    node.type = SqlType::make(static_cast<SqlTypeCode>(node.variant), precision, scale);
    if (!canBecome(from, node.type)) return node.failIncompatible(from, node.type);
    return !from.isInterval() || hasOneField(from) || node.failAt(node[0], sqlWantsSimpleInterval);
}

static bool prepareCharacter(SqlScalar& node)
{
    // The default is the width that the operand's type needs as a text, which depends on the date
    // format in the settings.
    int length = sqlDisplayWidth(node[0].type, node.run.settings.dateFormat);
    if (!readSize(node, 1, length)) return false;
    node.type = SqlType::make(static_cast<SqlTypeCode>(node.variant), length);
    return true;
}

static bool convert(SqlScalar& node)
{
    const SqlNode& from = node[0];
    const SqlResult result = sqlConvert(from.value, from.type, node.value, node.type, node.run.settings);
    // Unlike in a CAST, a cut is reported only if the result is a text.
    if (result == SqlResult::cut && node.type.isText())
        node.run.status.set(sqlStringCut, &node.run.tokens[from.token], node.textOf(from));
    return result == SqlResult::ok || result == SqlResult::cut || node.failConversion(from, node.type);
}

// ---- Texts that are read as dates and times ------------------------------------------------------------------------

static constexpr const char *dateExample = "2024-03-25", *timeExample = "23:05:00";

static bool readDate(SqlScalar& node, std::size_t operand, SqlDate& date)
{
    const SqlNode& from = node[operand];
    if (!from.type.isText()) return date = from.value.date(), true;
    const std::string_view text = sqlTrim(from.value.text());
    // All of the trimmed text has to be used, so 2024-03-25x fails: 10 of 11 characters are read.
    // The test for 0 is needed because an empty text would otherwise match its own length.
    const std::size_t used = sqlParseDate(text, date);
    return (used && used == text.size()) || node.failText(operand, sqlTextIsNoDate, dateExample);
}

static bool readTime(SqlScalar& node, std::size_t operand, SqlTime& time)
{
    const SqlNode& from = node[operand];
    if (!from.type.isText()) return time = from.value.time(), true;
    const std::string_view text = sqlTrim(from.value.text());
    const std::size_t used = sqlParseTime(text, time);
    return (used && used == text.size()) || node.failText(operand, sqlTextIsNoTime, timeExample);
}

// Accepts a date or a text, then a time or a text. Constant texts are converted here once, so
// timestamp() need not parse them again and a wrong one fails early; other texts are parsed by
// readDate() and readTime().
static bool prepareTimestamp(SqlScalar& node)
{
    const SqlType wanted[] = {sqlDateType, sqlTimeType};
    node.type = sqlTimestamp;
    for (const std::size_t i : {0, 1}) {
        SqlNode& operand = *node.operands[i];
        if (!operand.type.isText() && operand.type.code != wanted[i].code)
            return node.failAt(operand, i == 0 ? sqlWantsDate : sqlWantsTime);
        if (!operand.isConstant || !operand.type.isText() || operand.value.isNull()) continue;
        // A copy, because sqlParse() writes its result into the value that holds the text.
        const std::string text(operand.value.text());
        if (sqlParse(text, operand.value, wanted[i], node.run.settings) != SqlResult::ok)
            return node.failConversion(operand, wanted[i]);
        // From now on readDate() and readTime() take the value directly instead of parsing a text.
        operand.type = wanted[i];
    }
    return true;
}

static bool timestamp(SqlScalar& node)
{
    SqlMoment moment;
    if (!readDate(node, 0, moment.date) || !readTime(node, 1, moment.time)) return false;
    node.value.setTimestamp(moment);
    return true;
}

// ---- Parts of dates and times --------------------------------------------------------------------------------------

enum DatePart { dayName, days, dayOfWeek, dayOfYear, daysInMonth, daysInYear, monthName, quarter, week };

// A text is accepted here unseen; if it is no date, datePart() reports that during evaluation. The
// names fit into 12 characters, as the longest, Wednesday and September, have 9.
static bool prepareDatePart(SqlScalar& node)
{
    const SqlType& from = node[0].type;
    node.type = node.variant == dayName || node.variant == monthName ? SqlType::varchar(12) : sqlInteger;
    return from.isText() || from.code == SqlTypeCode::date || from.code == SqlTypeCode::timestamp ||
           node.failAt(node[0], sqlWantsDateOrTimestamp);
}

static bool datePart(SqlScalar& node)
{
    SqlDate date;
    if (!readDate(node, 0, date)) return false;
    // Not called for dayName and monthName, so the default case is left for week alone.
    const auto number = [&] {
        switch (node.variant) {
        case days:
            return sqlDayNumber(date);
        case dayOfWeek:
            // sqlDayOfWeek() counts from 0 for Monday: Monday gives 1 % 7 + 1 = 2, Sunday gives 7
            // % 7 + 1 = 1.
            return (sqlDayOfWeek(date) + 1) % 7 + 1; // 1 is Sunday
        case dayOfYear:
            return sqlDayOfYear(date);
        case daysInMonth:
            return sqlDaysInMonth(date);
        case daysInYear:
            return sqlDaysInYear(date);
        case quarter:
            return sqlQuarter(date);
        default:
            return sqlWeekOfYear(date);
        }
    };
    if (node.variant == dayName)
        node.value.setText(sqlDayName(date));
    else if (node.variant == monthName)
        node.value.setText(sqlMonthName(date));
    else
        node.value.setInteger(number());
    return true;
}

// Checks that the type contains the field, and chooses a type with room for it. Fields are ordered
// from second (0) to year (5), so the leading field of a type has its largest number and the
// trailing field its smallest.
static bool prepareField(SqlScalar& node)
{
    const SqlType& from = node[0].type;
    const auto field = static_cast<SqlField>(node.variant);
    node.type = sqlInteger;
    if (from.isText()) return true;
    if (!from.isDateOrTime() && !from.isInterval())
        return node.failAt(node[0], field <= SqlField::hour ? sqlWantsTimeField : sqlWantsDateField);
    if (field > from.leadingField() || field < from.trailingField())
        return node.run.status.set(sqlFieldNotPresent, &node.run.tokens[node[0].token], node.word(),
                                   sqlFieldText(field), sqlTypeText(from, node.run.settings.enums));
    // Only seconds have a fraction. In an interval, the field gets as many digits as the leading
    // one; in a time, seconds have two digits, so 6 fraction digits give precision 8 and scale 6.
    const int fraction = field == SqlField::second ? from.fractionDigits() : 0;
    if (from.isInterval())
        node.type = SqlType::make(SqlTypeCode::decimal, from.length + fraction, fraction);
    else if (fraction)
        node.type = SqlType::make(SqlTypeCode::decimal, fraction + 2, fraction);
    return true;
}

// Tries the text as a plain time or date first, whichever the field belongs to, and then as a full
// timestamp. The hour of 2024-03-25 is 0, because sqlParseMoment() takes a date alone as its
// midnight.
static bool fieldOfText(SqlScalar& node)
{
    const auto field = static_cast<SqlField>(node.variant);
    const bool isOfTime = field <= SqlField::hour;
    const std::string_view text = sqlTrim(node[0].value.text());
    SqlMoment moment;
    std::size_t used = isOfTime ? sqlParseTime(text, moment.time) : sqlParseDate(text, moment.date);
    if (!used || used != text.size()) used = sqlParseMoment(text, moment);
    if (!used || used != text.size())
        return node.failText(0, isOfTime ? sqlTextIsNoTime : sqlTextIsNoDate, isOfTime ? timeExample : dateExample);
    // The order must match the variants of the functions SECOND (0) to YEAR (5). The fraction of a
    // second is dropped, as the result for a text is an integer.
    const int fields[] = {moment.time.second, moment.time.minute, moment.time.hour,
                          moment.date.day,    moment.date.month,  moment.date.year};
    node.value.setInteger(fields[node.variant]);
    return true;
}

static bool field(SqlScalar& node)
{
    if (node[0].type.isText()) return fieldOfText(node);
    sqlExtract(node[0].value, node[0].type, static_cast<SqlField>(node.variant), node.value);
    return true;
}

static bool prepareFormat(SqlScalar& node)
{
    const SqlType& from = node[0].type;
    if (!from.isDateOrTime()) return node.failAt(node[0], sqlWantsDateOrTimestamp);
    // Room for the longest forms: 10 characters for a date, 18 for a time with microseconds and
    // PM, and 29 for both with a character between them.
    const int length = from.code == SqlTypeCode::date ? 10 : from.code == SqlTypeCode::time ? 18 : 29;
    node.type = SqlType::character(static_cast<std::int16_t>(length));
    return node.wantText(node[1]);
}

static bool format(SqlScalar& node)
{
    static constexpr std::string_view letters = "IUEJL"; // in the order of SqlDateFormat
    const std::string_view text = node[1].value.text();
    // Only the first letter counts, and clearing the bit 0x20 makes it a capital: u (0x75) becomes
    // U (0x55), whose position 1 is SqlDateFormat::usa.
    const std::size_t found = text.empty() ? letters.npos : letters.find(static_cast<char>(text.front() & ~0x20));
    if (found == letters.npos) return node.failArgument(1);
    // A copy, so that the format applies to this one call and not to the whole run.
    SqlSettings settings = node.run.settings;
    settings.dateFormat = static_cast<SqlDateFormat>(found);
    node.giveText(sqlText(node[0].value, node[0].type, settings));
    return true;
}

std::span<const SqlScalar::Function> sqlDateFunctions()
{
    static constexpr int character = static_cast<int>(SqlTypeCode::character);
    static constexpr int varchar = static_cast<int>(SqlTypeCode::varchar);
    static constexpr int decimal = static_cast<int>(SqlTypeCode::decimal);
    static constexpr int numeric = static_cast<int>(SqlTypeCode::numeric);
    // Static, because each SqlScalar keeps a reference to its entry. The numbers 0 to 5 are
    // SqlField values and also the positions in fieldOfText().
    static constexpr SqlScalar::Function functions[] = {
        {"CHAR", 1, 2, prepareCharacter, convert, character},
        {"VARCHAR", 1, 2, prepareCharacter, convert, varchar},
        {"DEC", 1, 3, prepareDecimal, convert, decimal},
        {"DECIMAL", 1, 3, prepareDecimal, convert, decimal},
        {"NUMERIC", 1, 3, prepareDecimal, convert, numeric},
        {"TIMESTAMP", 2, 2, prepareTimestamp, timestamp},
        {"SECOND", 1, 1, prepareField, field, 0},
        {"MINUTE", 1, 1, prepareField, field, 1},
        {"HOUR", 1, 1, prepareField, field, 2},
        {"DAY", 1, 1, prepareField, field, 3},
        {"MONTH", 1, 1, prepareField, field, 4},
        {"YEAR", 1, 1, prepareField, field, 5},
        {"DAYNAME", 1, 1, prepareDatePart, datePart, dayName},
        {"DAYS", 1, 1, prepareDatePart, datePart, days},
        {"DAYOFWEEK", 1, 1, prepareDatePart, datePart, dayOfWeek},
        {"DAYOFYEAR", 1, 1, prepareDatePart, datePart, dayOfYear},
        {"DAYSINMONTH", 1, 1, prepareDatePart, datePart, daysInMonth},
        {"DAYSINYEAR", 1, 1, prepareDatePart, datePart, daysInYear},
        {"MONTHNAME", 1, 1, prepareDatePart, datePart, monthName},
        {"QUARTER", 1, 1, prepareDatePart, datePart, quarter},
        {"WEEK", 1, 1, prepareDatePart, datePart, week},
        {"FORMATDATETIME", 2, 2, prepareFormat, format},
    };
    return functions;
}

// ---- The clock, the session, and the row counter -------------------------------------------------------------------

namespace
{
class Current final : public SqlBound // the same value for all rows
{
public:
    Current(const SqlTree& tree, SqlRun& run) : SqlBound(run, tree.token), kind(tree.kind) { cost = 1; }
    bool prepare() override
    {
        switch (kind) {
        case SqlTreeKind::currentDate:
            type = sqlDateType;
            break;
        case SqlTreeKind::currentTime:
            type = sqlTimeType;
            break;
        case SqlTreeKind::currentTimestamp:
            type = sqlTimestamp;
            break;
        case SqlTreeKind::currentTimezone:
            type = sqlIntervalType(SqlField::hour, SqlField::minute, 2, 0);
            break;
        default:
            type = SqlType::varchar(64);
            break;
        }
        return true;
    }
    void reset() override { isFixed = false; }

private:
    bool evaluate() override
    {
        constexpr std::int64_t minute = 60'000'000;
        // Date, time and timestamp come from the one moment stored in the settings, not from the
        // clock, so CURRENT_DATE and CURRENT_TIME cannot fall on two sides of midnight.
        const SqlMoment& now = run.settings.now;
        switch (kind) {
        case SqlTreeKind::currentDate:
            value.setDate(now.date);
            break;
        case SqlTreeKind::currentTime:
            value.setTime(now.time);
            break;
        case SqlTreeKind::currentTimestamp:
            value.setTimestamp(now);
            break;
        case SqlTreeKind::currentTimezone:
            // From minutes to microseconds: 120 minutes give 7,200,000,000, which needs the 64
            // bits of the constant.
            value.setInterval(run.gmtOffsetMinutes * minute);
            break;
        default:
            value.setText(run.sessionName);
            break;
        }
        isFixed = true;
        return true;
    }
    const SqlTreeKind kind;
};

// Gives the next number with each evaluation, so the result depends on how often and in which
// order it is evaluated. Unlike Current, it must not be marked as fixed, or it would stop
// counting.
class Counter final : public SqlBound
{
public:
    Counter(const SqlTree& tree, SqlRun& run) : SqlBound(run, tree.token, sqlInteger), step(tree.descending ? -1 : 1) {}
    bool prepare() override
    {
        if (!operands.empty() && !sqlReadConstant(*operands[0], start))
            return run.status.set(sqlWantsIntegerConstant, &run.tokens[operands[0]->token], word());
        // Set after the constant has been read into start, which stays 0 without an operand.
        // reset() returns to the same number.
        current = start;
        return true;
    }
    void reset() override { current = start; }

private:
    bool evaluate() override
    {
        value.setInteger(current);
        current += step;
        return true;
    }
    const int step;
    int start = 0;
    std::int64_t current = 0;
};
} // namespace

SqlBoundPtr sqlMakeCurrent(const SqlTree& tree, SqlRun& run)
{
    if (tree.kind == SqlTreeKind::counter) return std::make_unique<Counter>(tree, run);
    return std::make_unique<Current>(tree, run);
}
