// Who is to blame for failures: the drive, the volume, or nobody yet.
#include "device/blame.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <sstream>

// Steps of writing in one word each: "0a": drive 0 and volume A fail together; "0A": they work. Behind that stands who
// is known to be to blame then.
static std::string blamed(const std::string& name, const std::string& steps, bool isOfCartridge)
{
    std::istringstream words(steps);
    std::string found;
    for (std::string word; words >> word;) {
        const std::string drive = name + word[0], volume = name + static_cast<char>(std::toupper(word[1]));
        if (std::isupper(word[1])) {
            pvrHasWorked(drive, volume, PvrWork::write);
            continue;
        }
        const PvrBlame blame = pvrBlame({drive, volume, PvrWork::write, isOfCartridge});
        found += blame == PvrBlame::drive ? 'D' : blame == PvrBlame::volume ? 'V' : '-';
    }
    return found;
}

TEST(Blame, IsForWhatFailsWithOthers)
{
    struct Case {
        const char *steps, *blamed;
        bool isOfCartridge = false;
    };
    static constexpr Case cases[] = {
        {"0a 1a 0a 1a", "-VVV"},         // a bad tape
        {"0a 1a 0b 1b 0c 1c", "-V-V-V"}, // bad tapes cost no drives
        {"0a 0a 0a", "---"},             // nobody else is there
        {"0a 0B 0a", "-V"},              // the only drive works with others
        {"0a 1A 0b 1B 0c", "---"},       // one that cannot write still reads
        {"0a 0b 0C 0d 0e", "----"},      // it works
        {"0a 1A 0B 1a", "--"},           // faults that pass
        {"0a 0b 0c 0a", "---V", true},   // as the drive says itself
    };
    int number = 0;
    for (const Case& one : cases)
        EXPECT_EQ(blamed("case" + std::to_string(number++) + ' ', one.steps, one.isOfCartridge), one.blamed)
            << one.steps;
}

TEST(Blame, KnowsWhatHasFailed)
{
    const auto read = [](const char* drive, bool hasOther) {
        return pvrBlame({.device = drive, .volume = "READ1", .work = PvrWork::read, .hasOtherDrive = hasOther});
    };
    EXPECT_EQ(read("reader1", false), PvrBlame::nobody);
    EXPECT_EQ(read("reader1", false), PvrBlame::nobody);
    const auto fail = [](const char* volume) {
        return pvrBlame({.device = "broken", .volume = volume, .isOfDrive = true});
    };
    EXPECT_EQ(fail("ONE"), PvrBlame::nobody);
    EXPECT_EQ(fail("ONE"), PvrBlame::nobody);
    EXPECT_EQ(fail("OTHER"), PvrBlame::drive);
    pvrHasWorked("reader1", "READ1", PvrWork::label); // it may read nothing else
    EXPECT_EQ(read("reader1", false), PvrBlame::nobody);
    pvrHasWorked("reader1", "READ0", PvrWork::read);
    EXPECT_EQ(read("reader1", true), PvrBlame::nobody);
    pvrHasWorked("reader1", "READ0", PvrWork::read);
    EXPECT_EQ(read("reader1", false), PvrBlame::volume);
    EXPECT_EQ(read("reader2", true), PvrBlame::volume);
    EXPECT_EQ(read("reader1", true), PvrBlame::volume);

    const auto readBlock = [](const char* drive, std::uint32_t block, bool readsOthers = false) {
        return pvrBlame({.device = drive,
                         .volume = "READ2",
                         .work = PvrWork::read,
                         .isOfCartridge = readsOthers,
                         .hasOtherDrive = true,
                         .block = block});
    };
    EXPECT_EQ(readBlock("reader1", 7), PvrBlame::nobody);
    pvrHasWorked("reader2", "READ2", PvrWork::read, 7);
    EXPECT_EQ(readBlock("reader2", 8), PvrBlame::nobody); // the other one was read in between
    pvrHasWorked("reader2", "READ2", PvrWork::read, 7);
    EXPECT_EQ(readBlock("reader1", 9), PvrBlame::nobody); // another place
    EXPECT_EQ(readBlock("reader2", 9), PvrBlame::volume);
    EXPECT_EQ(readBlock("reader1", 10, true), PvrBlame::volume); // from now on each needs no other drive
    EXPECT_EQ(readBlock("reader1", 11), PvrBlame::nobody);       // but the drive may have begun to fail
    EXPECT_EQ(readBlock("reader1", 12), PvrBlame::nobody);
    EXPECT_EQ(readBlock("reader2", 11), PvrBlame::volume); // not forgotten for the one after it

    const auto failAt = [](const char* drive, const char* volume, PvrWork work) {
        return pvrBlame({.device = drive, .volume = volume, .work = work, .isOfDrive = true});
    };
    EXPECT_EQ(failAt("sound", "BAD", PvrWork::label), PvrBlame::nobody);
    EXPECT_EQ(failAt("sound", "BAD", PvrWork::write), PvrBlame::nobody);
    EXPECT_EQ(failAt("second", "BAD", PvrWork::write), PvrBlame::volume);
    EXPECT_EQ(failAt("sound", "GOOD", PvrWork::label), PvrBlame::nobody); // a bad tape speaks against no drive

    const auto write = [](const char* drive) { return pvrBlame({drive, "WRITE1", PvrWork::write}); };
    EXPECT_EQ(write("writer"), PvrBlame::nobody);
    pvrHasWorked("writer", "WRITE1", PvrWork::label); // so does this of writing
    EXPECT_EQ(write("writer"), PvrBlame::nobody);
    EXPECT_TRUE(pvrIsDoubtful("WRITE1", true));
    EXPECT_FALSE(pvrIsDoubtful("WRITE1", true));
    EXPECT_TRUE(pvrIsDoubtful("WRITE1"));
}
