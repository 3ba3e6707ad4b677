// Dumps of bytes for people.
#pragma once

#include <cstddef>
#include <span>
#include <string>

class OutStreamDesc;

enum HexDumpMode { dumpHex = 2, dumpCharacters = 4 }; // "4B6F7262"; "Korb", with a point for an unprintable byte

std::string hexDump(std::span<const std::byte> bytes, HexDumpMode mode);

// Lines of 16 bytes in both modes, each with its offset. Lines equal to the one before are left out.
std::string memDump(std::span<const std::byte> memory);
void outMemDump(OutStreamDesc* out, std::span<const std::byte> memory);
