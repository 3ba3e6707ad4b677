// A tape drive, for one thread at a time. Every request returns a completion code (device/scsi/scsidevice.h).
#pragma once

#include "device/scsi/mediumdrive.h"

struct TapeMedium {
    std::uint32_t format = 0;    // a single bit, as in TapeFormatRow::code
    std::uint64_t megabytes = 0; // capacity without compression; 0: not told
    bool isProtected = false, isWorm = false;
};

struct TapeDriveInfo {
    bool knowsEncryption = false, knowsScaling = false;
    bool guardsData = false; // the drive can refuse to write over data
    bool makesWorm = false;  // can turn rewritable media into write-once ones
};

struct TapeEncryption { // how the drive encrypts now
    bool isCapable = false, isOn = false;
    bool isManaged = false; // the library or the operating system manages the keys
};

class TapeDrive : public MediumDrive
{
public:
    // 0 or an error number. EBUSY: another program or system has the drive; ENODEV: it is no tape drive.
    [[nodiscard]] static int open(const std::string& device, std::unique_ptr<TapeDrive>& drive);
    virtual const TapeDriveInfo& info() const = 0;

    [[nodiscard]] int protection(bool& isProtected) override;
    [[nodiscard]] virtual int rewind() = 0;
    // Reads a block, or returns compTapemark or compEndOfData. compWrongLength: the block is longer than the buffer,
    // which holds the block's beginning.
    [[nodiscard]] virtual int read(std::span<std::byte> block, std::size_t& size) = 0;
    // Writes a block. compEndOfMedium: the block did not fit. isNearEnd: little more will fit.
    [[nodiscard]] virtual int write(std::span<const std::byte> block, bool& isNearEnd) = 0;
    // Writes tapemarks, and returns when all earlier data are on the medium. A count of 0 only waits for the data.
    [[nodiscard]] virtual int writeTapemarks(unsigned count) = 0;
    [[nodiscard]] virtual int spaceRecords(int count) = 0; // compTapemark: stopped at a tapemark
    [[nodiscard]] virtual int spaceToEnd() = 0;
    [[nodiscard]] virtual int position(std::uint32_t& blockId) = 0; // tapemarks count as blocks
    [[nodiscard]] virtual int locate(std::uint32_t blockId) = 0;
    // Sets the format for tapes written from their beginning (0: the drive's own), and the size of all blocks (0: any).
    [[nodiscard]] virtual int setMode(std::uint32_t format, unsigned blockSize) = 0;
    [[nodiscard]] virtual int medium(TapeMedium& medium) = 0;
    [[nodiscard]] virtual int capacity(std::uint32_t format, std::uint64_t& megabytes) = 0; // format 0: the drive's own
    // Limits a tape, which must stand at its beginning, to a share of its capacity. All its data are lost.
    [[nodiscard]] virtual int scale(unsigned percent) = 0;
    // Makes the drive itself refuse to overwrite data. With isOn false, the drive allows this again; the tape must then
    // stand at its beginning.
    [[nodiscard]] virtual int guardData(bool isOn) = 0;
    [[nodiscard]] virtual int allowOverwrite(std::uint32_t blockId) = 0; // once, for the block where the tape stands
    [[nodiscard]] virtual int makeWorm() = 0; // makes the medium write-once; all its data are lost
    [[nodiscard]] virtual int logPage(unsigned page, std::vector<std::byte>& data) = 0;
    [[nodiscard]] virtual int deviceNumber(std::uint32_t& number) = 0; // the drive's number at its library's manager
    // Sets the key (32 bytes) for everything that is written and read until the medium leaves; empty: no encryption.
    [[nodiscard]] virtual int setEncryption(std::span<const std::byte> key) = 0;
    virtual TapeEncryption encryption() = 0;
};
