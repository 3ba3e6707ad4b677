// Commands that change pages and rows of the database directly. Only the server's console and the service administrator
// may use them.
#include <charconv>

#include "command/change.h"
#include "db/dbshow.h"
#include "db/tb.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "output/stream.h"

// Changes the database directly: one word of a page, or a row that is found by its leaf page and
// record number. Each command reads its operands, then calls admit(), and touches the database
// only if that returns RC_OK. Rows are changed within admChange(). To set a field, the row is
// deleted and inserted again with the new value, so the code relies on admChange() to undo the
// deletion when a later step returns an error.
static AdmRc admit(const AdmCmdDesc& cmd, const char* caution)
{
    if (!admIsService(cmd)) return admRefuse(cmd, RC_SYNTAX, ADM_UNKNOWN_CMD);
    // If a confirmation is needed, the command ends here with RC_CONFIRM, before anything has been
    // changed.
    if (!cmd.confirms) return RC_OK;
    outPrintf(cmd.out, "CAUTION: A DATABASE %s!~", caution);
    return RC_CONFIRM;
}

// ---- Pages ---------------------------------------------------------------------------------------------------------

static PageWord wordOf(const std::string& bytes) { return std::as_bytes(std::span(bytes)).first<4>(); }

// Checks offset and values as text first, so that each mistake gets its own message. The operands
// may be longer than a correct value for the same reason.
static AdmRc setRawNode(AdmCmdDesc& cmd)
{
    PageAddr page = 0;
    std::string place, expected, wanted;
    if (const AdmRc rc = admOperands(
            cmd, 4, {aNumber(page, 0, UINT32_MAX), aText(place, 8), aText(expected, 16), aText(wanted, 16)}))
        return rc;
    std::uint32_t offset = 0;
    const char* const end = place.data() + place.size();
    // The conversion stops at the first character that is no hex digit, so comparing with the end
    // refuses input such as "0x1".
    if (place.size() > 3 || std::from_chars(place.data(), end, offset, 16).ptr != end) {
        outPrintf(cmd.out, "Invalid hex offset - %s. Not 1-3 hex characters.~", place.c_str());
        return RC_SYNTAX;
    }
    // Three digits reach FFF, but a word must begin at a multiple of 4. FFC, or 4092, is the last
    // one; 01C, or 28, is accepted and 00A, or 10, is not.
    if (offset > 0xFFC || offset % 4 != 0) {
        outPrintf(cmd.out, "Invalid hex offset - %s. Not a word in 0-FFC.~", place.c_str());
        return RC_SYNTAX;
    }
    std::string before, after;
    for (const auto& [text, bytes] : {std::pair(&expected, &before), std::pair(&wanted, &after)}) {
        // Exactly 4 bytes are required, because wordOf() takes the first four without a check.
        if (strFromHex(*text, *bytes) && bytes->size() == 4) continue;
        outPrintf(cmd.out, "Invalid hex value - %s. Not 8 hex characters.~", text->c_str());
        return RC_SYNTAX;
    }
    if (const AdmRc rc = admit(cmd, "PAGE WILL BE MODIFIED")) return rc;
    return dbPatchPage(cmd.out, page, offset, wordOf(before), wordOf(after)) ? RC_SYNTAX : RC_OK;
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

namespace
{
// The operands give page and record, and find() adds the table and the row. After remove(), the
// row has the values that were really deleted.
struct Place {
    PageAddr page = 0;
    std::uint32_t record = 0;
    std::string table{};
    TbRow row{};
};
} // namespace

// Runs before the transaction of the change, so the row may change in between. That is why
// remove() uses only the key from here and takes the other values from the deletion.
static AdmRc find(const AdmCmdDesc& cmd, Place& place)
{
    switch (tbGetRecordInfo(place.page, place.record, place.table, place.row)) {
    case recordFound:
        return RC_OK;
    case recordNoSuch:
        outPrintf(cmd.out, "Invalid record number within leaf page - %u~", place.record);
        return RC_SYNTAX;
    case recordNoLeaf:
        break;
    }
    outPrintf(cmd.out, "Invalid leaf page address - %u.~", place.page);
    return RC_SYNTAX;
}

// Words the two cases in which the table or the row is missing, and leaves all other results to
// the general reply.
static AdmRc tell(const AdmCmdDesc& cmd, TbRc rc, const std::string& table)
{
    if (rc == tbNoTable || rc == tbNotFound) {
        outPrintf(cmd.out, rc == tbNoTable ? "There is no table %s.~" : "Row not found in table %s.~", table.c_str());
        return RC_NOTFOUND;
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

// Deletes the row, and stores its values in `place.row`.
static TbRc remove(TmTxnDesc* txn, Place& place, TbHandle*& table)
{
    // The table is handed back open, so that setField() can insert the changed row through the
    // same handle.
    if (const TbRc rc = tbOpen(txn, place.table, table)) return rc;
    const auto keyColumns = static_cast<std::size_t>(table->counts().keyColumns);
    TbRow removed;
    // The key columns come first in a row: with 2 key columns out of 5, columns 0 and 1 select the
    // row to delete.
    const TbRc rc = tbDelete(*table, TbColumns(place.row).first(keyColumns), &removed);
    if (!rc) place.row = std::move(removed);
    return rc;
}

static AdmRc deleteRecord(AdmCmdDesc& cmd)
{
    Place place;
    if (const AdmRc rc =
            admOperands(cmd, 2, {aNumber(place.page, 0, UINT32_MAX), aNumber(place.record, 0, UINT32_MAX)}))
        return rc;
    // Comes before the search, so that only those admitted learn whether the page and the record
    // exist.
    if (const AdmRc rc = admit(cmd, "TABLE ROW WILL BE DELETED")) return rc;
    if (const AdmRc rc = find(cmd, place)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        TbHandle* table;
        if (const TbRc rc = remove(change, place, table)) return tell(cmd, rc, place.table);
        outPrintf(cmd.out, "Record %u in node %u has been deleted.~", place.record, place.page);
        return RC_OK;
    });
}

// Adds a row of zeros, blanks and nulls, with the column types of the table's first row.
static TbRc addTo(TmTxnDesc* txn, const std::string& name)
{
    TbHandle* table;
    TbRow row;
    TbRc rc = tbOpen(txn, name, table);
    // Empty bounds select the whole table, so the next fetch gives its first row. That row serves
    // only as a pattern for the column types.
    if (!rc) rc = tbSearchBounds(*table, {});
    if (!rc) rc = tbFetchNext(*table, row);
    if (rc) return rc;
    // A column that is null in the pattern shows no type, so it stays null. The typed zeros below
    // keep the width of each number.
    for (TbColValue& column : row.columns) {
        if (column.type() == TbColType::text)
            column = " ";
        else if (column.type() == TbColType::u8)
            column = std::uint8_t{0};
        else if (column.type() == TbColType::u16)
            column = std::uint16_t{0};
        else if (column.type() == TbColType::u32)
            column = std::uint32_t{0};
        else if (column.type() == TbColType::u64)
            column = std::uint64_t{0};
    }
    // The key columns have been reset as well, so a second call can produce a row with the same
    // key again. The caller reports what the insertion then returns.
    return tbInsert(*table, row);
}

static AdmRc addRecord(AdmCmdDesc& cmd)
{
    std::string table;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(table, dbMaxObjectName)})) return rc;
    if (const AdmRc rc = admit(cmd, "TABLE ROW WILL BE ADDED")) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        const TbRc rc = addTo(change, table);
        // Handled before tell(), which would speak of a missing row: here the table has no row to
        // use as a pattern.
        if (rc == tbNotFound) {
            outPrintf(cmd.out, "No records found in %s.~", table.c_str());
            return RC_ERROR;
        }
        if (rc) return tell(cmd, rc, table);
        outPrintf(cmd.out, "Row Added to table %s.~", table.c_str());
        return RC_OK;
    });
}

// ---- One field of a row --------------------------------------------------------------------------------------------

namespace
{
// How the value is written, and also how the old and new values are shown afterwards.
enum class Form { plain, date, hex };
// The type stays empty if no TYPE was given, which is not the same as the type null, a request to
// clear the field.
struct NewValue {
    Form form = Form::plain;
    std::optional<TbColType> type{};
    std::string text{};
    std::string bytes{}; // `text` converted for a text field
};
} // namespace

// Reads a signed number, so that negative values can be typed. -1 becomes 64 one bits, and the
// caller cuts them to the width of the field.
static bool readInteger(std::string_view text, Form form, std::uint64_t& number)
{
    std::int64_t value = 0;
    const char* const end = text.data() + text.size();
    const bool isRead = std::from_chars(text.data(), end, value, form == Form::hex ? 16 : 10).ptr == end;
    number = static_cast<std::uint64_t>(value);
    // For empty text the conversion stops at the end at once and would look complete, hence the
    // second test.
    return isRead && !text.empty();
}

// Reads a 64-bit number that is written as two 32-bit halves with a point between them.
static bool readHalves(std::string_view text, Form form, std::uint64_t& number)
{
    const std::size_t point = text.find('.');
    std::uint64_t high = 0, low = 0;
    // Both halves are required: "5" has no point and "5." has an empty second half, so both are
    // refused.
    if (point == text.npos || !readInteger(text.substr(0, point), form, high) ||
        !readInteger(text.substr(point + 1), form, low))
        return false;
    // "1.2" gives 4294967296 + 2 = 4294967298. The mask is needed for a negative low half: in
    // "1.-1" its sign bits would otherwise overwrite the high half.
    number = high << 32 | (low & UINT32_MAX);
    return true;
}

static bool readText(NewValue& value)
{
    if (value.form == Form::plain) {
        value.bytes = value.text;
        return true;
    }
    if (value.form == Form::hex) return strFromHex(value.text, value.bytes);
    int month = 0, day = 0, year = 0, end = 0;
    // %n stores how far the text was read and does not count as a result. The character there must
    // be the end of the text, so "3/15/2024x" is refused. It is looked at only after all three
    // numbers were read, since the position is not set otherwise.
    if (std::sscanf(value.text.c_str(), "%d/%d/%d%n", &month, &day, &year, &end) != 3 ||
        value.text[static_cast<std::size_t>(end)])
        return false;
    // Starts from today so that the parts of the date not given in the text have a value.
    Date date = localDate();
    // Years are stored as counted from 1900: 2024 and 124 both give 124, while 24 stays 24.
    date.year = static_cast<std::uint8_t>(year < 1900 ? year : year - 1900);
    date.month = static_cast<std::uint8_t>(month);
    date.day = static_cast<std::uint8_t>(day);
    value.bytes = TbColValue(date).text();
    return isValidDate(date);
}

// Assigns the field only after the text has been read successfully, so a failure leaves the old
// value. For the type null the text is ignored.
static bool convert(TbColType type, NewValue& value, TbColValue& field)
{
    std::uint64_t number = 0;
    if (type == TbColType::null)
        field = nullptr;
    else if (type == TbColType::text) {
        if (!readText(value)) return false;
        field = value.bytes;
    } else if (type == TbColType::u64) {
        if (!readHalves(value.text, value.form, number)) return false;
        field = number;
    } else {
        if (!readInteger(value.text, value.form, number)) return false;
        // Narrowing keeps the low bits: -1 becomes 255 in an 8-bit field, and shown() turns it
        // back into -1.
        if (type == TbColType::u8) field = static_cast<std::uint8_t>(number);
        if (type == TbColType::u16) field = static_cast<std::uint16_t>(number);
        if (type == TbColType::u32) field = static_cast<std::uint32_t>(number);
    }
    return true;
}

static std::string shown(const TbColValue& value, Form form)
{
    // The callers pass the part with its sign extended. Decimal output uses it as it is; hex
    // output masks it to the width of the field, so an 8-bit 255 appears as -1 or as xFF, not with
    // 16 digits.
    const auto number = [form](std::int64_t part, std::uint64_t mask) {
        char text[24];
        if (form == Form::hex)
            std::snprintf(text, sizeof text, "x%llX",
                          static_cast<unsigned long long>(static_cast<std::uint64_t>(part) & mask));
        else
            std::snprintf(text, sizeof text, "%lld", static_cast<long long>(part));
        return std::string(text);
    };
    const std::uint64_t all = value.number();
    switch (value.type()) {
    case TbColType::u8:
        return number(static_cast<std::int8_t>(all), 0xFF);
    case TbColType::u16:
        return number(static_cast<std::int16_t>(all), 0xFFFF);
    case TbColType::u32:
        return number(static_cast<std::int32_t>(all), UINT32_MAX);
    case TbColType::u64:
        // Writes the two halves in the form that readHalves() accepts for decimal input:
        // 4294967298 appears as 1.2.
        return number(static_cast<std::int32_t>(all >> 32), UINT32_MAX) + "." +
               number(static_cast<std::int32_t>(all), UINT32_MAX);
    case TbColType::text:
        break;
    default:
        return "Null";
    }
    if (form == Form::hex) return strLower(strToHex(value.text()));
    // A date is stored as text of exactly this size. Text of another length is shown as it is,
    // even if a date was asked for.
    if (form == Form::plain || value.text().size() != sizeof(Date)) return std::string(value.text());
    const Date date = value.date();
    return std::to_string(date.fullYear()) + "." + std::to_string(date.month) + "." + std::to_string(date.day);
}

// Null never gets here, since chooseType() lets that type pass and setField() words it separately.
static const char* nameOf(TbColType type, Form form)
{
    switch (type) {
    case TbColType::u8:
        return "Int8";
    case TbColType::u16:
        return "Int16";
    case TbColType::u32:
        return "Int32";
    case TbColType::u64:
        return "Int64";
    default:
        return form == Form::date ? "Date" : "String";
    }
}

// Chooses the field's new type. Null, after a message: the change does not suit the field.
static std::optional<TbColType> chooseType(const AdmCmdDesc& cmd, const TbColValue& field, const NewValue& value)
{
    // A null field has no type to preserve, and null may replace a value of any type. In all other
    // cases a TYPE that is given must match the field.
    const bool mayDiffer = field.isNull() || value.type == TbColType::null;
    if (value.type && !mayDiffer && *value.type != field.type()) {
        outTextf(cmd.out, ADM_INV_ARG_VALUE, cmd.name, "TYPE", nameOf(*value.type, Form::plain));
        outPrintf(cmd.out, "colType = %d, valType = %d~", static_cast<int>(field.type()),
                  static_cast<int>(*value.type));
        return std::nullopt;
    }
    const TbColType type = value.type.value_or(field.type());
    // The field is null and no TYPE was given, so nothing tells how to read the value.
    if (type == TbColType::null && !value.type) {
        outPrintf(cmd.out, "Unable to set NULL column.~");
        return std::nullopt;
    }
    if (value.form != Form::date || type == TbColType::text) return type;
    outPrintf(cmd.out, "Invalid value for a DATE type update.  The column must be of type string (colType = %d).~",
              static_cast<int>(field.type()));
    return std::nullopt;
}

static AdmRc setField(const AdmCmdDesc& cmd, TmTxnDesc* txn, Place& place, std::uint32_t number, NewValue& value)
{
    TbHandle* table;
    // The row is deleted before the new value is checked, because the deletion supplies its
    // current values. It also lets a key field be changed, as the insertion then puts the row
    // under its new key.
    if (const TbRc rc = remove(txn, place, table)) return tell(cmd, rc, place.table);
    // Fields are counted from 0: a row of 5 columns has 4 as its highest number.
    if (number >= place.row.size()) {
        outPrintf(cmd.out, "Field number %u exceeds maximum (%zu) for table %s.~", number, place.row.size() - 1,
                  place.table.c_str());
        return RC_SYNTAX;
    }
    // A reference into the row, so that convert() changes the very row that is inserted below. The
    // old value must be copied first for the message.
    TbColValue& field = place.row.columns[number];
    const TbColValue old = field;
    const std::optional<TbColType> type = chooseType(cmd, field, value);
    if (!type) return RC_SYNTAX;
    if (!convert(*type, value, field)) {
        outPrintf(cmd.out, "Invalid value %s - no changes made.~", value.text.c_str());
        return RC_SYNTAX;
    }
    if (const TbRc rc = tbInsert(*table, place.row)) return tell(cmd, rc, place.table);
    // These are the numbers that were typed. The insertion may have put the row in another place,
    // so they need not find it again.
    outPrintf(cmd.out, "(Node %u, Record %u, Field %u): ", place.page, place.record, number);
    if (*type == TbColType::null)
        outPrintf(cmd.out, "changed to NULL.~");
    else if (tbIsHidden(place.table, static_cast<int>(number)))
        outPrintf(cmd.out, "changed.~");
    else
        outPrintf(cmd.out, "%s value (%s) changed to (%s)~", nameOf(*type, value.form), shown(old, value.form).c_str(),
                  shown(field, value.form).c_str());
    return RC_OK;
}

static AdmRc setRecord(AdmCmdDesc& cmd)
{
    Place place;
    std::uint32_t field = 0;
    NewValue value;
    const AdmValue aForm = aWord<Form>(value.form, {{"DATE", 1, Form::date}, {"HEX", 1, Form::hex}});
    const AdmValue aType = aWord<TbColType>(value.type, {{"NULL", 4, TbColType::null},
                                                         {"STRING", 3, TbColType::text},
                                                         {"8", 1, TbColType::u8},
                                                         {"INT8", 4, TbColType::u8},
                                                         {"16", 2, TbColType::u16},
                                                         {"INT16", 5, TbColType::u16},
                                                         {"32", 2, TbColType::u32},
                                                         {"INT32", 5, TbColType::u32},
                                                         {"64", 2, TbColType::u64},
                                                         {"INT64", 5, TbColType::u64}});
    // Four operands are required. The fifth, the form, may be left out, and the value is then read
    // as plain.
    if (const AdmRc rc = admOperands(cmd, 4,
                                     {aNumber(place.page, 0, UINT32_MAX), aNumber(place.record, 0, UINT32_MAX),
                                      aNumber(field, 0, UINT32_MAX), aText(value.text, tbMaxTextBytes), aForm},
                                     {{"TYPE", aType, ADM_INV_ARG_VALUE}}))
        return rc;
    if (const AdmRc rc = admit(cmd, "TABLE ROW WILL BE MODIFIED")) return rc;
    if (const AdmRc rc = find(cmd, place)) return rc;
    return admChange(cmd, [&](AdmChange& change) { return setField(cmd, change, place, field, value); });
}

static const AdmCommands commands{
    {"SETRAWNODE", setRawNode}, {"SETRECORD", setRecord}, {"DELRECORD", deleteRecord}, {"ADDRECORD", addRecord}};
