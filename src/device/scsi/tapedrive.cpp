// Tape drives with SCSI commands.
#include "device/scsi/tapedrive.h"

#include <algorithm>
#include <array>
#include <utility>

#include "device/scsi/scsirequest.h"
#include "device/scsi/tapeformats.h"
#include "kernel/bytes.h"
#include "platform/crypto.h"

namespace
{
constexpr unsigned markFlag = 0x80, endFlag = 0x40, keyMask = 15; // bits in the byte of the sense key
constexpr unsigned recoveredError = 1, blankCheck = 8, volumeOverflow = 13;
constexpr unsigned quick = 120; // seconds, for requests without any movement

// Turns the calls of TapeDrive into commands for one ScsiUnit. open() picks the family and the
// timeouts that later calls rely on. read(), write() and writeTapemarks() look at the completion
// code and then at the sense data of the same reply, so no other command may come in between.
// After a reset, device calls restore(), which sets modes and key again from the fields below.
class ScsiTapeDrive final : public TapeDrive
{
public:
    int open(const std::string& device);

    const DeviceIdentity& identity() const override { return device.identity(); }
    const TapeDriveInfo& info() const override { return itsInfo; }
    const DeviceError& error() const override { return device.error(); }

    int testReady() override { return device.send({0, 0, 0, 0, 0, 0}, quick); }
    int load() override { return device.send({0x1B, 0, 0, 0, 1, 0}, seconds->load); }
    int unload() override;
    int rewind() override { return device.send({1, 0, 0, 0, 0, 0}, seconds->rewind); }
    int read(std::span<std::byte> block, std::size_t& size) override;
    int write(std::span<const std::byte> block, bool& isNearEnd) override;
    int writeTapemarks(unsigned count) override;
    int spaceRecords(int count) override { return space(0, count); }
    int spaceToEnd() override { return space(3, 0); }
    int position(std::uint32_t& blockId) override;
    int locate(std::uint32_t blockId) override;
    int setMode(std::uint32_t format, unsigned blockSize) override;
    int medium(TapeMedium& medium) override;
    int capacity(std::uint32_t format, std::uint64_t& megabytes) override;
    int scale(unsigned percent) override;
    int guardData(bool isOn) override;
    int allowOverwrite(std::uint32_t blockId) override;
    int makeWorm() override;
    int logPage(unsigned page, std::vector<std::byte>& data) override;
    int deviceNumber(std::uint32_t& number) override;
    int setEncryption(std::span<const std::byte> key) override;
    TapeEncryption encryption() override;

private:
    int space(unsigned code, int count);
    bool isDone() const;
    int written(int code, bool& isNearEnd);
    bool hasWormType();
    int modes(unsigned page, std::span<std::byte> data);
    int selectModes();
    void restore(bool isNewMedium);

    ScsiUnit device;
    TapeDriveInfo itsInfo;
    DeviceFamily family = DeviceFamily::none;
    // The timeouts for model -1 serve until open() knows the model, so the pointer is never null.
    const ScsiTimeouts* seconds = &scsiTimeoutsOf(-1);
    std::uint32_t format = 0;
    // 0: blocks of variable length, for which the commands count bytes instead of blocks.
    unsigned blockSize = 0;
    bool hasModes = false; // modes must be set again after a reset of the drive
    // The last key that the drive has accepted, kept so that restore() can send it again.
    SecretKey key{};
};
} // namespace

// Sets drive only on success; after an error the caller's pointer is unchanged and the new object
// is destroyed.
int TapeDrive::open(const std::string& device, std::unique_ptr<TapeDrive>& drive)
{
    auto opened = std::make_unique<ScsiTapeDrive>();
    const int error = opened->open(device);
    if (!error) drive = std::move(opened);
    return error;
}

// After an error isProtected is only the default of an empty TapeMedium, so test the code first.
int TapeDrive::protection(bool& isProtected)
{
    TapeMedium loaded;
    const int code = medium(loaded);
    isProtected = loaded.isProtected;
    return code;
}

int ScsiTapeDrive::open(const std::string& name)
{
    if (const int error = device.open(name, 1)) return error;
    const int model = device.identity().model;
    family = scsiFamilyOf(model);
    seconds = &scsiTimeoutsOf(model);
    itsInfo.knowsScaling = family == DeviceFamily::k7x6;
    itsInfo.makesWorm = model == 55 || model == 58 || model == 59;
    itsInfo.guardsData = family == DeviceFamily::lto && (device.identity().can.writeFormats >> 8);
    // The family is tested first, so that other drives do not get the query. encryption() sends
    // commands and therefore needs the opened device.
    itsInfo.knowsEncryption = (family == DeviceFamily::lto || family == DeviceFamily::k7x6) && encryption().isCapable;
    // The callback holds this, so the object must stay at its address, as it does behind the
    // unique_ptr.
    device.whenReset = [this](bool isNewMedium) { restore(isNewMedium); };
    return 0;
}

int ScsiTapeDrive::unload()
{
    // Forgotten before the command, so that a later reset cannot bring this cartridge's key back
    // for the next one.
    key = {};
    return device.send({0x1B, 0, 0, 0, 0, 0}, seconds->load);
}

// ---- Blocks --------------------------------------------------------------------------------------------------------

static constexpr unsigned byteOf(std::size_t number, unsigned index) { return number >> 8 * index & 255; }

// Whether the command was carried out and the sense data tell more about it.
bool ScsiTapeDrive::isDone() const
{
    // A tapemark, a wrong length or the near end comes with key 0 and a flag, for which the action
    // table gives a code other than compOk although the drive did its work. A deferred error
    // proves nothing about this command.
    return !device.reply().sense.empty() && !device.isDeferred() && (device.senseByte(2) & keyMask) <= recoveredError;
}

int ScsiTapeDrive::read(std::span<std::byte> block, std::size_t& size)
{
    size = 0;
    // With fixed blocks, 65536 bytes and a blockSize of 512 give a count of 128. The command has
    // three bytes for the count, so it must stay below 16777216.
    const std::size_t count = blockSize ? block.size() / blockSize : block.size(), unit = blockSize ? blockSize : 1;
    const int code = device.send({8, blockSize != 0, byteOf(count, 2), byteOf(count, 1), byteOf(count, 0), 0},
                                 seconds->readWrite, block);
    if ((device.senseByte(2) & keyMask) == blankCheck) return compEndOfData;
    if (isDone() && device.senseByte(2) & markFlag) return compTapemark;
    if (code != compOk && !isDone()) return code;
    const std::int64_t left = device.left();
    // With variable blocks, 65536 asked and 64536 left give 1000. A longer block makes left
    // negative: -4464 gives 70000 and compWrongLength. size is then the length of the block on the
    // tape, more than the buffer holds. The signed 64-bit type keeps the subtraction from
    // wrapping.
    size = static_cast<std::size_t>(static_cast<std::int64_t>(count) - left) * unit;
    return left < 0 ? compWrongLength : compOk;
}

int ScsiTapeDrive::write(std::span<const std::byte> block, bool& isNearEnd)
{
    const std::size_t count = blockSize ? block.size() / blockSize : block.size();
    const int code = device.send({10, blockSize != 0, byteOf(count, 2), byteOf(count, 1), byteOf(count, 0), 0},
                                 seconds->readWrite, {}, block);
    return written(code, isNearEnd);
}

// Judges the reply to the send() just before. A deferred error returns before isNearEnd is set, so
// callers should give it a value beforehand.
int ScsiTapeDrive::written(int code, bool& isNearEnd)
{
    // Errors of earlier blocks mean lost data, not the end of the tape.
    if (device.isDeferred() && code != compOk) return code == compEndOfMedium ? int{compMediumFailure} : code;
    const bool isAtEnd = device.senseByte(2) & endFlag;
    isNearEnd = isDone() && isAtEnd;
    // With the end flag, key 0 and nothing left, the block is written: compOk, and isNearEnd is
    // true. The same flag with something left gives compEndOfMedium below, as does key 13 with
    // something left.
    if ((code == compOk || isDone()) && device.left() == 0) return compOk;
    const bool isOver = (device.senseByte(2) & keyMask) == volumeOverflow;
    return isOver || (isDone() && isAtEnd) ? compEndOfMedium : code;
}

// Allows 10 seconds more for each tapemark. The near end is not passed on, since tapemarks that
// were written count as success.
int ScsiTapeDrive::writeTapemarks(unsigned count)
{
    bool isNearEnd = false;
    const int code = device.send({0x10, 0, byteOf(count, 2), byteOf(count, 1), byteOf(count, 0), 0},
                                 seconds->writeFilemark + 10 * count);
    return written(code, isNearEnd);
}

// ---- Positions -----------------------------------------------------------------------------------------------------

int ScsiTapeDrive::space(unsigned code, int count)
{
    static constexpr unsigned longest = 28800;
    // A negative count spaces backwards: -1 becomes 0xFFFFFF in the three bytes, so the range is
    // -8388608 to 8388607.
    const auto number = static_cast<std::uint32_t>(count);
    return device.send({0x11, code, byteOf(number, 2), byteOf(number, 1), byteOf(number, 0), 0}, longest);
}

int ScsiTapeDrive::position(std::uint32_t& blockId)
{
    static constexpr unsigned isUnknown = 4;
    std::array<std::byte, 20> data{};
    const unsigned flags = family == DeviceFamily::ecartridge ? 1 : 0; // 1: block numbers that LOCATE understands
    if (const int code = device.send({0x34, flags, 0, 0, 0, 0, 0, 0, 0, 0}, quick, data)) return code;
    if (std::to_integer<unsigned>(data[0]) & isUnknown) return compMediumFailure;
    blockId = be32(&data[4]);
    return compOk;
}

int ScsiTapeDrive::locate(std::uint32_t blockId)
{
    // The counterpart of the flag in position(): both must use the same kind of block number, as
    // ids from there come back here.
    const unsigned flags = family == DeviceFamily::ecartridge ? 4 : 0;
    return device.send(
        {0x2B, flags, 0, byteOf(blockId, 3), byteOf(blockId, 2), byteOf(blockId, 1), byteOf(blockId, 0), 0, 0, 0},
        seconds->locate);
}

// ---- Modes ---------------------------------------------------------------------------------------------------------

// The mode page that switches compression depends on the family.
static constexpr unsigned compressionPage = 0x0F, configurationPage = 0x10;
// Yields the compression page for DeviceFamily::none too, so callers test for none before they ask
// for the page.
static unsigned pageOf(DeviceFamily family)
{
    static constexpr DeviceFamily configured[] = {DeviceFamily::dlt, DeviceFamily::ecartridge, DeviceFamily::k5x2,
                                                  DeviceFamily::k7x4};
    return std::count(std::begin(configured), std::end(configured), family) ? configurationPage : compressionPage;
}

// The command has one byte for the length, so data may hold at most 255 bytes. Callers expect a
// header of 4 bytes, a descriptor of 8, and the page at 12.
int ScsiTapeDrive::modes(unsigned page, std::span<std::byte> data)
{
    return device.send({0x1A, 0, page, 0, static_cast<unsigned>(data.size()), 0}, quick, data);
}

int ScsiTapeDrive::setMode(std::uint32_t wanted, unsigned size)
{
    const TapeFormat* known = tapeFormatOf(family, wanted);
    const std::uint32_t formats = device.identity().can.writeFormats;
    // Tested only if a format is wanted and the drive's formats are known; then all wanted bits
    // must be writable.
    if (wanted && formats && !(known && (wanted & formats) == wanted)) return compIllegalRequest;
    // Stored first because selectModes() reads the fields. They stay even if it fails, so
    // restore() tries them again.
    format = wanted, blockSize = size, hasModes = true;
    return selectModes();
}

// Sets density, block size and compression.
int ScsiTapeDrive::selectModes()
{
    static constexpr unsigned seconds = 600;
    static constexpr std::size_t header = 4, descriptor = 8, withoutPage = header + descriptor;
    static constexpr std::byte canCompress{0x40};
    std::array<std::byte, 28> data{};
    // compIllegalRequest stands for a drive without the page: the work goes on with header and
    // descriptor alone, 12 bytes instead of 28. Other errors end it.
    int code = family == DeviceFamily::none ? int{compIllegalRequest} : modes(pageOf(family), data);
    if (code && code != compIllegalRequest) return code;
    const bool isTold =
        !code && (pageOf(family) != compressionPage || (data[withoutPage + 2] & canCompress) != std::byte{});
    const std::size_t size = isTold ? data.size() : withoutPage;
    const TapeFormat* known = tapeFormatOf(family, format);
    const bool compresses = !known || format == known->compressed;
    // Length and medium type are part of the drive's answer and must be 0 in the data that go
    // back.
    data[0] = data[1] = std::byte{0};
    data[2] = std::byte{0x10}; // buffered: the drive answers before a block is on the tape
    data[3] = std::byte{descriptor};
    data[header] = static_cast<std::byte>(known ? known->density : 0);
    putBe32(&data[header + 4], blockSize); // three bytes; the first of the four is not used
    std::byte* page = &data[withoutPage];
    page[0] &= std::byte{0x3F};
    if (pageOf(family) == compressionPage)
        page[2] = static_cast<std::byte>(compresses ? 0xC0 : 0x40);
    else
        page[14] = std::byte{compresses};
    const auto select = [&](std::size_t bytes) {
        return device.send({0x15, 0x10, 0, 0, static_cast<unsigned>(bytes), 0}, seconds, {},
                           std::span(data).first(bytes));
    };
    code = select(size);
    // A drive that rejects the page still gets its density and block size; its compression is then
    // not changed.
    return code == compIllegalRequest && isTold ? select(withoutPage) : code;
}

void ScsiTapeDrive::restore(bool isNewMedium)
{
    // The copy keeps the bytes valid while setEncryption() replaces key.
    const SecretKey last = key;
    if (isNewMedium) key = {};
    // Without an earlier setMode() the fields are only zeros, which should not replace the drive's
    // own settings.
    if (hasModes) (void)selectModes();
    if (last.size() && !isNewMedium) (void)setEncryption(last.bytes());
}

// ---- The medium ----------------------------------------------------------------------------------------------------

static constexpr unsigned mediumTypeAttribute = 0x0408, wormType = 0x80;

// The order matters: protection, density and medium type are taken from the mode data before the
// later WORM queries overwrite the array.
int ScsiTapeDrive::medium(TapeMedium& medium)
{
    medium = {};
    if (const int code = testReady()) return code;
    std::array<std::byte, 28> data{};
    int code = modes(family == DeviceFamily::none ? 0U : pageOf(family), data);
    if (code == compIllegalRequest) code = modes(0, data);
    if (code) return code;
    const auto at = [&data](std::size_t index) { return std::to_integer<unsigned>(data[index]); };
    medium.isProtected = at(2) & 0x80;
    if (const TapeFormat* known = tapeFormatBy(family, static_cast<std::uint8_t>(at(4)))) {
        // Offsets 14 and 26 are bytes 2 and 14 of the page at 12, the ones that selectModes()
        // sets.
        const bool compresses = pageOf(family) == compressionPage ? at(14) & 0x80 : at(26) == 1;
        medium.format = compresses ? known->compressed : known->plain;
    }
    const int model = device.identity().model;
    if ((model >= 63 && model <= 67) || family == DeviceFamily::k7x6) medium.isWorm = at(1) == 1;
    if (model == 68 || model == 69) medium.isWorm = at(1) == wormType;
    if (itsInfo.makesWorm || model == 71 || model == scsiAnyLto) medium.isWorm = hasWormType();
    if (model == 34 || model == 35) medium.isWorm = modes(0x31, std::span(data).first(22)) == 0 && at(16) & 0x40;
    // Byte 24 is there only if the additional length in byte 7 is at least 17, as 7 + 17 = 24.
    if (family == DeviceFamily::ecartridge)
        medium.isWorm = device.send({3, 0, 0, 0, data.size(), 0}, quick, data) == 0 && at(7) >= 17 && at(24) & 2;
    // An unknown capacity is not an error here; it is reported as 0.
    if (capacity(medium.format, medium.megabytes)) medium.megabytes = 0;
    return compOk;
}

// The answer has 4 bytes of length, 5 of attribute header, and the value in byte 9. A failed
// command counts as false.
bool ScsiTapeDrive::hasWormType()
{
    std::array<std::byte, 10> data{};
    return device.send(
               {0x8C, 0, 0, 0, 0, 0, 0, 0, mediumTypeAttribute >> 8, mediumTypeAttribute & 255, 0, 0, 0, 10, 0, 0}, 150,
               data) == 0 &&
           data[9] == std::byte{wormType};
}

int ScsiTapeDrive::capacity(std::uint32_t wanted, std::uint64_t& megabytes)
{
    std::vector<TapeDensity> all;
    const TapeFormat* known = tapeFormatOf(family, wanted);
    if (const int code = device.densities(true, all)) return code;
    for (const TapeDensity& one : all) {
        // Without a known density nothing is skipped, and the first entry is taken.
        if (known && known->density && one.code != known->density && one.otherCode != known->density) continue;
        megabytes = one.megabytes;
        return compOk;
    }
    return compIllegalRequest;
}

int ScsiTapeDrive::scale(unsigned percent)
{
    static constexpr unsigned all = 0xFFFF, longest = 18000;
    if (!itsInfo.knowsScaling) return compIllegalRequest;
    // 50 percent gives 50 * 256 / 100 = 128, shifted to 0x8000, about half of 0xFFFF.
    const unsigned share = percent < 100 ? percent * 256 / 100 << 8 : all;
    return device.send({0x0B, 0, 0, byteOf(share, 1), byteOf(share, 0), 0}, longest);
}

int ScsiTapeDrive::guardData(bool isOn)
{
    static constexpr unsigned withSubpages = 0x40, subpage = 1;
    static constexpr std::size_t header = 4, writeMode = header + 5;
    std::array<std::byte, 36> data{};
    const unsigned size = data.size();
    // The 8 asks for no block descriptor, so the page follows the header directly, at 4.
    if (const int code = device.send({0x1A, 8, configurationPage, subpage, size, 0}, quick, data)) return code;
    // Only the upper half of the byte changes: 0x03 becomes 0x13 when switched on.
    const std::byte wanted = (data[writeMode] & std::byte{15}) | std::byte{isOn} << 4;
    if (data[header] != static_cast<std::byte>(withSubpages | configurationPage)) return compIllegalRequest;
    // Stores the new value but compares the old one, so a drive that is already set gets no MODE
    // SELECT.
    if (std::exchange(data[writeMode], wanted) == wanted) return compOk;
    data[0] = data[1] = data[3] = std::byte{0};
    data[2] = std::byte{0x10};
    return device.send({0x15, 0x10, 0, 0, size, 0}, quick, {}, data);
}

int ScsiTapeDrive::allowOverwrite(std::uint32_t blockId)
{
    return device.send({0x82, 0, 1, 0, 0, 0, 0, 0, byteOf(blockId, 3), byteOf(blockId, 2), byteOf(blockId, 1),
                        byteOf(blockId, 0), 0, 0, 0, 0},
                       quick);
}

int ScsiTapeDrive::makeWorm()
{
    std::array<std::byte, 10> list{}; // a list with one attribute of one byte
    // The length of what follows: 5 bytes of attribute header and 1 of value.
    list[3] = std::byte{6};
    putBe16(&list[4], mediumTypeAttribute);
    list[6] = std::byte{0x80}, list[8] = std::byte{1}, list[9] = std::byte{wormType};
    int code = rewind();
    // Writing at the beginning of the tape gives up what was recorded there. A failed step keeps
    // the later ones from running.
    if (!code) code = writeTapemarks(1);
    if (!code) code = device.send({0x8D, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, list.size(), 0, 0}, 300, {}, list);
    return code;
}

int ScsiTapeDrive::logPage(unsigned page, std::vector<std::byte>& data)
{
    static constexpr std::size_t header = 4;
    data.assign(1024, {});
    const int code = device.send({0x4D, 0, 0x40 | (page & 0x3F), 0, 0, 0, 0, 4, 0, 0}, quick, data);
    // The length in bytes 2 and 3 leaves out the header: 60 there means 64 bytes. A page longer
    // than 1024 is cut, and an error leaves data empty.
    data.resize(code ? 0 : std::min<std::size_t>(data.size(), header + be16(&data[2])));
    return code;
}

int ScsiTapeDrive::deviceNumber(std::uint32_t& number)
{
    std::array<std::byte, 8> data{};
    const int code = device.send({0xA3, 5, 0, 0, 0, 0, 0, 0, 0, data.size(), 0, 0}, quick, data);
    // Only a number of four bytes is accepted. After a failed command number is overwritten all
    // the same, so test the code first.
    if (!code && be16(&data[2]) != 4) return compIllegalRequest;
    number = be32(&data[4]);
    return code;
}

// ---- Encryption ----------------------------------------------------------------------------------------------------

static constexpr unsigned tapeEncryption = 0x20, capabilitiesPage = 0x10, statePage = 0x20, setPage = 0x10;

// An empty key switches encryption off: the mode bytes stay 0 and 20 bytes are sent. With a key it
// is 52.
int ScsiTapeDrive::setEncryption(std::span<const std::byte> wanted)
{
    static constexpr std::size_t withoutKey = 20, keySize = 32;
    if (!itsInfo.knowsEncryption || (!wanted.empty() && wanted.size() != keySize)) return compIllegalRequest;
    const std::size_t size = withoutKey + wanted.size();
    std::array<std::byte, withoutKey + keySize> data{};
    putBe16(data.data(), setPage);
    putBe16(&data[2], static_cast<std::uint16_t>(size - 4));
    data[5] = std::byte{4}; // the drive drops the key when the medium leaves
    if (!wanted.empty()) {
        data[4] = std::byte{0x20};
        data[6] = data[7] = std::byte{2};
        data[8] = std::byte{device.identity().model != 68};
        putBe16(&data[18], keySize);
        std::copy(wanted.begin(), wanted.end(), &data[withoutKey]);
    }
    const int code = device.send({0xB5, tapeEncryption, 0, setPage, 0, 0, 0, 0, 0, static_cast<unsigned>(size), 0, 0},
                                 1200, {}, std::span(data).first(size));
    // Runs after success and failure alike, so that the key does not stay behind in the buffer.
    wipeMemory(data);
    // After an error the field keeps the earlier key, so restore() sends only a key that the drive
    // has accepted.
    if (!code) key = SecretKey(wanted);
    return code;
}

TapeEncryption ScsiTapeDrive::encryption()
{
    static constexpr unsigned both = 0x0A; // the drive encrypts and decrypts
    std::array<std::byte, 56> data{};
    const auto at = [&data](std::size_t index) { return std::to_integer<unsigned>(data[index]); };
    // Each call overwrites data, so the capabilities must be tested before the state is asked for.
    const auto ask = [&](unsigned page) {
        return device.send({0xA2, tapeEncryption, 0, page, 0, 0, 0, 0, 0, data.size(), 0, 0}, quick, data);
    };
    if (ask(capabilitiesPage) || (at(24) & both) != both) return {};
    // A drive that does not tell its state still counts as capable, with the other two values
    // false.
    const bool isTold = ask(statePage) == 0;
    const unsigned controls = at(12) >> 4 & 7; // tells who can set keys
    return {true, isTold && at(5) == 2 && at(6) == 2, isTold && controls > 1};
}
