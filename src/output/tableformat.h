// Tables and long texts as people read them, for everything that shows them: consoles, web pages, the output of
// schedules. Widths are in characters.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class outStreamDesc;

// The lines of a text, cut at blanks where they are too long. What continues a line is marked: "-   and so on".
std::vector<std::string> FormatWrapText(std::string_view text, int width);

// Takes whole lines with their ends: all of a heading or of a row at once.
using ShowLines = std::function<void(std::string_view lines)>;

// Shows the table that follows on a stream whose record kind has just been read: in columns if they fit, else as a list
// with a line a value. One without rows shows nothing. Each row is shown as soon as it is there.
void showTable(outStreamDesc& stream, int width, const ShowLines& show);

// The same from anywhere. The source fills a buffer and answers 0 or an error, which becomes the result; -1: the bytes
// are no table.
using TableSource = std::function<int(std::span<std::byte> buffer)>;
[[nodiscard]] int formatTable(const TableSource& source, int width, const ShowLines& show);
