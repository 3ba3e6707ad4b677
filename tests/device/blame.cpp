// Who is to blame for failures: the drive, the volume, or nobody yet.
#include "device/blame.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <sstream>

// Steps of writing in one word each: "0a": drive 0 and volume A fail together; "0A": they work. In capitals behind that
// stands who is known to be to blame then.
static std::string blamed(const std::string& name, const std::string& steps, bool hasNoOtherDrive, bool isOfCartridge)
{
    std::istringstream words(steps);
    std::string found;
    for (std::string word; words >> word;) {
        const std::string drive = name + word[0], volume = name + static_cast<char>(std::toupper(word[1]));
        if (std::isupper(word[1])) {
            pvrHasWorked(drive, volume, PvrWork::write);
            continue;
        }
        const PvrBlame blame = pvrBlame({drive, volume, PvrWork::write, isOfCartridge, hasNoOtherDrive});
        found += blame == PvrBlame::drive ? 'D' : blame == PvrBlame::volume ? 'V' : '-';
    }
    return found;
}

TEST(Blame, IsForWhatFailsWithTwoOthers)
{
    struct Case {
        const char *steps, *blamed;
        bool hasNoOtherDrive = false, isOfCartridge = false;
    };
    static constexpr Case cases[] = {
        {"0a 1a 0b", "-VD"},          // a bad tape; what drive 0 has failed with counts until it works
        {"0a 1a 0B 0c", "-V-"},       // so
        {"0a 1A 0b 0b", "-D-"},       // a bad drive
        {"0a 1A 0B 1a", "--"},        // faults that pass
        {"0a 1a 0b 1b 2B", "-VDD"},   // two bad drives of three cost one tape
        {"0a 0a 0B 0a", "--V", true}, // the only drive works with others
        {"0a 0b", "-D", true},
        {"0a 0b 0a", "--V", true, true}, // as the drive says itself
        {"0a 0b 1b", "--V", false, true},
    };
    int number = 0;
    for (const Case& one : cases)
        EXPECT_EQ(blamed("case" + std::to_string(number++) + ' ', one.steps, one.hasNoOtherDrive, one.isOfCartridge),
                  one.blamed)
            << one.steps;
}

TEST(Blame, KnowsWhatHasFailed)
{
    const auto read = [](const char* drive) { return pvrBlame({drive, "READ1", PvrWork::read}); };
    EXPECT_EQ(read("reader1"), PvrBlame::nobody);
    pvrHasWorked("reader2", "READ1", PvrWork::label); // which says nothing of its files
    EXPECT_EQ(read("reader2"), PvrBlame::volume);
    EXPECT_EQ(read("reader2"), PvrBlame::volume);

    EXPECT_EQ(pvrBlame({.device = "only", .volume = "ONLY1", .hasNoOtherDrive = true}), PvrBlame::nobody);
    EXPECT_TRUE(pvrIsDoubtful("ONLY1"));
    pvrHasWorked("only", "ONLY2", PvrWork::label);
    EXPECT_FALSE(pvrIsDoubtful("ONLY1"));
}
