#include "db/tbcol.h"

#include <cmath>
#include <limits>
#include <random>

#include "kernel/check.h"

using namespace std::string_view_literals;

using Bytes = std::vector<std::byte>;
using Row = std::vector<TbColValue>;

static Bytes encode(const Row& row)
{
    Bytes bytes(70000);
    const int length = tbEncodeCols(row, bytes);
    EXPECT_GE(length, 0);
    return {bytes.begin(), bytes.begin() + std::max(length, 0)};
}

static std::string hex(const Bytes& bytes) { return hexDump(bytes, dumpHex); }

static std::string sent(const Row& row)
{
    Bytes bytes(3000);
    const int length = tbNetEncodeCols(row, bytes);
    return length < 0 ? "refused" : hexDump({bytes.data(), static_cast<std::size_t>(length)}, dumpHex);
}

static int compare(const Row& a, const Row& b)
{
    return tbCompareKeys(encode(a), encode(b), static_cast<int>(a.size()));
}

static std::uint16_t u16(int value) { return static_cast<std::uint16_t>(value); }
static std::uint32_t u32(int value) { return static_cast<std::uint32_t>(value); }
static constexpr std::uint64_t operator""_u64(unsigned long long value) { return value; }

static void expectSame(const TbColValue& a, const TbColValue& b)
{
    EXPECT_EQ(a.type(), b.type());
    EXPECT_EQ(a.number(), b.number());
    EXPECT_EQ(a.text(), b.text());
    EXPECT_EQ(a.real(), b.real());
}

// One encoding is stored, the other one is sent. Neither may ever change.
TEST(ColumnValues, TheBytesAreFixed)
{
    const std::string text126(126, 'a'), text127(127, 'a'), text1951(1951, 'a');
    const auto hexOf = [](const std::string& text) { return hexDump(std::as_bytes(std::span(text)), dumpHex); };
    const Date date{126, 3, 25, 23, 5, 9};
    const std::tuple<TbColValue, std::string, std::string> cases[] = {
        {nullptr, "00", "00"},
        {std::uint8_t{0}, "01", "0100"},
        {std::uint8_t{200}, "11C8", "01C8"},
        {u16(-2), "1A02", "02FFFE"},
        {u16(-32768), "2A0080", "028000"},
        {u32(0), "03", "0300000000"},
        {u32(255), "13FF", "03000000FF"},
        {u32(-1), "1B01", "03FFFFFFFF"},
        {u32(std::numeric_limits<int>::min()), "4B00000080", "0380000000"},
        {0_u64, "1400", "040000000000000000"},
        {0x100000000_u64, "540100000000", "040000000100000000"},
        {0x0102030405060708_u64, "040403020108070605", "040102030405060708"},
        {"", "80", "800000"},
        {"Korb", "844B6F7262", "8000044B6F7262"},
        {text126, "FE" + hexOf(text126), "80007E" + hexOf(text126)},
        {text127, "FF7F00" + hexOf(text127), "80007F" + hexOf(text127)},
        {text1951, "FF9F07" + hexOf(text1951), "refused"},
        {date, "867E0319170509", "8000067E0319170509"},
    };
    for (const auto& [value, stored, onWire] : cases) {
        EXPECT_EQ(hex(encode({value})), stored);
        EXPECT_EQ(sent({value}), onWire);
    }
    EXPECT_EQ(hex(encode({TbColValue::real(1)})), "0701000000000000F03F");
    EXPECT_EQ(hex(encode({TbColValue::decimal("\x12\x5D"sv)})), "2F021250");
    EXPECT_EQ(hex(encode({TbColValue::decimal("\1\2\3\4\5\6\7\x8C"sv)})), "0702080102030405060780");
    EXPECT_EQ(TbColValue(date).date(), date);
    EXPECT_EQ(TbColValue("no date").date(), noDate);
}

// Values of each type, in ascending order.
static const std::vector<Row>& samples()
{
    static const std::string longText = std::string(200, 'x'), longerText = longText + "a", otherText = longText + "b";
    static const std::vector<Row> result{
        {nullptr, std::uint8_t{0}, std::uint8_t{1}, std::uint8_t{255}},
        {nullptr, u16(-32768), u16(-256), u16(-255), u16(-1), u16(0), u16(1), u16(256), u16(32767)},
        {nullptr, u32(std::numeric_limits<int>::min()), u32(-65536), u32(-65535), u32(-3), u32(0), u32(7), u32(255),
         u32(256), u32(511), u32(65536), u32(std::numeric_limits<int>::max())},
        {nullptr, 0_u64, 1_u64, 256_u64, 0xFFFFFFFF_u64, 0x100000000_u64, 0x1FFFFFFFF_u64, 0x200000000_u64,
         0x0100000000000001_u64, 0xFFFFFFFFFFFFFFFF_u64},
        {nullptr, "", "a", "aaa", "aab", "b", "bbbbbbbb", "bbbbbbbba", "bbbbbbbbab", "bbbbbbbbb", "c\x7F", "c\x80",
         longText, longerText, otherText, "\xFF"},
        {nullptr, TbColValue::real(-std::numeric_limits<double>::infinity()), TbColValue::real(-2.5),
         TbColValue::real(0), TbColValue::real(1e-9), TbColValue::real(3), TbColValue::real(NAN)},
        {nullptr, TbColValue::decimal("\x01\x00\x5D"sv), TbColValue::decimal("\x5D"sv), TbColValue::decimal("\x3D"sv),
         TbColValue::decimal("\x0C"sv), TbColValue::decimal("\0\0\0\0\0\0\0\x2C"sv), TbColValue::decimal("\x3C"sv),
         TbColValue::decimal("\x01\x0C"sv)}};
    return result;
}

TEST(ColumnValues, EachTypeHasItsOrder)
{
    for (const Row& values : samples())
        for (std::size_t i = 0; i < values.size(); i++)
            for (std::size_t j = 0; j < values.size(); j++)
                EXPECT_EQ(compare({values[i]}, {values[j]}), (i > j) - (i < j)) << i << " " << j;
}

// Rows with random types and values. The places of the values among the samples tell the expected order.
TEST(ColumnValues, RandomRowsComeBackAndKeepTheirOrder)
{
    const unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    for (int round = 0; round < 20000; round++) {
        const std::size_t columns = 1 + random() % 6;
        Row a, b;
        int expected = 0;
        for (std::size_t column = 0; column < columns; column++) {
            const Row& values = samples()[random() % samples().size()];
            const std::size_t i = random() % values.size(), j = random() % 3 ? i : random() % values.size();
            a.push_back(values[i]);
            b.push_back(values[j]);
            if (expected == 0) expected = (i > j) - (i < j);
        }
        const Bytes left = encode(a), right = encode(b);
        ASSERT_EQ(tbCompareKeys(left, right, static_cast<int>(columns)), expected)
            << tbFormatKey(left, dumpHex) << " " << tbFormatKey(right, dumpHex);

        char texts[tbMaxTextBytes];
        Row decoded(columns + 1, "old");
        std::size_t textBytes = 0;
        for (const TbColValue& value : a) textBytes += value.text().size();
        ASSERT_EQ(tbDecodeCols(left, decoded, texts), textBytes);
        EXPECT_TRUE(decoded.back().isNull());
        for (std::size_t column = 0; column < columns; column++)
            if (!std::isnan(a[column].real())) expectSame(decoded[column], a[column]);
        EXPECT_EQ(tbDecodeCols(left, std::span(decoded).first(columns - 1), texts), -1);
        const std::uint64_t wanted = random() % 64;
        ASSERT_GE(tbDecodeCols(left, decoded, texts, wanted), 0);
        for (std::size_t column = 0; column < columns; column++)
            if (!std::isnan(a[column].real()))
                expectSame(decoded[column], wanted >> column & 1 ? a[column] : TbColValue());
        EXPECT_EQ(tbCheckEncodedRow(left), columns);
        EXPECT_EQ(tbEncodedLen(left, static_cast<int>(columns)), left.size());
    }
}

TEST(ColumnValues, RowsComeBackFromTheNetwork)
{
    const Row row{std::uint8_t{7}, u16(-2), u32(-3), 0x0102030405060708_u64, nullptr, "", "name"};
    Bytes bytes(100);
    bytes.resize(tbNetEncodeCols(row, bytes));
    char texts[4];
    Row decoded(8, "old");
    ASSERT_EQ(tbNetDecodeCols(bytes, decoded, texts), 4);
    for (std::size_t column = 0; column < row.size(); column++) expectSame(decoded[column], row[column]);
    EXPECT_TRUE(decoded[7].isNull());

    EXPECT_EQ(tbNetDecodeCols(bytes, decoded, std::span(texts).first(3)), -1);
    EXPECT_EQ(tbNetDecodeCols(bytes, std::span(decoded).first(6), texts), -1);
    const Bytes markers{std::byte{5}, std::byte{6}};
    ASSERT_EQ(tbNetDecodeCols(markers, std::span(decoded).first(2), texts), 0);
    EXPECT_EQ(decoded[0].type(), TbColType::high);
    EXPECT_EQ(decoded[1].type(), TbColType::low);
    EXPECT_EQ(sent({TbColValue::highMarker()}), "refused");
    EXPECT_THROW(sent({TbColValue::real(1)}), LogicError);
}

TEST(ColumnValues, MarkersBoundTheOpenColumns)
{
    const Bytes key = encode({u32(5), "name"});
    Bytes high = encode({u32(5)}), low = high;
    high.resize(high.size() + 2);
    low.resize(low.size() + 2);
    ASSERT_EQ(tbSetHighKey(std::span(high).last(2), 2), 2);
    std::fill_n(low.end() - 2, 2, static_cast<std::byte>(TbColType::low));
    EXPECT_EQ(tbSetHighKey(high, 0), 0);
    EXPECT_EQ(tbSetHighKey(std::span(high).last(1), 2), -1);
    EXPECT_EQ(tbCompareKeys(high, key, 3), 1);
    EXPECT_EQ(tbCompareKeys(key, high, 3), -1);
    EXPECT_EQ(tbCompareKeys(low, encode({u32(5), nullptr}), 3), -1);
    EXPECT_EQ(tbCompareKeys(low, high, 3), -1);
    const Bytes longer{high[0], high[1], high[2], std::byte{0x81}, std::byte{'a'}};
    EXPECT_EQ(tbCompareKeys(high, longer, 3), 0); // what follows a marker does not count
    EXPECT_EQ(tbCompareKeys(high, encode({u32(6)}), 3), -1);
    EXPECT_EQ(tbCheckEncodedRow(high), -1);
}

TEST(ColumnValues, NothingIsWrittenWithoutRoom)
{
    const std::string text(130, 'a');
    const Row row{nullptr, std::uint8_t{1},     u16(2),
                  u32(3),  0x400000000_u64,     "text",
                  text,    TbColValue::real(1), TbColValue::decimal("\x1C"sv)};
    const std::size_t length = encode(row).size();
    for (std::size_t size = 0; size < length; size++) {
        Bytes out(size);
        EXPECT_EQ(tbEncodeCols(row, out), -1);
    }
    const Row sendable(row.begin(), row.begin() + 7);
    for (std::size_t size = 0; size < 1 + 2 + 3 + 5 + 9 + 7 + 133; size++) {
        Bytes out(size);
        EXPECT_EQ(tbNetEncodeCols(sendable, out), -1);
    }
    Bytes out(70000);
    EXPECT_EQ(tbEncodeCols(Row{"", TbColValue::decimal(""sv)}, out), -1);
    const std::string tooLong(32768, 'a');
    EXPECT_EQ(tbEncodeCols(Row{tooLong}, out), -1);
}

TEST(ColumnValues, StoredRowsHaveLimits)
{
    EXPECT_EQ(tbCheckEncodedRow({}), 0);
    EXPECT_EQ(tbCheckEncodedRow(encode(Row(50))), 50);
    EXPECT_EQ(tbCheckEncodedRow(encode(Row(51))), -1);
}

// Damaged pages, log records and verbs must not crash the server.
TEST(ColumnValues, AnyBytesGiveAnAnswer)
{
    const unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const auto damaged = [&] {
        Row row;
        for (int column = 0; column < 4; column++) {
            const Row& values = samples()[random() % samples().size()];
            row.push_back(values[random() % values.size()]);
        }
        Bytes bytes = encode(row);
        bytes.resize(random() % (bytes.size() + 1));
        for (std::size_t changes = random() % 4; changes > 0 && !bytes.empty(); changes--)
            bytes[random() % std::min<std::size_t>(bytes.size(), 12)] = static_cast<std::byte>(random());
        return Bytes(bytes.begin(), bytes.end()); // without spare room, so that a sanitizer sees reads beyond the end
    };
    int refused = 0;
    for (int round = 0; round < 50000; round++) {
        const Bytes a = damaged(), b = damaged();
        ASSERT_EQ(tbCompareKeys(a, b, 5), -tbCompareKeys(b, a, 5)) << hex(a) << " " << hex(b);
        ASSERT_EQ(tbCompareKeys(a, a, 5), 0);
        std::vector<char> texts(random() % 300);
        Row row(1 + random() % 6);
        const int stored = tbDecodeCols(a, row, texts), received = tbNetDecodeCols(b, row, texts);
        ASSERT_LE(std::max(stored, received), static_cast<int>(texts.size()));
        const int length = tbEncodedLen(a, 3);
        ASSERT_LE(length, static_cast<int>(a.size()));
        if (tbCheckEncodedRow(a) < 0) refused++;
        EXPECT_FALSE(tbFormatKey(a, dumpCharacters).empty());
    }
    EXPECT_GT(refused, 1000);
}

TEST(ColumnValues, KeysAreShownToPeople)
{
    const Bytes key = encode({std::uint8_t{7}, u16(-2), u32(42), 0x100000002_u64, nullptr, "", "a\1",
                              TbColValue::real(-1.5), TbColValue::decimal("\x12\x5D"sv)});
    EXPECT_EQ(tbFormatKey(key, dumpCharacters), "(07)(FEFF)(2A000000)(0100000002000000)(Null)(<empty string>)(a.)"
                                                "(-1.5000E+00)(125D)");
    const Bytes bound{std::byte{5}, std::byte{6}, std::byte{0x82}, std::byte{'a'}};
    EXPECT_EQ(tbFormatKey(bound, dumpHex), "(+Infinite)(-Infinite)(damaged: 8261)");
    EXPECT_EQ(tbFormatKey({}, dumpHex), "(Zero length key)");
}
