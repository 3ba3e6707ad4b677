// Byte streams in files, for dumps of the database: written and read in whole blocks of 32 KB, the last one filled up
// with zeros. The routines report failures.
#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "platform/file.h"

enum PsioRc : int { // fixed
    psioOk = 0,
    psioOpenFailed = -2,
    psioReadFailed = -3, // also when the stream ends too early
    psioWriteFailed = -4,
};

struct PsioStream {
    File file;
    std::string block;
    std::size_t taken = 0; // bytes of the read block that the caller has got
};

[[nodiscard]] PsioRc psioOpenWrite(PsioStream& stream, const std::string& fileName);
[[nodiscard]] PsioRc psioWrite(PsioStream& stream, std::span<const std::byte> data);
[[nodiscard]] PsioRc psioCloseWrite(PsioStream& stream); // also syncs the file

[[nodiscard]] PsioRc psioOpenRead(PsioStream& stream, const std::string& fileName);
[[nodiscard]] PsioRc psioRead(PsioStream& stream, std::span<std::byte> buffer); // fills the whole buffer
