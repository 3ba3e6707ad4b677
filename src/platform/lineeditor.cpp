// The line editor. The text is UTF-8, and each character is taken to be one column wide.
#include "platform/lineeditor.h"

#include <algorithm>

static constexpr std::size_t longestHistory = 200;

// Ties the exact bytes that a terminal sends for a key to the method that carries it out.
struct LineEditor::Key {
    std::string_view bytes;
    void (LineEditor::*action)();
};

// Terminals send arrows, Home and End with "[" or "O" after the escape byte, depending on their
// mode, so both forms are listed.
const LineEditor::Key LineEditor::keys[] = {
    {"\x1b[D", &LineEditor::left},      {"\x1bOD", &LineEditor::left},        {"\x02", &LineEditor::left},
    {"\x1b[C", &LineEditor::right},     {"\x1bOC", &LineEditor::right},       {"\x06", &LineEditor::right},
    {"\x1b[H", &LineEditor::home},      {"\x1bOH", &LineEditor::home},        {"\x1b[1~", &LineEditor::home},
    {"\x01", &LineEditor::home},        {"\x1b[F", &LineEditor::end},         {"\x1bOF", &LineEditor::end},
    {"\x1b[4~", &LineEditor::end},      {"\x05", &LineEditor::end},           {"\x7f", &LineEditor::eraseBefore},
    {"\b", &LineEditor::eraseBefore},   {"\x1b[3~", &LineEditor::eraseAfter}, {"\x04", &LineEditor::eraseAfter},
    {"\x15", &LineEditor::eraseToHome}, {"\x0b", &LineEditor::eraseToEnd},    {"\x1b[A", &LineEditor::previous},
    {"\x1bOA", &LineEditor::previous},  {"\x10", &LineEditor::previous},      {"\x1b[B", &LineEditor::next},
    {"\x1bOB", &LineEditor::next},      {"\x0e", &LineEditor::next},
};

static bool isInside(char byte) { return (static_cast<unsigned char>(byte) & 0xC0) == 0x80; } // inside a character

static std::size_t countCharacters(std::string_view text)
{
    return text.size() - static_cast<std::size_t>(std::count_if(text.begin(), text.end(), isInside));
}

// Goes on over continuation bytes after the count reaches 0, so no character is split. Two
// characters of "aéb" are 3 bytes. `count` cannot fall below 0, since at 0 only continuation bytes
// pass, which subtract nothing.
static std::string_view firstCharacters(std::string_view text, std::size_t count)
{
    std::size_t end = 0;
    while (end < text.size() && (count > 0 || isInside(text[end]))) count -= !isInside(text[end++]);
    return text.substr(0, end);
}

// Size of the first key in bytes; 0: the rest of the key is still to come.
static std::size_t keySize(std::string_view typed)
{
    // Needs at least one byte. A lone escape byte gives 0, so it waits for the byte after it.
    const unsigned char first = static_cast<unsigned char>(typed[0]);
    if (first == 0x1b) {
        if (typed.size() < 2) return 0;
        if (typed[1] == 'O') return typed.size() < 3 ? 0 : 3;
        if (typed[1] != '[') return 2;
        // A letter, "~" or "@" ends the sequence: "\x1b[3~" gives 3 + 1 = 4. Without one, npos + 1
        // wraps to 0, which means unfinished.
        return typed.find_first_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz~@", 2) + 1;
    }
    const std::size_t size = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC0 ? 2 : 1;
    return typed.size() < size ? 0 : size;
}

// Takes whole keys off `typed` and leaves an unfinished one there for the next call. After a line
// end it returns at once, so the caller must call again for what is left.
bool LineEditor::type(std::string& typed, std::string& line)
{
    while (!typed.empty()) {
        const std::size_t size = keySize(typed);
        if (size == 0) return false;
        const std::string key = typed.substr(0, size);
        typed.erase(0, size);
        if (key == "\n" || key == "\r") {
            line = finish();
            return true;
        }
        press(key);
    }
    return false;
}

void LineEditor::press(std::string_view key)
{
    for (const Key& known : keys)
        if (known.bytes == key) return (this->*known.action)();
    if (key == "\t") return insert(" ");
    // Drops unknown escape sequences and control characters. Without the cast, bytes from 0x80 on
    // could be negative and be dropped too.
    if (static_cast<unsigned char>(key[0]) >= ' ') insert(key);
}

void LineEditor::insert(std::string_view character)
{
    text.insert(cursor, character);
    cursor += character.size();
}

// Steps back over continuation bytes to the start of the previous character; at the start of the
// text it stays at 0.
std::size_t LineEditor::before() const
{
    std::size_t place = cursor;
    while (place > 0 && isInside(text[--place])) {
    }
    return place;
}

std::size_t LineEditor::after() const
{
    return cursor + firstCharacters(std::string_view(text).substr(cursor), 1).size();
}

void LineEditor::eraseBefore()
{
    const std::size_t from = before();
    text.erase(from, cursor - from);
    cursor = from;
}

void LineEditor::eraseToHome()
{
    text.erase(0, cursor);
    cursor = 0;
}

void LineEditor::previous()
{
    if (recalled > 0) recall(recalled - 1);
}

void LineEditor::next()
{
    if (recalled < history.size()) recall(recalled + 1);
}

// A position equal to history.size() means the new line, which is saved on leaving it. Changes to
// a recalled line are lost when moving on, as the history keeps the original.
void LineEditor::recall(std::size_t to)
{
    if (recalled == history.size()) newLine = text;
    recalled = to;
    text = to == history.size() ? newLine : history[to];
    cursor = text.size();
}

std::string LineEditor::finish()
{
    std::string line;
    line.swap(text);
    cursor = 0;
    if (!line.empty() && (history.empty() || history.back() != line)) history.push_back(line);
    if (history.size() > longestHistory) history.erase(history.begin());
    // Must follow the changes to the history, so that it points behind the last entry again.
    recalled = history.size();
    return line;
}

std::string LineEditor::show(std::string_view prompt, std::size_t width) const
{
    const std::size_t promptWidth = countCharacters(prompt);
    // One column stays free for the cursor behind the last character. With width 20 and the prompt
    // "> " the room is 17; a cursor behind 20 characters hides the first 3.
    const std::size_t room = width > promptWidth + 1 ? width - promptWidth - 1 : 1;
    const std::string_view line = text;
    const std::size_t beforeCursor = countCharacters(line.substr(0, cursor));
    const std::size_t hidden = beforeCursor > room ? beforeCursor - room : 0;
    const std::string_view shown = firstCharacters(line.substr(firstCharacters(line, hidden).size()), room);

    std::string drawing = "\r";
    drawing.append(prompt).append(shown).append("\x1b[K"); // erases the rest of the row
    // Moves the cursor back from the end of the shown text. Zero is left out because terminals
    // take it as one column.
    if (const std::size_t back = countCharacters(shown) - (beforeCursor - hidden))
        drawing.append("\x1b[").append(std::to_string(back)).append("D");
    return drawing;
}
