// The registry file. Lines stay as they were read, unless their values change. The case of keys and names does not
// matter.
#include "platform/registry.h"

#include <strings.h>

#include <cerrno>

#include "platform/file.h"

// A carriage return counts as a blank, so lines that end in "\r\n" are understood as well.
static std::string_view trimmed(std::string_view text)
{
    const std::size_t begin = text.find_first_not_of(" \t\r");
    return begin == text.npos ? std::string_view() : text.substr(begin, text.find_last_not_of(" \t\r") + 1 - begin);
}

// The sizes are compared first because the views need not end in a zero byte.
static bool isSame(std::string_view a, std::string_view b)
{
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// The key in the line "[key]"; empty for all other lines.
static std::string_view keyOf(std::string_view line)
{
    line = trimmed(line);
    // A single character cannot pass both tests, so the size is at least 2 here. "[]" gives an
    // empty key and thus counts as an ordinary line.
    return line.starts_with('[') && line.ends_with(']') ? trimmed(line.substr(1, line.size() - 2)) : std::string_view();
}

// Only the first "=" separates; a value may contain more of them.
static bool isNameOf(std::string_view line, std::string_view name)
{
    const std::size_t sign = line.find('=');
    return sign != line.npos && isSame(trimmed(line.substr(0, sign)), name);
}

int Registry::open(const std::string& name)
{
    file = name;
    lines.clear();
    std::string content;
    const int error = fileReadAll(file, content);
    for (std::size_t begin = 0; begin < content.size();) {
        // The last line may lack its line end; then the size of the content stands in for it.
        const std::size_t end = std::min(content.find('\n', begin), content.size());
        lines.push_back(content.substr(begin, end - begin));
        begin = end + 1;
    }
    return error == ENOENT ? 0 : error;
}

// The first of several equal keys counts. The number of lines means that the key is missing.
std::size_t Registry::findKey(std::string_view key) const
{
    std::size_t line = 0;
    while (line < lines.size() && !isSame(keyOf(lines[line]), key)) line++;
    return line;
}

// The line with this name under the key, or the place for a new line.
std::size_t Registry::findName(std::size_t keyLine, std::string_view name) const
{
    std::size_t end = keyLine + 1;
    for (std::size_t line = end; line < lines.size() && keyOf(lines[line]).empty(); line++) {
        if (isNameOf(lines[line], name)) return line;
        if (!trimmed(lines[line]).empty()) end = line + 1;
    }
    return end;
}

std::string Registry::value(std::string_view key, std::string_view name, std::string_view otherwise) const
{
    const std::size_t line = findName(findKey(key), name);
    // For a missing key, `findName` starts behind the last line and returns a number above the
    // size. For a missing name it returns a place to insert, which may hold some other line, so
    // the name is tested again.
    if (line >= lines.size() || !isNameOf(lines[line], name)) return std::string(otherwise);
    return std::string(trimmed(std::string_view(lines[line]).substr(lines[line].find('=') + 1)));
}

bool Registry::has(std::string_view key) const { return findKey(key) < lines.size(); }

void Registry::set(std::string_view key, std::string_view name, std::string_view value)
{
    if (!has(key)) {
        // An empty line sets the new key apart from the text before it.
        if (!lines.empty()) lines.emplace_back();
        lines.push_back("[" + std::string(key) + "]");
    }
    const std::size_t line = findName(findKey(key), name);
    std::string text = std::string(name) + " = " + std::string(value);
    if (line < lines.size() && isNameOf(lines[line], name))
        lines[line] = std::move(text);
    else
        lines.insert(lines.begin() + static_cast<std::ptrdiff_t>(line), std::move(text));
}

int Registry::save() const
{
    std::string content;
    // The last line gets a line end even if it had none when it was read.
    for (const std::string& line : lines) content += line + "\n";
    if (const int error = folderMake(folderOf(file))) return error;
    return fileReplace(file, content, fileShared);
}
