// Making the files of new volumes.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "kernel/process.h"

class outStreamDesc;

enum FmtRc : int { // fixed
    FMT_OK = 0,
    FMT_EXISTS = 104, // the file is left as it is
    FMT_NO_SPACE = 105,
    FMT_NO_FOLDER = 106,
    FMT_WRITE_FAILED = 114,
    FMT_CREATE_FAILED = 116,
    FMT_CANCELLED = 117,
};

enum class FormatState {
    allocating = 1,
    allocated,
    writingLastByte,
    definingVolume,
    extendingLog,
    extendingDb,
    cancelling
};

// One new volume, as its process shows it. Whoever defines the volume afterwards goes on with the state.
class psVolumeFormat : public procStatus
{
public:
    psVolumeFormat(const std::string& path, std::uint64_t sizeMegabytes);
    std::string text() override;
    void cancel() override { state = FormatState::cancelling; }
    bool advance(FormatState to); // false: it was cancelled

    const std::string path;
    const std::uint64_t sizeBytes;

private:
    std::atomic<FormatState> state{FormatState::allocating};
};

// Makes the file, with its folder, and fills it with zeros, counting the bytes. Unless the result is FMT_OK, no new
// file is left.
[[nodiscard]] FmtRc psFormatVolumeSerially(psVolumeFormat& volume);
void psTellFormatFault(outStreamDesc* out, const std::string& path, FmtRc rc); // to the stream and to the server's log
