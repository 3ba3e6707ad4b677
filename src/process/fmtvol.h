// Making the files of new volumes.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "kernel/listfile.h"
#include "platform/mutex.h"
#include "process/process.h"

class OutStreamDesc;

enum FmtRc : int { // fixed
    FMT_OK = 0,
    FMT_EXISTS = 104,
    FMT_NO_SPACE = 105,
    FMT_NO_FOLDER = 106,
    FMT_WRITE_FAILED = 114,
    FMT_CREATE_FAILED = 116,
    FMT_CANCELLED = 117,
};

enum class FormatState { allocating, writingLastByte, definingVolume, cancelling };

// The making of a new volume, as its process shows it.
class ProcVolumeFormat : public ProcStatus
{
public:
    ProcVolumeFormat(const std::string& path, std::uint64_t sizeMegabytes);
    std::string text() override;
    void cancel() override { state = FormatState::cancelling; }
    bool advance(FormatState to); // false: the process was cancelled
    bool isNew() const;           // no file or folder has this name, and no other process makes one
    // Tells the stream when the volume's folder must be made.
    void tellNewFolder(OutStreamDesc* out) const;

    const std::string path;
    const std::uint64_t sizeBytes;
    ProcVolumeName name;
    FmtRc result = FMT_OK; // of procMakeVolume()

private:
    std::atomic<FormatState> state{FormatState::allocating};
};

// Makes the file and its folder, and fills the file with zeros. After an error no new file remains.
[[nodiscard]] FmtRc procFormatVolumeSerially(ProcVolumeFormat& volume);
// Makes the file, then calls `define` to take it as a volume. False, and no new file: the file could not be made, or
// `define` has refused it.
[[nodiscard]] bool procMakeVolume(ProcVolumeFormat& volume, OutStreamDesc* out, const std::function<bool()>& define);
// Tells the stream and the server's log.
void procTellFormatFault(OutStreamDesc* out, const std::string& path, FmtRc rc);

// ---- Volumes that the system adds by itself ------------------------------------------------------------------------

class ProcVolumeGrowth final : public ProcStatus // a process that makes several files, and shows the newest one
{
public:
    std::string text() override;
    void cancel() override;
    void show(std::shared_ptr<ProcVolumeFormat> next);

private:
    PkMutex mutex{"volumes being formatted"};
    std::vector<std::shared_ptr<ProcVolumeFormat>> files GUARDED_BY(mutex);
};

// Makes a name for a new volume.
std::string procNewVolumeName(const std::string& prefix, const char* letter, const char* suffix);
