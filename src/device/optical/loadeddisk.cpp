/*
 * Handles the optical disk in one drive: finds out which volume it is, reads and writes its
 * sectors and labels, and counts losses. look() opens the drive and reads the label, and keeps the
 * answer in found as long as the drive stays ready. The sector methods rely on the medium data
 * that reading the label fills in. Written data counts as unforced until force() succeeds. If the
 * disk has to be identified again before that, the data is counted in itsLosses.
 */
#include "device/optical/loadeddisk.h"

#include "device/blame.h"
#include "device/devicefailure.h"
#include "messages/device.h"
#include "output/outmsg.h"

ByDevice<LoadedDisk>& LoadedDisk::all()
{
    static ByDevice<LoadedDisk> disks;
    return disks;
}

// ---- Failures ------------------------------------------------------------------------------------------------------

PvrRc LoadedDisk::fail(const char* operation, int code)
{
    if (pvrIsProtection(code)) {
        outMsgf(PVR_WRITE_PROTECT_ERROR, type().name, itsLabel.name);
        return pvrIoError;
    }
    // Fetched before the trial read below, which may replace the drive's error data.
    const DeviceError error = drive->error();
    std::vector<std::byte> first(opticalLabelSize);
    // After a failed read, tries sector 0 to learn whether the drive can read anything else on
    // this disk. This is skipped after a system error.
    const bool readsOthers = reads && !error.systemError && drive->read(0, first) == 0;
    const PvrRc rc = pvrReportFailure(device, itsLabel.name, operation, code, error, reads, readsOthers);
    if (code == compOpticalFailure) {
        itsMedium.isProtected = true; // so that writing does not go on with side B
        outMsgf(PVR_OPTICALVOL_IS_READO, type().name, itsLabel.name);
        outMsgf(PVR_MOVE_DATA_OFF_VOL, itsLabel.name);
    }
    return rc;
}

// Reads the label again and compares name and side with what was there before. Unforced data is
// given up first: with the same disk still in place, the result is pvrUnreachable if there was
// such data and pvrOk if not. A blank or foreign disk gives pvrNoVolume.
PvrRc LoadedDisk::verify()
{
    // A copy, because readLabel() clears itsLabel.
    const OpticalLabel before = itsLabel;
    const bool loses = std::exchange(isUnforced, false);
    itsLosses += loses;
    outMsgf(VERIFYING_LABEL, type().name, before.name, device);
    found = readLabel();
    if (*found != pvrOk) return *found == pvrIoError || *found == pvrUnreachable ? *found : pvrNoVolume;
    if (itsLabel.name == before.name && itsLabel.isSideB == before.isSideB) return loses ? pvrUnreachable : pvrOk;
    outMsgf(VOLUME_SWITCHED, type().name, before.name, device, itsLabel.name);
    return pvrNoVolume;
}

// ---- The disk in the drive -----------------------------------------------------------------------------------------

const TapeType& LoadedDisk::type() const
{
    const DeviceType known = drive ? static_cast<DeviceType>(drive->deviceType()) : DeviceType::optical;
    // Only a plain optical type turns into WORM; other known types stay as the drive reports them.
    // Without a drive, optical is assumed.
    const bool isOfWormClass = known == DeviceType::optical && itsMedium.isWorm;
    return *tapeTypeOf(isOfWormClass ? DeviceType::worm : known);
}

bool LoadedDisk::hasTwoSides() const
{
    const TapeFormatRow* const format = tapeFindFormat(type(), itsMedium.format);
    return format && format->sides == 2;
}

PvrRc LoadedDisk::open()
{
    if (const PvrRc rc = openDrive()) return rc;
    const int code = ask([&]() REQUIRES(mutex) { return drive->testReady(); });
    // Only a missing disk counts here. Other errors pass, and show up when readLabel() uses the
    // drive.
    if (code != compNoMedium) return pvrOk;
    drive.reset();
    return pvrNoVolume;
}

PvrRc LoadedDisk::readLabel()
{
    itsLabel = {};
    itsMedium = {};
    std::vector<std::byte> first(opticalLabelSize);
    const int code = ask([&]() REQUIRES(mutex) {
        // Must come before the read: it fills itsMedium, whose sector size is needed to check the
        // label.
        const int failure = drive->prepare(itsMedium);
        return failure ? failure : drive->read(0, first);
    });
    if (code == compNoMedium) return pvrNoVolume;
    if (code && code != compEndOfData) return fail("RDLABEL", code);
    const bool isLabel = !code && opticalReadLabel(first, itsLabel);
    pvrHasWorked(device, itsLabel.name, PvrWork::read);
    if (code) return pvrBlank;
    if (isLabel) {
        // Data must begin behind the label and on a sector boundary, since it is addressed by
        // sector. With sectors of 2048 bytes, 4096 fits, but 5000 leaves 904 and the label is
        // refused.
        if (itsLabel.begin >= opticalLabelSize && itsLabel.begin % itsMedium.sectorSize == 0) return pvrOk;
        outDiagf(HERE, "The data of volume %s begin at byte %u.", itsLabel.name.c_str(), itsLabel.begin);
    }
    itsLabel = {};
    const auto isZero = [](std::byte one) { return one == std::byte{0}; };
    // Only zeros count as blank. Anything else may be someone's data, so it is reported as a wrong
    // block.
    return std::all_of(first.begin(), first.end(), isZero) ? pvrBlank : pvrWrongBlock;
}

PvrRc LoadedDisk::look()
{
    // The kept answer holds only while the drive is still ready. Otherwise the disk may have been
    // changed, and unforced data counts as lost, once, because the flag is cleared with it.
    if (found && drive && drive->testReady() == 0) return *found;
    if (std::exchange(isUnforced, false)) itsLosses++;
    found.reset();
    if (const PvrRc rc = open()) return rc;
    const PvrRc rc = readLabel();
    // Failures of the drive are not kept, so the next call tries again.
    if (rc != pvrUnreachable && rc != pvrIoError) found = rc;
    return rc;
}

// ---- Sectors -------------------------------------------------------------------------------------------------------

std::uint32_t LoadedDisk::sectorsOf(std::size_t bytes) const
{
    // Rounds up: with sectors of 2048 bytes, 2048 bytes need 1 sector and 2049 need 2. The sector
    // size must not be zero.
    return static_cast<std::uint32_t>((bytes + itsMedium.sectorSize - 1) / itsMedium.sectorSize);
}

PvrRc LoadedDisk::read(std::uint32_t sector, std::span<std::byte> data)
{
    bool isBlank = false;
    const PvrRc rc = performRead(itsLabel.name, sector, [&]() REQUIRES(mutex) {
        std::vector<std::byte> whole;
        std::span<std::byte> to = data;
        // The drive gets whole sectors only. For 3000 bytes and sectors of 2048, 4096 are read
        // into a buffer and the first 3000 copied out.
        if (data.size() % itsMedium.sectorSize) {
            whole.resize(std::size_t{sectorsOf(data.size())} * itsMedium.sectorSize);
            to = whole;
        }
        const int code = drive->read(sector, to);
        isBlank = code == compEndOfData;
        if (!whole.empty()) std::copy_n(whole.begin(), data.size(), data.begin());
        // Reaching blank sectors is no failure of the drive, so it is hidden from performRead and
        // returned as pvrEndOfVolume below.
        return isBlank ? int{compOk} : code;
    });
    if (!rc) itsProcessed += data.size();
    return rc || !isBlank ? rc : pvrEndOfVolume;
}

PvrRc LoadedDisk::write(std::uint32_t sector, std::span<const std::byte> data)
{
    const PvrRc rc = perform("WRITE", [&]() REQUIRES(mutex) {
        if (data.size() % itsMedium.sectorSize == 0) return drive->write(sector, data);
        std::vector<std::byte> whole(data.begin(), data.end());
        // Fills the last sector with zeros: 3000 bytes become 4096 with sectors of 2048.
        whole.resize(std::size_t{sectorsOf(data.size())} * itsMedium.sectorSize);
        return drive->write(sector, whole);
    });
    if (rc) return rc;
    itsProcessed += data.size();
    isUnforced = true;
    return pvrOk;
}

PvrRc LoadedDisk::force()
{
    if (!isUnforced) return pvrOk;
    const PvrRc rc = perform("FLUSH", [&]() REQUIRES(mutex) { return drive->force(); });
    // The flag is cleared even on failure, so the same data is not forced or counted again. If it
    // was already cleared during the call, as verify() does, the loss has been counted there.
    if (std::exchange(isUnforced, false) && rc) itsLosses++;
    return rc;
}

PvrRc LoadedDisk::findBlank(std::uint32_t& sector)
{
    // Kept apart because sector is also the output.
    const std::uint32_t from = sector;
    return perform("LOCATE", [&]() REQUIRES(mutex) {
        const int code = drive->findBlank(from, sector);
        // No blank sector is left: the result is the sector count, one past the last sector, and
        // counts as success.
        if (code == compEndOfMedium) sector = itsMedium.sectors;
        return code == compEndOfMedium ? int{compOk} : code;
    });
}

// ---- Labels --------------------------------------------------------------------------------------------------------

PvrRc LoadedDisk::write(const OpticalLabel& label)
{
    const std::vector<std::byte> bytes = opticalPutLabel(label);
    // Dropped before writing, so that after a failure look() reads the label from the disk again.
    found.reset();
    const PvrRc rc = perform("WRITE", [&]() REQUIRES(mutex) {
        const int code = drive->write(0, bytes);
        if (code == compWormIsWritten) outMsgf(PVR_LABEL_TO_WRITTEN_WORM, device);
        return code ? code : drive->force();
    });
    if (rc) return rc;
    pvrHasWorked(device, label.name, PvrWork::write);
    itsLabel = label;
    found = pvrOk;
    return pvrOk;
}

void LoadedDisk::close(bool ejects)
{
    if (!drive) return;
    if (force() != pvrOk) outDiagf(HERE, "The last data of volume %s may be lost.", itsLabel.name.c_str());
    // Checks the drive again, as it may have been given up while forcing.
    if (ejects && drive) {
        const int code = drive->unload();
        if (code && code != compNoMedium) (void)pvrReportFailure(device, itsLabel.name, "OFFL", code, drive->error());
    }
    itsLabel = {};
    found.reset();
    drive.reset();
}
