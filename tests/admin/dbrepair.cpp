// The commands that repair the database by hand.
#include "command/rc.h"
#include "db/buf.h"
#include "db/icvolhist.h"
#include "session/smruncommand.h"
#include "support/server.h"

namespace
{
// The fixture commits one row to the volume history and notes the number of the page that holds
// it. The tests change that page through console commands, by row and column number, and read the
// table again with entries() to see the effect. run() keeps the output of the latest command in
// `told`, where a test looks for parts of the answer.
class DbRepair : public testing::Test
{
protected:
    DbRepair()
    {
        commit([](TmTxnDesc* txn) {
            VolHistRow entry;
            entry.time = 1'000'000'000;
            entry.type = VolHistType::exported;
            entry.sequence = 1;
            entry.volume = "one";
            entry.deviceClass = "TAPE";
            EXPECT_EQ(icInsertVolHist(txn, entry), tbOk);
            return admOk;
        });
        TmTxn txn(HERE);
        TbHandle* table;
        TbRow row;
        EXPECT_EQ(tbOpen(txn, volumeHistory.name, table), tbOk);
        EXPECT_EQ(tbSearchBounds(*table, {}), tbOk);
        // The page is known only once the row has been fetched.
        EXPECT_EQ(tbFetchNext(*table, row), tbOk);
        page = std::to_string(table->page());
    }
    int run(const std::string& command, const std::string& administrator = serverConsole)
    {
        told.clear();
        return smExecuteCommand({administrator, command, 200, [this](std::string_view line) { told += line; }});
    }
    static std::vector<VolHistRow> entries()
    {
        TmTxn txn(HERE);
        TbRc rc;
        std::vector<VolHistRow> all;
        for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) all.push_back(entry);
        EXPECT_EQ(rc, tbOk);
        return all;
    }

    TestServer server;
    std::string page, told;
};
} // namespace

TEST_F(DbRepair, ChangesAddsAndDeletesRows)
{
    server.addSystemAdmin("JOE", "joes");
    // Even a system administrator is told that there is no such command; only the console reaches
    // it.
    EXPECT_EQ(run("DELRECORD " + page + " 0", "JOE"), RC_SYNTAX);
    EXPECT_NE(told.find("There is no command"), told.npos) << told;
    EXPECT_EQ(run("DELRECORD 2 0"), RC_SYNTAX) << "the directory";
    EXPECT_EQ(run("DELRECORD " + page + " 7"), RC_SYNTAX);

    // The cases build on each other. "two" is 74 77 6f, which the next case replaces in
    // hexadecimal, and -2 shows up as FFFFFFFE before FF replaces it. Three digits are no whole
    // bytes and change nothing. A column that is NULL needs TYPE. An empty answer matches
    // anything, so there only the code counts.
    const struct {
        const char* change;
        int rc;
        const char* answer;
    } cases[] = {
        {"7 two", RC_OK, "String value (one) changed to (two)"},
        {"7 74C3A4 HEX", RC_OK, "String value (74776f) changed to (74c3a4)"},
        {"7 74C HEX", RC_SYNTAX, "no changes made"},
        {"7 two", RC_OK, ""},
        {"5 -2", RC_OK, "Int32 value (1) changed to (-2)"},
        {"5 FF HEX", RC_OK, "Int32 value (xFFFFFFFE) changed to (xFF)"},
        {"5 1 TYPE=INT16", RC_SYNTAX, "colType = 3, valType = 2"},
        {"5 1/2/2003 DATE", RC_SYNTAX, "must be of type string"},
        {"10 safe", RC_SYNTAX, "Unable to set NULL column"},
        {"10 safe TYPE=STRING", RC_OK, "changed to (safe)"},
        {"11 2/29/2004 DATE TYPE=STRING", RC_OK, "changed to (2004.2.29)"},
        {"99 1", RC_SYNTAX, "exceeds maximum"},
    };
    for (const auto& [change, rc, answer] : cases) {
        EXPECT_EQ(run("SETRECORD " + page + " 0 " + change), rc) << change << told;
        EXPECT_NE(told.find(answer), told.npos) << change << told;
    }
    std::vector<VolHistRow> all = entries();
    ASSERT_EQ(all.size(), 1u);
    EXPECT_EQ(all[0].volume, "two");
    // Left by the last change of column 5 that succeeded; the later ones were refused.
    EXPECT_EQ(all[0].sequence, 0xFFu);
    EXPECT_EQ(all[0].location, "safe");
    EXPECT_EQ(all[0].mediaDate->fullYear(), 2004);

    EXPECT_EQ(run("ADDRECORD Seq.Volume.History"), RC_OK) << told;
    EXPECT_EQ(entries().size(), 2u);
    // Row 0 both times, since the second row moves up when the first is deleted.
    for (int i = 0; i < 2; i++) EXPECT_EQ(run("DELRECORD " + page + " 0"), RC_OK) << told;
    EXPECT_TRUE(entries().empty());
    // The same command worked while the table had a row.
    EXPECT_EQ(run("ADDRECORD Seq.Volume.History"), RC_ERROR);
    EXPECT_EQ(run("ADDRECORD No.Table"), RC_NOTFOUND);
}

TEST_F(DbRepair, ChangesAWordOfAPageOnlyWhereItIsAsExpected)
{
    // The words are a hexadecimal offset, the expected value and the new one. FFE leaves only two
    // bytes before 1000 for a word of four, G is no digit, 0000 is too short, and in the last the
    // page does not hold what is expected.
    for (const char* const words : {" 1000 00000000 00000000", " FFE 00000000 00000000", " G 00000000 00000000",
                                    " 0 00000000 00000000", " 100 0000 00000000", " C00 12345678 00000000"})
        EXPECT_EQ(run("SETRAWNODE " + page + words), RC_SYNTAX) << words << told;
    EXPECT_EQ(run("SETRAWNODE " + page + " C00 00000000 01020304"), RC_OK) << told; // an unused place in the page
    const BufPage changed = bufLatchPage(static_cast<std::uint32_t>(std::stoul(page)), BufMode::shared);
    EXPECT_EQ(be32(changed.data() + 0xC00), 0x01020304u);
}
