/*
 * Renders memory as text, either as bare hex digits or characters or as a table with offsets.
 * memDump cuts the memory into lines, has memLine format each one through hexDump in both modes,
 * and skips full lines that repeat their predecessor. outMemDump writes the finished table to a
 * stream.
 */
#include "output/dump.h"

#include <cstring>

#include "kernel/bytes.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "output/stream.h"

static constexpr std::size_t lineSize = 16, groupSize = 4;

std::string hexDump(std::span<const std::byte> bytes, HexDumpMode mode)
{
    if (mode == dumpHex) return strToHex(bytesAsText(bytes));
    std::string text(bytesAsText(bytes));
    // Bytes above 127 become points whether char is signed or not: they are either negative or
    // greater than '~'.
    for (char& one : text)
        if (one < ' ' || one > '~') one = '.';
    return text;
}

static std::string memLine(std::size_t offset, std::span<const std::byte> bytes)
{
    std::string groups;
    for (std::size_t i = 0; i < bytes.size(); i += groupSize)
        groups += hexDump(bytes.subspan(i, std::min(groupSize, bytes.size() - i)), dumpHex) + ' ';
    // Four groups of eight digits and a blank make 36 characters; a shorter last line is padded,
    // so the text column stays aligned.
    return strFormat("+0x%6.6zX: %-36s %s\n", offset, groups.c_str(), hexDump(bytes, dumpCharacters).c_str());
}

std::string memDump(std::span<const std::byte> memory)
{
    std::string text;
    for (std::size_t offset = 0; offset < memory.size(); offset += lineSize) {
        const std::span bytes = memory.subspan(offset, std::min(lineSize, memory.size() - offset));
        // The offset check keeps the comparison from reading before the memory. A short last line
        // is always shown, so the end stays visible: 40 equal bytes give lines at offsets 0 and
        // 32, but none at 16.
        const bool repeats =
            offset && bytes.size() == lineSize && std::memcmp(bytes.data() - lineSize, bytes.data(), lineSize) == 0;
        if (!repeats) text += memLine(offset, bytes);
    }
    return text;
}

void outMemDump(OutStreamDesc* out, std::span<const std::byte> memory) { outWriteText(out, memDump(memory)); }
