// The message repository. Its file has a line with the number of messages, then a row for each, sorted by number:
// number, severity, a letter for each insert, and the text, in which @1 stands for the first insert and "~" for a line
// end.
#include "output/repository.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <vector>

#include "kernel/controls.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/file.h"

namespace
{
struct MessageRow {
    char severity = ' '; // blank: no such message
    std::string_view insertKinds;
    std::string_view text;
};

struct Repository {
    std::string fileName;
    std::string content;
    std::vector<MessageRow> rows; // indexed by message number
    std::size_t count = 0;
};
} // namespace

static Repository repository; // written before the second thread runs, read by all

static const MessageRow* findRow(std::uint16_t number)
{
    if (number >= repository.rows.size() || repository.rows[number].severity == ' ') return nullptr;
    return &repository.rows[number];
}

static std::string_view takeField(std::string_view& line)
{
    const std::size_t length = std::min(line.find('\t'), line.size());
    const std::string_view field = line.substr(0, length);
    line.remove_prefix(std::min(length + 1, line.size()));
    return field;
}

static bool addRow(std::vector<MessageRow>& rows, std::string_view line)
{
    const std::string_view number = takeField(line), severity = takeField(line), insertKinds = takeField(line);
    std::uint16_t index = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), index);
    if (error != std::errc() || end != number.data() + number.size() || index < rows.size()) return false;
    if (severity.size() != 1 || insertKinds.find_first_not_of("sdux") != std::string_view::npos || line.empty())
        return false;
    rows.resize(index + 1);
    rows[index] = {severity[0], insertKinds, line};
    return true;
}

// Returns the number of the first invalid line, 0 when all are valid.
static std::size_t readRows(Repository& from)
{
    std::string& content = from.content;
    std::size_t start = content.find('\n') + 1;
    for (std::size_t lineNumber = 2; start < content.size(); lineNumber++) {
        const std::size_t end = std::min(content.find('\n', start), content.size());
        std::replace(content.begin() + start, content.begin() + end, '~', '\n');
        if (!addRow(from.rows, std::string_view(content).substr(start, end - start))) return lineNumber;
        from.count++;
        start = end + 1;
    }
    return 0;
}

std::string outLoadMessages(const std::string& fileName)
{
    static const std::string advice = " The server cannot start without it; install the file again.";
    Repository loaded;
    loaded.fileName = fileName;
    if (const int error = fileReadAll(fileName, loaded.content))
        return "The message file " + fileName + " cannot be read: " + fileErrorText(error) + "." + advice;

    const std::string firstLine = loaded.content.substr(0, loaded.content.find('\n'));
    const bool isCutOff = !loaded.content.ends_with('\n');
    if (const std::size_t line = readRows(loaded))
        return "The message file " + fileName + " is damaged in line " + std::to_string(line) + "." + advice;
    if (isCutOff || firstLine != std::to_string(loaded.count) + " messages")
        return "The message file " + fileName + " is not complete." + advice;
    repository = std::move(loaded);
    return "";
}

static bool insertsFit(std::string_view wantedKinds, std::span<const Insert> inserts)
{
    static constexpr std::string_view kinds[] = {"s", "d", "u", "x", "s", "sd"}; // indexed by Insert::Kind
    for (const Insert& insert : inserts) {
        if (!wantedKinds.starts_with(kinds[insert.kind])) return false;
        wantedKinds.remove_prefix(kinds[insert.kind].size());
    }
    return wantedKinds.empty();
}

template <typename Number> static void appendNumber(std::string& to, Number value, int base = 10)
{
    char digits[24];
    to.append(digits, std::to_chars(digits, std::end(digits), value, base).ptr);
}

static void appendInsert(std::string& to, const Insert& insert)
{
    switch (insert.kind) {
    case Insert::text:
        to += strWithoutControls(insert.string);
        break;
    case Insert::here:
        to += insert.string;
        break;
    case Insert::number:
        appendNumber(to, static_cast<std::int64_t>(insert.value));
        break;
    case Insert::count:
        appendNumber(to, insert.value);
        break;
    case Insert::hexadecimal:
        appendNumber(to, insert.value, 16);
        break;
    case Insert::message:
        to += outComposeMsg(static_cast<std::uint16_t>(insert.value), {});
        break;
    }
}

// Adds the insert at this position to the text. A source place counts as two inserts: the file and the line.
static void appendInsert(std::string& to, std::span<const Insert> inserts, std::size_t position)
{
    for (const Insert& insert : inserts) {
        if (position == 1) return appendInsert(to, insert);
        if (position == 2 && insert.kind == Insert::here) return appendNumber(to, insert.value);
        position -= insert.kind == Insert::here ? 2 : 1;
    }
}

static std::string fillIn(std::string_view text, std::span<const Insert> inserts)
{
    std::size_t length = text.size();
    for (const Insert& insert : inserts) length += insert.string.size() + 16;
    std::string filled;
    filled.reserve(length);
    while (true) {
        const std::size_t at = text.find('@');
        filled += text.substr(0, at);
        if (at == std::string_view::npos) return filled;
        text.remove_prefix(at + 1);
        std::size_t position = 0;
        const char* const end = std::from_chars(text.data(), text.data() + text.size(), position).ptr;
        if (end == text.data())
            filled += '@';
        else
            appendInsert(filled, inserts, position);
        text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    }
}

std::string outComposeMsg(std::uint16_t number, std::span<const Insert> inserts)
{
    const MessageRow* const row = findRow(number);
    if (!row) return "<<message " + std::to_string(number) + ">>";
    if (insertsFit(row->insertKinds, inserts)) return fillIn(row->text, inserts);
    outDiagf(HERE, "Invalid inserts for message %d~", number);
    return fillIn(row->text, {});
}

std::string outComposeMsg(std::uint16_t number, std::initializer_list<Insert> inserts)
{
    return outComposeMsg(number, std::span(inserts.begin(), inserts.size()));
}

std::string outMsgIdentifier(std::uint16_t number, char severity)
{
    char identifier[16];
    const bool isClientEvent = number >= 10000 && number < 20000;
    const char* const format = number >= 20000 ? "KVQ%04X%c" : isClientEvent ? "KVJ%04d%c" : "KVQ%04d%c";
    const int length =
        std::snprintf(identifier, sizeof identifier, format, isClientEvent ? number - 10000 : number, severity);
    return std::string(identifier, static_cast<std::size_t>(length));
}

std::string outMsgIdentifier(std::uint16_t number)
{
    const char severity = outMsgSeverity(number);
    return severity == ' ' || severity == 'T' || severity == 'L' ? "" : outMsgIdentifier(number, severity);
}

char outMsgSeverity(std::uint16_t number)
{
    const MessageRow* const row = findRow(number);
    return row ? row->severity : ' ';
}

int outGetMsgInsertCount(std::uint16_t number)
{
    const MessageRow* const row = findRow(number);
    return row ? static_cast<int>(row->insertKinds.size()) : -1;
}

void outShowLanguages(OutStreamDesc* out)
{
    outWriteText(out, std::to_string(repository.count) + " messages from " + repository.fileName);
}
