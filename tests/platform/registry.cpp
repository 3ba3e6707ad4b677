/*
 * Checks that a registry edited by hand keeps its comments, headings and order when values are set
 * and saved. The file is first opened while missing, then replaced by handwritten text, opened
 * again, changed and compared as a whole.
 */
#include "platform/registry.h"

#include "platform/file.h"
#include "support/testfolder.h"

TEST(Registry, changesOneLineAndKeepsWhatPeopleWrote)
{
    const TestFolder folder;
    const std::string file = folder / "etc/registry";
    Registry registry;
    ASSERT_EQ(registry.open(file), 0) << "a registry that does not exist is empty";
    EXPECT_FALSE(registry.has("Server/server1"));
    registry.set("Server/server1", "Path", "/var/lib/korb/server1");
    ASSERT_EQ(registry.save(), 0);

    ASSERT_EQ(fileReplace(
                  file, "# ours\n[server/Server1]\n  path=/old = folder \n# Path = /no\n\n[StorageAgent/a]\nPath = /a"),
              0);
    ASSERT_EQ(registry.open(file), 0);
    // Case does not matter in section and key, and the value starts after the first equals sign,
    // so its own one stays.
    EXPECT_EQ(registry.value("Server/server1", "Path"), "/old = folder");
    EXPECT_EQ(registry.value("Server/server1", "Log", "none"), "none") << "not given";
    EXPECT_EQ(registry.value("Server/server2", "Path", "none"), "none");

    registry.set("Server/server1", "Path", "/new");
    registry.set("Server/server1", "Log", "/log");
    registry.set("Server/server2", "Path", "/2");
    ASSERT_EQ(registry.save(), 0);
    std::string content;
    ASSERT_EQ(fileReadAll(file, content), 0);
    // A new key goes below the last line of its section, before the blank line; a new section goes
    // to the end.
    EXPECT_EQ(content, "# ours\n[server/Server1]\nPath = /new\n# Path = /no\nLog = /log\n\n"
                       "[StorageAgent/a]\nPath = /a\n\n[Server/server2]\nPath = /2\n");
}
