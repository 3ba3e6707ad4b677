// Bytes as people read them.
#pragma once

#include <cstddef>
#include <span>
#include <string>

class outStreamDesc;

enum HexDumpMode { dumpHex = 2, dumpCharacters = 4 }; // "4B6F7262"; "Korb", with a point for what cannot be printed

std::string hexDump(std::span<const std::byte> bytes, HexDumpMode mode);

// Whole lines of 16 bytes in both modes, each with its offset. Lines that repeat the one before are left out.
std::string memDump(std::span<const std::byte> memory);
void outMemDump(outStreamDesc* out, std::span<const std::byte> memory);
inline void outDumpBuffer(outStreamDesc* out, std::span<const std::byte> buffer) { outMemDump(out, buffer); }
