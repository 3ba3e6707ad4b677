// Finds, by SELECT, the objects that the web interface shows. Their names come from the browser and stand in statements
// only as values.
#include <algorithm>
#include <cmath>

#include "command/command.h"
#include "command/queryright.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "sql/sql.h"
#include "sql/sqldate.h"
#include "sql/sqldb.h"
#include "web/id.h"

// ---- Statements ----------------------------------------------------------------------------------------------------

static std::string shownText(const SqlQuery& query, int column)
{
    // Reals are rounded to two decimals before conversion: 3.14159 becomes llround(314.159) = 314
    // with scale 2, shown as 3.14. The other types keep the column's own type and only pass
    // through the query's settings.
    const SqlValue& value = query.value(column);
    const SqlType& type = query.columnType(column);
    if (value.content() == SqlContent::real) {
        SqlValue rounded;
        rounded.setDecimal(std::llround(value.real() * 100), 2);
        return sqlText(rounded, SqlType::decimal(18, 2), query.settings());
    }
    std::string text = sqlText(value, type, query.settings());
    // Cuts the fraction of a second. Without a point, find returns npos and min keeps the full
    // length. reverseWithinSeconds relies on this cut, because it compares times as text.
    if (type.code == SqlTypeCode::timestamp) text.resize(std::min(text.find('.'), text.size()));
    return text;
}

// Keeps null apart from an empty text: a null becomes an empty optional, so callers decide for
// themselves what a missing value means.
static IdRow rowOf(const SqlQuery& query)
{
    IdRow row;
    for (int i = 0; i < query.columnCount(); i++)
        row.push_back(query.value(i).isNull() ? std::nullopt : std::optional(shownText(query, i)));
    return row;
}

// Turns the query's status into the result of idExecSQL. Only negative codes are errors, and a
// lack of authority counts as success, so the page then shows whatever rows arrived instead of a
// failure.
static bool report(const SqlQuery& query, const std::string& statement)
{
    const int code = query.status().code;
    if (code >= 0 || code == sqlNotAuthorized) return true;
    outDiagf(HERE, "Web interface: SQL code %d (%s) for: %s~", code, query.status().inserts[0].c_str(),
             statement.c_str());
    return false;
}

// Runs the statement with the administrator's rights and hands each row to take as it is fetched.
// When take returns false, reading stops and this still counts as success. A later fetch can fail,
// so take may already have stored rows when the result is false.
bool idExecSQL(TmTxnDesc* txn, const std::string& administrator, const std::string& statement,
               const std::function<bool(const IdRow&)>& take)
{
    SqlDb* const db = sqlCatalog();
    if (!db) return false;
    if (admMayQuery(administrator) != admOk) return true; // without the right to query there are no rows
    SqlQuery query(*db, "KORB");
    int offset = 0;
    const SqlMoment now = sqlCurrentMoment(offset);
    if (!query.prepare(statement) || !query.open(txn, now, offset, administrator)) return report(query, statement);
    while (query.fetch())
        if (!take(rowOf(query))) return true;
    return report(query, statement);
}

// ---- The catalogue -------------------------------------------------------------------------------------------------

static std::shared_ptr<const SqlTableDesc> findTable(std::string_view name)
{
    // Upper-cases the name and splits it at the first point: "abc.nodes" looks for NODES in schema
    // ABC, while a name without a point is looked up in KORB.
    const std::string full = strUpper(name);
    const std::size_t point = full.find('.');
    SqlDb* const db = sqlCatalog();
    if (!db) return nullptr;
    return point == std::string::npos ? db->findBaseTable("KORB", full)
                                      : db->findBaseTable(full.substr(0, point), full.substr(point + 1));
}

namespace
{
// The name is what a class asks for, whereas column.name holds the SQL expression. Select pastes
// column.name into statements, so a derived column works in the select list and in conditions just
// like a real one.
struct Derived {
    std::string_view table, name;
    SqlColumnDesc column;
};
} // namespace
// Expressions that pages can show besides a table's columns.
static const Derived derivedColumns[] = {
    {"NODES", "LAST_ACCESS", {"NULLIF(LASTACC_TIME,REG_TIME)", sqlTimestamp, true, HD_LASTACC_DATE.number}},
    {"NODES",
     "LAST_BACKUP",
     {"(SELECT MAX(BACKUP_END) FROM FILESPACES WHERE FILESPACES.NODE_NAME=NODES.NODE_NAME)", sqlTimestamp, true,
      HD_BACKUP_END.number}}};

// A real column wins over a derived one of the same name. The comparison is exact, so names must
// be written as in the catalogue. The result may point into the table, which must therefore
// outlive it.
static const SqlColumnDesc* findColumn(const SqlTableDesc& table, std::string_view name)
{
    for (const SqlColumnDesc& column : table.columns)
        if (column.name == name) return &column;
    for (const Derived& one : derivedColumns)
        if (one.table == table.name && one.name == name) return &one.column;
    return nullptr;
}

bool idTableExists(std::string_view table) { return findTable(table) != nullptr; }

bool idColumnsExist(std::string_view table, const IdNames& columns)
{
    // Holds the table description while its columns are searched. An empty list of columns counts
    // as existing, provided that the table does.
    const auto found = findTable(table);
    return found && std::all_of(columns.begin(), columns.end(),
                                [&found](const std::string& column) { return findColumn(*found, column); });
}

std::uint32_t idColumnTitle(std::string_view table, std::string_view column)
{
    const auto found = findTable(table);
    const SqlColumnDesc* const one = found ? findColumn(*found, column) : nullptr;
    // A remark of 0 means that the column has no message, so it yields idNoTitle just as an
    // unknown table or column does.
    return one && one->remark ? one->remark : idNoTitle;
}

static std::string headingOf(const SqlColumnDesc& column)
{
    // The remark is a message number whose text serves as the heading; without one the column name
    // itself is shown.
    if (!column.remark) return column.name;
    return outGetMsgText(Message<>{static_cast<std::uint16_t>(column.remark)});
}

// ---- Names in statements -------------------------------------------------------------------------------------------

std::string idJoinName(const IdNames& keys)
{
    // Joins the keys with commas and puts a backslash before each comma or backslash inside a key,
    // so that idSplitName can restore them. The keys "A,B" and "C" become A\,B,C. A single key is
    // escaped too.
    std::string name;
    for (const std::string& key : keys) {
        // Comparing addresses finds the first key even if a later key has the same text.
        if (&key != keys.data()) name += ',';
        for (const char character : key) {
            if (character == ',' || character == '\\') name += '\\';
            name += character;
        }
    }
    return name;
}

// Reverses idJoinName: A\,B,C gives "A,B" and "C". The result has at least one key, since an empty
// name gives one empty key; callers can therefore use front() without a check.
IdNames idSplitName(std::string_view name)
{
    IdNames keys(1);
    for (std::size_t i = 0; i < name.size(); i++) {
        if (name[i] == ',') {
            keys.emplace_back();
            continue;
        }
        // A backslash makes the next character literal. At the very end of the name there is no
        // next character, so the backslash itself is kept.
        if (name[i] == '\\' && i + 1 < name.size()) i++;
        keys.back() += name[i];
    }
    return keys;
}

// Doubles the quotes inside a text but drops the enclosing ones, for a marker that already stands
// between quotes in its template: O'Neil becomes O''Neil.
static std::string doubled(std::string_view text)
{
    const std::string quoted = pkQuote(text, '\'');
    return quoted.substr(1, quoted.size() - 2);
}

static bool isNumber(std::string_view text)
{
    if (text.starts_with('-')) text.remove_prefix(1);
    return strIsNumeric(text);
}

// Builds the comparison for one key or parent. An empty value asks for null because
// idClassQueryObjects turns null keys into empty texts, and the name must lead back to the same
// row. Only a value that passes isNumber is pasted without quotes.
static std::string condition(const SqlColumnDesc& column, const std::string& value)
{
    if (value.empty()) return column.name + " IS NULL";
    if (!column.type.isNumber()) return column.name + "=" + pkQuote(value, '\'');
    return isNumber(value) ? column.name + "=" + value : column.name + " IS NULL"; // no number equals such a text
}

// Ignores case but needs the blank right after the word, and no blank before it.
bool idIsSelect(std::string_view text) { return strUpper(text.substr(0, 7)) == "SELECT "; }

namespace
{
// Fills the markers $OBJECTNAME and $PARENT of one template. An object serves for one run, which
// consumes text from the front; the place is held by reference and must outlive it.
class Substitution
{
public:
    Substitution(std::string_view text, const IdPlace& place) : text(text), place(place), isSelect(idIsSelect(text)) {}
    std::optional<std::string> run();

private:
    bool takeMarker(std::string_view marker);
    std::size_t takeNumber();
    std::optional<std::string> nameOf(const std::string& object, std::size_t number) const;
    bool put(const std::optional<std::string>& value);

    std::string_view text;
    const IdPlace& place;
    // Decided once from the whole template, because text shrinks during the run and would no
    // longer begin with the keyword.
    const bool isSelect;
    // Tells whether the template is currently inside a quoted literal. Only quotes of the template
    // change it, never those of an inserted value.
    bool isQuoted = false;
    std::string result;
};
} // namespace

// Removes the marker from the front of the text if it is there; otherwise the text stays untouched
// for the next test.
bool Substitution::takeMarker(std::string_view marker)
{
    const bool isThere = text.starts_with(marker);
    if (isThere) text.remove_prefix(marker.size());
    return isThere;
}

std::size_t Substitution::takeNumber() // 0: there is none
{
    const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    const std::size_t number = aToInt64(text.substr(0, digits));
    text.remove_prefix(digits);
    return number;
}

std::optional<std::string> Substitution::nameOf(const std::string& object, std::size_t number) const
{
    if (object.empty()) return {};
    const IdNames keys = idSplitName(object);
    // Without a number, a name of several keys is inserted whole, still escaped, and a single key
    // is inserted unescaped. Numbers count from 1 and stop at the last key: for the object A,B the
    // number 2 gives B, and so does 5.
    return number == 0 && keys.size() > 1 ? object : keys[std::min(std::max<std::size_t>(number, 1), keys.size()) - 1];
}

// In a SELECT a value may only be part of a literal or a number. Between quotes its own quotes are
// doubled; outside them anything but a number is refused, which makes the whole substitution fail.
// Other templates take the value as it is.
bool Substitution::put(const std::optional<std::string>& value)
{
    if (!value) return false;
    if (isSelect && !isQuoted && !isNumber(*value)) return false;
    result += isSelect ? doubled(*value) : *value;
    return true;
}

// Moves the template into result piece by piece. Inserted values go straight to result and are not
// scanned again, so an object named $PARENT stays plain text. One marker that cannot be filled
// leaves no result at all.
std::optional<std::string> Substitution::run()
{
    while (!text.empty()) {
        if (takeMarker("$OBJECTNAME")) {
            if (!put(nameOf(place.object, takeNumber()))) return {};
        } else if (takeMarker("$PARENT")) {
            // $PARENT without a number means $PARENT1. Unlike the keys of an object, a number
            // beyond the known parents is an error and is not reduced to the last one.
            const std::size_t number = std::max<std::size_t>(takeNumber(), 1);
            if (number > place.parents.size() || !put(nameOf(place.parents[number - 1], 0))) return {};
        } else {
            // A doubled quote within a literal flips the state twice and so leaves it unchanged.
            isQuoted ^= text.front() == '\'';
            result += text.front();
            text.remove_prefix(1);
        }
    }
    return result;
}

std::optional<std::string> idSubstituteNames(std::string_view text, const IdPlace& place)
{
    return Substitution(text, place).run();
}

// ---- SELECTs of objects --------------------------------------------------------------------------------------------

namespace
{
// Collects columns and conditions and joins them into one statement. Test the object with operator
// bool first, since the other methods use the table without a check. The class is held by
// reference and must outlive it.
class Select
{
public:
    explicit Select(const IdClass& ofClass) : ofClass(ofClass), table(findTable(ofClass.table)) {}
    explicit operator bool() const { return table != nullptr; }

    // The count lets callers work out the positions of values in a row, which would shift if
    // unknown columns were skipped unnoticed.
    int add(const IdNames& names) // skips unknown columns; returns how many are known
    {
        int count = 0;
        for (const std::string& name : names)
            if (const SqlColumnDesc* const column = findColumn(*table, name)) {
                columns.push_back(column);
                count++;
            }
        return count;
    }
    void addAll()
    {
        // Only reaches the list where findColumn knows this name, as it does for NODES; for other
        // tables add skips it.
        add(IdNames{"LAST_BACKUP"});
        for (const SqlColumnDesc& column : table->columns) columns.push_back(&column);
    }
    // Searches for words, each of which must occur in a column.
    void find(std::string_view words)
    {
        // Words are joined by AND, columns by OR. The word ab*c becomes %AB%C%, and ? matches one
        // character. The cast lets numbers and times be searched as text. Only columns added so
        // far take part, and there must be at least one.
        for (std::string_view word = strNextWord(words); !word.empty(); word = strNextWord(words)) {
            std::string pattern = "%" + strUpper(word) + "%", any;
            std::replace(pattern.begin(), pattern.end(), '*', '%');
            std::replace(pattern.begin(), pattern.end(), '?', '_');
            for (const SqlColumnDesc* const column : columns)
                any += (any.empty() ? "UPPER(CAST(" : " OR UPPER(CAST(") + column->name + " AS VARCHAR(2000))) LIKE " +
                       pkQuote(pattern, '\'');
            add("(" + any + ")");
        }
    }
    // Only events of one day; without a valid day, of the last 24 hours.
    void on(const SqlColumnDesc& time, const std::string& day)
    {
        // The day is pasted between quotes without pkQuote, so this test of length and characters
        // must stay ahead of its use.
        const bool isDay = day.size() == 10 && day.find_first_not_of("0123456789-") == std::string::npos;
        add(isDay ? time.name + " BETWEEN '" + day + " 00:00:00' AND '" + day + " 23:59:59'"
                  : time.name + " BETWEEN CURRENT_TIMESTAMP - 1 DAY AND CURRENT_TIMESTAMP");
    }
    void order(std::string_view by) // the number of a column; with "-" before it: descending
    {
        const bool isFromEnd = by.starts_with('-');
        // "-3" skips one character and gives ORDER BY 3 DESC. Only the parsed number reaches the
        // statement. Zero or a number beyond the columns added so far leaves the order unset.
        const std::uint64_t column = aToInt64(by.substr(isFromEnd));
        if (column && column <= columns.size())
            ending = " ORDER BY " + std::to_string(column) + (isFromEnd ? " DESC" : "");
    }
    void where(const IdNames& names, const IdNames& values)
    {
        // Pairs names and values by position up to the shorter list. An unknown column is skipped
        // together with its value, so the pairs after it still match.
        for (std::size_t i = 0; i < names.size() && i < values.size(); i++)
            if (const SqlColumnDesc* const column = findColumn(*table, names[i])) add(condition(*column, values[i]));
    }
    std::string statement()
    {
        // The parentheses keep an OR in the class's own condition from loosening the others. This
        // adds to the stored conditions, so call statement() once, after everything else.
        if (!ofClass.where.empty()) add("(" + ofClass.where + ")");
        std::string list;
        for (const SqlColumnDesc* const column : columns) list += (list.empty() ? "" : ",") + column->name;
        return "SELECT " + list + " FROM " + ofClass.table + conditions + ending;
    }

    // Values in a row come in this order. The pointers lead into the table held below or into
    // derivedColumns, so they stay valid as the vector grows.
    std::vector<const SqlColumnDesc*> columns;

private:
    void add(const std::string& text) { conditions += (conditions.empty() ? " WHERE " : " AND ") + text; }

    const IdClass& ofClass;
    const std::shared_ptr<const SqlTableDesc> table;
    std::string conditions, ending;
};
} // namespace

static constexpr const char* profileColumn = "PROFILE"; // of objects that a configuration manager can send

static IdNames parentsOf(const IdClass& ofClass, const IdNames& all)
{
    // Takes the innermost parents, which stand last: with one parent column and the parents X and
    // Y, only Y remains. Each is reduced to its first key. If too few are given, the result is
    // shorter than the list of columns.
    const std::size_t wanted = idList(ofClass.parentColumns).size(), known = std::min(wanted, all.size());
    IdNames parents;
    for (std::size_t i = all.size() - known; i < all.size(); i++) parents.push_back(idSplitName(all[i]).front());
    return parents;
}

// Reverses the events of each second. The SELECT returns the newest second first, but within a second the oldest event.
static void reverseWithinSeconds(std::vector<IdObject>& events)
{
    // Compares the first key, a time already cut to the second. Each run of equal times is
    // reversed in place: 10:02 A, 10:01 B, 10:01 C becomes A, C, B. Equal times must be adjacent,
    // hence the call only after sorting by time.
    for (auto first = events.begin(); first != events.end();) {
        const auto next = std::find_if(
            first, events.end(), [&first](const IdObject& event) { return event.keys.front() != first->keys.front(); });
        std::reverse(first, next);
        first = next;
    }
}

// Lists one page of a class's objects. The order of the add calls fixes the layout of a row:
// parents if they are not given, keys, descriptions, profile, link. The lambda below reads rows by
// these counts, so a change to one needs a change to the other.
IdRc idClassQueryObjects(TmTxnDesc* txn, const IdClass& ofClass, const IdPlace& place, IdObjects& objects)
{
    const IdNames parentColumns = idList(ofClass.parentColumns), parents = parentsOf(ofClass, place.parents);
    const IdNames parentClasses = idList(ofClass.parentClasses);
    Select select(ofClass);
    if (!select || ofClass.keys.empty()) return IdRc::notFound;
    // Given parents become conditions further down. If some are missing, none is used; the parent
    // columns are selected instead, so that each object carries its own parents.
    const bool hasParents = parents.size() == parentColumns.size();
    const int parentCount = hasParents ? 0 : select.add(parentColumns);
    const int keyCount = select.add(idList(ofClass.keys));
    if (!keyCount) return IdRc::notFound;
    int shown = parentCount + keyCount + select.add(idList(ofClass.descriptions));
    if (idIsManagedServer(txn)) shown += select.add(IdNames{profileColumn});
    // Runs before the link column is added, so the link gets no heading, is not searched and
    // cannot be chosen for sorting.
    for (const SqlColumnDesc* const column : select.columns)
        objects.headings.push_back({headingOf(*column), column->type.isNumber(),
                                    column->type.code == SqlTypeCode::timestamp,
                                    column->name == "PCT_UTILIZED" && ofClass.name != "VOLUME"});
    select.find(place.view.find);
    const SqlColumnDesc& first = *select.columns.front();
    objects.areEvents = first.type.code == SqlTypeCode::timestamp;
    if (objects.areEvents) select.on(first, place.view.day);
    // Events are sorted by their time, newest first, unless the user chose an order. In that case
    // the rows must also stay as sorted, without the reversal at the end.
    const bool isNewestFirst = objects.areEvents && place.view.order.empty();
    select.order(isNewestFirst ? "-1" : place.view.order);
    // Must be the last column, because the lambda takes the link from the end of the row.
    select.add(idList(ofClass.link));
    if (hasParents) select.where(parentColumns, parents);
    if (parentCount) objects.parentClasses = parentClasses;

    std::size_t count = 0;
    const auto take = [&](const IdRow& row) {
        // With skip at 50, the rows counted 0 to 49 are passed over and row 50 is the first one
        // stored.
        if (count++ < place.view.skip) return true;
        // One row more than fits on the page only proves that there is a next page. It is not
        // stored, and returning false ends the reading without an error.
        objects.hasMore = objects.rows.size() == idMostObjects;
        if (objects.hasMore) return false;
        IdObject object;
        for (int i = 0; i < parentCount; i++) object.parents.push_back(row[i].value_or(""));
        for (int i = parentCount; i < parentCount + keyCount; i++) object.keys.push_back(row[i].value_or(""));
        object.name = idJoinName(object.keys);
        object.descriptions.assign(row.begin() + parentCount + keyCount, row.begin() + shown);
        // The row is longer than the shown columns only if the class has a link column that the
        // table knows.
        if (static_cast<int>(row.size()) > shown) object.link = row.back().value_or("");
        objects.rows.push_back(std::move(object));
        return true;
    };
    if (!idExecSQL(txn, place.administrator, select.statement(), take)) return IdRc::failed;
    if (isNewestFirst) reverseWithinSeconds(objects.rows);
    return IdRc::ok;
}

// Reads additional text for an object, one line from the first column of each row. A class without
// such a statement succeeds with no lines, but a marker that cannot be filled is a failure here.
static IdRc readLines(TmTxnDesc* txn, const IdClass& ofClass, const IdPlace& place, IdAttributes& attributes)
{
    if (ofClass.textLines.empty()) return IdRc::ok;
    const std::optional<std::string> statement = idSubstituteNames(ofClass.textLines, place);
    const auto take = [&attributes](const IdRow& row) {
        attributes.lines.push_back(row[0].value_or(""));
        return true;
    };
    return statement && idExecSQL(txn, place.administrator, *statement, take) ? IdRc::ok : IdRc::failed;
}

// Reads the attributes of one object, then its text lines. Without an object name there are no
// conditions on the keys, and the first row found is used. Pass empty attributes, since their
// emptiness afterwards means that no row was found.
IdRc idObjectQueryAttrs(TmTxnDesc* txn, const IdClass& ofClass, const IdPlace& place, IdAttributes& attributes)
{
    Select select(ofClass);
    if (!select) return IdRc::notFound;
    if (ofClass.attributes.empty())
        select.addAll();
    else
        select.add(idList(ofClass.attributes + (idIsManagedServer(txn) ? std::string(",") + profileColumn : "")));
    if (!place.object.empty()) select.where(idList(ofClass.keys), idSplitName(place.object));
    select.where(idList(ofClass.parentColumns), parentsOf(ofClass, place.parents));
    const auto take = [&](const IdRow& row) {
        // Row and select.columns have the same order, so the index connects each value with its
        // column.
        for (std::size_t i = 0; i < row.size(); i++)
            attributes.values.push_back({select.columns[i]->name, headingOf(*select.columns[i]), row[i]});
        // An object counts as managed when its PROFILE column was read and is not null.
        for (const IdAttributes::Value& one : attributes.values)
            attributes.isManaged |= one.column == profileColumn && one.value;
        // One row is enough; idExecSQL treats this stop as success.
        return false;
    };
    if (!idExecSQL(txn, place.administrator, select.statement(), take)) return IdRc::failed;
    return attributes.values.empty() ? IdRc::notFound : readLines(txn, ofClass, place, attributes);
}

// ---- Forms ---------------------------------------------------------------------------------------------------------

static IdRc resolve(TmTxnDesc* txn, const std::string& text, const IdPlace& place, std::vector<std::string>& values)
{
    // Gets the values for a form field from a SELECT, a list in parentheses or a single text. An
    // empty template or an unfilled marker leaves values as they were and is no error, unlike in
    // readLines.
    const std::optional<std::string> filled = idSubstituteNames(text, place);
    if (text.empty() || !filled) return IdRc::ok;
    // Tests the template and not the filled text, so an object name that begins with "select " is
    // never run as a statement.
    if (idIsSelect(text)) {
        const auto take = [&values](const IdRow& row) {
            if (row[0] && !row[0]->empty()) values.push_back(*row[0]);
            return true;
        };
        return idExecSQL(txn, place.administrator, *filled, take) ? IdRc::ok : IdRc::failed;
    }
    if (filled->starts_with('(') && filled->ends_with(')'))
        values = idList(std::string_view(*filled).substr(1, filled->size() - 2));
    else
        values = {*filled};
    return IdRc::ok;
}

static IdRc makeField(TmTxnDesc* txn, const IdPlace& place, IdField& field)
{
    constexpr std::uint32_t usualLength = 255;
    constexpr std::size_t mostChoices = 300;
    std::vector<std::string> usual;
    if (options.showWebPanel && field.parm.input != IdInput::literal) { // the option shows forms even without objects
        field.choices = {"O_XXXX_NLEKLZE"};
        return IdRc::ok;
    }
    if (const IdRc rc = resolve(txn, field.parm.value, place, field.choices); rc != IdRc::ok) return rc;
    if (const IdRc rc = resolve(txn, field.parm.usual, place, usual); rc != IdRc::ok) return rc;
    // A field has one default, so further rows or list entries are ignored.
    if (!usual.empty()) field.usual = usual.front();
    const bool isList = field.parm.input == IdInput::list || field.parm.input == IdInput::multiList;
    // A list without choices or with more than 300 becomes a text field of length 255; exactly 300
    // still make a list.
    if (isList && (field.choices.empty() || field.choices.size() > mostChoices)) {
        field.parm.input = IdInput::text;
        field.parm.length = usualLength;
    }
    return IdRc::ok;
}

// Prepares the fields of an operation's form. The place is a copy because its parents are
// shortened below. Fields are appended one by one, so after a failure the vector can hold the
// first few.
IdRc idOpQueryParms(TmTxnDesc* txn, const IdClassOp& operation, IdPlace place, std::vector<IdField>& fields)
{
    IdClass ofClass;
    IdAttributes attributes;
    if (idClassQuery(txn, operation.ofClass, ofClass)) return IdRc::failed;
    if (!place.object.empty() && !options.showWebPanel)
        if (const IdRc rc = idObjectQueryAttrs(txn, ofClass, place, attributes); rc != IdRc::ok) return rc;
    TbRc rc;
    // From here on $PARENT1 is the first parent that belongs to this class, not the outermost one
    // of the page.
    place.parents = parentsOf(ofClass, place.parents);
    for (const IdOpParm& parm : idOpParms.scan(txn, rc, operation.ofClass, operation.name)) {
        IdField field{parm};
        if (const IdRc failed = makeField(txn, place, field); failed != IdRc::ok) return failed;
        fields.push_back(std::move(field));
    }
    // The scan reports its errors through rc, so it is checked after the loop; an error there may
    // otherwise look like a form with fewer fields.
    return rc ? IdRc::failed : IdRc::ok;
}
