// A line while a person types it: cursor keys, deleting, and the lines typed before. It works on bytes as a terminal
// sends and takes them, and never touches the terminal itself.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

class LineEditor
{
public:
    // Takes keys off the typed bytes. True: a line is complete, and what was typed after it is still there.
    bool type(std::string& typed, std::string& line);

    // Draws the prompt and the line over whatever stands in the cursor's row. A line longer than the row shows the part
    // around the cursor.
    std::string show(std::string_view prompt, std::size_t width) const;

private:
    struct Key;
    static const Key keys[];

    void press(std::string_view key);
    void insert(std::string_view character);
    std::size_t before() const; // where the character before the cursor begins
    std::size_t after() const;
    void left() { cursor = before(); }
    void right() { cursor = after(); }
    void home() { cursor = 0; }
    void end() { cursor = text.size(); }
    void eraseBefore();
    void eraseAfter() { text.erase(cursor, after() - cursor); }
    void eraseToHome();
    void eraseToEnd() { text.erase(cursor); }
    void previous();
    void next();
    void recall(std::size_t to);
    std::string finish();

    std::string text;
    std::size_t cursor = 0; // a byte of the text; its size: behind it
    std::vector<std::string> history;
    std::size_t recalled = 0; // the line of the history that is shown; its size: the new one
    std::string newLine;      // while an old one is shown
};
