// Functions on texts. Lengths and positions count bytes. A CHAR includes its padding.
#include <algorithm>

#include "kernel/convert.h"
#include "sql/sqlbound.h"

// Implements the SQL functions on texts, each as a pair: a prepare function checks the operands'
// types and sets the type of the result, and a second function computes the value from the
// operands. The second one relies on the type left in the node, as when side limits its result to
// that length, so preparation has to come first. A variant number lets one pair serve several
// names, and the table at the end ties it all together.
static constexpr int longestVarchar = 2000;

static bool wantTexts(SqlScalar& node)
{
    return std::all_of(node.operands.begin(), node.operands.end(),
                       [&node](const SqlNodePtr& operand) { return node.wantText(*operand); });
}

// Keeps the number within 32 bits, so that substring can add start and length in 64 bits without
// overflow. The number may only be used if the result is true.
static bool readWhole(SqlScalar& node, std::size_t operand, std::int64_t& number)
{
    const SqlDecimal given = node[operand].value.number();
    number = static_cast<std::int64_t>(given);
    return (given >= INT32_MIN && given <= INT32_MAX) || node.failArgument(operand);
}

// A missing operand and an empty text both give a blank. Since a CHAR brings its padding along,
// blanks after the first character are accepted: '*  ' gives *, but '*-' fails.
static bool readCharacter(SqlScalar& node, std::size_t operand, char& character)
{
    character = ' ';
    if (!node.has(operand)) return true;
    const std::string_view text = node[operand].value.text();
    if (!text.empty()) character = text.front();
    // The size is tested first because substr(1) throws for an empty text.
    return text.size() <= 1 || sqlTrim(text.substr(1)).empty() || node.fail(sqlWantsOneCharacter);
}

// ---- Joining and folding -------------------------------------------------------------------------------------------

static bool prepareConcat(SqlScalar& node)
{
    const SqlType &a = node[0].type, &b = node[1].type;
    // VARCHAR has the higher code and wins if either operand has it: CHAR(3) and VARCHAR(5) give
    // VARCHAR(8). As make limits the length, the joined text can be longer than the type.
    node.type = SqlType::make(std::max(a.code, b.code), a.length + b.length);
    return wantTexts(node);
}

static bool concat(SqlScalar& node)
{
    const std::string_view a = node[0].value.text(), b = node[1].value.text();
    const std::size_t all = a.size() + b.size();
    std::string joined;
    joined.reserve(all);
    joined.append(a).append(b);
    node.giveText(joined);
    if (all > static_cast<std::size_t>(node.type.length))
        node.run.status.set(sqlConcatCut, &node.run.tokens[node.token]);
    return true;
}

static bool prepareFold(SqlScalar& node)
{
    node.type = node[0].type;
    return wantTexts(node);
}

static bool fold(SqlScalar& node)
{
    const std::string_view text = node[0].value.text();
    // Without captures both lambdas convert to the same function pointer type, which lets ?:
    // choose between them. Bytes outside the ASCII letters stay as they are.
    const auto change = node.variant
                            ? [](unsigned char c) { return static_cast<char>(c >= 'a' && c <= 'z' ? c - 32 : c); }
                            : [](unsigned char c) { return static_cast<char>(c >= 'A' && c <= 'Z' ? c + 32 : c); };
    std::transform(text.begin(), text.end(), node.value.makeText(text.size(), node[0].value.isPadded()), change);
    return true;
}

// ---- Parts ---------------------------------------------------------------------------------------------------------

static bool prepareSubstring(SqlScalar& node)
{
    node.type = SqlType::varchar(node[0].type.length);
    return node.wantText(node[0]) && node.wantWhole(node[1]) && (!node.has(2) || node.wantWhole(node[2]));
}

// Positions before the first character also count for the length: SUBSTR('ABC', 0, 2) is A.
static bool substring(SqlScalar& node)
{
    const std::string_view text = node[0].value.text();
    const auto size = static_cast<std::int64_t>(text.size());
    std::int64_t start, length = 0;
    if (!readWhole(node, 1, start) || (node.has(2) && !readWhole(node, 2, length))) return false;
    // The end is exclusive and counts from 1, like the start. A negative length counts as 0.
    // SUBSTR('ABCDE', -1, 4) has the end 3, so the positions 1 and 2 remain: AB.
    const std::int64_t end = node.has(2) ? start + std::max<std::int64_t>(length, 0) : std::max(size + 1, start);
    const std::int64_t first = std::max<std::int64_t>(start, 1), last = std::min(end, size + 1);
    // A start behind the text gives an empty result. Without this test substr could throw, as its
    // offset may exceed the size.
    node.value.setText(first < last ? text.substr(first - 1, last - first) : std::string_view());
    return true;
}

static bool prepareSide(SqlScalar& node)
{
    if (!node.wantText(node[0]) || !node.wantWhole(node[1]) || (node.has(2) && !node.wantText(node[2]))) return false;
    int count = longestVarchar;
    // A constant count fixes the result's length now; otherwise the longest VARCHAR is assumed,
    // and side applies the real count.
    if (sqlReadConstant(*node.operands[1], count)) count = std::max(count, 0);
    node.type = SqlType::make(node[0].type.code, count);
    return true;
}

static bool side(SqlScalar& node)
{
    const std::string_view text = node[0].value.text();
    std::int64_t count;
    char filler;
    if (!readWhole(node, 1, count) || !readCharacter(node, 2, filler)) return false;
    // A negative count gives an empty text. For 'ABC', 5 and '*', three bytes are taken and two
    // filled: LEFT gives ABC**, RIGHT gives **ABC.
    const auto size = static_cast<std::size_t>(std::clamp<std::int64_t>(count, 0, node.type.length));
    const std::size_t taken = std::min(size, text.size());
    const std::string fill(size - taken, filler);
    const bool isRight = node.variant;
    node.giveText(isRight ? fill + std::string(text.substr(text.size() - taken))
                          : std::string(text.substr(0, taken)) + fill);
    return true;
}

static bool prepareTrim(SqlScalar& node)
{
    node.type = SqlType::varchar(node[0].type.length);
    return wantTexts(node);
}

static bool trim(SqlScalar& node)
{
    char character;
    if (!readCharacter(node, 1, character)) return false;
    node.value.setText(sqlTrim(node[0].value.text(), static_cast<SqlTrim>(node.variant), character));
    return true;
}

// ---- Figures about texts -------------------------------------------------------------------------------------------

enum Length { storedBytes, characters, storedBits };

static bool prepareLength(SqlScalar& node)
{
    node.type = sqlInteger;
    // Only the character variant insists on a text; the others measure the stored form of any
    // type.
    return node.variant != characters || wantTexts(node);
}

static bool length(SqlScalar& node)
{
    const bool isText = node[0].type.isText();
    const std::size_t bytes = isText ? node[0].value.text().size() : sqlStoredForm(node[0].value, node[0].type).size();
    node.value.setInteger(static_cast<std::int64_t>(bytes) * (node.variant == storedBits ? 8 : 1));
    return true;
}

static bool preparePosition(SqlScalar& node)
{
    node.type = sqlInteger;
    return wantTexts(node);
}

// The text to be searched is the first operand of POSSTR, and the second one of POSITION.
static bool position(SqlScalar& node)
{
    const std::string_view text = node[node.variant].value.text(), searched = node[1 - node.variant].value.text();
    // When nothing is found, find returns the largest size_t, and adding 1 wraps it to 0. An empty
    // text is found at 1.
    node.value.setInteger(static_cast<std::int64_t>(text.find(searched) + 1)); // 0: not found
    return true;
}

static bool prepareHex(SqlScalar& node)
{
    const bool isVarchar = node[0].type.code == SqlTypeCode::varchar;
    // Each stored byte becomes two digits. Types other than VARCHAR give a CHAR.
    node.type = SqlType::make(isVarchar ? SqlTypeCode::varchar : SqlTypeCode::character,
                              std::min(2 * sqlStoredLength(node[0].type), longestVarchar));
    return true;
}

static bool hex(SqlScalar& node)
{
    node.giveText(strToHex(sqlStoredForm(node[0].value, node[0].type)));
    return true;
}

std::span<const SqlScalar::Function> sqlTextFunctions()
{
    // These must equal the values of SqlTrim, because trim casts the variant to it.
    static constexpr int leading = 0, trailing = 1, both = 2;
    // The two numbers are the least and the greatest count of operands. The functions read
    // operands below the least count unchecked and ask has() for the rest. The table is static, so
    // the returned span stays valid.
    static constexpr SqlScalar::Function functions[] = {
        {"CONCAT", 2, 2, prepareConcat, concat},
        {"LCASE", 1, 1, prepareFold, fold, 0},
        {"LOWER", 1, 1, prepareFold, fold, 0},
        {"UCASE", 1, 1, prepareFold, fold, 1},
        {"UPPER", 1, 1, prepareFold, fold, 1},
        {"SUBSTR", 2, 3, prepareSubstring, substring},
        {"LEFT", 2, 3, prepareSide, side, 0},
        {"RIGHT", 2, 3, prepareSide, side, 1},
        {"LTRIM", 1, 1, prepareTrim, trim, leading},
        {"RTRIM", 1, 1, prepareTrim, trim, trailing},
        {"TRIM()", 1, 2, prepareTrim, trim, both},
        {"LENGTH", 1, 1, prepareLength, length, storedBytes},
        {"OCTET_LENGTH", 1, 1, prepareLength, length, storedBytes},
        {"CHAR_LENGTH", 1, 1, prepareLength, length, characters},
        {"CHARACTER_LENGTH", 1, 1, prepareLength, length, characters},
        {"BIT_LENGTH", 1, 1, prepareLength, length, storedBits},
        {"POSSTR", 2, 2, preparePosition, position, 0},
        {"POSITION()", 2, 2, preparePosition, position, 1},
        {"HEX", 1, 1, prepareHex, hex},
    };
    return functions;
}
