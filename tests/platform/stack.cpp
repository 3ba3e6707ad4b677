/*
 * Checks that stack lines name static as well as exported routines, and that an address printed in
 * a line leads back to its routine in the program's table.
 */
#include "platform/stack.h"

// Inlining would remove the frame that the tests look for.
[[gnu::noinline]] static std::vector<std::string> hiddenRoutine() { return stackLines(); }

[[gnu::noinline]] std::vector<std::string> exportedRoutine(int) { return hiddenRoutine(); }

TEST(Stack, TellsTheNamesOfHiddenAndOfExportedRoutines)
{
    const std::vector<std::string> lines = exportedRoutine(1);
    ASSERT_GT(lines.size(), 2u);
    EXPECT_EQ(lines[0].find("hiddenRoutine()+0x"), 0u) << lines[0];
    EXPECT_EQ(lines[1].find("exportedRoutine"), 0u) << lines[1];
}

TEST(Stack, AnAddressOfALineIsFoundAmongTheRoutines)
{
    const std::string line = hiddenRoutine()[0];
    const std::uintptr_t address = std::stoull(line.substr(line.rfind(' ') + 1), nullptr, 16);
    const std::vector<ProgramRoutine> routines = programRoutines();
    // The subtraction is unsigned: an address below the routine wraps to a huge number, so one
    // comparison checks both ends.
    const auto holdsIt = [=](const ProgramRoutine& one) { return address - one.address < one.size; };
    const auto found = std::find_if(routines.begin(), routines.end(), holdsIt);
    ASSERT_NE(found, routines.end());
    EXPECT_EQ(found->name.find("hiddenRoutine()"), 0u) << found->name;
}
