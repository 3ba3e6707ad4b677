/*
 * Tests the loading of message files and the texts composed from them. A file starts with the
 * number of messages, followed by one row for each: number, severity, kinds of inserts and text,
 * with tabs between them. The loaded texts are shared by the whole process, so the fixture loads
 * the generated file before and after each test, and tests can load small files of their own
 * through loadContent.
 */
#include "output/repository.h"

#include <sstream>

#include "buildfolder.h"
#include "messages/admin.h"
#include "messages/drm.h"
#include "messages/kernel.h"
#include "messages/output.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "support/testfolder.h"

static const std::string generatedFile = KORB_BUILD_FOLDER "/generated/qvtameng.txt";

class MessageRepository : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(outLoadMessages(generatedFile), ""); }
    void TearDown() override { ASSERT_EQ(outLoadMessages(generatedFile), ""); }

    static std::string loadContent(const std::string& content)
    {
        const TestFolder folder;
        const std::string fileName = folder / "messages.txt";
        EXPECT_EQ(fileReplace(fileName, content), 0);
        return outLoadMessages(fileName);
    }
};

TEST_F(MessageRepository, EveryMessageShowsEachOfItsInserts)
{
    std::string content;
    ASSERT_EQ(fileReadAll(generatedFile, content), 0);
    std::istringstream rows(content);
    std::string number, severity, kinds, text;
    // The first line holds the count and is no message, so it is skipped.
    std::getline(rows, text);
    int messages = 0;
    for (; std::getline(rows, number, '\t'); messages++) {
        std::getline(std::getline(std::getline(rows, severity, '\t'), kinds, '\t'), text);
        std::vector<std::string> words;
        std::vector<Insert> inserts;
        words.reserve(kinds.size()); // the inserts refer to the words
        for (const char kind : kinds) {
            // Values differ by position, so a missing or repeated insert shows up. The kinds "sdx"
            // give the words <7000>, 7001 and 1b.
            const unsigned value = 7000 + static_cast<unsigned>(inserts.size());
            words.push_back(kind == 's'   ? "<" + std::to_string(value) + ">"
                            : kind == 'x' ? "1b"
                                          : std::to_string(value));
            if (kind == 's') inserts.push_back(Text(words.back()));
            if (kind == 'd') inserts.push_back(Int(value));
            if (kind == 'u') inserts.push_back(UInt(value));
            if (kind == 'x') inserts.push_back(Hex(0x1b));
        }
        const std::uint16_t index = static_cast<std::uint16_t>(std::stoi(number));
        const std::string composed = outComposeMsg(index, inserts);
        // A tilde in a text stands for a line break, so none may be left over.
        EXPECT_EQ(composed.find('~'), std::string::npos) << composed;
        for (const std::string& word : words)
            EXPECT_NE(composed.find(word), std::string::npos) << number << ' ' << word;
        EXPECT_EQ(outGetMsgInsertCount(index), static_cast<int>(kinds.size()));
        EXPECT_EQ(outMsgSeverity(index), severity[0]);
    }
    // Without this, a file with no rows would pass, as the loop would check nothing.
    EXPECT_GT(messages, 5000);
}

TEST_F(MessageRepository, InsertsOfAllKindsAreFilledIn)
{
    // @n stands for the nth insert, in any order, and ~ for a line break. An @ without a number,
    // as in a@b, stays.
    ASSERT_EQ(loadContent("3 messages\n"
                          "5\tE\tsdudxs\t@6 at @1(@2): @4 of @3, x@5~a@b\n"
                          "6\tT\t\tword\n"
                          "20010\tI\tssssssssss\t@10@1\n"),
              "");
    // Here fills two inserts, the file and the line, so five arguments serve the six kinds
    // "sdudxs". A message given for a Text is replaced by its own text, here "word".
    const Message<Here, UInt, Int, Hex, Text> all{5};
    EXPECT_EQ(outGetMsgText(all, SourceLine{"tbins.cpp", 12}, 18446744073709551615u, -3, 0x2fu, Message<>{6}),
              "word at tbins.cpp(12): -3 of 18446744073709551615, x2f\na@b");
    // Inserts are not searched for ~ and @ again, so a file name with a tilde keeps it.
    EXPECT_EQ(outGetMsgText(all, HERE, 1, 1, 1, "C:\\FILE~1 @1").substr(0, 13), "C:\\FILE~1 @1 ")
        << "inserts stay as they are";
    // @10 must be read as the tenth insert, not as the first followed by a 0. That would give
    // "a0a" instead of "ja".
    EXPECT_EQ(outComposeMsg(20010, {Text("a"), Text(""), Text(""), Text(""), Text(""), Text(""), Text(""), Text(""),
                                    Text(""), Text("j")}),
              "ja");
}

TEST_F(MessageRepository, CallsThatDoNotFitGiveATextAllTheSame)
{
    EXPECT_EQ(outComposeMsg(65000, {}), "<<message 65000>>");
    EXPECT_EQ(outGetMsgInsertCount(65000), -1);
    testing::internal::CaptureStderr();
    testing::internal::CaptureStdout();
    // One text does not match the inserts of this message. It is composed without the text, and
    // the complaint is looked for in both outputs, whichever it goes to.
    const std::string composed = outComposeMsg(DIAG_TB_OPEN.number, {Text("astray")});
    const std::string told = testing::internal::GetCapturedStderr() + testing::internal::GetCapturedStdout();
    EXPECT_EQ(composed.find("astray"), std::string::npos);
    EXPECT_NE(told.find("Invalid inserts for message 101"), std::string::npos) << told;
}

TEST_F(MessageRepository, TextsThatProgramsReadAgainKeepTheirForm)
{
    // The identifier is the first word, so the receiver must stay the seventh. Rewording the
    // message can break this.
    std::istringstream ended(outMsgIdentifier(EVENTLOG_ENDED.number) + " " + outGetMsgText(EVENTLOG_ENDED, "FILETEXT"));
    std::string word;
    for (int i = 0; i < 7; i++) ended >> word;
    EXPECT_EQ(word, "FILETEXT") << "the event server takes the receiver from there";
    EXPECT_EQ(outGetMsgText(DRM_Start_Stanza, "LOG.VOLUMES"), "begin LOG.VOLUMES");
    EXPECT_EQ(outGetMsgText(SERVER_PLATFORM_AND_VERSION, "Linux", 1, 0, 0, 0).back(), '\n');
}

TEST_F(MessageRepository, IdentifiersTellTheirKind)
{
    EXPECT_EQ(outMsgIdentifier(DIAG_TB_OPEN.number), "KVQ0101E");
    // The number shows in four digits: 14037 becomes 4037 behind KVJ, and 25000 is written in
    // hexadecimal as 61A8.
    EXPECT_EQ(outMsgIdentifier(14037, 'W'), "KVJ4037W");
    EXPECT_EQ(outMsgIdentifier(25000, 'I'), "KVQ61A8I");
    EXPECT_EQ(outMsgIdentifier(HD_STGPOOL_NAME.number), "") << "a heading";
    EXPECT_EQ(outMsgIdentifier(65000), "");
}

TEST_F(MessageRepository, DamagedFilesAreRefusedAndTheLoadedTextsStay)
{
    const struct {
        const char* content;
        const char* complaint;
    } cases[] = {
        {"", "not complete"},
        {"2 messages\n5\tE\t\ttext\n", "not complete"},
        {"1 messages\n5\tE\t\tte", "not complete"},
        {"1 messages\n5\tE\t\t\n", "damaged in line 2"},
        {"2 messages\n5\tE\t\ttext\n5\tE\t\ttext\n", "damaged in line 3"},
        {"1 messages\n5x\tE\t\ttext\n", "damaged in line 2"},
        {"1 messages\n5\tE\tq\ttext\n", "damaged in line 2"},
        {"1 messages\n\x01\x02\x03", "damaged in line 2"},
    };
    for (const auto& test : cases)
        EXPECT_NE(loadContent(test.content).find(test.complaint), std::string::npos) << test.content;
    EXPECT_NE(outLoadMessages("/nowhere/qvtameng.txt").find("/nowhere/qvtameng.txt cannot be read"), std::string::npos);
    // Still known after all the refusals, so new texts replace the loaded ones only when the whole
    // file is good.
    EXPECT_EQ(outMsgIdentifier(DIAG_TB_OPEN.number), "KVQ0101E");
}
