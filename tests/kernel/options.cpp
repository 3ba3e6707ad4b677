/*
 * Writes option files into a test folder, reads them, and changes single options as a running
 * server would. The values live in the global options and platformOptions, and handlers stay
 * registered after a test, so the fixture replaces the handlers at the start and sets the defaults
 * at the end. A change goes through the range check and the handler, and has to reach the file as
 * well.
 */
#include "kernel/optionchange.h"
#include "kernel/optionfile.h"
#include "kernel/optiontable.h"
#include "kernel/paths.h"
#include "platform/file.h"
#include "support/testfolder.h"

namespace
{
class Options : public testing::Test
{
protected:
    Options()
    {
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/one]\nPath = " + folder.path() + "\n"), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "one");
        // A handler that returns 0 accepts the value. Rows whose field is not a number yield a
        // null pointer here and are passed over.
        for (const OptionRow& row : optTable()) // replaces the handlers of earlier tests
            if (NumberOption* const* const number = std::get_if<NumberOption*>(&row.field))
                optOnChange(**number, [](std::int64_t) { return 0; });
    }
    ~Options() override { optSetDefaults(); }

    // Replaces the whole file, so lines of an earlier call are gone; returns 0 if all lines were
    // accepted and 1 if not.
    int read(const std::string& text)
    {
        EXPECT_EQ(fileReplace(optFileName(), text), 0);
        return optReadFile(optFileName());
    }
    const TestFolder folder;
};
} // namespace

TEST_F(Options, FileSetsValuesAndDefaults)
{
    // Keywords may be shortened and in any case. A repeated number replaces the earlier one, so 30
    // wins over 20, while history files and communication methods add up. Tabs and a carriage
    // return count as blanks.
    ASSERT_EQ(
        read("* a comment\n\nidletimeout 20\nIDLET 30\nVolumeHistory \"a b\"\nVOLH second\nDriveAcquireRetry never\n"
             "WORMPERIODLEN 8\nMIRRORREAD LOG VERIFY\nNOPREEMPT\nTBOPQUEUE\nCommMethod\ttcpip\r\nCOMMMETHOD HTTP"),
        0);
    EXPECT_EQ(options.idleTimeoutMinutes, 30);
    EXPECT_EQ(options.volumeHistoryFiles.get(), (std::vector<std::string>{"a b", "second"}));
    EXPECT_EQ(platformOptions.commMethods.get(), (std::vector<std::string>{"TCPIP", "HTTP"}));
    EXPECT_EQ(options.driveAcquireRetries, -1);
    EXPECT_EQ(options.reclaimPeriodDays, 8);
    EXPECT_TRUE(options.logReadsVerified);
    EXPECT_FALSE(options.databaseReadsVerified);
    EXPECT_TRUE(options.noPreempt);
    EXPECT_FALSE(options.queueTableOperations);
    EXPECT_EQ(options.commTimeoutSeconds, 60);
}

TEST_F(Options, WrongLinesAreRefused)
{
    // Short forms have a least length: IDLET is accepted above, IDLE is not. Each line is tried in
    // a file of its own.
    for (const char* line : {"IDLE 5", "IDLETIMEOUTS 5", "NOSUCH", "IDLETIMEOUT", "IDLETIMEOUT 0", "IDLETIMEOUT 5x",
                             "IDLETIMEOUT 99999999999999999999", "NOPREEMPT YES", "DNSLOOKUP MAYBE", "LANGUAGE",
                             "SSLTCPPORT 80", "LABELEXPIRY 99365", "MIRRORREAD", "COMMMETHOD", "COMMMETHOD TCP/IP"})
        EXPECT_EQ(read(line), 1) << line;
    EXPECT_EQ(read("SSLTCPPORT 80\nALLOWLOWPORTS YES"), 0);             // the order of the options does not matter
    EXPECT_EQ(read("IONOCOPY MAYBE\nNLSOFF\nLABELEXPIRY ' 26001'"), 0); // the first two are not checked
}

TEST_F(Options, ChangesReachComponentAndFile)
{
    ASSERT_EQ(read("MAXSESSIONS 10"), 0);
    std::int64_t told = 0;
    // The handler refers to a local variable, so it must be replaced before this test returns.
    optOnChange(options.maxSessions, [&](std::int64_t value) {
        told = value;
        return value == 13;
    });
    EXPECT_EQ(optSetInFile("maxs", "20"), OptChange::done);
    EXPECT_EQ(told, 20);
    // 13 is in range, but the handler returns nonzero for it, and the old value stays.
    EXPECT_EQ(optSetInFile("MAXSESSIONS", "13"), OptChange::refused);
    EXPECT_EQ(optSetInFile("MAXSESSIONS", "1"), OptChange::badValue);
    // A line break in the value would put a second option into the file.
    EXPECT_EQ(optSetInFile("MAXSESSIONS", "30\nHTTPPORT 1"), OptChange::badValue);
    EXPECT_EQ(optSetInFile("LANGUAGE", "X"), OptChange::fixed);
    EXPECT_EQ(optSetInFile("MAXSESSIONS 5", "5"), OptChange::unknown);
    EXPECT_EQ(options.maxSessions, 20);
    optOnChange(options.maxSessions, [](std::int64_t) { return 0; });
}

TEST_F(Options, WhoFollowsTheMachineDoesSoForTheWholeRun)
{
    ASSERT_EQ(read("TIMEFORMAT 0"), 0);
    // Once the file has chosen 0, the format is fixed until the next start; an option that began
    // with another value cannot be changed to 0 either.
    EXPECT_EQ(optSetInFile("TIMEFORMAT", "2"), OptChange::fixed);
    EXPECT_EQ(optSetInFile("DATEFORMAT", "0"), OptChange::badValue);
    EXPECT_EQ(optSetInFile("DATEFORMAT", "2"), OptChange::done);
}

// Takes the first word with another value than the default, or without such a word the maximum,
// and the minimum if the default is already the maximum.
static std::string otherThanDefault(const OptionRow& row)
{
    for (const OptionWord& word : row.words)
        if (word.value != row.number) return std::string(word.text);
    return std::to_string(row.number == row.maximum ? row.minimum : row.maximum);
}

TEST_F(Options, AFileWithEveryChangedOptionIsReadAgain)
{
    ASSERT_EQ(read(""), 0);
    for (const OptionRow& row : optTable())
        if (row.canChange) {
            EXPECT_EQ(optSetInFile(row.keyword, otherThanDefault(row)), OptChange::done) << row.keyword;
        }
    const auto values = [] {
        std::string all;
        for (const OptionRow& row : optTable()) all.append(row.keyword).append(" ").append(optShown(row)).append("\n");
        return all;
    };
    const std::string changed = values();
    // Clears the values in memory, so that the ones compared at the end can only come from the
    // file.
    optSetDefaults();
    // If the defaults gave the same text, the last comparison would prove nothing.
    EXPECT_NE(values(), changed);
    ASSERT_EQ(optReadFile(optFileName()), 0);
    EXPECT_EQ(values(), changed);
}
