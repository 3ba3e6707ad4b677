// The two encodings of column values.
#include "db/tbcol_private.h"

#include <cstdio>
#include <cstdlib>

#include "kernel/check.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "output/outmsg.h"
#include "output/trace.h"

using namespace tbcol;

// Turns column values into bytes and back in the compact encoding and the network encoding, and
// formats keys as text. Both decoders first cut a Column from the front of the input, which names
// its kind, value bytes and total size, and share decodeColumn for all but the numbers of the
// network encoding. The encoders write one column after another into what is left of the output.
// Decoded texts are copied into the caller's buffer, whose unused rest travels by reference as
// `room`, so the results are valid only as long as that buffer.
Column tbcol::firstUnusualColumn(std::span<const std::byte> in)
{
    const unsigned head = valueOf(in[0]), subtype = in.size() > 1 ? valueOf(in[1]) : 0;
    // A long text of 126 bytes or fewer counts as damaged, so that a text has only one valid
    // encoding.
    if (head == longText && in.size() > 2 && le16(&in[1]) > longestShortText)
        return takeColumn(Kind::text, in, 3, le16(&in[1]));
    if (head == extended && subtype == realNumber) return takeColumn(Kind::real, in, 2, 8);
    // The mask drops the sign bit and the three length bits: 2F & 87 is 07, a negative decimal of
    // 2 bytes.
    if ((head & 0x87) == extended && subtype == packedDecimal) {
        if (head >> 4) return takeColumn(Kind::decimal, in, 2, head >> 4);
        if (in.size() > 2 && valueOf(in[2])) return takeColumn(Kind::decimal, in, 3, valueOf(in[2]));
    }
    // A damaged column takes all remaining input, so a loop that skips it by its size comes to an
    // end.
    return {Kind::damaged, head, in, in.size()};
}

// Columns missing at the end have size 0 and add nothing, so the result can cover fewer columns
// than asked for.
int tbEncodedLen(std::span<const std::byte> encoded, int columns)
{
    std::size_t length = 0;
    for (int column = 0; column < columns; column++) {
        const Column next = firstColumn(encoded.subspan(length));
        if (next.kind == Kind::damaged) return -1;
        length += next.size;
    }
    return static_cast<int>(length);
}

// An empty row is valid and has 0 columns. Markers are refused because they belong to search
// bounds, not to stored values. The limit is tested before a column is counted, so 50 columns pass
// and a 51st gives -1.
int tbCheckEncodedRow(std::span<const std::byte> encoded)
{
    int columns = 0;
    for (; !encoded.empty(); columns++) {
        const Column next = firstColumn(encoded);
        if (next.kind == Kind::damaged || isMarker(next) || columns == tbMaxColumns) return -1;
        encoded = encoded.subspan(next.size);
    }
    return columns;
}

int tbSetHighKey(std::span<std::byte> out, int columns)
{
    if (columns < 1) return 0;
    if (out.size() < static_cast<std::size_t>(columns)) return -1;
    std::fill_n(out.begin(), columns, static_cast<std::byte>(TbColType::high));
    return columns;
}

// The encoders of a single column return its length, or 0 when it does not fit or cannot be encoded.

static std::size_t encodeSigned(unsigned type, std::int64_t value, std::size_t width, std::span<std::byte> out)
{
    if (out.size() < 1 + width) return 0;
    std::size_t size = 0;
    for (std::int64_t rest = std::abs(value); rest; rest >>= 8) out[1 + size++] = static_cast<std::byte>(rest);
    out[0] = static_cast<std::byte>(type | (value < 0 ? negative : 0) | size << 4);
    return 1 + size;
}

// Needs room for the longest form, 9 bytes, even for a small value. 0x100000005 is written as 54
// 01 05 00 00 00: the upper half without leading zeros, then the whole lower half.
static std::size_t encode64(std::uint64_t value, std::span<std::byte> out)
{
    if (out.size() < 9) return 0;
    const std::uint64_t upper = value >> 32;
    std::size_t size = 0;
    // Zero still gets one byte, since a length of 0 in the first byte stands for 8.
    for (std::uint64_t rest = upper ? upper : value; rest || !size; rest >>= 8)
        out[1 + size++] = static_cast<std::byte>(rest);
    if (upper) {
        putLe32(&out[1 + size], static_cast<std::uint32_t>(value));
        size += 4;
    }
    out[0] = static_cast<std::byte>(4 | (size % 8) << 4);
    return 1 + size;
}

static std::size_t encodeReal(double value, std::span<std::byte> out)
{
    if (out.size() < 10) return 0;
    out[0] = std::byte{extended};
    out[1] = std::byte{realNumber};
    putLe64(&out[2], std::bit_cast<std::uint64_t>(value));
    return 10;
}

// Moves the sign from the last half byte to the first byte, so that the value holds digits only.
// The packed bytes 12 3D become 2F 02 12 30. From 8 bytes on, the length no longer fits into three
// bits and takes a byte of its own.
static std::size_t encodeDecimal(std::string_view packed, std::span<std::byte> out)
{
    const std::size_t size = packed.size(), start = size <= 7 ? 2 : 3;
    if (size == 0 || size > 255 || out.size() < start + size) return 0;
    const unsigned last = static_cast<unsigned char>(packed.back());
    out[0] = static_cast<std::byte>(extended | ((last & 0x0F) == 0x0D ? negative : 0) | (size <= 7 ? size << 4 : 0));
    out[1] = std::byte{packedDecimal};
    if (start == 3) out[2] = static_cast<std::byte>(size);
    std::memcpy(&out[start], packed.data(), size);
    out[start + size - 1] = static_cast<std::byte>(last & 0xF0);
    return start + size;
}

// Only a text above the limit is reported; a lack of room is left to the caller, who sees the 0. A
// text of 126 bytes still has the one-byte start FE, one of 127 begins with FF 7F 00.
static std::size_t encodeText(std::string_view text, std::span<std::byte> out)
{
    const std::size_t size = text.size(), start = size <= longestShortText ? 1 : 3;
    if (size > longestText) outDiagf(HERE, "A text of %zu bytes is too long for a column.~", size);
    if (size > longestText || out.size() < start + size) return 0;
    out[0] = static_cast<std::byte>(start == 1 ? shortText + size : longText);
    if (start == 3) putLe16(&out[1], static_cast<std::uint16_t>(size));
    std::copy_n(text.data(), size, reinterpret_cast<char*>(&out[0]) + start);
    return start + size;
}

// Numbers of 16 and 32 bits are taken as signed here, which gives them their sort order: a u16 of
// 0xFFFF is stored as -1. Those of 8 and 64 bits stay unsigned. Markers end in the default and are
// refused.
static std::size_t encodeColumn(const TbColValue& column, std::span<std::byte> out)
{
    switch (column.type()) {
    case TbColType::null:
        return encodeSigned(0, 0, 0, out);
    case TbColType::u8:
        return encodeSigned(1, static_cast<std::uint8_t>(column.number()), 1, out);
    case TbColType::u16:
        return encodeSigned(2, static_cast<std::int16_t>(column.number()), 2, out);
    case TbColType::u32:
        return encodeSigned(3, static_cast<std::int32_t>(column.number()), 4, out);
    case TbColType::u64:
        return encode64(column.number(), out);
    case TbColType::real:
        return encodeReal(column.real(), out);
    case TbColType::decimal:
        return encodeDecimal(column.text(), out);
    case TbColType::text:
        return encodeText(column.text(), out);
    default:
        return 0;
    }
}

// After -1 the output may already hold the columns before the one that failed.
int tbEncodeCols(std::span<const TbColValue> columns, std::span<std::byte> out)
{
    std::size_t length = 0;
    for (const TbColValue& column : columns) {
        const std::size_t size = encodeColumn(column, out.subspan(length));
        if (size == 0) return -1;
        length += size;
    }
    return static_cast<int>(length);
}

// Copies the bytes to the start of `room` and moves `room` behind them. Without enough room
// nothing is changed.
static bool keepText(std::span<const std::byte> from, std::span<char>& room, std::string_view& text)
{
    if (from.size() > room.size()) return false;
    std::copy_n(reinterpret_cast<const char*>(from.data()), from.size(), room.data());
    text = {room.data(), from.size()};
    room = room.subspan(from.size());
    return true;
}

// The cast cuts a number to its width, which also restores negative ones: -1 arrives as 64 one
// bits and becomes 0xFFFF as a u16.
static TbColValue numberColumn(unsigned type, std::uint64_t value)
{
    switch (static_cast<TbColType>(type)) {
    case TbColType::u8:
        return static_cast<std::uint8_t>(value);
    case TbColType::u16:
        return static_cast<std::uint16_t>(value);
    case TbColType::u32:
        return static_cast<std::uint32_t>(value);
    default:
        return value;
    }
}

static bool decodeText(const Column& column, std::span<char>& room, TbColValue& result)
{
    std::string_view text;
    if (!keepText(column.value, room, text)) return false;
    result = text;
    return true;
}

// Undoes encodeDecimal by putting the sign back into the empty last half byte.
static bool decodeDecimal(const Column& column, std::span<char>& room, TbColValue& result)
{
    std::string_view packed;
    if (!keepText(column.value, room, packed)) return false;
    // keepText has moved `room` on, so index -1 is the last byte of the copy. This needs a decimal
    // of at least one byte, which firstUnusualColumn ensures.
    room.data()[-1] |= isNegative(column) ? 0x0D : 0x0C;
    result = TbColValue::decimal(packed);
    return true;
}

static bool decodeColumn(const Column& column, std::span<char>& room, TbColValue& result)
{
    switch (column.kind) {
    case Kind::text:
        return decodeText(column, room, result);
    case Kind::decimal:
        return decodeDecimal(column, room, result);
    case Kind::number:
        result = numberColumn(column.head & 7, isNegative(column) ? -magnitude(column) : magnitude(column));
        break;
    case Kind::real:
        result = TbColValue::real(realValue(column));
        break;
    case Kind::null:
        result = nullptr;
        break;
    case Kind::high:
        result = TbColValue::highMarker();
        break;
    case Kind::low:
        result = TbColValue::lowMarker();
        break;
    case Kind::damaged:
        return false;
    }
    return true;
}

// Bit 0 of `wanted` stands for the first column. With 5, the first and third are decoded, the
// second is null but still parsed to find its end, and the rest become null without a look at the
// input.
int tbDecodeCols(std::span<const std::byte> in, std::span<TbColValue> columns, std::span<char> texts,
                 std::uint64_t wanted)
{
    std::span<char> room = texts;
    for (TbColValue& column : columns) {
        column = nullptr;
        if (!wanted) continue;
        const Column next = firstColumn(in);
        if (wanted & 1 ? !decodeColumn(next, room, column) : next.kind == Kind::damaged) return -1;
        wanted >>= 1;
        in = in.subspan(next.size);
    }
    // Input may be left over only if no wanted bit remains. With tbAllColumns and fewer than 64
    // columns some bits do remain, so the row must then end with the last column.
    return !wanted || in.empty() ? static_cast<int>(texts.size() - room.size()) : -1;
}

// The network encoding of a column: its type in 1 byte, then a number, or a text's length in 2 bytes and the text.

static std::size_t numberWidth(unsigned type) { return type >= 1 && type <= 4 ? std::size_t{1} << (type - 1) : 0; }

static std::size_t sendText(std::string_view text, std::span<std::byte> out)
{
    if (text.size() > tbMaxTextBytes || out.size() < 3 + text.size()) return 0;
    out[0] = static_cast<std::byte>(TbColType::text);
    putBe16(&out[1], static_cast<std::uint16_t>(text.size()));
    std::copy_n(text.data(), text.size(), reinterpret_cast<char*>(&out[0]) + 3);
    return 3 + text.size();
}

// Numbers have their full width, the highest byte first: a u32 of 42 is sent as 03 00 00 00 2A. A
// null is its type byte alone. Types above u64 other than text give 0.
static std::size_t sendColumn(const TbColValue& column, std::span<std::byte> out)
{
    if (column.type() == TbColType::text) return sendText(column.text(), out);
    const unsigned type = static_cast<unsigned>(column.type());
    const std::size_t width = numberWidth(type);
    if (type > static_cast<unsigned>(TbColType::u64) || out.size() < 1 + width) return 0;
    out[0] = static_cast<std::byte>(type);
    for (std::size_t i = 0; i < width; i++) out[width - i] = static_cast<std::byte>(column.number() >> 8 * i);
    return 1 + width;
}

int tbNetEncodeCols(std::span<const TbColValue> columns, std::span<std::byte> out)
{
    std::size_t length = 0;
    for (const TbColValue& column : columns) {
        // Real and decimal columns have no network encoding, so callers must not pass them.
        KORB_CHECK(column.type() != TbColType::real && column.type() != TbColType::decimal, "TBCOL949");
        const std::size_t size = sendColumn(column, out.subspan(length));
        if (size == 0) {
            TRACE(TBCOL, "tbNetEncodeCols: column %zu of type %d with %zu bytes of text cannot be sent, %zu bytes left",
                  static_cast<std::size_t>(&column - columns.data()), static_cast<int>(column.type()),
                  column.text().size(), out.size() - length);
            return -1;
        }
        length += size;
    }
    return static_cast<int>(length);
}

// Fills `head` with the type byte, not with a first byte of the compact encoding. Empty input
// gives a null of size 0, so columns missing at the end are accepted.
static Column firstSentColumn(std::span<const std::byte> in)
{
    if (in.empty()) return {Kind::null, 0, in, 0};
    const unsigned type = valueOf(in[0]);
    switch (static_cast<TbColType>(type)) {
    case TbColType::null:
        return takeColumn(Kind::null, in, 1, 0);
    case TbColType::high:
        return takeColumn(Kind::high, in, 1, 0);
    case TbColType::low:
        return takeColumn(Kind::low, in, 1, 0);
    case TbColType::text:
        if (in.size() > 2) return takeColumn(Kind::text, in, 3, be16(&in[1]));
        break;
    default:
        if (numberWidth(type)) return takeColumn(Kind::number, in, 1, numberWidth(type));
    }
    return {Kind::damaged, type, in, in.size()};
}

static std::uint64_t bigNumber(std::span<const std::byte> bytes)
{
    std::uint64_t number = 0;
    for (const std::byte byte : bytes) number = number << 8 | valueOf(byte);
    return number;
}

int tbNetDecodeCols(std::span<const std::byte> in, std::span<TbColValue> columns, std::span<char> texts)
{
    std::span<char> room = texts;
    for (TbColValue& column : columns) {
        const Column next = firstSentColumn(in);
        // Numbers cannot go through decodeColumn, which expects a sign bit in `head` and the
        // lowest byte first.
        if (next.kind == Kind::number) {
            column = numberColumn(next.head, bigNumber(next.value));
        } else if (!decodeColumn(next, room, column)) {
            TRACE(TBCOL, "tbNetDecodeCols: a column of type %u is damaged, or %zu bytes are too few for its text",
                  next.head, room.size());
            return -1;
        }
        in = in.subspan(next.size);
    }
    // Bytes after the last requested column make the whole input invalid.
    return in.empty() ? static_cast<int>(texts.size() - room.size()) : -1;
}

// Gives a default Date unless the text has exactly the size of one. The bytes are copied because a
// text need not be aligned for a Date.
Date TbColValue::date() const
{
    Date result;
    if (text().size() == sizeof result) std::memcpy(&result, bytes, sizeof result);
    return result;
}

// Dumps only as many bytes as the type is wide, the lowest first within each half. The 64-bit
// number 0x100000005 gives the bytes 01 00 00 00 05 00 00 00.
static std::string numberBytes(const TbColValue& column)
{
    std::byte bytes[8];
    const std::uint64_t number = column.number();
    const bool is64 = column.type() == TbColType::u64; // shown with the upper half first
    putLe64(bytes, is64 ? number >> 32 | number << 32 : number);
    return hexDump({bytes, numberWidth(static_cast<unsigned>(column.type()))}, dumpHex);
}

static std::string formatReal(double value) { return strFormat("%#010.4E", value); }

static std::string formatColumn(const Column& column, HexDumpMode textMode)
{
    // Large enough for the longest decimal, whose length is one byte, so decodeColumn cannot run
    // out of room below.
    char digits[255];
    std::span<char> room(digits);
    TbColValue value;
    switch (column.kind) {
    case Kind::null:
        return "Null";
    case Kind::high:
        return "+Infinite";
    case Kind::low:
        return "-Infinite";
    case Kind::text:
        return column.value.empty() ? "<empty string>" : hexDump(column.value, textMode);
    case Kind::real:
        return formatReal(realValue(column));
    case Kind::damaged:
        return "damaged: " + hexDump(column.value, dumpHex);
    default:
        (void)decodeColumn(column, room, value);
        // A decimal has at least one byte, so an empty text means a number.
        return value.text().empty() ? numberBytes(value) : strToHex(value.text());
    }
}

// Damaged keys can be formatted too: the damaged column shows all remaining bytes and ends the
// loop.
std::string tbFormatKey(std::span<const std::byte> key, HexDumpMode textMode)
{
    if (key.empty()) return "(Zero length key)";
    std::string text;
    while (!key.empty()) {
        const Column next = firstColumn(key);
        text += "(" + formatColumn(next, textMode) + ")";
        key = key.subspan(next.size);
    }
    return text;
}
