// A tape drive, by its path. One thread at a time. Every request returns a completion code (device/scsi/scsidevice.h).
// Until somebody else may have moved the tape, the drive stands where the last request has left it.
#pragma once

#include "device/scsi/mediumdrive.h"

struct TapeMedium {
    int type = -1;               // medium type code, as libraries tell it: 430; -1: not known
    std::uint32_t format = 0;    // the recording format, one bit, as the device support table has it
    std::uint64_t megabytes = 0; // capacity without compression; 0: not told
    bool isProtected = false, isWorm = false;
};

struct TapeDriveInfo {
    std::uint32_t deviceType = 0; // 21: LTO
    std::uint32_t readFormats = 0, writeFormats = 0;
    bool knowsEncryption = false, knowsScaling = false;
    bool guardsData = false; // it can be told to write only behind them
    bool makesWorm = false;  // of rewritable media
};

struct TapeEncryption { // as the drive does it now
    bool isCapable = false, isOn = false;
    bool isManaged = false; // its library or the system has the keys, and nobody else sets any
};

class TapeDrive : public MediumDrive
{
public:
    // 0 or the system's error number: ENOENT, EBUSY while somebody else has it, ENODEV when it is no tape drive.
    [[nodiscard]] static int open(const std::string& device, std::unique_ptr<TapeDrive>& drive);
    virtual const TapeDriveInfo& info() const = 0;

    [[nodiscard]] int protection(bool& isProtected) override;
    [[nodiscard]] virtual int rewind() = 0;
    // One block. compTapemark, compEndOfData; compWrongLength when it is longer than the buffer, which then has its
    // beginning. The tape stands behind the block or the tapemark, before the end of data.
    [[nodiscard]] virtual int read(std::span<std::byte> block, std::size_t& size) = 0;
    // compEndOfMedium: nothing of it is on the tape. isNearEnd: it is written, but little more will fit.
    [[nodiscard]] virtual int write(std::span<const std::byte> block, bool& isNearEnd) = 0;
    // What was written before is on the medium when this returns; 0: only that.
    [[nodiscard]] virtual int writeTapemarks(unsigned count) = 0;
    [[nodiscard]] virtual int spaceRecords(int count) = 0;          // compTapemark: one lay between, and was passed
    [[nodiscard]] virtual int spaceToEnd() = 0;                     // of the data
    [[nodiscard]] virtual int position(std::uint32_t& blockId) = 0; // tapemarks count as blocks
    [[nodiscard]] virtual int locate(std::uint32_t blockId) = 0;
    // The recording format of what is written from the beginning of the tape (0: the drive's own) and the size of all
    // blocks (0: of any size).
    [[nodiscard]] virtual int setMode(std::uint32_t format, unsigned blockSize) = 0;
    [[nodiscard]] virtual int medium(TapeMedium& medium) = 0;
    [[nodiscard]] virtual int capacity(std::uint32_t format, std::uint64_t& megabytes) = 0; // 0: of its own format
    // Of a tape at its beginning, in percent of what fits on it: less is found sooner. All that it holds is lost.
    [[nodiscard]] virtual int scale(unsigned percent) = 0;
    // Whether the drive itself refuses to write over data. It can be switched off at the beginning of the tape only.
    // compIllegalRequest: it cannot do that.
    [[nodiscard]] virtual int guardData(bool isOn) = 0;
    [[nodiscard]] virtual int allowOverwrite(std::uint32_t blockId) = 0; // where the tape stands, once
    [[nodiscard]] virtual int makeWorm() = 0; // of a medium that can become one; all that it holds is lost
    [[nodiscard]] virtual int logPage(unsigned page, std::vector<std::byte>& data) = 0; // 0x2E: its alerts
    [[nodiscard]] virtual int deviceNumber(std::uint32_t& number) = 0; // as the manager of its library knows it
    // 32 bytes, for all that is written and read from now on, until the medium leaves; empty: off.
    [[nodiscard]] virtual int setEncryption(std::span<const std::byte> key) = 0;
    virtual TapeEncryption encryption() = 0;
};
