#include "platform/stack.h"

[[gnu::noinline]] static std::vector<std::string> hiddenRoutine() { return stackLines(); }

[[gnu::noinline]] std::vector<std::string> exportedRoutine(int) { return hiddenRoutine(); }

TEST(Stack, TellsTheNamesOfHiddenAndOfExportedRoutines)
{
    const std::vector<std::string> lines = exportedRoutine(1);
    ASSERT_GT(lines.size(), 2u);
    EXPECT_EQ(lines[0].find("hiddenRoutine()+0x"), 0u) << lines[0];
    EXPECT_EQ(lines[1].find("exportedRoutine"), 0u) << lines[1];
}
