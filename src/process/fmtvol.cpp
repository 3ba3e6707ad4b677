// Makes the files of new volumes, and fills them with zeros: the first sync of a page that was only allocated takes
// twice the time.
#include "process/fmtvol.h"

#include <cerrno>
#include <utility>

#include "kernel/paths.h"
#include "kernel/pkmem.h"
#include "kernel/serverstate.h"
#include "messages/admin.h"
#include "messages/storage.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/file.h"

// The shift turns megabytes into bytes: 3 becomes 3,145,728. The name is reserved here, before any
// file exists.
ProcVolumeFormat::ProcVolumeFormat(const std::string& path, std::uint64_t sizeMegabytes)
    : path(path), sizeBytes(sizeMegabytes << 20), name(path)
{
    countsItems = false;
}

bool ProcVolumeFormat::isNew() const { return name && !fileExists(path) && !folderExists(path); }

void ProcVolumeFormat::tellNewFolder(OutStreamDesc* out) const
{
    const std::string folder = folderOf(path);
    if (!folderExists(folder)) outTextf(out, FMT_DIR_IS_NEW, path, folder);
}

std::string ProcVolumeFormat::text()
{
    // The state's number is the index, so the texts must stay in the order of FormatState:
    // definingVolume is 2 and picks the third.
    static constexpr Message<> states[] = {ADM_FMT_STATUS_ALLOCATING, ADM_FMT_STATUS_WRITING_LAST_BYTE,
                                           ADM_FMT_DEFINING_VOLUME, ADM_FMT_CANCELLING};
    return outGetMsgText(states[static_cast<int>(state.load())]) + outGetMsgText(ADM_FMT_VOL_NAME, path);
}

bool ProcVolumeFormat::advance(FormatState to)
{
    FormatState now = state;
    // Cancelling is final. A plain store could overwrite a cancel() that came after the load; the
    // exchange fails in that case, puts the current state into `now`, and the loop looks again.
    while (now != FormatState::cancelling && !state.compare_exchange_weak(now, to)) {
    }
    return now != FormatState::cancelling;
}

static FmtRc writeResult(int error)
{
    if (!error) return FMT_OK;
    if (error == EEXIST) return FMT_EXISTS;
    // An exhausted quota and a file above the size limit count as lack of space, like a full disk.
    return error == ENOSPC || error == EDQUOT || error == EFBIG ? FMT_NO_SPACE : FMT_WRITE_FAILED;
}

static FmtRc fill(File& file, ProcVolumeFormat& volume)
{
    const CheckedBuffer megabyte(HERE, 1 << 20);
    // Allocate first: this fails at once when the disk is too small. File systems without allocation answer EINVAL.
    if (const int error = file.allocate(volume.sizeBytes); error && error != EINVAL) return writeResult(error);
    // The size is a whole number of megabytes, so the last write ends exactly at sizeBytes. The
    // counter is the volume's own, which lets others see the progress.
    for (; volume.bytes < volume.sizeBytes; volume.bytes += megabyte.size()) {
        // Asked before each megabyte, so a cancel or a halt waits for one write at most.
        if (pkIsHalting() || !volume.advance(FormatState::allocating)) return FMT_CANCELLED;
        if (const int error = file.write(megabyte.bytes())) return writeResult(error);
    }
    if (!volume.advance(FormatState::writingLastByte)) return FMT_CANCELLED;
    // Errors of sync and close count as well: without them, data that never reached the disk would
    // pass as a finished volume.
    if (const int error = file.sync()) return writeResult(error);
    return writeResult(file.close());
}

FmtRc procFormatVolumeSerially(ProcVolumeFormat& volume)
{
    const std::string& path = volume.path;
    if (!volume.isNew()) return FMT_EXISTS;
    // The device is missing: a file with its name would be stored in the machine's memory.
    if (path.starts_with("/dev/") && !path.starts_with("/dev/shm/")) return FMT_CREATE_FAILED;
    // A folder made here stays, even if the volume fails later.
    if (folderMake(folderOf(path))) return FMT_NO_FOLDER;
    File file;
    // Exclusive creation covers the time since isNew(): a file that appeared in between gives
    // EEXIST and is not overwritten.
    const int error = file.open(path, fileWrite | fileCreate | fileExclusive | fileDirect | fileUnnamed);
    if (error) return error == EEXIST ? FMT_EXISTS : FMT_CREATE_FAILED;
    const FmtRc rc = fill(file, volume);
    // While our file has no name, anything at this path belongs to someone else and must not be
    // removed.
    if (rc && file.hasName()) (void)fileRemove(path);
    return rc;
}

bool procMakeVolume(ProcVolumeFormat& volume, OutStreamDesc* out, const std::function<bool()>& define)
{
    const FmtRc rc = procFormatVolumeSerially(volume);
    volume.result = rc;
    // A cancel during the sync or close is noticed only here, when the file is already complete.
    // After this step a cancel no longer stops `define`.
    if (!rc && !volume.advance(FormatState::definingVolume)) volume.result = FMT_CANCELLED;
    procTellFormatFault(out, volume.path, volume.result);
    const bool isTaken = !volume.result && define();
    // This tests rc, not volume.result. With rc zero the file is ours and must go if it was
    // cancelled late or refused. With rc set, the file at this path may be one that existed
    // before, as with FMT_EXISTS.
    if (!rc && !isTaken) (void)fileRemove(volume.path);
    // The reservation lasts until the file is defined or removed, so that no other process takes
    // the name in between.
    volume.name.release();
    return isTaken;
}

void procTellFormatFault(OutStreamDesc* out, const std::string& path, FmtRc rc)
{
    switch (rc) {
    case FMT_OK:
        return;
    case FMT_EXISTS:
        return outTextLogf(out, folderExists(path) ? FMT_IS_DIR : FMT_FILE_EXISTS, path);
    case FMT_NO_SPACE:
        return outTextLogf(out, FMT_INSUFFICIENT_FILE_SPACE, path);
    case FMT_NO_FOLDER:
        return outTextLogf(out, FMT_DIR_CREATION_ERR, path);
    case FMT_WRITE_FAILED:
        return outTextLogf(out, FMT_WRITE_ERROR, path);
    case FMT_CREATE_FAILED:
        return outTextLogf(out, FMT_CREATE_ERROR, path);
    case FMT_CANCELLED:
        return outTextLogf(out, FMT_CREATE_CANCELLED, path);
    }
    // Reached only by a value that is none of the enumerators.
    outTextLogf(out, FMT_OTHER_ERROR, path, rc);
}

std::string ProcVolumeGrowth::text()
{
    const Locked lock(mutex);
    return files.empty() ? std::string() : files.back()->text();
}

void ProcVolumeGrowth::cancel()
{
    const Locked lock(mutex);
    for (const auto& file : files) file->cancel();
}

void ProcVolumeGrowth::show(std::shared_ptr<ProcVolumeFormat> next)
{
    const Locked lock(mutex);
    // cancel() reaches just the files already in the list. One that is added afterwards must be
    // cancelled here, under the same lock, or it would be made in full.
    if (isCancelled()) next->cancel();
    files.push_back(std::move(next));
}

std::string procNewVolumeName(const std::string& prefix, const char* letter, const char* suffix)
{
    const std::string beginning = psInInstance(prefix) + letter;
    for (std::int64_t seconds = clockSeconds();; seconds++) {
        std::string name = beginning;
        std::int64_t rest = seconds;
        // The lowest digits come first: 1234567890 gives 0987654, and the next second gives
        // 1987654. Seven digits repeat after ten million seconds, so the loop still has to test
        // each name and move on by a second when it is taken.
        for (int digit = 0; digit < 7; digit++, rest /= 10) name += static_cast<char>('0' + rest % 10);
        name += suffix;
        // A name that cannot be reserved belongs to a file that another process is making.
        if (!fileExists(name) && ProcVolumeName(name)) return name;
    }
}
