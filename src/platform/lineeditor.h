// Edits a line while a person types it, and never accesses the terminal itself.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

class LineEditor
{
public:
    // Takes keys off the typed bytes. True: `line` is complete, and later input is still in `typed`.
    bool type(std::string& typed, std::string& line);

    // The bytes that draw the prompt and the line.
    std::string show(std::string_view prompt, std::size_t width) const;

private:
    struct Key;
    static const Key keys[];

    void press(std::string_view key);
    void insert(std::string_view character);
    std::size_t before() const;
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
    std::size_t cursor = 0; // byte offset in the text
    std::vector<std::string> history;
    std::size_t recalled = 0; // the shown line of the history; history.size(): the new line
    std::string newLine;      // the unfinished line, while an older one is shown
};
