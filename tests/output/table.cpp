/*
 * Follows tables from OutputTable, which writes columns and cells to a stream, to formatTable,
 * which reads those bytes and lays them out as lines. bytesOf catches the bytes in a string and
 * Memory hands them on, so the writer can be checked against fixed bytes and the reader fed with
 * cut or changed ones. The last test checks formatWrapText, which needs no table.
 */
#include "output/table.h"

#include "output/tableformat.h"

using namespace std::string_literals;

static constexpr Date date{124, 3, 25, 23, 5, 9};

// Returns the bytes of a table on its stream, without the kind of the record.
static std::string bytesOf(std::span<const Column> columns, const std::function<void(OutputTable&)>& fill,
                           std::string_view title = {})
{
    const OutStream out = outOpenStream("", catchNothing, StreamType::command);
    {
        // The table's scope must end before "behind" is written, or that text would not mark the
        // end of a complete table.
        OutputTable table(out.get(), columns, title);
        fill(table);
    }
    // A table record carries no length, so this text serves as the end mark. The loop reads single
    // bytes until the mark's whole record has arrived.
    outWriteText(out.get(), "behind");
    std::string bytes;
    for (std::byte byte{}; !bytes.ends_with("\1\0\x07"
                                            "behind\n"s) &&
                           outReadStream(*out, {&byte, 1}) == 0;)
        bytes += static_cast<char>(byte);
    outCloseStream(out);
    // Removes the kind byte in front and the ten bytes of the mark: three of header and seven of
    // text.
    return bytes.substr(1, bytes.size() - 11);
}

// A source for formatTable that answers like a stream: 0 when the buffer was filled, 5 when fewer
// bytes are left than asked for. taken shows how far the reader has come.
struct Memory {
    std::string bytes;
    std::size_t taken = 0;
    int operator()(std::span<std::byte> buffer)
    {
        if (buffer.size() > bytes.size() - taken) return 5;
        std::copy_n(std::as_bytes(std::span(bytes)).begin() + static_cast<long>(taken), buffer.size(), buffer.begin());
        taken += buffer.size();
        return 0;
    }
};

static std::string shown(const std::string& bytes, int width)
{
    std::string text;
    EXPECT_EQ(formatTable(Memory{bytes}, width, [&](std::string_view lines) { text += lines; }), 0);
    return text;
}

// Administrative clients decode tables themselves.
TEST(OutputTable, HasItsFixedBytes)
{
    // The head holds the number of columns and the title, then for each column its width,
    // alignment and name. The width 300 is \1\x2c, and names have a length of two bytes in front.
    static constexpr Column columns[] = {{"One", 20}, {"Two", 8, alignRight, 0x102}, {"Three", 300, alignCentre, 7}};
    const auto fill = [](OutputTable& table) {
        // A cell starts with its kind, then the fourth value of its column, 0x102 as \1\2, and
        // then its size. Numbers take four bytes, so -2 is \xff\xff\xff\xfe.
        table.row("text", 5u, -2);
        table.row(date, Cell::dateOnly(date), Cell());
        // An empty cell, no date and the forever date all become the same kind, \xfd, without
        // content.
        table.row(Cell(), noDate, foreverDate);
        // The cells of a list stand between a cell of kind 0 and one of kind \xfe. 4,000,000,000
        // still fits four unsigned bytes, but 5,000,000,000 does not and is sent as grouped text.
        table.row(Cell::list({Cell(1.25, 2), "MB"}), 4'000'000'000ul, 5'000'000'000l);
    };
    EXPECT_EQ(bytesOf(columns, fill, "Title"), "\0\3\0\5Title"
                                               "\0\x14\1\0\3One"
                                               "\0\x08\2\0\3Two"
                                               "\1\x2c\3\0\5Three"
                                               "\1\0\0\0\0\4text"
                                               "\2\1\2\0\0\4\0\0\0\5"
                                               "\3\0\7\0\0\4\xff\xff\xff\xfe"
                                               "\x0c\0\0\0\0\7\x07\xe8\x03\x19\x17\x05\x09"
                                               "\x0a\1\2\0\0\4\x07\xe8\x03\x19"
                                               "\xfd\0\7\0\0\0"
                                               "\xfd\0\0\0\0\0"
                                               "\xfd\1\2\0\0\0"
                                               "\xfd\0\7\0\0\0"
                                               "\0\0\0\0\0\0"
                                               "\1\0\0\0\0\4"
                                               "1.25"
                                               "\1\0\0\0\0\2MB"
                                               "\xfe\0\0\0\0\0"
                                               "\2\1\2\0\0\4\xee\x6b\x28\0"
                                               "\1\0\7\0\0\x0d"
                                               "5,000,000,000"
                                               "\xff\0\0\0\0\0"s);
}

TEST(OutputTable, IsShownInColumnsOrAsAList)
{
    // Headings wrap at blanks to fit their columns, but a single word is not broken: "Domains"
    // widens its column from 4 to 7.
    static constexpr Column columns[] = {
        {"Node Name", 12}, {"Days Since Last Access", 8, alignRight}, {"Domains", 4}, {"Seen", 10}};
    const std::string bytes = bytesOf(columns, [](OutputTable& table) {
        // The Ä takes two bytes but one place on the screen, so padding must count characters to
        // keep the columns straight.
        table.row("ÄRGER", 1234, Cell::list({"A", "B"}), date);
        // The number needs 13 places in a column of 8. It is shown whole and runs into the free
        // space around it, whereas the long name is broken.
        table.row("A_NODE_WITH_A_LONG_NAME", 1'234'567'890, "", Cell());
        table.row("a few words that wrap", -5, "C", Cell::dateOnly(date));
    });
    EXPECT_EQ(shown(bytes, 80), R"(
                  Days
                 Since
                  Last
Node Name       Access  Domains  Seen
------------  --------  -------  ----------
ÄRGER            1,234  A B      03/25/2024
                                 23:05:09
A_NODE_WITH_ 1,234,567,890
A_LONG_NAME
a few words         -5  C        03/25/2024
that wrap

)");

    // The widths and the gaps between them come to 30 + 2 + 8 + 2 + 20 = 62, too much for 50, so
    // each row becomes a list. The longest heading and ": " take 24 places, which leaves 26 for
    // the values.
    static constexpr Column wide[] = {{"Node Name", 30}, {"Days Since Last Access", 8, alignRight}, {"Domains", 20}};
    EXPECT_EQ(shown(bytesOf(
                        wide,
                        [](OutputTable& table) {
                            table.row("A_NODE_WITH_A_VERY_LONG_NAME", 1234, "A B C");
                            table.row("OTHER", Cell(), "several words that do not fit");
                        },
                        "Nodes"),
                    50),
              R"(
Nodes

             Node Name: A_NODE_WITH_A_VERY_LONG_NA
                        ME
Days Since Last Access: 1,234
               Domains: A B C

             Node Name: OTHER
Days Since Last Access:
               Domains: several words that do not
                        fit

)");
}

TEST(OutputTable, IsNeverKeptWhole)
{
    static constexpr Column columns[] = {{"Number", 8, alignRight}};
    Memory source{bytesOf(columns, [](OutputTable& table) {
        for (int i = 0; i < 1000; i++) table.row(i);
    })};
    std::size_t rows = 0;
    // The head has 15 bytes and each row 10, so at the nth call the reader may be at most one byte
    // beyond n rows. Reading the table ahead would break this limit.
    const auto show = [&](std::string_view) { EXPECT_LE(source.taken, 16 + 10 * ++rows); };
    // Passed by reference, so that taken is counted in this source and not in a copy.
    EXPECT_EQ(formatTable(std::ref(source), 80, show), 0);
    // One call for the heading and one for each of the 1000 rows.
    EXPECT_EQ(rows, 1001u);
}

// Tables can come from other machines.
TEST(OutputTable, BadBytesEndInAnAnswer)
{
    static constexpr Column columns[] = {{"One", 20}, {"Two", 8, alignRight}};
    const std::string good = bytesOf(columns, [](OutputTable& table) { table.row(date, Cell::list({1, "two"})); });
    const auto ignore = [](std::string_view) {};
    for (std::size_t i = 0; i < good.size(); i++) {
        // The end mark is the last thing in the table, so any shorter piece runs out of bytes and
        // gives the source's 5.
        EXPECT_EQ(formatTable(Memory{good.substr(0, i)}, 80, ignore), 5) << i;
        // Some changes still leave a valid table, so the result is not compared. What counts is
        // that formatTable returns.
        for (const int change : {1, 0x7f, 0xff}) {
            std::string bad = good;
            bad[i] = static_cast<char>(bad[i] ^ change);
            (void)formatTable(Memory{bad}, 80, ignore);
        }
    }
    EXPECT_EQ(formatTable(Memory{"\0\0\0\0\xff\0\0\0\0\0"s}, 80, ignore), -1) << "no columns";
    EXPECT_EQ(formatTable(Memory{"\0\1\0\0\0\1\1\0\0\x20\0\0\0\0\0"s}, 80, ignore), -1) << "an unknown kind of value";
}

TEST(OutputTable, LongTextsContinueOnMarkedLines)
{
    // Lines that continue a wrapped one start with "-   ", which leaves 16 of the 20 places. Line
    // breaks of the text itself get no mark, and one at the end adds no empty line. Blanks at a
    // break are dropped, indentation stays, and a word too long for the line is cut. The 20
    // letters ä fit because characters count, not bytes.
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"", {""}},
        {"12345678901234567890", {"12345678901234567890"}},
        {"one\n\n  two\n", {"one", "", "  two"}},
        {"KVQ0001E The volume VOL1 is full.", {"KVQ0001E The volume", "-   VOL1 is full."}},
        {"      a_word_that_is_longer_than_a_line", {"      a_word_that_is", "-   _longer_than_a_l", "-   ine"}},
        {"ääääääääääääääääääää", {"ääääääääääääääääääää"}},
        {"1234567890 234567890   4", {"1234567890 234567890", "-   4"}},
    };
    for (const auto& [text, lines] : cases) EXPECT_EQ(formatWrapText(text, 20), lines) << text;
}
