// Tables and long texts for people: on consoles, in web pages and in the output of schedules. Widths are in characters.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class OutStreamDesc;

// The lines of a text, wrapped at blanks. A continued line is marked: "-   and so on".
std::vector<std::string> formatWrapText(std::string_view text, int width);

// Gets whole lines with their line ends.
using ShowLines = std::function<void(std::string_view lines)>;

// Shows the table that outReadRecord has just found in a stream: in columns if they fit, else as a list of headings
// with their values.
void showTable(OutStreamDesc& stream, int width, const ShowLines& show);

// Shows a table from any source of bytes. The source fills a buffer and returns 0 or an error, which becomes the
// result; -1: the bytes are no table.
using TableSource = std::function<int(std::span<std::byte> buffer)>;
[[nodiscard]] int formatTable(const TableSource& source, int width, const ShowLines& show);
