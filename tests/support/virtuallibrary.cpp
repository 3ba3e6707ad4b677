/*
 * Describes a tape library by files in a temporary folder: one text file for slots, ports and
 * drives, a folder for each place that gets a cartridge, and a file named after the barcode for
 * the cartridge itself. Moving a cartridge is renaming its file. Faults and exchanged drives are
 * further edits of these files.
 */
#include "support/virtuallibrary.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "device/pvrblock.h"
#include "device/scsi/tapedrive.h"
#include "device/tape/tapelabel.h"
#include "kernel/bytes.h"
#include "platform/file.h"

// The default size gives the lines "serial VL1", "slots 4", "ports 1" and "drive LTO5 VD0".
TestLibrary::TestLibrary(const Size& size)
{
    std::ofstream file(folder / "library");
    file << "serial VL1\nslots " << size.slots << "\nports " << size.ports << "\n";
    for (std::size_t i = 0; i < size.drives.size(); i++) file << "drive " << size.drives[i] << " VD" << i << "\n";
}

std::string TestLibrary::manager() const
{
    const std::filesystem::path program = std::filesystem::path(__FILE__).replace_filename("externalmanager");
    // The link needs an absolute target, as the path of this source may be relative. A second call
    // for the same library throws, because the link exists.
    std::filesystem::create_symlink(std::filesystem::absolute(program), folder / "manager");
    return folder / "manager";
}

void TestLibrary::add(const std::string& place, const std::string& barcode, const std::string& text) const
{
    std::filesystem::create_directories(folder / place);
    std::ofstream(folder / place + "/" + barcode) << text;
}

void TestLibrary::carry(const std::string& barcode, const std::string& from, const std::string& to) const
{
    std::filesystem::rename(folder / from + "/" + barcode, folder / to + "/" + barcode);
}

std::string TestLibrary::barcodeIn(const std::string& place) const
{
    // Returns the first entry found. The folder of the place must exist, or the iterator throws.
    for (const auto& entry : std::filesystem::directory_iterator(folder / place)) return entry.path().filename();
    return {};
}

void TestLibrary::writeAsOther(const std::string& drive, const std::string& label) const
{
    std::unique_ptr<TapeDrive> tape;
    std::vector<std::byte> block(1000);
    bool isNearEnd = false;
    pvrPutBlock(block.data(), {.number = 4, .bytes = 952});
    // Comes after the header is made, which would otherwise overwrite the number.
    putBe32(&block[32], 1); // the number of the other server
    ASSERT_EQ(TapeDrive::open(folder / drive, tape), 0);
    ASSERT_EQ(tapeWriteLabels(*tape, tapeMakeLabels(label, "KORB.BFS", pvrBlockSize)), compOk);
    ASSERT_EQ(tape->write(block, isNearEnd), compOk);
}

void TestLibrary::spoil(const std::string& fault) const
{
    // Appends, so that earlier faults stay in the list.
    std::ofstream(folder / "faults", std::ios::app) << fault << "\n";
}

void TestLibrary::putDrives(const std::string& serials) const
{
    std::string text;
    EXPECT_EQ(fileReadAll(folder / "library", text), 0);
    std::size_t at = 0;
    // Replaces the character after one VD after another: "10" turns VD0 and VD1 into VD1 and VD0.
    // There must be no more characters than drives.
    for (const char serial : serials) text[at = text.find("VD", at) + 2] = serial;
    EXPECT_EQ(fileReplace(folder / "library", text), 0);
}

// The variable belongs to the whole process, so two of these objects must not exist at once.
AcsFolder::AcsFolder(const TestLibrary& library) { setenv("KORB_ACS_FOLDER", library.folder.path().c_str(), 1); }
AcsFolder::~AcsFolder() { unsetenv("KORB_ACS_FOLDER"); }
