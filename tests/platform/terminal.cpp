/*
 * Tests the terminal's line editor and its output against an imitated screen, and both again on
 * pipes. A reader thread waits for lines while the main thread types, writes messages and compares
 * the picture, in which | marks the cursor. Standard input and output are redirected meanwhile, so
 * results are collected and reported after they are restored.
 */
#include "platform/terminal.h"

#include <signal.h>

#include <thread>

#include "support/screen.h"
#include "support/standardfile.h"

// Asks again for as long as nothing has arrived. "<ended>" tells the end of input from an empty
// line.
static std::string readLine(bool isSecret = false)
{
    std::string line;
    TerminalInput input;
    while ((input = terminalReadLine("K> ", line, 20, isSecret)) == TerminalInput::nothing) {
    }
    return input == TerminalInput::line ? line : "<ended>";
}

TEST(Terminal, WhatIsTypedStaysBelowTheMessages)
{
    Screen screen(20);
    const tcflag_t before = screen.settings().c_lflag;
    // Filled while descriptor 1 is the screen, where a failure report would disturb the picture.
    // An early return would also leave the reader thread unjoined.
    bool ok[8] = {};
    std::string first, second;
    tcflag_t during = 0;
    {
        const StandardFile input(0, screen.slave), output(1, screen.slave);
        std::thread reader([&] {
            first = readLine();
            second = readLine();
        });
        ok[0] = screen.shows("K> |");
        during = screen.settings().c_lflag;
        screen.type("quary");
        ok[1] = screen.shows("K> quary|");
        terminalWrite("a message\nin two lines\n");
        ok[2] = screen.shows("a message\nin two lines\nK> quary|");
        // Two steps left make qua|ry, the delete key takes the a, and e gives que|ry. The literal
        // is split because "\x7fe" would be read as one longer hexadecimal escape.
        screen.type("\x1b[D\x1b[D\x7f"
                    "e");
        ok[3] = screen.shows("a message\nin two lines\nK> que|ry");
        terminalWrite("another\n");
        ok[4] = screen.shows("a message\nin two lines\nanother\nK> que|ry");
        screen.type("\n");
        ok[5] = screen.shows("a message\nin two lines\nanother\nK> query\nK> |");
        screen.type("\x1b[A process, and so on"); // recalls the last line, which gets too long for the row
        // The row has 20 columns: 3 for the prompt, 16 for the end of the line and 1 for the
        // cursor, so the line's beginning scrolls out.
        ok[6] = screen.shows("a message\nin two lines\nanother\nK> query\nK> ocess, and so on|");
        screen.type("\x15"
                    "halt\n");
        reader.join();
        // Puts back the settings that reading has changed; the comparison with before relies on
        // it.
        terminalClose();
        ok[7] = screen.shows("a message\nin two lines\nanother\nK> query\nK> halt\n|");
    }
    for (std::size_t step = 0; step < std::size(ok); step++) EXPECT_TRUE(ok[step]) << "step " << step;
    EXPECT_EQ(first, "query");
    EXPECT_EQ(second, "halt");
    EXPECT_TRUE(before & ICANON);
    EXPECT_FALSE(during & ICANON);
    EXPECT_EQ(screen.settings().c_lflag, before) << "the terminal is as it was found";
}

TEST(Terminal, ASecretIsNotShown)
{
    Screen screen(20);
    bool ok[2] = {};
    std::string secret;
    {
        const StandardFile input(0, screen.slave), output(1, screen.slave);
        std::thread reader([&] { secret = readLine(true); });
        ok[0] = screen.shows("K> |");
        screen.type("hush\n");
        reader.join();
        terminalClose();
        ok[1] = screen.shows("K> \n|");
    }
    EXPECT_TRUE(ok[0] && ok[1]) << screen.picture();
    EXPECT_EQ(secret, "hush");
}

TEST(Terminal, OtherInputIsReadLineByLine)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const StandardFile input(0, ends[0]);
    std::string line;
    EXPECT_EQ(terminalReadLine("", line, 0), TerminalInput::nothing);
    // The second line is empty, and "last" has no newline: it still counts as a line once the pipe
    // is closed. After that the end is reported on repeated calls too.
    ASSERT_EQ(write(ends[1], "first\n\nlast", 11), 11);
    close(ends[1]);
    for (const char* expected : {"first", "", "last", "<ended>", "<ended>"}) EXPECT_EQ(readLine(), expected);
    close(ends[0]);
}

TEST(Terminal, NobodyWaitsForeverForAReader)
{
    // Otherwise writing to a pipe without a reader would kill the process instead of failing.
    signal(SIGPIPE, SIG_IGN);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    Screen stopped(80);
    std::string wrong;
    // More than a pipe or a terminal takes while nobody reads, so the write has to give up when
    // its patience of 50 ends.
    const std::string much(1'000'000, 'x');
    for (const auto& [writtenTo, reader] : {std::pair(ends[1], &ends[0]), std::pair(stopped.slave, &stopped.master)}) {
        const StandardFile output(1, writtenTo);
        terminalSetPatience(50);
        if (terminalWrite(much) || terminalWrite("more\n")) wrong += "A full one took everything. ";
        terminalSetPatience(0);
        close(std::exchange(*reader, -1));
        if (terminalWrite("nobody there\n")) wrong += "A closed one took a line. ";
    }
    EXPECT_EQ(wrong, "");
    close(ends[1]);
}
