// Whether a failure is blamed on the drive, on the volume, or on neither yet.
#include "device/blame.h"

#include <gtest/gtest.h>

#include <cctype>
#include <sstream>
#include <utility>

// Each step is a word: "0a": writing volume A in drive 0 fails; "0A": it succeeds.
static std::string blamed(const std::string& name, const std::string& steps)
{
    std::istringstream words(steps);
    std::string found;
    for (std::string word; words >> word;) {
        const std::string drive = name + word[0], volume = name + static_cast<char>(std::toupper(word[1]));
        if (std::isupper(word[1])) {
            pvrHasWorked(drive, volume, PvrWork::write);
            continue;
        }
        const PvrBlame blame = pvrBlame({drive, volume, PvrWork::write});
        found += blame == PvrBlame::drive ? 'D' : blame == PvrBlame::volume ? 'V' : '-';
    }
    return found;
}

TEST(Blame, IsForWhatFailsWithOthers)
{
    static constexpr std::pair<const char*, const char*> cases[] = {
        {"0a 1a 0a 1a", "-VVV"},         // a bad tape
        {"0a 1a 0b 1b 0c 1c", "-V-V-V"}, // bad tapes cost no drives
        {"0a 0a 0a", "---"},             // either may be to blame
        {"0a 0B 0a", "-V"},              // the only drive works with other volumes
        {"0a 1A 0b 1B 0c", "--D"},       // a drive that fails with three tapes
        {"0a 0b 0C 0d 0e", "----"},      // the drive works in between
        {"0a 1A 0B 1a", "--"},           // passing faults
    };
    int number = 0;
    for (const auto& [steps, found] : cases)
        EXPECT_EQ(blamed("case" + std::to_string(number++) + ' ', steps), found) << steps;
}

TEST(Blame, IsForThePlaceThatCannotBeReadInTwoDrives)
{
    const auto read = [](const char* drive, std::uint32_t block, bool readsOthers = false) {
        return pvrBlame({drive, "READ", PvrWork::read, block, readsOthers});
    };
    EXPECT_EQ(read("reader1", 7), PvrBlame::nobody);
    pvrHasWorked("reader2", "READ", PvrWork::read, 7);
    EXPECT_EQ(read("reader2", 8), PvrBlame::nobody);
    EXPECT_EQ(read("reader1", 9), PvrBlame::nobody); // another place on the volume
    EXPECT_TRUE(pvrIsDoubtful("READ"));
    EXPECT_EQ(read("reader2", 9), PvrBlame::volume);
    EXPECT_EQ(read("reader1", 10, true), PvrBlame::volume); // the volume is known to be bad
    EXPECT_EQ(read("reader1", 11), PvrBlame::nobody);       // the drive may be failing

    const PvrFailure misread{"reader1", "SOUND", PvrWork::read, 7, true, true}; // while the other drive is in use
    for (int tries = 0; tries < 3; tries++) EXPECT_EQ(pvrBlame(misread), PvrBlame::nobody);
}
