/*
 * Checks memDump with repeated lines, a short last line and no bytes.
 */
#include "output/dump.h"

TEST(MemoryDump, ShowsEachLineThatDiffersFromTheOneBefore)
{
    // The lines at 0x10 and 0x20 repeat the first and are left out; 3 * 16 is 0x30.
    std::string memory(3 * 16, '\0');
    memory += "\x7fKorb";
    EXPECT_EQ(memDump(std::as_bytes(std::span(memory))),
              "+0x000000: 00000000 00000000 00000000 00000000  ................\n"
              "+0x000030: 7F4B6F72 62                          .Korb\n");
    EXPECT_EQ(memDump({}), "");
}
