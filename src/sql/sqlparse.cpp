// The parser, with one routine for each rule of the grammar. Both conditions and values can be in parentheses, so any
// expression is read first, and wanted() refuses one of the wrong kind.
#include "sql/sqlparse.h"

#include <algorithm>
#include <charconv>

// Turns the tokens of a SELECT statement into a tree by recursive descent. sqlParseStatement()
// creates a Parser, whose statement() reads the query, the sort keys and the optimize clause.
// Expressions go down through one routine for each level of precedence, from OR to a single
// literal, column or call, and each level builds nodes from what the level below returns. The
// routines share the position `next` in run.tokens, and nodes keep token indexes so that errors
// can be placed. After an error the status is set, and null or false passes up through the
// callers.
SqlTree::SqlTree(SqlTreeKind kind, int token) : kind(kind), token(token) {}
SqlTree::~SqlTree() = default;

// Limits the recursion of the parser itself: 150 nested constructs are accepted, the 151st fails.
// Without it a long row of opening parentheses could use up the stack.
static constexpr int maximumBrackets = 150; // of parentheses and other nested constructs
// Needed besides maximumBrackets, because sum() and product() loop rather than recurse, while
// deleting the tree they build goes one call deeper for each level.
static constexpr int maximumHeight = 400;   // for a tree: A+A+A... adds one with each operator

namespace
{
// A routine expects `next` at the first token of what it reads and leaves it behind the last one.
// After a failure `next` has no defined place, and parsing ends with that error.
class Parser
{
public:
    Parser(SqlRun& run, const SqlEnumNames& enums) : run(run), enums(enums) {}
    bool statement(SqlStatementTree& tree);

private:
    using Select = std::unique_ptr<SqlSelectTree>;

    const SqlToken& token() const { return run.tokens[next]; }
    bool isAt(SqlTokenKind kind) const { return token().kind == kind; }
    bool isAt(std::string_view keyword) const { return isKeyword(next, keyword); }
    bool isKeyword(int index, std::string_view keyword) const;
    bool isOneOf(std::initializer_list<std::string_view> keywords) const;
    // At the last token this looks at the same token again, so the index does not go past `end`.
    bool isFollowedBy(SqlTokenKind kind) const { return run.tokens[next + !isAt(SqlTokenKind::end)].kind == kind; }
    template <typename What> bool take(What what);
    template <typename What> bool expect(What what) { return take(what) || unexpected(next); }
    bool unexpected(int index);
    int enumType(int index) const;
    int enumValueCount(int index) const;
    bool isPlainName(int index) const;

    Select select();
    bool selectItems(SqlSelectTree& tree);
    bool selectItem(SqlSelectItem& item);
    bool alias(SqlSelectItem& item);
    bool tables(SqlSelectTree& tree);
    bool columnName(int& index);
    bool sortKeys(std::vector<SqlSortKey>& keys);
    bool optimizeClause(int& level);
    Select subquery();

    // Expressions; null after an error.
    SqlTreePtr condition();
    SqlTreePtr value();
    SqlTreePtr disjunction();
    SqlTreePtr conjunction();
    SqlTreePtr negation();
    SqlTreePtr predicate();
    SqlTreePtr comparison(SqlTreePtr left);
    SqlTreePtr between(SqlTreePtr tested, bool negated);
    SqlTreePtr in(SqlTreePtr tested, bool negated);
    SqlTreePtr like(SqlTreePtr tested, bool negated);
    SqlTreePtr isNull(SqlTreePtr tested);
    SqlTreePtr sum();
    SqlTreePtr product();
    SqlTreePtr signedValue();
    SqlTreePtr qualified();
    SqlTreePtr primary();
    SqlTreePtr bracketed();
    SqlTreePtr word();
    SqlTreePtr call();
    SqlTreePtr caseOf();
    SqlTreePtr result();
    SqlTreePtr cast();
    SqlTreePtr extract();
    SqlTreePtr positionOf();
    SqlTreePtr substring();
    SqlTreePtr trim();
    SqlTreePtr counter();
    SqlTreePtr aggregate(SqlAggregate what);
    SqlTreePtr current(SqlTreeKind kind);
    SqlTreePtr literal();
    SqlTreePtr interval();
    SqlTreePtr enumLiteral();
    bool valueList(SqlTree& tree);
    bool type(SqlType& type);
    bool isIntervalQualifier() const;
    bool intervalQualifier(SqlType& type);
    bool field(SqlField& field);
    bool number(int& number);
    bool precisionAndScale(int& precision, int& scale);

    SqlTreePtr make(SqlTreeKind kind, int token) { return std::make_unique<SqlTree>(kind, token); }
    bool add(SqlTree& tree, SqlTreePtr operand);
    SqlTreePtr binary(SqlTreeKind kind, int token, SqlTreePtr left, SqlTreePtr right);
    SqlTreePtr many(SqlTreeKind kind, SqlTreePtr first, std::string_view keyword, SqlTreePtr (Parser::*read)());
    SqlTreePtr wanted(SqlTreePtr tree, bool condition);
    SqlTreePtr parsed(SqlTreePtr literal, const SqlType& type, std::string_view text);

    struct Depth {
        Parser& parser;
        explicit Depth(Parser& parser) : parser(parser) { ++parser.brackets; }
        ~Depth() { --parser.brackets; }
        bool isTooDeep() const
        {
            return parser.brackets > maximumBrackets && !parser.run.fail(sqlTooDeep, parser.next);
        }
    };

    SqlRun& run;
    const SqlEnumNames& enums;
    // Index of the token to be read next. It does not pass the `end` token, since no routine takes
    // that one.
    int next = 0;
    int brackets = 0;
};
} // namespace

// ---- Words ---------------------------------------------------------------------------------------------------------

bool Parser::isKeyword(int index, std::string_view keyword) const
{
    // Asks for isKeyword as well as the text, so a quoted name or a string with the text SELECT is
    // not mistaken for the keyword.
    return run.tokens[index].isKeyword && run.tokens[index].text == keyword;
}

bool Parser::isOneOf(std::initializer_list<std::string_view> keywords) const
{
    return std::any_of(keywords.begin(), keywords.end(), [this](std::string_view word) { return isAt(word); });
}

template <typename What> bool Parser::take(What what)
{
    if (!isAt(what)) return false;
    ++next;
    return true;
}

int Parser::enumType(int index) const
{
    const SqlToken& token = run.tokens[index];
    return token.kind == SqlTokenKind::word && !token.isKeyword ? enums.findType(token.text) : -1;
}

// Gives 1 if the word is a value of an enumerated type and 0 if not: the && reduces the result of
// findValue() to a truth value, so it is no count of the matches.
int Parser::enumValueCount(int index) const
{
    int type, ordinal;
    const SqlToken& token = run.tokens[index];
    return token.kind == SqlTokenKind::word && !token.isKeyword && enums.findValue(token.text, type, ordinal);
}

// Whether the token is a name without a dot.
bool Parser::isPlainName(int index) const
{
    const SqlToken& token = run.tokens[index];
    return token.kind == SqlTokenKind::quotedName || (token.kind == SqlTokenKind::word && !token.isKeyword);
}

// The comparisons depend on the order of SqlTokenKind: names up to name2Star, then literals, then
// operators, then punctuation. `end` has the lowest value and would count as a name, and keywords,
// enumerated types and their values are words too, so these are tested first.
bool Parser::unexpected(int index)
{
    const SqlToken& token = run.tokens[index];
    SqlCode code = sqlAtPunctuation;
    if (token.kind == SqlTokenKind::end)
        code = sqlAtEnd;
    else if (token.isKeyword)
        code = sqlAtKeyword;
    else if (enumType(index) >= 0)
        code = sqlAtEnumType;
    else if (enumValueCount(index) > 0)
        code = sqlAtLiteral;
    else if (token.kind <= SqlTokenKind::name2Star)
        code = sqlAtName;
    else if (token.kind <= SqlTokenKind::enumLiteral)
        code = sqlAtLiteral;
    else if (token.kind <= SqlTokenKind::greaterEqual)
        code = sqlAtOperator;
    return run.fail(code, index);
}

// ---- The tree ------------------------------------------------------------------------------------------------------

static bool isCondition(const SqlTree& tree)
{
    // TRUE and FALSE are literals and so count as values: WHERE TRUE is refused.
    switch (tree.kind) {
    case SqlTreeKind::comparison:
    case SqlTreeKind::quantified:
    case SqlTreeKind::between:
    case SqlTreeKind::inList:
    case SqlTreeKind::like:
    case SqlTreeKind::isNull:
    case SqlTreeKind::exists:
    case SqlTreeKind::conjunction:
    case SqlTreeKind::disjunction:
    case SqlTreeKind::negation:
        return true;
    default:
        return false;
    }
}

SqlTreePtr Parser::wanted(SqlTreePtr tree, bool condition)
{
    // Null passes through, so an earlier error is kept and callers can hand over the result of
    // another routine unchecked.
    if (!tree || isCondition(*tree) == condition) return tree;
    // A value where a condition is expected: the error is at the next token.
    unexpected(condition ? next : tree->token);
    return nullptr;
}

// Takes over the operand. A null one stands for an error that is already reported. The height is
// that of the tallest operand plus one and is checked at each addition, so the parser stops as
// soon as a tree gets too high.
bool Parser::add(SqlTree& tree, SqlTreePtr operand)
{
    if (!operand) return false;
    tree.height = std::max(tree.height, operand->height + 1);
    const int token = operand->token;
    tree.operands.push_back(std::move(operand));
    return tree.height <= maximumHeight || run.fail(sqlTooDeep, token);
}

SqlTreePtr Parser::binary(SqlTreeKind kind, int token, SqlTreePtr left, SqlTreePtr right)
{
    // Both operands must be values: (A = 1) + 2 is refused here, with the error at the equals
    // sign.
    SqlTreePtr tree = make(kind, token);
    return add(*tree, wanted(std::move(left), false)) && add(*tree, wanted(std::move(right), false)) ? std::move(tree)
                                                                                                     : nullptr;
}

// Reads operands that a keyword joins: A AND B AND C is one node with three operands.
SqlTreePtr Parser::many(SqlTreeKind kind, SqlTreePtr first, std::string_view keyword, SqlTreePtr (Parser::*read)())
{
    // Without the keyword the first operand goes back unchanged and unchecked. It may be a value,
    // as in (A + 1), and the caller decides which kind it needs.
    if (!first || !isAt(keyword)) return first;
    SqlTreePtr tree = make(kind, next);
    if (!add(*tree, wanted(std::move(first), true))) return nullptr;
    // All operands go into one node, so a long chain of ANDs adds only one level of height.
    while (take(keyword))
        if (!add(*tree, wanted((this->*read)(), true))) return nullptr;
    return tree;
}

// ---- Conditions ----------------------------------------------------------------------------------------------------

SqlTreePtr Parser::condition() { return wanted(disjunction(), true); }
// Starts at sum() and so leaves AND, IN and comparison operators unread, which BETWEEN and
// POSITION rely on.
SqlTreePtr Parser::value() { return wanted(sum(), false); }

// The operands come from conjunction(), so AND binds tighter: A = 1 OR B = 2 AND C = 3 becomes an
// OR of two operands, the second of them an AND.
SqlTreePtr Parser::disjunction() { return many(SqlTreeKind::disjunction, conjunction(), "OR", &Parser::conjunction); }

SqlTreePtr Parser::conjunction() { return many(SqlTreeKind::conjunction, negation(), "AND", &Parser::negation); }

SqlTreePtr Parser::negation()
{
    if (!isAt("NOT")) return predicate();
    // NOT covers one predicate: NOT A = 1 AND B = 2 negates only A = 1. A second NOT directly
    // after the first is refused.
    SqlTreePtr tree = make(SqlTreeKind::negation, next++);
    return add(*tree, wanted(predicate(), true)) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::predicate()
{
    if (isAt("EXISTS")) {
        SqlTreePtr tree = make(SqlTreeKind::exists, next++);
        tree->select = subquery();
        return tree->select ? std::move(tree) : nullptr;
    }
    // The value is read first, and the token after it decides the kind of predicate. It may also
    // be a condition in parentheses, which is returned as it is if no operator follows.
    SqlTreePtr left = sum();
    if (!left) return nullptr;
    if (token().kind >= SqlTokenKind::equal && token().kind <= SqlTokenKind::greaterEqual)
        return comparison(std::move(left));
    if (isAt("IS")) return isNull(std::move(left));
    const bool negated = take("NOT");
    if (isAt("BETWEEN")) return between(std::move(left), negated);
    if (isAt("IN")) return in(std::move(left), negated);
    if (isAt("LIKE")) return like(std::move(left), negated);
    // No BETWEEN, IN or LIKE follows, so a NOT that was read after the value has nothing to negate
    // and is an error.
    if (!negated) return left;
    unexpected(next);
    return nullptr;
}

static SqlCompare compareOf(SqlTokenKind kind)
{
    switch (kind) {
    case SqlTokenKind::equal:
        return SqlCompare::equal;
    case SqlTokenKind::notEqual:
        return SqlCompare::notEqual;
    case SqlTokenKind::less:
        return SqlCompare::less;
    case SqlTokenKind::greater:
        return SqlCompare::greater;
    case SqlTokenKind::lessEqual:
        return SqlCompare::lessEqual;
    default:
        return SqlCompare::greaterEqual;
    }
}

SqlTreePtr Parser::comparison(SqlTreePtr left)
{
    const int place = next;
    const SqlCompare compare = compareOf(token().kind);
    ++next;
    if (!isOneOf({"ALL", "ANY", "SOME"})) {
        SqlTreePtr tree = binary(SqlTreeKind::comparison, place, std::move(left), sum());
        if (tree) tree->compare = compare;
        return tree;
    }
    // The left value is the only operand; the subquery goes into `select`. ANY and SOME mean the
    // same, and both leave `all` false.
    SqlTreePtr tree = make(SqlTreeKind::quantified, place);
    tree->compare = compare;
    tree->all = isAt("ALL");
    ++next;
    if (!add(*tree, wanted(std::move(left), false))) return nullptr;
    tree->select = subquery();
    return tree->select ? std::move(tree) : nullptr;
}

// The operands are the tested value, the lower bound and the upper bound. The first AND belongs to
// BETWEEN: in A BETWEEN 1 AND 2 AND B = 3 the upper bound ends at 2, and conjunction() takes the
// second AND.
SqlTreePtr Parser::between(SqlTreePtr tested, bool negated)
{
    SqlTreePtr tree = make(SqlTreeKind::between, next++);
    tree->negated = negated;
    const bool isRead =
        add(*tree, wanted(std::move(tested), false)) && add(*tree, value()) && expect("AND") && add(*tree, value());
    return isRead ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::in(SqlTreePtr tested, bool negated)
{
    SqlTreePtr tree = make(SqlTreeKind::inList, next++);
    if (!add(*tree, wanted(std::move(tested), false))) return nullptr;
    if (isAt(SqlTokenKind::open) && isKeyword(next + 1, "SELECT")) { // IN means = ANY, and NOT IN means <> ALL
        tree->kind = SqlTreeKind::quantified;
        tree->compare = negated ? SqlCompare::notEqual : SqlCompare::equal;
        tree->all = negated;
        tree->select = subquery();
        return tree->select ? std::move(tree) : nullptr;
    }
    // Not set for a subquery, where `compare` and `all` already express the NOT. For a list,
    // operand 0 is the tested value and the others are the list.
    tree->negated = negated;
    return valueList(*tree) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::like(SqlTreePtr tested, bool negated)
{
    SqlTreePtr tree = make(SqlTreeKind::like, next++);
    tree->negated = negated;
    if (!add(*tree, wanted(std::move(tested), false)) || !add(*tree, value())) return nullptr;
    return !take("ESCAPE") || add(*tree, value()) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::isNull(SqlTreePtr tested)
{
    ++next;
    const bool negated = take("NOT");
    SqlTreePtr tree = make(SqlTreeKind::isNull, next);
    tree->negated = negated;
    return expect("NULL") && add(*tree, wanted(std::move(tested), false)) ? std::move(tree) : nullptr;
}

// ---- Values --------------------------------------------------------------------------------------------------------

SqlTreePtr Parser::sum()
{
    // The loop groups to the left: A - B - C becomes (A - B) - C. Both spellings of the
    // concatenation rank with plus and minus.
    SqlTreePtr left = product();
    while (left) {
        const int place = next;
        const SqlTokenKind kind = token().kind;
        const bool joins = kind == SqlTokenKind::concat || isAt("CONCAT");
        if (!joins && kind != SqlTokenKind::plus && kind != SqlTokenKind::minus) return left;
        ++next;
        left = binary(joins ? SqlTreeKind::concat : SqlTreeKind::arithmetic, place, std::move(left), product());
        if (left && !joins)
            left->arithmetic = kind == SqlTokenKind::plus ? SqlArithmetic::add : SqlArithmetic::subtract;
    }
    return left;
}

// The power operator has the same rank as the others here and also groups to the left: 2 times 3
// to the power of 2 is read as (2 * 3) to the power of 2, which is 36.
SqlTreePtr Parser::product()
{
    SqlTreePtr left = signedValue();
    while (left) {
        const int place = next;
        const SqlTokenKind kind = token().kind;
        if (kind < SqlTokenKind::star || kind > SqlTokenKind::power) return left;
        ++next;
        const bool isPower = kind == SqlTokenKind::power;
        left = binary(isPower ? SqlTreeKind::power : SqlTreeKind::arithmetic, place, std::move(left), signedValue());
        if (left && !isPower)
            left->arithmetic = kind == SqlTokenKind::star    ? SqlArithmetic::multiply
                               : kind == SqlTokenKind::slash ? SqlArithmetic::divide
                                                             : SqlArithmetic::remainder;
    }
    return left;
}

// A sign belongs to the single operand after it, before any operator applies: -A * B is (-A) * B.
// A plus makes no node, and a second sign in a row is refused.
SqlTreePtr Parser::signedValue()
{
    if (take(SqlTokenKind::plus)) return wanted(qualified(), false);
    if (!isAt(SqlTokenKind::minus)) return qualified();
    SqlTreePtr tree = make(SqlTreeKind::minus, next++);
    return add(*tree, wanted(qualified(), false)) ? std::move(tree) : nullptr;
}

// (A - B) DAYS is a difference in days, 3 DAYS makes an interval.
SqlTreePtr Parser::qualified()
{
    SqlTreePtr inner = primary();
    if (!inner || !isIntervalQualifier()) return inner;
    const int place = next;
    SqlType type;
    if (!intervalQualifier(type)) return nullptr;
    // The qualifier becomes the result type of the arithmetic itself, since a difference of dates
    // is computed in its fields. Without the parentheses, in A - B DAYS, it belongs to B alone.
    // Arithmetic that already has a type gets a cast around it instead.
    if (inner->kind == SqlTreeKind::arithmetic && !inner->hasType) {
        inner->type = type;
        inner->hasType = true;
        return inner;
    }
    SqlTreePtr tree = make(SqlTreeKind::cast, place);
    tree->type = type;
    return add(*tree, wanted(std::move(inner), false)) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::primary()
{
    switch (token().kind) {
    case SqlTokenKind::open:
        return bracketed();
    case SqlTokenKind::word:
        return word();
    case SqlTokenKind::quotedName:
    case SqlTokenKind::name2:
    case SqlTokenKind::name3: {
        SqlTreePtr tree = make(SqlTreeKind::column, next++);
        tree->name = sqlSplitName(run.tokens[tree->token]);
        return tree;
    }
    case SqlTokenKind::string:
    case SqlTokenKind::nationalString:
    case SqlTokenKind::hexString:
    case SqlTokenKind::integer:
    case SqlTokenKind::decimal:
    case SqlTokenKind::real:
    case SqlTokenKind::enumLiteral:
        return literal();
    default:
        unexpected(next);
        return nullptr;
    }
}

SqlTreePtr Parser::bracketed()
{
    // subquery() reads the opening parenthesis and counts the nesting itself, so this comes before
    // Depth and before the step to the next token.
    if (isKeyword(next + 1, "SELECT")) {
        SqlTreePtr tree = make(SqlTreeKind::subquery, next + 1);
        tree->select = subquery();
        return tree->select ? std::move(tree) : nullptr;
    }
    const Depth depth(*this);
    ++next;
    if (depth.isTooDeep()) return nullptr;
    // Reads at the lowest precedence, so the parentheses can hold a condition or a value. They
    // leave no node of their own, which is why qualified() can see the arithmetic inside.
    SqlTreePtr inner = disjunction();
    return inner && expect(SqlTokenKind::close) ? std::move(inner) : nullptr;
}

SqlTreePtr Parser::word()
{
    struct Form {
        std::string_view keyword;
        SqlTreePtr (Parser::*read)();
    };
    static constexpr Form forms[] = {
        {"CASE", &Parser::caseOf},         {"CAST", &Parser::cast},           {"EXTRACT", &Parser::extract},
        {"POSITION", &Parser::positionOf}, {"SUBSTRING", &Parser::substring}, {"TRIM", &Parser::trim},
        {"COUNTER", &Parser::counter},     {"TRUE", &Parser::literal},        {"FALSE", &Parser::literal},
        {"INTERVAL", &Parser::interval},
    };
    struct AggregateName {
        std::string_view keyword;
        SqlAggregate aggregate;
    };
    static constexpr AggregateName aggregates[] = {
        {"COUNT", SqlAggregate::count},      {"SUM", SqlAggregate::sum},      {"AVG", SqlAggregate::average},
        {"MEAN", SqlAggregate::average},     {"MIN", SqlAggregate::minimum},  {"MAX", SqlAggregate::maximum},
        {"STDDEV", SqlAggregate::deviation}, {"VAR", SqlAggregate::variance}, {"VARIANCE", SqlAggregate::variance},
    };
    struct CurrentName {
        std::string_view word, joined;
        SqlTreeKind kind;
    };
    static constexpr CurrentName currents[] = {
        {"DATE", "CURRENT_DATE", SqlTreeKind::currentDate},
        {"TIME", "CURRENT_TIME", SqlTreeKind::currentTime},
        {"TIMESTAMP", "CURRENT_TIMESTAMP", SqlTreeKind::currentTimestamp},
        {"TIMEZONE", "CURRENT_TIMEZONE", SqlTreeKind::currentTimezone},
        {"USER", "CURRENT_USER", SqlTreeKind::currentUser},
    };

    if (!token().isKeyword) {
        // A name before a parenthesis is a function or a conversion, even if it is also a value of
        // an enumerated type. Without the parenthesis, such a value becomes a literal, a type is
        // an error, and what is left is a column.
        if (isFollowedBy(SqlTokenKind::open)) return call();
        if (enumValueCount(next) > 0) return enumLiteral();
        if (enumType(next) >= 0) return unexpected(next), nullptr;
        SqlTreePtr tree = make(SqlTreeKind::column, next++);
        tree->name = sqlSplitName(run.tokens[tree->token]);
        return tree;
    }
    // INTERVAL before a parenthesis is no interval literal but a function call, which is read
    // further down.
    for (const Form& form : forms)
        if (isAt(form.keyword) && (form.keyword != "INTERVAL" || !isFollowedBy(SqlTokenKind::open)))
            return (this->*form.read)();
    for (const AggregateName& name : aggregates)
        if (isAt(name.keyword)) return aggregate(name.aggregate);
    if (isAt("USER")) return current(SqlTreeKind::currentUser);
    for (const CurrentName& name : currents) {
        if (isAt(name.joined)) return current(name.kind);
        if (isAt("CURRENT") && isKeyword(next + 1, name.word)) return ++next, current(name.kind);
    }
    if (isAt("CURRENT")) return unexpected(next + 1), nullptr;
    // DATE before a string makes a literal, DATE before a parenthesis a function call. The string
    // is checked here, because literal() takes that token without looking at its kind.
    if (isOneOf({"DATE", "TIME", "TIMESTAMP"}) && isFollowedBy(SqlTokenKind::string)) return literal();
    // These keywords are function names too. Without a parenthesis the word itself is passed over,
    // and the error goes to the token after it.
    if (isOneOf({"BOOLEAN", "CHAR",    "CHARACTER", "CONCAT",           "DATE",     "DAY",   "DAYS",
                 "DEC",     "DECIMAL", "DOUBLE",    "DOUBLE_PRECISION", "FLOAT",    "HOUR",  "HOURS",
                 "INT",     "INTEGER", "INTERVAL",  "MINUTE",           "MINUTES",  "MONTH", "MONTHS",
                 "NUMERIC", "REAL",    "SECOND",    "SECONDS",          "SMALLINT", "TIME",  "TIMESTAMP",
                 "VARCHAR", "YEAR",    "YEARS"})) {
        if (isFollowedBy(SqlTokenKind::open)) return call();
        ++next;
    }
    unexpected(next);
    return nullptr;
}

// Serves both the arguments of a function and the list after IN. At least one value is needed: an
// empty pair of parentheses fails at the closing one.
bool Parser::valueList(SqlTree& tree)
{
    const Depth depth(*this);
    if (!expect(SqlTokenKind::open) || depth.isTooDeep()) return false;
    do {
        if (!add(tree, value())) return false;
    } while (take(SqlTokenKind::comma));
    return expect(SqlTokenKind::close);
}

// Reads the call of a function, or a conversion to the enumerated type with that name.
SqlTreePtr Parser::call()
{
    const int enumerated = enumType(next);
    SqlTreePtr tree = make(enumerated >= 0 ? SqlTreeKind::cast : SqlTreeKind::call, next++);
    if (enumerated < 0) return valueList(*tree) ? std::move(tree) : nullptr;
    const Depth depth(*this);
    tree->type = SqlType::enumerated(enumerated);
    // Skips the parenthesis unchecked, because word() calls this only when one follows.
    ++next;
    return !depth.isTooDeep() && add(*tree, value()) && expect(SqlTokenKind::close) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::result()
{
    // NULL is accepted only as the whole result: both NULL + 1 and 1 + NULL are refused after
    // THEN.
    if (!take("NULL")) return value();
    return make(SqlTreeKind::null, next - 1);
}

// The operands are the comparand, if any, then a test and a result for each WHEN, then the ELSE
// result. CASE A WHEN 1 THEN 2 ELSE 3 END gives A, 1, 2, 3, and hasComparand and hasElse are
// needed to tell them apart.
SqlTreePtr Parser::caseOf()
{
    const Depth depth(*this);
    SqlTreePtr tree = make(SqlTreeKind::caseOf, next++);
    if (depth.isTooDeep()) return nullptr;
    tree->hasComparand = !isAt("WHEN");
    if (tree->hasComparand && !add(*tree, value())) return nullptr;
    do {
        if (!expect("WHEN") || !add(*tree, tree->hasComparand ? value() : condition())) return nullptr;
        if (!expect("THEN") || !add(*tree, result())) return nullptr;
    } while (isAt("WHEN"));
    tree->hasElse = take("ELSE");
    if (tree->hasElse && !add(*tree, result())) return nullptr;
    return expect("END") ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::cast()
{
    const Depth depth(*this);
    SqlTreePtr tree = make(SqlTreeKind::cast, next++);
    if (!expect(SqlTokenKind::open) || depth.isTooDeep()) return nullptr;
    // CAST(NULL AS type) makes a node without an operand.
    if (!take("NULL") && !add(*tree, value())) return nullptr;
    return expect("AS") && type(tree->type) && expect(SqlTokenKind::close) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::extract()
{
    const Depth depth(*this);
    SqlTreePtr tree = make(SqlTreeKind::extract, next++);
    // Has a value from the start, as it is stored in the node even if reading stops before field()
    // can set it.
    SqlField what{};
    const bool isRead = expect(SqlTokenKind::open) && !depth.isTooDeep() && field(what) && expect("FROM") &&
                        add(*tree, value()) && expect(SqlTokenKind::close);
    tree->field = what;
    return isRead ? std::move(tree) : nullptr;
}

// The operands keep the written order, the text to look for first. IN is left for expect(),
// because value() reads no predicates.
SqlTreePtr Parser::positionOf()
{
    const Depth depth(*this);
    SqlTreePtr tree = make(SqlTreeKind::position, next++);
    const bool isRead = expect(SqlTokenKind::open) && !depth.isTooDeep() && add(*tree, value()) && expect("IN") &&
                        add(*tree, value()) && expect(SqlTokenKind::close);
    return isRead ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::substring()
{
    const Depth depth(*this);
    SqlTreePtr tree = make(SqlTreeKind::substring, next++);
    const bool isRead = expect(SqlTokenKind::open) && !depth.isTooDeep() && add(*tree, value()) && expect("FROM") &&
                        add(*tree, value()) && (!take("FOR") || add(*tree, value())) && expect(SqlTokenKind::close);
    return isRead ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::trim()
{
    const Depth depth(*this);
    SqlTreePtr tree = make(SqlTreeKind::trim, next++);
    if (!expect(SqlTokenKind::open) || depth.isTooDeep()) return nullptr;
    const bool isChosen = isOneOf({"LEADING", "TRAILING", "BOTH"});
    tree->trim = isAt("LEADING") ? SqlTrim::leading : isAt("TRAILING") ? SqlTrim::trailing : SqlTrim::both;
    next += isChosen;
    // Kept aside, because the node takes the text first: TRIM(LEADING 'x' FROM A) gives the
    // operands A and 'x'.
    SqlTreePtr character;
    // A character can be given only after LEADING, TRAILING or BOTH, and can be left out there
    // too, as in TRIM(LEADING FROM A). TRIM('x' FROM A) fails at FROM.
    if (isChosen && !isAt("FROM") && !(character = value())) return nullptr;
    if (isChosen && !expect("FROM")) return nullptr;
    if (!add(*tree, value()) || (character && !add(*tree, std::move(character)))) return nullptr;
    return expect(SqlTokenKind::close) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::counter()
{
    const Depth depth(*this);
    SqlTreePtr tree = make(SqlTreeKind::counter, next++);
    if (!take(SqlTokenKind::open)) return tree;
    if (depth.isTooDeep() || !add(*tree, value())) return nullptr;
    tree->descending = isAt("DESC");
    next += isOneOf({"ASC", "DESC"});
    return expect(SqlTokenKind::close) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::aggregate(SqlAggregate what)
{
    const Depth depth(*this);
    SqlTreePtr tree = make(SqlTreeKind::aggregate, next++);
    tree->aggregate = what;
    if (!expect(SqlTokenKind::open) || depth.isTooDeep()) return nullptr;
    // COUNT(*) has no operand. For another aggregate the star is left to value(), which refuses
    // it.
    if (what == SqlAggregate::count && take(SqlTokenKind::star))
        return expect(SqlTokenKind::close) ? std::move(tree) : nullptr;
    tree->distinct = isAt("DISTINCT");
    next += isOneOf({"DISTINCT", "ALL"});
    return add(*tree, value()) && expect(SqlTokenKind::close) ? std::move(tree) : nullptr;
}

SqlTreePtr Parser::current(SqlTreeKind kind) { return make(kind, next++); }

// ---- Literals ------------------------------------------------------------------------------------------------------

SqlTreePtr Parser::parsed(SqlTreePtr literal, const SqlType& type, std::string_view text)
{
    literal->type = type;
    // A literal is converted once, here, so one that does not fit its type is an error of the
    // statement, at its token, and not of a row.
    if (sqlParse(text, literal->value, type, run.settings) == SqlResult::ok) return literal;
    const SqlToken& place = run.tokens[literal->token];
    run.status.set(sqlAssignmentError, &place, text, sqlTypeText(type, run.settings.enums));
    return nullptr;
}

// A text of 250 bytes becomes CHAR(250), one of 251 bytes VARCHAR(251). The length is capped
// before the cast, since a larger one would not fit into 16 bits.
static SqlType typeOfText(std::size_t bytes)
{
    constexpr std::size_t longestCharacter = 250;
    const auto length = static_cast<std::int16_t>(std::min<std::size_t>(bytes, INT16_MAX));
    return bytes > longestCharacter ? SqlType::varchar(length) : SqlType::character(length);
}

SqlTreePtr Parser::literal()
{
    const int place = next++;
    const SqlToken& first = run.tokens[place];
    SqlTreePtr tree = make(SqlTreeKind::literal, place);
    switch (first.kind) {
    case SqlTokenKind::integer:
        return parsed(std::move(tree), sqlInteger, first.text);
    case SqlTokenKind::real:
        return parsed(std::move(tree), sqlDouble, first.text);
    case SqlTokenKind::decimal:
        return parsed(std::move(tree), SqlType::make(SqlTypeCode::decimal, first.precision, first.scale), first.text);
    case SqlTokenKind::hexString:
        // Two digits make a byte, and a single one left over counts as a byte: 5 digits give (5 +
        // 1) / 2 = 3.
        tree->type = typeOfText((first.text.size() + 1) / 2);
        if (sqlParseHex(first.text, tree->value, tree->type) == SqlResult::ok) return tree;
        run.fail(sqlBadString, place);
        return nullptr;
    case SqlTokenKind::enumLiteral:
        // Steps back, because enumLiteral() reads the token itself.
        --next;
        return enumLiteral();
    case SqlTokenKind::word:
        break;
    default:
        return parsed(std::move(tree), typeOfText(first.text.size()), first.text);
    }
    if (first.text == "TRUE" || first.text == "FALSE") {
        tree->type = sqlBoolean;
        tree->value.setBoolean(first.text == "TRUE");
        return tree;
    }
    const std::string_view text = run.tokens[next].text; // after DATE, TIME or TIMESTAMP
    // The node points at the string and not at the word before it, so a bad date is reported at
    // its text.
    tree->token = next++;
    const SqlType type = first.text == "DATE" ? sqlDateType : first.text == "TIME" ? sqlTimeType : sqlTimestamp;
    return parsed(std::move(tree), type, text);
}

SqlTreePtr Parser::interval()
{
    ++next;
    const int sign = next;
    const bool negated = isAt(SqlTokenKind::minus);
    next += negated || isAt(SqlTokenKind::plus);
    SqlTreePtr tree = make(SqlTreeKind::literal, next);
    const std::string_view text = token().text;
    SqlType type;
    if (!expect(SqlTokenKind::string) || !intervalQualifier(type)) return nullptr;
    tree = parsed(std::move(tree), type, text);
    // The sign stands outside the quotes, so it is applied after the text has been parsed.
    if (!tree || !negated || sqlNegate(tree->value, type) == SqlResult::ok) return tree;
    run.fail(sqlMathOverflow, sign);
    return nullptr;
}

SqlTreePtr Parser::enumLiteral()
{
    const SqlToken& name = token();
    SqlTreePtr tree = make(SqlTreeKind::literal, next++);
    // These stay at -1 unless findValue() sets them. A type of -1 then marks a value whose
    // enumerated type is not decided yet.
    int type = -1, ordinal = -1;
    if (name.kind == SqlTokenKind::enumLiteral) {
        // The two colons separate the type from the value: COLOR::RED looks up COLOR and parses
        // RED as a value of it, hence the + 2.
        const std::size_t joint = name.text.find("::");
        type = enums.findType(name.text.substr(0, joint));
        if (type < 0) return run.fail(sqlBadEnumType, tree->token), nullptr;
        return parsed(std::move(tree), SqlType::enumerated(type), name.text.substr(joint + 2));
    }
    enums.findValue(name.text, type, ordinal);
    tree->type = SqlType::enumerated(type);
    if (type >= 0)
        tree->value.setEnum(ordinal);
    else
        tree->value.setText(name.text); // gets a type when it is compared with a typed value
    return tree;
}

// ---- Types ---------------------------------------------------------------------------------------------------------

bool Parser::number(int& number)
{
    if (!isAt(SqlTokenKind::integer)) return unexpected(next);
    const std::string& text = run.tokens[next++].text;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return true;
}

bool Parser::precisionAndScale(int& precision, int& scale)
{
    // Without parentheses both numbers keep the defaults of the caller, and DECIMAL(10) changes
    // only the first.
    if (!take(SqlTokenKind::open)) return true;
    return number(precision) && (!take(SqlTokenKind::comma) || number(scale)) && expect(SqlTokenKind::close);
}

bool Parser::type(SqlType& type)
{
    struct Name {
        std::string_view keyword;
        SqlTypeCode code;
    };
    static constexpr Name names[] = {
        {"CHAR", SqlTypeCode::character},
        {"CHARACTER", SqlTypeCode::character},
        {"VARCHAR", SqlTypeCode::varchar},
        {"NUMERIC", SqlTypeCode::numeric},
        {"DEC", SqlTypeCode::decimal},
        {"DECIMAL", SqlTypeCode::decimal},
        {"INT", SqlTypeCode::integer},
        {"INTEGER", SqlTypeCode::integer},
        {"SMALLINT", SqlTypeCode::smallint},
        {"REAL", SqlTypeCode::real},
        {"FLOAT", SqlTypeCode::floating},
        {"DOUBLE_PRECISION", SqlTypeCode::doublePrecision},
        {"DOUBLE", SqlTypeCode::doublePrecision},
        {"DATE", SqlTypeCode::date},
        {"TIME", SqlTypeCode::time},
        {"TIMESTAMP", SqlTypeCode::timestamp},
        {"BOOLEAN", SqlTypeCode::boolean},
    };
    if (take("INTERVAL")) return intervalQualifier(type);
    if (const int enumerated = enumType(next); enumerated >= 0) {
        type = SqlType::enumerated(enumerated);
        ++next;
        return true;
    }
    const auto* name =
        std::find_if(std::begin(names), std::end(names), [this](const Name& n) { return isAt(n.keyword); });
    if (name == std::end(names)) return isPlainName(next) ? run.fail(sqlBadEnumType, next) : unexpected(next);
    ++next;
    int length = 0, scale = 0;
    switch (name->code) {
    case SqlTypeCode::varchar:
        // VARCHAR must have a length, while CHAR alone is CHAR(1) and DECIMAL alone has 31 digits.
        if (!expect(SqlTokenKind::open) || !number(length) || !expect(SqlTokenKind::close)) return false;
        break;
    case SqlTypeCode::character:
    case SqlTypeCode::floating:
        length = 1;
        if (take(SqlTokenKind::open) && (!number(length) || !expect(SqlTokenKind::close))) return false;
        break;
    case SqlTypeCode::decimal:
    case SqlTypeCode::numeric:
        length = 31;
        if (!precisionAndScale(length, scale)) return false;
        break;
    case SqlTypeCode::doublePrecision:
        // The second word is optional, so the result of take() does not matter.
        take("PRECISION");
        break;
    default:
        break;
    }
    type = SqlType::make(name->code, length, scale);
    return true;
}

// field() turns the index of a row into a SqlField, so the rows must be in the order of that
// enumeration. They also run from the finest field to the coarsest, which the comparison in
// intervalQualifier() needs.
static constexpr std::string_view fieldWords[][2] = {
    {"SECOND", "SECONDS"}, {"MINUTE", "MINUTES"}, {"HOUR", "HOURS"},
    {"DAY", "DAYS"},       {"MONTH", "MONTHS"},   {"YEAR", "YEARS"},
};

bool Parser::field(SqlField& field)
{
    for (std::size_t i = 0; i < std::size(fieldWords); ++i) {
        if (!isAt(fieldWords[i][0]) && !isAt(fieldWords[i][1])) continue;
        field = static_cast<SqlField>(i);
        ++next;
        return true;
    }
    return unexpected(next);
}

bool Parser::isIntervalQualifier() const
{
    return std::any_of(std::begin(fieldWords), std::end(fieldWords),
                       [this](const auto& words) { return isAt(words[0]) || isAt(words[1]); });
}

bool Parser::intervalQualifier(SqlType& type)
{
    SqlField leading, trailing;
    // Used when the qualifier gives no digits: DAY means DAY(9), and SECOND has 6 fraction digits.
    int digits = 9, fraction = 6;
    if (!field(leading)) return false;
    const bool isSecond = leading == SqlField::second;
    if (take(SqlTokenKind::open)) {
        // Only a leading SECOND can have both numbers in one pair of parentheses: SECOND(5,2) has
        // 5 digits and 2 fraction digits. In DAY(3) TO SECOND(2) they come from separate pairs.
        if (!number(digits) || (isSecond && take(SqlTokenKind::comma) && !number(fraction))) return false;
        if (!expect(SqlTokenKind::close)) return false;
    }
    trailing = leading;
    // No field that could follow is finer than SECOND or goes with MONTH, so a TO after these is
    // not part of the qualifier and stays unread.
    if (isAt("TO") && !isSecond && leading != SqlField::month) {
        const int place = ++next;
        if (!field(trailing)) return false;
        // YEAR goes only with MONTH, the others only with a finer field: DAY TO MINUTE passes,
        // since 1 < 3, and MINUTE TO DAY fails.
        const bool fits = leading == SqlField::year ? trailing == SqlField::month : trailing < leading;
        if (!fits) return unexpected(place);
        if (trailing == SqlField::second && take(SqlTokenKind::open) &&
            (!number(fraction) || !expect(SqlTokenKind::close)))
            return false;
    }
    type = sqlIntervalType(leading, trailing, digits, fraction);
    return true;
}

// ---- Queries -------------------------------------------------------------------------------------------------------

Parser::Select Parser::subquery()
{
    const Depth depth(*this);
    if (!expect(SqlTokenKind::open) || depth.isTooDeep()) return nullptr;
    Select inner = select();
    return inner && expect(SqlTokenKind::close) ? std::move(inner) : nullptr;
}

// The clauses must come in this order. What follows the last one is not looked at: subquery() then
// wants a closing parenthesis, and statement() goes on with ORDER BY.
Parser::Select Parser::select()
{
    auto tree = std::make_unique<SqlSelectTree>();
    tree->token = next;
    if (!expect("SELECT")) return nullptr;
    tree->distinct = isAt("DISTINCT");
    next += isOneOf({"DISTINCT", "ALL"});
    if (!selectItems(*tree) || !expect("FROM") || !tables(*tree)) return nullptr;
    if (take("WHERE") && !(tree->where = condition())) return nullptr;
    if (take("GROUP")) {
        if (!expect("BY")) return nullptr;
        do {
            if (!columnName(tree->groupBy.emplace_back())) return nullptr;
        } while (take(SqlTokenKind::comma));
    }
    if (take("HAVING") && !(tree->having = condition())) return nullptr;
    return tree;
}

bool Parser::selectItems(SqlSelectTree& tree)
{
    do {
        if (!selectItem(tree.items.emplace_back())) return false;
    } while (take(SqlTokenKind::comma));
    return true;
}

bool Parser::selectItem(SqlSelectItem& item)
{
    if (isAt(SqlTokenKind::star) || isAt(SqlTokenKind::nameStar) || isAt(SqlTokenKind::name2Star)) {
        item.star = next++;
        return true;
    }
    item.expression = value();
    return item.expression && alias(item);
}

// Reads an alias, if there is one. It can be a keyword, with a few exceptions.
bool Parser::alias(SqlSelectItem& item)
{
    const bool mustFollow = take("AS");
    // FROM has to be excluded, or SELECT A FROM T would take FROM as the alias of A.
    const bool isKeywordAlias = token().isKeyword && !isIntervalQualifier() && !isOneOf({"AS", "CONCAT", "FROM", "TO"});
    if (!isPlainName(next) && !isKeywordAlias) return !mustFollow || unexpected(next);
    item.alias = run.tokens[next++].text;
    return true;
}

bool Parser::tables(SqlSelectTree& tree)
{
    do {
        if (!isPlainName(next) && !isAt(SqlTokenKind::name2)) return unexpected(next);
        const SqlName name = sqlSplitName(token());
        // For S.T, sqlSplitName() gives T as the last part and S as the table, so name.table holds
        // the schema here. The name of the table serves as the correlation name until an alias
        // replaces it.
        tree.from.push_back({next++, name.table, name.last, name.last});
        const bool mustFollow = take("AS");
        // An alias must not be a keyword here, otherwise a WHERE after the table would be read as
        // one.
        if (isPlainName(next))
            tree.from.back().correlation = run.tokens[next++].text;
        else if (mustFollow)
            return unexpected(next);
    } while (take(SqlTokenKind::comma));
    return true;
}

bool Parser::columnName(int& index)
{
    if (!isPlainName(next) && !isAt(SqlTokenKind::name2) && !isAt(SqlTokenKind::name3)) return unexpected(next);
    index = next++;
    return true;
}

// ---- The statement -------------------------------------------------------------------------------------------------

bool Parser::sortKeys(std::vector<SqlSortKey>& keys)
{
    do {
        SqlSortKey& key = keys.emplace_back();
        key.token = next;
        // An integer is accepted in place of a name. key.token is already right for it, as it was
        // set before take() moved on.
        if (!take(SqlTokenKind::integer) && !columnName(key.token)) return false;
        key.descending = isAt("DESC");
        next += isOneOf({"ASC", "DESC"});
    } while (take(SqlTokenKind::comma));
    return true;
}

bool Parser::optimizeClause(int& level)
{
    // Without a clause the level stays as the caller set it. NOOPTIMIZE gives 0, OPTIMIZE(5) is
    // cut down to 2, and OPTIMIZE alone keeps the given level up to 2.
    if (isOneOf({"NOOPT", "NOOPTIMIZE"})) {
        level = 0;
        ++next;
    } else if (isOneOf({"OPT", "OPTIMIZE"})) {
        ++next;
        if (take(SqlTokenKind::open) && (!number(level) || !expect(SqlTokenKind::close))) return false;
        level = std::min(level, 2);
    }
    return true;
}

// Only the outermost query can have ORDER BY and an optimize clause. Anything left after them is
// an error, so a statement is not accepted in part.
bool Parser::statement(SqlStatementTree& tree)
{
    tree.select = select();
    if (!tree.select) return false;
    if (take("ORDER") && (!expect("BY") || !sortKeys(tree.orderBy))) return false;
    return optimizeClause(tree.optimizeLevel) && (isAt(SqlTokenKind::end) || unexpected(next));
}

// The parser lasts only for this call. After false the tree may be partly filled, and the status
// of the run has the reason.
bool sqlParseStatement(SqlRun& run, const SqlEnumNames& enums, SqlStatementTree& tree)
{
    return Parser(run, enums).statement(tree);
}
