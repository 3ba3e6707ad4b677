// A terminal for tests.
#pragma once

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

// A pseudo terminal whose slave side is for the code under test, while the test types and reads at
// the master side. Output is replayed into the finished rows, the last row and a cursor column,
// from which picture() makes a text to compare.
class Screen
{
public:
    explicit Screen(unsigned short width) : master(posix_openpt(O_RDWR | O_NOCTTY))
    {
        if (grantpt(master) || unlockpt(master)) std::abort();
        // O_NOCTTY keeps this from becoming the controlling terminal of the test process.
        slave = open(ptsname(master), O_RDWR | O_NOCTTY);
        setWidth(width);
    }
    ~Screen()
    {
        close(slave);
        close(master);
    }

    void setWidth(unsigned short width)
    {
        const winsize size{24, width, 0, 0};
        ioctl(master, TIOCSWINSZ, &size);
    }
    void type(std::string_view keys)
    {
        EXPECT_EQ(write(master, keys.data(), keys.size()), static_cast<ssize_t>(keys.size()));
    }

    // Waits until the screen has this content; "|" is the cursor.
    bool shows(std::string_view expected)
    {
        pollfd output{master, POLLIN, 0};
        // The picture is compared before each wait, so content that is already there needs no new
        // output. The five seconds apply to each wait, not to the whole call.
        while (picture() != expected && poll(&output, 1, 5000) > 0) {
            char bytes[256];
            const ssize_t count = read(master, bytes, sizeof bytes);
            if (count <= 0) return false;
            for (const char byte : std::string_view(bytes, static_cast<std::size_t>(count))) take(byte);
        }
        return picture() == expected;
    }
    std::string picture() const
    {
        std::string rows;
        for (const std::string& row : above) rows += row + '\n';
        // With "abc" in the last row and the cursor in column 1, this gives "a|bc". The column
        // must not exceed the length of the row.
        return rows + last.substr(0, column) + '|' + last.substr(column);
    }

    termios settings() const
    {
        termios found{};
        tcgetattr(slave, &found);
        return found;
    }

    int master, slave;

private:
    void take(char byte)
    {
        if (byte == 27 || !escape.empty()) {
            escape += byte;
            // The "[" after the escape byte is also above '9', so the size has to pass 2 before a
            // letter can end the sequence.
            if (escape.size() > 2 && byte > '9') finishEscape();
        } else if (byte == '\r') {
            column = 0;
        } else if (byte == '\n') {
            above.push_back(last);
            // A line feed moves down but not left: from column 2, the new row starts with two
            // spaces.
            last = std::string(column, ' ');
        } else {
            // Grows the row only if the cursor is at its end; otherwise the byte replaces the one
            // there.
            last.resize(std::max(last.size(), column + 1), ' ');
            last[column++] = byte;
        }
    }
    // K clears from the cursor to the end of the row, and D moves left. The number starts after
    // the escape byte and "[": a 3 before the D takes column 5 to 2. Other sequences change
    // nothing.
    void finishEscape()
    {
        if (escape.back() == 'K') last.resize(column);
        if (escape.back() == 'D') column -= static_cast<std::size_t>(std::atoi(escape.c_str() + 2));
        escape.clear();
    }

    std::vector<std::string> above;
    std::string last, escape;
    std::size_t column = 0;
};
