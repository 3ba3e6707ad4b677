// Tape drives and medium changers. Virtual devices answer the SCSI commands.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

#include "device/scsi/changer.h"
#include "device/scsi/scsisense.h"
#include "device/scsi/tapedrive.h"
#include "device/scsi/tapeformats.h"
#include "device/virtual/virtuallibrary.h"
#include "support/virtuallibrary.h"

namespace
{
// Tests the SCSI layer for tapes and changers against virtual devices, which keep a library as a
// folder and a cartridge as a file in it. The fixture opens a drive, makes blocks that can be
// computed again from their seed, and reads into one shared buffer. Tests put cartridges into
// places with add, carry them by hand with carry, and order errors with spoil, then compare
// completion codes, positions and data. The tests of drive models and sense data need no device
// and call the translating functions directly.
struct TapeDrives : testing::Test {
    // A failure is reported here but does not end the test, so the pointer can be empty then.
    std::unique_ptr<TapeDrive> open(const TestLibrary& library, int number = 0)
    {
        std::unique_ptr<TapeDrive> drive;
        EXPECT_EQ(TapeDrive::open(library.drive(number), drive), 0);
        return drive;
    }
    // The byte i is 7 * i + seed, cut to 8 bits: with the seed 5 the byte 40 is 285 - 256 = 29.
    // Neighbouring seeds give different blocks, so a block read from the wrong place is noticed.
    static std::vector<std::byte> block(std::size_t size, int seed)
    {
        std::vector<std::byte> bytes(size);
        for (std::size_t i = 0; i < size; i++)
            bytes[i] = static_cast<std::byte>(i * 7 + static_cast<std::size_t>(seed));
        return bytes;
    }
    // For writes whose warning of the tape's near end does not matter; it is dropped.
    static int write(TapeDrive& drive, std::size_t size, int seed)
    {
        bool isNearEnd = false;
        return drive.write(block(size, seed), isNearEnd);
    }
    // Returns the completion code and leaves in data what arrived. A block can be longer than the
    // buffer, so the reported size is cut to the buffer's length: a block of 262144 bytes read
    // with longest 1000 leaves 1000 bytes.
    static int read(TapeDrive& drive, std::vector<std::byte>& data, std::size_t longest = 1 << 18)
    {
        std::size_t size = 0;
        data.assign(longest, {});
        const int code = drive.read(data, size);
        data.resize(std::min(size, longest));
        return code;
    }
    // Overwritten by each read that is given it; a test has to compare it before the next one.
    std::vector<std::byte> data{};
};
} // namespace

// Writes a known sequence of blocks and tapemarks, opens the drive anew, and checks positions
// after locating, spacing and reading. Marks take a number of their own, as blocks do.
TEST_F(TapeDrives, BlocksAndTapemarksAreFoundWhereTheyWereWritten)
{
    const TestLibrary library;
    library.add("drive0", "VOL001L5");
    auto drive = open(library);
    EXPECT_EQ(drive->identity().serial, "VD0");
    EXPECT_EQ(drive->testReady(), compOk);
    EXPECT_EQ(read(*drive, data), compEndOfData);
    // The tape gets the blocks 0 to 2, a mark at 3, the blocks 4 to 103, marks at 104 and 105, and the block 106.
    for (int i = 0; i < 3; i++) EXPECT_EQ(write(*drive, 80, i), compOk);
    EXPECT_EQ(drive->writeTapemarks(1), compOk);
    // The length depends on the number, so the block 57 has 1057 bytes and a wrong position shows
    // in length and content.
    for (int i = 4; i < 104; i++) EXPECT_EQ(write(*drive, 1000 + static_cast<std::size_t>(i), i), compOk);
    EXPECT_EQ(drive->writeTapemarks(2), compOk);
    EXPECT_EQ(write(*drive, 1 << 18, 106), compOk);
    // The first drive is closed before the second is opened, so nothing but the tape itself can
    // tell where the blocks are.
    drive.reset();
    drive = open(library);
    // The jumps go forwards and backwards and include the first and the last block between the
    // marks.
    for (const std::uint32_t number : {57U, 4U, 103U, 5U}) {
        EXPECT_EQ(drive->locate(number), compOk);
        EXPECT_EQ(read(*drive, data), compOk);
        EXPECT_EQ(data, block(1000 + number, static_cast<int>(number)));
    }
    std::uint32_t position = 0;
    const auto where = [&] {
        EXPECT_EQ(drive->position(position), compOk);
        return position;
    };
    EXPECT_EQ(drive->locate(105), compOk);
    // The second mark at 105 is read, which leaves the tape before the big block 106.
    EXPECT_EQ(read(*drive, data), compTapemark);
    // The block is longer than the buffer. Its beginning is delivered, and the tape still moves
    // behind the whole block, so the next read finds the end.
    EXPECT_EQ(read(*drive, data, 1000), compWrongLength);
    std::vector<std::byte> beginning = block(1 << 18, 106);
    beginning.resize(1000);
    EXPECT_EQ(data, beginning);
    EXPECT_EQ(read(*drive, data), compEndOfData);
    EXPECT_EQ(drive->locate(3), compOk);
    // From 3 back over the blocks 2 and 1.
    EXPECT_EQ(drive->spaceRecords(-2), compOk);
    EXPECT_EQ(where(), 1U);
    // From 1 it passes the blocks 1 and 2 and stops behind the mark at 3, which makes 4.
    EXPECT_EQ(drive->spaceRecords(50), compTapemark);
    EXPECT_EQ(where(), 4U);
    // From 4 over a hundred blocks to 104, right before the next mark.
    EXPECT_EQ(drive->spaceRecords(100), compOk);
    // Passes the hundred blocks back to 4 and meets the mark with the last step. Going backwards
    // it stops before the mark, at 3.
    EXPECT_EQ(drive->spaceRecords(-101), compTapemark);
    EXPECT_EQ(where(), 3U);
    // Just three records lie before this position, so the tape stops at 0.
    EXPECT_EQ(drive->spaceRecords(-9), compBeginningOfMedium);
    EXPECT_EQ(where(), 0U);
    EXPECT_EQ(drive->spaceToEnd(), compOk);
    // The last block is 106, so the end is at 107.
    EXPECT_EQ(where(), 107U);
    // The tape ends behind the last block that was written.
    EXPECT_EQ(drive->locate(2), compOk);
    // Writing at 2 ends the tape at 3. The old blocks behind it can no longer be read or located.
    EXPECT_EQ(write(*drive, 10, 1), compOk);
    EXPECT_EQ(read(*drive, data), compEndOfData);
    EXPECT_EQ(drive->locate(50), compEndOfData);
}

// Fills a small tape in two steps, first to the warning and then to the real end, and checks that
// there is still room for what has to be written after each.
TEST_F(TapeDrives, TheEndOfATapeIsToldBeforeItIsReached)
{
    const TestLibrary library;
    library.add("drive0", "VOL001L5", "megabytes 8");
    const auto drive = open(library);
    bool isNearEnd = false;
    int blocks = 0, code = compOk;
    // Also counts the block that brought the warning, as this one is written.
    for (; !isNearEnd && !code; blocks++) code = drive->write(block(1 << 18, blocks), isNearEnd);
    EXPECT_EQ(code, compOk);
    // More than 24 blocks of 256 KiB are 6 MiB of 8, so the warning must not come much too early.
    EXPECT_GT(blocks, 24);
    // After the warning a mark and a short block still have to fit.
    EXPECT_EQ(drive->writeTapemarks(1), compOk);
    EXPECT_EQ(write(*drive, 80, 1), compOk);
    for (; !code; blocks++) code = write(*drive, 1 << 18, blocks);
    EXPECT_EQ(code, compEndOfMedium);
    // The count includes the block that failed: 32 blocks of 256 KiB are 8 MiB, and one more makes
    // 33.
    EXPECT_LE(blocks, 33);
    // Marks can still be written after the end was reported, so that the tape can be closed
    // properly.
    EXPECT_EQ(drive->writeTapemarks(2), compOk);
    TapeMedium medium;
    EXPECT_EQ(drive->medium(medium), compOk);
    EXPECT_EQ(medium.megabytes, 8U);
    EXPECT_EQ(medium.format & 0x300, medium.format);
    EXPECT_FALSE(medium.isWorm || medium.isProtected);
}

// Covers three reasons for a refused write: a write-once cartridge that has data, a cartridge of a
// generation the drive does not know, and write protection.
TEST_F(TapeDrives, SomeMediaCannotBeWritten)
{
    const TestLibrary library({.drives = {"LTO5", "LTO3"}});
    library.add("drive0", "VOL001LV");
    auto drive = open(library);
    EXPECT_EQ(write(*drive, 80, 1), compOk);
    // A write-once cartridge can be extended at its end; just the write after the rewind, over
    // existing data, is refused.
    EXPECT_EQ(write(*drive, 80, 2), compOk);
    EXPECT_EQ(drive->rewind(), compOk);
    EXPECT_EQ(write(*drive, 80, 3), compWormIsWritten);
    TapeMedium medium;
    EXPECT_EQ(drive->medium(medium), compOk);
    EXPECT_TRUE(medium.isWorm);
    EXPECT_EQ(drive->unload(), compOk);
    EXPECT_EQ(drive->testReady(), compNoMedium);
    library.carry("VOL001LV", "drive0", "drive1");
    // The cartridge is of the fifth generation, and an LTO3 drive cannot use it.
    EXPECT_EQ(open(library, 1)->testReady(), compWrongMedium);

    library.add("drive0", "VOL002L5");
    // The first command after a change of cartridges reports the change instead of its own result.
    EXPECT_EQ(drive->testReady(), compUnitAttention);
    // A file that cannot be written stands for a cartridge whose protection tab is set.
    std::filesystem::permissions(library.drive(0) + "/VOL002L5", std::filesystem::perms::owner_read);
    EXPECT_EQ(write(*drive, 80, 3), compWriteProtected);
    EXPECT_EQ(drive->medium(medium), compOk);
    EXPECT_TRUE(medium.isProtected);
}

// An LTO7 drive reads LTO5 but does not write it, an LTO8 drive does not even read LTO6, and an
// LTO9 drive writes LTO8.
TEST_F(TapeDrives, NewerGenerationsReadFewerOlderOnes)
{
    const TestLibrary library({.drives = {"LTO7", "LTO8", "LTO9"}});
    // Puts a cartridge into the drive of that number and opens the drive.
    const auto load = [&](int number, const std::string& barcode) {
        library.add("drive" + std::to_string(number), barcode, "");
        return open(library, number);
    };
    TapeMedium medium;
    auto drive = load(0, "VOL001L5");
    EXPECT_EQ(drive->medium(medium), compOk);
    EXPECT_EQ(medium.format & 0x300, medium.format);
    EXPECT_EQ(write(*drive, 80, 1), compWriteProtected);
    EXPECT_EQ(load(1, "VOL002L6")->testReady(), compWrongMedium);
    drive = load(2, "VOL003L8");
    EXPECT_EQ(write(*drive, 80, 1), compOk);
    EXPECT_EQ(drive->medium(medium), compOk);
    EXPECT_EQ(medium.format & 0xC000, medium.format);
    EXPECT_EQ(medium.megabytes, 12'000'000U);
    EXPECT_FALSE(medium.isWorm);
    // The drive is closed before its cartridge is carried away and another takes its place.
    drive.reset();
    library.carry("VOL003L8", "drive2", "slot0");
    drive = load(2, "VOL004LZ");
    EXPECT_EQ(drive->medium(medium), compOk);
    EXPECT_EQ(medium.megabytes, 18'000'000U);
    EXPECT_TRUE(medium.isWorm);
    EXPECT_TRUE(drive->encryption().isCapable);
    EXPECT_TRUE(drive->info().guardsData);
}

// Writes a block with one key and reads it without a key, with another key and with the right one.
TEST_F(TapeDrives, EncryptedBlocksNeedTheirKey)
{
    const TestLibrary library;
    library.add("drive0", "VOL001L5");
    const auto drive = open(library);
    const std::vector<std::byte> key = block(32, 1), other = block(32, 2);
    EXPECT_TRUE(drive->encryption().isCapable && !drive->encryption().isOn);
    EXPECT_EQ(drive->setEncryption(key), compOk);
    EXPECT_TRUE(drive->encryption().isOn);
    EXPECT_EQ(write(*drive, 12345, 5), compOk);
    for (const auto& [wrong, code] :
         {std::pair{std::vector<std::byte>{}, compDecryptionFailure}, {other, compDecryptionFailure}, {key, compOk}}) {
        // Setting a wrong key succeeds; the error shows at the read. An empty key turns encryption
        // off.
        EXPECT_EQ(drive->setEncryption(wrong), compOk);
        // Needed for each attempt, so that the same block is read again.
        EXPECT_EQ(drive->rewind(), compOk);
        EXPECT_EQ(read(*drive, data), code);
    }
    EXPECT_EQ(data, block(12345, 5));
}

// Orders sense data for chosen commands and checks the completion codes, and whether a command was
// repeated. An order names the drive, the command's code in hex (0A is a write), and sense key,
// code and qualifier.
TEST_F(TapeDrives, FaultsEndInTheirCompletionCodes)
{
    const TestLibrary library;
    library.add("drive0", "VOL001L5");
    auto drive = open(library);
    // The rows differ in sense key and code. The last one, key 1, is an error that the drive has
    // corrected itself, so it counts as success.
    for (const auto& [fault, code] : {std::pair{"3/0C/00", compDriveOrMediumFailure},
                                      {"4/44/00", compDriveFailure},
                                      {"7/27/00", compWriteProtected},
                                      {"6/29/00", compUnitAttention},
                                      {"D/00/02 deferred", compMediumFailure},
                                      {"1/17/01", compOk}}) {
        library.spoil(std::string("drive0 0A ") + fault);
        EXPECT_EQ(write(*drive, 80, 1), code) << fault;
    }
    // An ordered fault is used up by one command, so the same write succeeds now.
    EXPECT_EQ(write(*drive, 80, 1), compOk);
    // "Becoming ready" passes after a while, unless the cartridge was exchanged meanwhile.
    library.spoil("drive0 0A 2/04/01");
    EXPECT_EQ(write(*drive, 80, 2), compOk);
    // The second order hits the test whether the drive is ready (command 00), which reports a
    // changed cartridge. The write must not be repeated then, as it would go to another tape.
    library.spoil("drive0 0A 2/04/01\ndrive0 00 6/28/00");
    EXPECT_EQ(write(*drive, 80, 3), compUnitAttention);
    std::uint32_t position = 0;
    EXPECT_EQ(drive->position(position), compOk);
    EXPECT_EQ(position, 2U);
    library.spoil("drive0 0A 1/0C/00 deferred"); // an error of an earlier block
    EXPECT_EQ(write(*drive, 80, 4), compOk);
    // The position went from 2 to 3, so the block was written exactly once although the earlier
    // error was reported in its place.
    EXPECT_EQ(drive->position(position), compOk);
    EXPECT_EQ(position, 3U);
    library.spoil("drive0 alert 20");
    EXPECT_EQ(drive->logPage(0x2E, data), compOk);
    // A header of 4 bytes and 64 alerts of 5 bytes each make 324.
    EXPECT_EQ(data.size(), 324U);
    // An alert has 4 bytes of its own header and then its value. The alert 20 starts at 4 + 5 * 19
    // = 99, so its value is at 103.
    EXPECT_EQ(data[8 + 5 * 19], std::byte{1});
    // The device has to be closed before the second opening is tried.
    drive.reset();
    std::unique_ptr<TapeDrive> second;
    // A drive that answers the reservation (command 16) with a conflict can still be opened.
    library.spoil("drive0 16 reserved");
    EXPECT_EQ(TapeDrive::open(library.drive(0), second), 0);
    // The errors tell a device that does not exist, one that is no tape drive, and a file that
    // takes no SCSI commands from one another.
    EXPECT_EQ(TapeDrive::open(library.drive(7), second), ENOENT);
    EXPECT_EQ(TapeDrive::open(library.changer(), second), ENODEV);
    EXPECT_EQ(TapeDrive::open("/dev/null", second), ENOTTY);
}

// Checks which refusals of a drive are passed over and which reach the caller, then the protection
// against overwriting and a shortened tape.
TEST_F(TapeDrives, WhatDrivesCannotDoIsLeftOut)
{
    const TestLibrary library({.drives = {"LTO5", "K7X6", "LTO4"}});
    library.add("drive0", "VOL001L5");
    auto drive = open(library);
    library.spoil("drive0 15 5/26/00"); // the drive refuses to change its compression
    EXPECT_EQ(drive->setMode(0, 0), compOk);
    // A single refusal was made good by a second attempt. With two orders that attempt fails as
    // well, and the caller gets the error.
    library.spoil("drive0 15 5/26/00\ndrive0 15 5/26/00");
    EXPECT_EQ(drive->setMode(0, 0), compIllegalRequest);
    EXPECT_FALSE(drive->error().sense.empty());
    EXPECT_EQ(drive->testReady(), compOk);
    // The sense data belong to the last command, so a successful one clears them.
    EXPECT_TRUE(drive->error().sense.empty());
    EXPECT_EQ(open(library, 2)->guardData(true), compIllegalRequest);

    // A drive can refuse to write over data.
    for (int i = 0; i < 3; i++) EXPECT_EQ(write(*drive, 80, i), compOk);
    EXPECT_EQ(drive->guardData(true), compOk);
    EXPECT_EQ(drive->locate(1), compOk);
    EXPECT_EQ(write(*drive, 80, 9), compWormIsWritten);
    // The permission is for the block 1 alone. After the write there the tape ends at 2, so the
    // next write just appends and needs none.
    EXPECT_EQ(drive->allowOverwrite(1), compOk);
    EXPECT_EQ(write(*drive, 80, 9), compOk);
    EXPECT_EQ(write(*drive, 80, 9), compOk);
    // The protection can be switched off only at the beginning of the tape, therefore the rewind.
    EXPECT_EQ(drive->guardData(false), compIllegalRequest);
    EXPECT_EQ(drive->rewind(), compOk);
    EXPECT_EQ(drive->guardData(false), compOk);

    library.add("drive1", "VOL002", "megabytes 20");
    const auto scaled = open(library, 1);
    // Shortens the tape of 20 megabytes to a fifth. 16 blocks of 256 KiB are 4 MiB, the most that
    // may fit below.
    EXPECT_EQ(scaled->scale(20), compOk);
    int blocks = 0;
    while (write(*scaled, 1 << 18, 1) == 0) blocks++;
    EXPECT_LE(blocks, 16);
}

// Builds inquiry data for product names and checks the device type and the formats the model
// writes. An unknown name gives the type 13 without formats.
TEST(DriveModels, AreKnownByTheirProducts)
{
    struct Row {
        std::string_view product;
        std::uint32_t type, writes;
    };
    for (const Row& row : {Row{"K7X6", 25, 0x3},
                           {"K7X6-2", 25, 0xF},
                           {"K7X6-3", 25, 0xC000C},
                           {"K7X6-4", 25, 0x3C0000},
                           {"Ultrium 4-SCSI", 21, 0xF0},
                           {"Unheard-of", 13, 0}}) {
        // Standard inquiry data have the device type in the lowest bits of byte 0 and the product
        // name from byte 16 on, filled up with blanks.
        std::vector<std::byte> inquiry(56, std::byte{' '});
        inquiry[0] = std::byte{scsiTape};
        std::transform(row.product.begin(), row.product.end(), inquiry.begin() + 16,
                       [](char one) { return static_cast<std::byte>(one); });
        const TapeModel can = tapeModelOf(dd_find_model(inquiry));
        EXPECT_EQ(can.deviceType, row.type) << row.product;
        EXPECT_EQ(can.writeFormats, row.writes) << row.product;
    }
}

// For drives with an unknown name the densities they report decide. Reading takes in the densities
// reported, writing just those marked as writable.
TEST(DriveModels, AreKnownByTheirDensitiesWhereTheProductIsNot)
{
    struct Row {
        std::vector<TapeDensity> densities;
        std::uint32_t type, reads, writes;
    };
    constexpr bool writes = true;
    // In the first row 0x58 is readable but not writable, so its two bits 0x300 are in 0x3F00 and
    // not in 0x3C00.
    for (const Row& row : {Row{{{0x58}, {0x5A, 0, writes}, {0x5C, 0, writes}}, 21, 0x3F00, 0x3C00},
                           {{{0x5C, 0, writes}, {0x5D, 0, writes}, {0x5E, 0, writes}}, 21, 0xF000, 0xF000},
                           {{{0x60, 0, writes}}, 21, 0x30000, 0x30000},
                           {{{0x42}, {0x44, 0, writes}, {0x46, 0, writes}}, 21, 0xFC, 0xF0},
                           {{{0x43}, {0x44, 0, writes}}, 13, 0, 0}, // others have these densities, too
                           {{}, 13, 0, 0}}) {
        const TapeModel can = tapeModelOf(row.densities);
        EXPECT_EQ(can.deviceType, row.type);
        EXPECT_EQ(can.readFormats, row.reads);
        EXPECT_EQ(can.writeFormats, row.writes);
    }
}

// Sense data come in a fixed and in a descriptor format. The second is turned into the first, so
// that the rest of the code has to know one layout.
TEST(SenseData, AreReadInBothFormats)
{
    const auto bytes = [](std::initializer_list<unsigned> values) {
        std::vector<std::byte> made;
        for (const unsigned one : values) made.push_back(static_cast<std::byte>(one));
        return made;
    };
    // "The end of the tape, 256 bytes are left", with two descriptors.
    const std::vector<std::byte> sense =
        scsiFixedSense(bytes({0x72, 0x0D, 0, 2, 0, 0, 0, 16, 0, 0x0A, 0x80, 0, 0, 0, 0, 0, 0, 0, 1, 0, 4, 2, 0, 0x40}));
    // The key 0x0D and the end-of-medium bit 0x40 of the second descriptor make 0x4D. The 256
    // bytes left stand in bytes 3 to 6 as 0, 0, 1, 0, and the qualifier 2 in byte 13.
    EXPECT_EQ(sense, bytes({0xF0, 0, 0x4D, 0, 0, 1, 0, 10, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0}));
    // Without descriptors the key and code alone have to give the right completion code.
    EXPECT_EQ(scsiActionFor(scsiChanger, scsiFixedSense(bytes({0x72, 5, 0x24, 0, 0, 0, 0, 0}))).failed,
              compIllegalRequest);
    // Data that are in the fixed format already pass unchanged, so converting twice does no harm.
    EXPECT_EQ(scsiFixedSense(sense), sense);
}

// Checks the list of elements, the assignment of drives to their library, the ways around requests
// a changer refuses, and the results of moves.
TEST_F(TapeDrives, AChangerMovesCartridgesAndTellsWhereTheyAre)
{
    const TestLibrary library({.slots = 3, .ports = 2, .drives = {"LTO5", "LTO4"}});
    library.add("slot1", "VOL001L5");
    library.add("slot2", "CLN001L1");
    library.add("drive1", "VOL002L4");
    std::ofstream(library.folder / "library", std::ios::app) << "product FastStor 2\n"; // serials need a second request
    std::unique_ptr<Changer> changer;
    ASSERT_EQ(Changer::open(library.changer(), changer), 0);
    std::vector<Element> elements, again;
    ASSERT_EQ(changer->elements(elements), compOk);
    ASSERT_EQ(elements.size(), 8U); // one robot, three slots, two ports, two drives
    // The list is ordered by kind: the robot at 0, slots at 1 to 3, ports at 4 and 5, drives at 6
    // and 7.
    const std::uint16_t first = elements[1].address, second = elements[2].address, port = elements[4].address,
                        drive = elements[6].address;
    EXPECT_EQ(elements[2].barcode, "VOL001L5");
    EXPECT_EQ(elements[2].mediaType, 430);
    // The barcode of slot2 starts with CLN, which marks a cleaning cartridge.
    EXPECT_EQ(elements[3].abnormal, abnormalCleaner);
    EXPECT_EQ(elements[7].barcode + " " + elements[7].serial, "VOL002L4 VD1");

    changer.reset();
    std::vector<ScsiDevice> devices = virtualList(library.changer());
    scsiFindLibraries(devices);
    ASSERT_EQ(devices.size(), 3U);
    // The serial number that the changer reports for its element leads to the drive.
    EXPECT_EQ(devices[2].library, library.changer());
    EXPECT_EQ(devices[2].element, elements[7].address);
    // Without serial numbers the drives can still be assigned as long as the count leaves no
    // doubt.
    for (ScsiDevice& one : devices) one.serial = one.library = ""; // the only library gets all drives
    scsiFindLibraries(devices);
    EXPECT_EQ(devices[1].library + devices[2].library, library.changer() + library.changer());
    for (ScsiDevice& one : devices) one.library = "";
    // Now three drives face a library with two, so none may be assigned by guessing.
    devices.push_back({.type = scsiTape});
    scsiFindLibraries(devices);
    EXPECT_EQ(devices[1].library + devices[2].library, "");
    ASSERT_EQ(Changer::open(library.changer(), changer), 0);
    library.spoil("changer 1A 5/24/00"); // the changer does not report how many elements it has
    EXPECT_EQ(changer->elements(again), compOk);
    EXPECT_EQ(again.size(), 8U);

    // The request for slots alone is refused once. The list then has to come from a request for
    // everything, cut down to the three slots.
    library.spoil("changer B8 5/24/00"); // the changer reports all elements or none
    EXPECT_EQ(changer->elements(ElementKind::slot, again), compOk);
    EXPECT_EQ(again.size(), 3U);

    EXPECT_EQ(changer->move(first, drive), compSourceEmpty);
    EXPECT_EQ(changer->move(second, elements[3].address), compDestinationFull);
    EXPECT_EQ(changer->move(second, 999), compIllegalRequest);
    EXPECT_EQ(changer->move(second, drive), compOk);
    EXPECT_EQ(library.barcodeIn("drive0"), "VOL001L5");
    EXPECT_EQ(changer->elements(ElementKind::drive, elements), compOk);
    // The drive's element remembers the slot its cartridge came from.
    EXPECT_EQ(elements[0].source, second);
    // The drive still holds the tape; it has to be unloaded before the robot can take the
    // cartridge.
    EXPECT_EQ(changer->move(drive, port), compNotEjected);
    EXPECT_EQ(open(library)->unload(), compOk);
    EXPECT_EQ(changer->move(drive, port), compOk);
    EXPECT_EQ(changer->elements(ElementKind::port, elements), compOk);
    // A cartridge that the robot laid into the port is not taken for one that an operator brought.
    EXPECT_TRUE(elements[0].isFull && !elements[0].wasPutByOperator);

    EXPECT_EQ(changer->move(elements[0].address, drive), compOk);
    // Carried by hand this time, not moved by the changer, so the port has to report the operator.
    library.carry("VOL001L5", "drive0", "port0");
    EXPECT_EQ(changer->elements(ElementKind::port, elements), compOk);
    EXPECT_TRUE(elements[0].isFull && elements[0].wasPutByOperator);
    library.carry("VOL001L5", "port0", "port1");
    EXPECT_EQ(changer->elements(ElementKind::port, elements), compOk);
    EXPECT_TRUE(!elements[0].isFull && elements[1].isFull && elements[1].wasPutByOperator);
}

// Opens and closes the ports of changers whose products need different commands. Opening succeeds
// as well where the product has nothing to open.
TEST_F(TapeDrives, ChangersOpenTheirDoorsInTheirOwnWays)
{
    struct Case {
        const char *door, *product;
        bool opens;
    };
    for (const Case& one : std::initializer_list<Case>{{"door", "VLIBRARY", true},
                                                       {"door", "C1713T", true},
                                                       {"door", "Quad 7", true},
                                                       {"magazine", "AIT-LDR", false}}) {
        const TestLibrary library;
        std::ofstream(library.folder / "library", std::ios::app) << one.door << "\nproduct " << one.product << "\n";
        library.add("slot0", "VOL001L5");
        std::unique_ptr<Changer> changer;
        ASSERT_EQ(Changer::open(library.changer(), changer), 0);
        std::vector<Element> elements;
        ASSERT_EQ(changer->elements(elements), compOk);
        const std::uint16_t slot = elements[1].address, other = elements[one.opens ? 5 : 2].address;
        // The file "open" in the library's folder stands for an open door.
        const auto isOpen = [&] { return std::filesystem::exists(library.folder / "open"); };
        EXPECT_EQ(changer->openPorts(true), compOk);
        EXPECT_EQ(isOpen(), one.opens) << one.product;
        // Makes the door open in any case, also for the product that did not open it, so that
        // closing is tested for each.
        library.add("", "open");
        EXPECT_EQ(changer->openPorts(false), compOk);
        EXPECT_FALSE(isOpen()) << one.product;
        EXPECT_EQ(changer->move(slot, other), compOk) << one.product;
    }
}

// Overwrites a piece in the middle of the tape's file and checks that the blocks before and behind
// it can still be located and read.
TEST_F(TapeDrives, ADamagedPlaceCostsOnlyTheBlocksThatLieThere)
{
    const TestLibrary library;
    library.add("drive0", "VOL001L5");
    auto drive = open(library);
    for (int i = 0; i < 90; i++) EXPECT_EQ(write(*drive, 1000, i), compOk);
    // Opened for reading and writing, so that the file is not emptied.
    std::fstream tape(library.drive(0) + "/VOL001L5", std::ios::in | std::ios::out);
    // The blocks start at 4096 and take 1080 bytes each. The damage goes from 36496 up to 41496;
    // the block 34 starts at 40816 and the block 35 at 41896, so 35 is whole.
    tape.seekp(4096 + 30 * 1080) << std::string(5000, 'x') << std::flush; // damages the blocks 30 to 34
    for (const std::uint32_t number : {89U, 35U, 29U, 1U, 50U, 0U, 28U}) {
        // Opening anew for each number makes the drive find its way past the damage without
        // knowledge from the step before.
        drive.reset();
        drive = open(library);
        EXPECT_EQ(drive->locate(number), compOk) << number;
        EXPECT_EQ(read(*drive, data), compOk) << number;
        EXPECT_EQ(data, block(1000, static_cast<int>(number)));
    }
}

// A copy of the tape's file shows what a crash would leave.
TEST_F(TapeDrives, ATapeHoldsWhatWasWrittenAlsoAfterASuddenEnd)
{
    // Works on one drive at random and keeps a model of what the tape has to hold. After each
    // round the tape's file is copied while the drive is still open, and the second drive reads
    // the copy.
    const TestLibrary library({.drives = {"LTO5", "LTO5"}});
    library.add("drive0", "VOL001L5");
    const auto drive = open(library);
    std::mt19937 random(std::random_device{}());
    const auto seed = random();
    // Shows the seed with a failure, so that the same sequence can be run again.
    SCOPED_TRACE("seed " + std::to_string(seed));
    random.seed(seed);
    std::vector<std::vector<std::byte>> model; // an empty block stands for a tapemark
    std::size_t at = 0;
    for (int round = 0; round < 30; round++) {
        for (int i = 0; i < 20; i++) {
            // Of twenty values 0 locates, 1 to 3 write a tapemark, and the other sixteen write a
            // block.
            const unsigned chance = random() % 20;
            if (chance == 0) {
                // The position behind the last entry is allowed too. Adding 1 also avoids a
                // division by zero while the model is empty.
                at = random() % (model.size() + 1);
                EXPECT_EQ(drive->locate(static_cast<std::uint32_t>(at)), compOk);
                continue;
            }
            // A write ends the tape behind itself, so the model is cut first. With ten entries and
            // at = 4, four remain, the new one is the fifth, and at becomes 5.
            model.resize(at++);
            // A block has at least one byte, as an empty one stands for a mark.
            model.push_back(chance < 4 ? std::vector<std::byte>()
                                       : block(1 + random() % 5000, static_cast<int>(random() % 99)));
            bool isNearEnd = false;
            EXPECT_EQ(chance < 4 ? drive->writeTapemarks(1) : drive->write(model.back(), isNearEnd), compOk);
        }
        const std::string copy = library.drive(1) + "/COPY" + std::to_string(round);
        std::filesystem::copy_file(library.drive(0) + "/VOL001L5", copy);
        // In odd rounds 77 zero bytes follow the last entry, as if a write had been cut off. They
        // must not be read as data.
        if (round % 2) std::filesystem::resize_file(copy, std::filesystem::file_size(copy) + 77); // half a block
        const auto reader = open(library, 1);
        for (const std::vector<std::byte>& expected : model) {
            EXPECT_EQ(read(*reader, data), expected.empty() ? compTapemark : compOk);
            EXPECT_EQ(data, expected);
        }
        EXPECT_EQ(read(*reader, data), compEndOfData);
        // The tape has to be writable behind its last whole entry, also after the broken rest. The
        // new block then has the number model.size().
        EXPECT_EQ(write(*reader, 99, 1), compOk);
        EXPECT_EQ(reader->locate(static_cast<std::uint32_t>(model.size())), compOk);
        EXPECT_EQ(read(*reader, data), compOk);
        // The second drive has to be empty before the next round puts its copy there.
        std::filesystem::remove(copy);
    }
}

// Four threads, each with its own changer handle and its own cartridge, move through the same
// twelve slots. A cartridge must neither get lost nor be listed wrongly while others are moved.
TEST_F(TapeDrives, SeveralMayMoveCartridgesAtOnce)
{
    const TestLibrary library({.slots = 12, .ports = 0});
    std::vector<std::thread> threads;
    for (int number = 0; number < 4; number++) {
        const std::string barcode = "VOL00" + std::to_string(number) + "L5";
        library.add("slot" + std::to_string(number), barcode);
        // The number and barcode are copied because they end with the loop's step. The library is
        // shared by reference and lives until after the joins.
        threads.emplace_back([&library, number, barcode] {
            std::unique_ptr<Changer> changer;
            EXPECT_EQ(Changer::open(library.changer(), changer), 0);
            std::vector<Element> slots;
            for (int move = 0; changer && move < 25; move++) {
                EXPECT_EQ(changer->elements(ElementKind::slot, slots), compOk);
                const auto from =
                    std::find_if(slots.begin(), slots.end(), [&](auto& one) { return one.barcode == barcode; });
                ASSERT_NE(from, slots.end());
                // Steps of 5 through twelve slots reach each of them: the thread 1 aims at 1, 6,
                // 11, 4 and so on, and the threads get in each other's way.
                const Element& to = slots[static_cast<std::size_t>(5 * move + number) % slots.size()];
                const int code = changer->move(from->address, to.address);
                // Another thread can fill the target between the listing and the move, so a full
                // destination is a proper answer here.
                EXPECT_TRUE(!code || code == compDestinationFull) << code;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}
