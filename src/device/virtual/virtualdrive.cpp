// A virtual tape drive.
#include <algorithm>

#include "device/virtual/cartridge.h"
#include "device/virtual/virtualdevice.h"
#include "kernel/strings.h"

namespace
{
struct Generation {
    unsigned number; // fixed: stored
    std::string_view name;
    const char* product;
    unsigned density;
    std::uint64_t megabytes;
    const char *ending, *wormEnding; // of barcodes
    unsigned older;                  // how many generations before its own a drive reads; it writes the last of them
};
// The order of the rows matters: ages are differences between row positions, because the numbers
// have gaps (LTO5 is 5, LTO6 is 16). Rows of a family stay together from old to new, and `older`
// must not reach past the first row of the family. K7X6 has 1 and so reaches K7X6-2, but not LTO9
// above it.
constexpr Generation generations[] = {{1, "LTO1", "Ultrium 1", 0x40, 100000, "L1", "L1", 0},
                                      {2, "LTO2", "Ultrium 2-SCSI", 0x42, 200000, "L2", "L2", 1},
                                      {3, "LTO3", "Ultrium 3-SCSI", 0x44, 400000, "L3", "LT", 2},
                                      {4, "LTO4", "Ultrium 4-SCSI", 0x46, 800000, "L4", "LU", 2},
                                      {5, "LTO5", "Ultrium 5-SCSI", 0x58, 1500000, "L5", "LV", 2},
                                      {16, "LTO6", "Ultrium 6-SCSI", 0x5A, 2500000, "L6", "LW", 2},
                                      {17, "LTO7", "Ultrium 7-SCSI", 0x5C, 6000000, "L7", "LX", 2},
                                      {18, "LTO8", "Ultrium 8-SCSI", 0x5E, 12000000, "L8", "LY", 1},
                                      {19, "LTO9", "Ultrium 9-SCSI", 0x60, 18000000, "L9", "LZ", 1},
                                      {virtualK7x6 - 1, "K7X6-2", "K7X6-2", 0x52, 500000, "K6", "KW", 0},
                                      {virtualK7x6, "K7X6", "K7X6-3", 0x53, 500000, "K6", "KW", 1},
                                      {12, "DLTS4", "DLT-S4", 0x4B, 800000, "S4", "S4", 0},
                                      {15, "9840", "9840", 0x42, 20000, "", "", 0}};
// The search stops before the last row, so an unknown number yields that row and the reference is
// always valid.
const Generation& generation(unsigned number)
{
    return *std::find_if(std::begin(generations), std::end(generations) - 1,
                         [number](const Generation& one) { return one.number == number; });
}

// Answers the SCSI commands for one tape drive. run picks a handler from `rows`, the handlers work
// on `tape`, and senseOf or written turns the cartridge's results into sense data. Handlers that
// transfer data set `moved` to the number of bytes that were really taken or delivered.
class VirtualDrive final : public VirtualLoader
{
public:
    VirtualDrive(VirtualFolder opened, const VirtualElement& which) : VirtualLoader(std::move(opened), which) {}
    ~VirtualDrive() override { tape.close(); }

private:
    VirtualSense run(const ScsiCommand& command) override;
    const char* product() const override { return generation(element.generation).product; }
    // The numbers rise along the LTO rows in spite of the gap, so this holds for LTO3 and all
    // later LTO rows.
    bool knowsWorm() const override { return element.generation >= 3; }
    bool hasWormMedium() const override { return isOpen() && tape.kind().isWorm; }

    bool isOpen() const override { return tape.isOpen(); }
    VirtualSense openMedium(const std::string& barcode) override;
    VirtualSense flushMedium() override { return senseOf(tape.flush()); }
    void closeMedium() override { tape.close(); }
    VirtualSense senseOf(Cartridge::Result result, std::optional<std::uint32_t> left = {}) const;
    VirtualSense written(Cartridge::Result result, std::uint32_t asked);

    using Handler = VirtualSense (VirtualDrive::*)(const ScsiCommand&);
    // With `needsTape`, run calls ready() first, and the handler may rely on a loaded tape.
    // Handlers without it check for themselves where they need one, as densities and securityOut
    // do.
    struct Row {
        unsigned operation;
        bool needsTape;
        Handler handler;
    };
    static const Row rows[];
    VirtualSense testReady(const ScsiCommand&) { return {}; }
    VirtualSense rewind(const ScsiCommand&);
    VirtualSense blockLimits(const ScsiCommand& command);
    VirtualSense read(const ScsiCommand& command);
    VirtualSense write(const ScsiCommand& command);
    VirtualSense writeMarks(const ScsiCommand& command);
    VirtualSense space(const ScsiCommand& command);
    VirtualSense modeSense(const ScsiCommand& command);
    VirtualSense guardSense(const ScsiCommand& command);
    VirtualSense modeSelect(const ScsiCommand& command);
    VirtualSense allowOverwrite(const ScsiCommand& command);
    VirtualSense setCapacity(const ScsiCommand& command);
    VirtualSense loadTape(const ScsiCommand& command);
    VirtualSense locate(const ScsiCommand& command);
    VirtualSense position(const ScsiCommand& command);
    VirtualSense densities(const ScsiCommand& command);
    VirtualSense readAttribute(const ScsiCommand& command);
    VirtualSense writeAttribute(const ScsiCommand& command);
    VirtualSense securityIn(const ScsiCommand& command);
    VirtualSense securityOut(const ScsiCommand& command);
    VirtualSense identity(const ScsiCommand& command);

    Cartridge tape;
    bool compresses = false;
};
const VirtualDrive::Row VirtualDrive::rows[] = {
    {0x00, true, &VirtualDrive::testReady},      {0x01, true, &VirtualDrive::rewind},
    {0x05, false, &VirtualDrive::blockLimits},   {0x08, true, &VirtualDrive::read},
    {0x0A, true, &VirtualDrive::write},          {0x0B, true, &VirtualDrive::setCapacity},
    {0x82, true, &VirtualDrive::allowOverwrite}, {0x10, true, &VirtualDrive::writeMarks},
    {0x11, true, &VirtualDrive::space},          {0x15, false, &VirtualDrive::modeSelect},
    {0x1A, false, &VirtualDrive::modeSense},     {0x1B, false, &VirtualDrive::loadTape},
    {0x2B, true, &VirtualDrive::locate},         {0x34, true, &VirtualDrive::position},
    {0x44, false, &VirtualDrive::densities},     {0x8C, true, &VirtualDrive::readAttribute},
    {0x8D, true, &VirtualDrive::writeAttribute}, {0xA2, false, &VirtualDrive::securityIn},
    {0xA3, false, &VirtualDrive::identity},      {0xB5, false, &VirtualDrive::securityOut},
};
} // namespace

// No row has the number 0, so 0 can stand for an unknown name. VirtualFolder::open then looks for
// a disk drive with that name.
unsigned virtualGeneration(std::string_view name)
{
    for (const Generation& one : generations)
        if (one.name == name) return one.number;
    return 0;
}

int virtualDrive(VirtualFolder folder, const VirtualElement& element, std::unique_ptr<ScsiLink>& link)
{
    auto drive = std::make_unique<VirtualDrive>(std::move(folder), element);
    // `link` is set only after take() has succeeded; on an error the caller's link is unchanged
    // and the new drive is destroyed.
    if (const int error = drive->take()) return error;
    link = std::move(drive);
    return 0;
}

VirtualSense VirtualDrive::run(const ScsiCommand& command)
{
    for (const Row& row : rows) {
        if (row.operation != cdbByte(command, 0)) continue;
        // A drive that is not ready answers with that state, and the handler is not called, so it
        // can have no effect.
        const VirtualSense state = row.needsTape ? ready() : VirtualSense{};
        return state.isGood() ? (this->*row.handler)(command) : state;
    }
    return {5, 0x20, 0};
}

// ---- The cartridge -------------------------------------------------------------------------------------------------

static SecretKey keyOf(const std::string& library)
{
    // Only the serial number of the library goes into the digest, so all its drives arrive at the
    // same key and can share cartridges. Another serial number means another key.
    Sha256 digest{};
    (void)hmacSha256(std::as_bytes(std::span(library)), {}, digest);
    return SecretKey(std::as_bytes(std::span(digest)));
}

// Derives the kind of a cartridge from the ending of its barcode, opens it, and then checks the
// kind that the opened tape reports. Example: in an LTO5 drive, ABC123LT gives LTO3 and
// write-once. Its row is two above the drive's, which is still within `older`, but the tape
// becomes read-only. An LTO6 drive is three rows away and refuses it.
VirtualSense VirtualDrive::openMedium(const std::string& barcode)
{
    Cartridge::Kind kind{.generation = element.generation};
    const Generation& own = generation(element.generation);
    for (const Generation& one : generations) {
        const bool isLto = one.name.starts_with("LTO") && own.name.starts_with("LTO");
        // An LTO drive considers all LTO rows, other drives only their own. If no ending matches,
        // the cartridge gets the drive's own generation.
        if ((!isLto && one.number != element.generation) || barcode.size() <= 6) continue; // too short for an ending
        // Where both endings are equal, as for LTO1, the barcode cannot tell a write-once
        // cartridge. The string_view makes this a comparison of the text; two plain pointers would
        // be compared as addresses.
        const bool isWorm = one.wormEnding != std::string_view(one.ending) && barcode.ends_with(one.wormEnding);
        if (isWorm || barcode.ends_with(one.ending)) kind.generation = one.number;
        if (isWorm) kind.isWorm = true;
    }
    kind.megabytes = generation(kind.generation).megabytes;
    if (tape.open(folder.pathOf(element) + "/" + barcode, kind)) return senseHardware;
    // Both references point into `generations`, so their difference is a number of rows. It is
    // negative if the cartridge is newer than the drive.
    const std::ptrdiff_t age = &own - &generation(tape.kind().generation); // in generations
    if (age < 0 || age > own.older) {
        // Without this, isOpen() would go on reporting the refused cartridge as loaded.
        tape.close();
        return senseWrongMedium;
    }
    if (age > 1) tape.isReadOnly = true;
    // Without keys of the library, `tape.key` is not touched here; the host sets it through
    // securityOut.
    if (folder.hasKeys()) tape.key = keyOf(folder.serial());
    tape.readsClear = folder.hasKeys();
    return {};
}

VirtualSense VirtualDrive::loadTape(const ScsiCommand& command)
{
    const VirtualSense sense = load(command);
    // Unloading can leave no open tape, hence the test. If there is one, it is rewound whatever
    // load returned, and the caller still gets the sense of load.
    if (tape.isOpen()) tape.rewind();
    return sense;
}

// ---- Moving the tape -----------------------------------------------------------------------------------------------

VirtualSense VirtualDrive::senseOf(Cartridge::Result result, std::optional<std::uint32_t> left) const
{
    // The switch has no default, so that compilers can warn when a new result has no case. `left`
    // is the part of the request that was not done; it is passed on only for marks and the ends of
    // data or tape.
    switch (result) {
    case Cartridge::done:
        return {};
    case Cartridge::mark:
        return {0, 0, 1, VirtualSense::filemark, left};
    case Cartridge::endOfData:
        return {8, 0, 5, 0, left};
    case Cartridge::beginning:
        return {0, 0, 4, VirtualSense::endOfMedium, left};
    case Cartridge::full:
        return {0x0D, 0, 2, VirtualSense::endOfMedium, left};
    case Cartridge::isProtected:
        return {7, 0x27, 0};
    case Cartridge::isWritten:
        return {7, 0x30, 0x0C};
    case Cartridge::noKey:
        return {7, 0x74, 1};
    case Cartridge::notEncrypted:
        return {7, 0x74, 2};
    case Cartridge::wrongKey:
        return {7, 0x74, 3};
    // Leaves the switch for the read error below. Writing handlers go through written, which
    // catches this result earlier and reports a write error.
    case Cartridge::failed:
        break;
    }
    return {3, 0x11, 0};
}

VirtualSense VirtualDrive::rewind(const ScsiCommand&)
{
    // The result of the flush is kept while the tape rewinds: the host learns of lost data, but
    // the tape is at its beginning in any case. locate and space, however, do not move after a
    // failed flush.
    const Cartridge::Result result = tape.flush();
    tape.rewind();
    return senseOf(result);
}

VirtualSense VirtualDrive::locate(const ScsiCommand& command)
{
    if (const Cartridge::Result result = tape.flush(); result != Cartridge::done) return senseOf(result);
    return senseOf(tape.locate(cdbNumber(command, 3, 4)));
}

VirtualSense VirtualDrive::position(const ScsiCommand& command)
{
    // 0x80 reports the beginning of the tape and 0x40 that its end is near.
    const unsigned state = (tape.position() == 0 ? 0x80U : 0) | (tape.isNearEnd() ? 0x40U : 0);
    auto data = virtualBytes({state}, 20);
    putBe32(&data[4], static_cast<std::uint32_t>(tape.position()));
    // The first and the last location are the same, which tells the host that no blocks are
    // waiting in a buffer.
    putBe32(&data[8], static_cast<std::uint32_t>(tape.position()));
    return answer(command, data);
}

VirtualSense VirtualDrive::space(const ScsiCommand& command)
{
    const unsigned code = cdbByte(command, 1) & 7;
    // The shift up puts the sign of the 24 bits into the top bit, and the shift down spreads it:
    // 0xFFFFFE becomes 0xFFFFFE00, then -2, which means two blocks back.
    std::int32_t count = static_cast<std::int32_t>(cdbNumber(command, 2, 3) << 8) >> 8; // 24 bits with a sign
    std::uint64_t left = 0;
    if (const Cartridge::Result result = tape.flush(); result != Cartridge::done) return senseOf(result);
    if (code != 0 && code != 3) return senseBadField;
    if (code == 3) tape.spaceToEnd();
    const Cartridge::Result result = code == 0 ? tape.spaceBlocks(count, left) : Cartridge::done;
    return senseOf(result, static_cast<std::uint32_t>(left));
}

// ---- Blocks --------------------------------------------------------------------------------------------------------

VirtualSense VirtualDrive::blockLimits(const ScsiCommand& command)
{
    // The largest block is 0x800000 bytes (8 MiB), the smallest is 1 byte.
    return answer(command, virtualBytes({0, 0x80, 0, 0, 0, 1}));
}

VirtualSense VirtualDrive::read(const ScsiCommand& command)
{
    const std::uint32_t asked = cdbNumber(command, 2, 3);
    // The lowest bit asks for blocks of a fixed size. Only variable sizes are supported, so one
    // command transfers one block.
    if (cdbByte(command, 1) & 1 || asked > command.in.size()) return senseBadField;
    if (asked == 0) return {};
    std::size_t size = 0;
    const Cartridge::Result result = tape.read(command.in.first(asked), size);
    if (result != Cartridge::done) return senseOf(result, asked);
    // A block can be longer than the host asked for; only the part that fits its buffer counts as
    // moved.
    moved = std::min<std::size_t>(size, asked);
    if (size == asked) return {};
    // The difference tells the host the real size. Asked for 1000, a block of 600 gives 400. Asked
    // for 64, a block of 100 wraps around to 0xFFFFFFDC, which is -36 as a signed number.
    return {0, 0, 0, VirtualSense::wrongLength, asked - static_cast<std::uint32_t>(size)};
}

// Turns the result of a write into sense data. Near the end of the tape, a successful write still
// gets a warning with key 0; its `left` of 0 says that everything was written.
VirtualSense VirtualDrive::written(Cartridge::Result result, std::uint32_t asked)
{
    if (result == Cartridge::failed) return {3, 0x0C, 0};
    if (result != Cartridge::done) return senseOf(result, asked);
    return tape.isNearEnd() ? VirtualSense{0, 0, 2, VirtualSense::endOfMedium, 0} : VirtualSense{};
}

VirtualSense VirtualDrive::write(const ScsiCommand& command)
{
    const std::uint32_t asked = cdbNumber(command, 2, 3);
    if (cdbByte(command, 1) & 1 || asked > command.out.size()) return senseBadField;
    if (asked == 0) return {};
    const VirtualSense sense = written(tape.write(command.out.first(asked)), asked);
    // The warning near the end has key 0, so its block counts as moved. With any other key,
    // nothing does.
    moved = sense.key ? 0 : asked;
    return sense;
}

VirtualSense VirtualDrive::writeMarks(const ScsiCommand& command)
{
    const std::uint32_t count = cdbNumber(command, 2, 3);
    // Zero marks are a request to flush: nothing is added to the tape, but errors of earlier
    // buffered writes come out here.
    if (count == 0) return written(tape.flush(), 0);
    return written(tape.writeMarks(count), count);
}

// ---- Modes ---------------------------------------------------------------------------------------------------------

VirtualSense VirtualDrive::modeSense(const ScsiCommand& command)
{
    const unsigned page = cdbByte(command, 2) & 0x3F;
    if (page == 0x10 && cdbByte(command, 3) == 1) return guardSense(command);
    // The command also works without a tape. The density is then the drive's own, and the flags
    // for write-once and read-only stay clear.
    const bool hasTape = ready().isGood(), hasDescriptor = !(cdbByte(command, 1) & 8);
    const unsigned density = generation(hasTape ? tape.kind().generation : element.generation).density;
    auto data = virtualBytes(
        {0, hasTape && tape.kind().isWorm, hasTape && tape.isReadOnly ? 0x90U : 0x10U, hasDescriptor ? 8U : 0});
    // Page 0x3F asks for all pages, so each call of this adds its page for that number as well as
    // for its own.
    const auto add = [&](unsigned code, const std::vector<std::byte>& more) {
        if (page == code || page == 0x3F) data.insert(data.end(), more.begin(), more.end());
    };
    if (hasDescriptor) data.insert(data.end(), {static_cast<std::byte>(density), {}, {}, {}, {}, {}, {}, {}});
    const std::size_t before = data.size();
    add(0x0F, virtualBytes({0x0F, 14, compresses ? 0xC0U : 0x40U, 0x80, 0, 0, 0, 1, 0, 0, 0, 1}, 16));
    add(0x10, virtualBytes({0x10, 14, 0, 0, 0, 0, 0, 0, 0x48, 0, 0, 0, 0, 0, compresses}, 16));
    add(0x1C, virtualBytes({0x1C, 10, 8, 3}, 12));
    // Nothing was added, so the page is unknown. Page 0 is let through and returns just the header
    // and the descriptor.
    if (data.size() == before && page != 0) return senseBadField;
    // The length does not count its own byte: a header of 4, a descriptor of 8 and a page of 16
    // make 28, so 27 is stored.
    data[0] = static_cast<std::byte>(data.size() - 1);
    return answer(command, data);
}

// Returns the mode page that controls whether the drive refuses to overwrite data.
VirtualSense VirtualDrive::guardSense(const ScsiCommand& command)
{
    static constexpr unsigned page = 0x50, size = 28;
    // The density is compared because the generation number would not do: K7X6, DLTS4 and 9840
    // have numbers above 5, but densities below 0x58.
    if (generation(element.generation).density < 0x58) return senseBadField; // LTO5 was the first that can
    auto data = virtualBytes({3 + 4 + size, 0, 0x10, 0, page, 1, 0, size}, 4 + 4 + size);
    // The page begins at index 4, so this is its byte 5, the same one that modeSelect reads.
    data[9] = static_cast<std::byte>(tape.isGuarded << 4);
    return answer(command, data);
}

VirtualSense VirtualDrive::allowOverwrite(const ScsiCommand& command)
{
    const std::uint32_t block = cdbNumber(command, 8, 4);
    // The host has to name the block at which the tape stands now. A permission meant for another
    // position is refused, and so is one while the tape is not guarded.
    if (!tape.isGuarded || block != tape.position()) return senseBadField;
    tape.mayCutAt = block;
    return {};
}

VirtualSense VirtualDrive::setCapacity(const ScsiCommand& command)
{
    // Only K7X6 can be scaled, and only at the beginning of the tape.
    if (element.generation != virtualK7x6 || tape.position()) return senseBadField;
    return senseOf(tape.scale(cdbNumber(command, 3, 2)));
}

VirtualSense VirtualDrive::modeSelect(const ScsiCommand& command)
{
    // Bytes beyond the end of the list read as 0, so a short list needs no further checks and
    // selects nothing.
    const auto at = [&](std::size_t index) {
        return index < command.out.size() ? std::to_integer<unsigned>(command.out[index]) : 0;
    };
    const std::size_t descriptor = at(3), page = 4 + descriptor;
    // These are the block length in the descriptor. It must be 0, for variable sizes, since read
    // and write refuse fixed ones.
    if (descriptor >= 8 && (at(9) || at(10) || at(11))) return senseBadField;
    if (at(page) == 0x50 && at(page + 1) == 1) {
        const bool isGuarded = at(page + 5) >> 4;
        // With a tape that is not at its beginning, the guard can be switched on but not off. In
        // mid-tape, allowOverwrite is the way to permit a single overwrite.
        if (tape.isGuarded && !isGuarded && tape.isOpen() && tape.position()) return senseBadField;
        tape.isGuarded = isGuarded;
    }
    if ((at(page) & 0x3F) == 0x0F) compresses = at(page + 2) & 0x80; // only reported: nothing is compressed
    moved = command.out.size();
    return {};
}

VirtualSense VirtualDrive::densities(const ScsiCommand& command)
{
    const bool ofMedium = cdbByte(command, 1) & 1;
    if (const VirtualSense state = ofMedium ? ready() : VirtualSense{}; !state.isGood()) return state;
    auto data = virtualBytes({0, 0, 0, 0});
    const Generation& own = generation(element.generation);
    for (const Generation& one : generations) {
        const std::ptrdiff_t age = &own - &one;
        // For the medium, only the row of the loaded tape is listed. Otherwise these are all rows
        // that the drive can read: LTO7 lists LTO5, LTO6 and LTO7.
        if (ofMedium ? one.number != tape.kind().generation : age < 0 || age > own.older) continue;
        // 0x80 means that the drive can write this density. The limit of age 2 matches openMedium,
        // which makes older tapes read-only.
        auto row = virtualBytes({one.density, one.density, age < 2 ? 0x80U : 0}, 52);
        putBe32(&row[12], static_cast<std::uint32_t>(ofMedium ? tape.kind().megabytes : one.megabytes));
        virtualPutText(std::span(row).subspan(16, 8), "KORB");
        virtualPutText(std::span(row).subspan(24, 8), one.ending);
        virtualPutText(std::span(row).subspan(32, 20), one.product);
        data.insert(data.end(), row.begin(), row.end());
    }
    // The length leaves out its own two bytes: three rows of 52 and the header of 4 make 160, so
    // 158 is stored.
    putBe16(data.data(), static_cast<std::uint16_t>(data.size() - 2));
    return answer(command, data);
}

// ---- The chip of the cartridge -------------------------------------------------------------------------------------

static constexpr unsigned mediumTypeAttribute = 0x0408, wormType = 0x80;

VirtualSense VirtualDrive::readAttribute(const ScsiCommand& command)
{
    auto data = virtualBytes({0, 0, 0, 6, mediumTypeAttribute >> 8, mediumTypeAttribute & 255, 0x80, 0, 1,
                              tape.kind().isWorm ? wormType : 0});
    // The host names the first attribute it wants. The answer has just this one, so a start beyond
    // it finds nothing.
    if (cdbNumber(command, 8, 2) > mediumTypeAttribute) return senseBadField;
    return answer(command, data);
}

VirtualSense VirtualDrive::writeAttribute(const ScsiCommand& command)
{
    const std::span<const std::byte> data = command.out;
    // The size is tested first because the other tests read up to byte 9. The one change accepted
    // here is to make the cartridge write-once.
    if (data.size() < 10 || be16(&data[4]) != mediumTypeAttribute || data[9] != std::byte{wormType})
        return senseBadField;
    moved = data.size();
    return senseOf(tape.isReadOnly ? Cartridge::isProtected : tape.makeWorm());
}

// Answers with the number that the drive has at its library's manager.
VirtualSense VirtualDrive::identity(const ScsiCommand& command)
{
    static constexpr unsigned reportIdentifyingInformation = 5;
    if ((cdbByte(command, 1) & 31) != reportIdentifyingInformation) return senseBadField;
    auto data = virtualBytes({0, 0, 0, 4}, 8);
    putBe32(&data[4], element.address);
    return answer(command, data);
}

// ---- Encryption ----------------------------------------------------------------------------------------------------

static constexpr unsigned tapeEncryption = 0x20, capabilities = 0x10, encryptionState = 0x20;

VirtualSense VirtualDrive::securityIn(const ScsiCommand& command)
{
    // The state of encryption follows from the key alone: 2 with a key, 0 without one.
    const unsigned page = cdbNumber(command, 2, 2), mode = tape.key.size() ? 2 : 0;
    if (element.generation < 4 || cdbByte(command, 1) != tapeEncryption) return senseBadField;
    if (page == capabilities) {
        auto data = virtualBytes({0, capabilities, 0, 40}, 44);
        data[20] = std::byte{1}, data[23] = std::byte{20}, data[24] = std::byte{0x0A}, data[31] = std::byte{32};
        return answer(command, data);
    }
    if (page != encryptionState) return senseBadField;
    const unsigned keys = folder.hasKeys() ? 0x30 : 0; // the library's
    return answer(command, virtualBytes({0, encryptionState, 0, 20, 0, mode, mode, 1, 0, 0, 0, 0, keys}, 24));
}

VirtualSense VirtualDrive::securityOut(const ScsiCommand& command)
{
    const std::span<const std::byte> data = command.out;
    const bool isKey = cdbByte(command, 1) == tapeEncryption && cdbNumber(command, 2, 2) == 0x10;
    // If the library has the keys, the host may not replace the one that openMedium has set.
    if (element.generation < 4 || !isKey || data.size() < 20 || folder.hasKeys()) return senseBadField;
    // Checked here and not through `needsTape`, so that a bad request is reported as such even
    // without a tape.
    if (const VirtualSense state = ready(); !state.isGood()) return state;
    const std::size_t size = be16(&data[18]);
    // A 0 in byte 6 removes the key, and its size is then ignored. Otherwise the key must have
    // exactly 32 bytes, so the list needs at least 52.
    if (data[6] != std::byte{0} && (size != 32 || data.size() < 20 + size)) return senseBadField;
    tape.key = data[6] == std::byte{0} ? SecretKey() : SecretKey(data.subspan(20, size));
    moved = data.size();
    return {};
}
