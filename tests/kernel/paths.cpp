/*
 * Looks up the folders and files of an instance in a registry written for the test, and brings
 * paths into their full form. The registry is opened before an instance is chosen, and the getters
 * answer for the instance chosen last.
 */
#include "kernel/paths.h"

#include "platform/file.h"
#include "support/testfolder.h"

TEST(Paths, comeFromTheRegistry)
{
    const TestFolder folder;
    ASSERT_EQ(fileReplace(folder / "registry", "[Server/one]\nPath = /srv/one\nAccounting = /log/a\n"
                                               "[StorageAgent/one]\nPath = /srv/agent/\n[Console]\nPath=/adm\n"),
              0);
    ASSERT_EQ(psOpenRegistry(folder / "registry"), 0);
    psSetInstance(InstanceKind::server, "one");
    EXPECT_EQ(psGetInstancePath(), "/srv/one/");
    EXPECT_EQ(psGetAccountingFileName(), "/log/a");
    // The same name exists for two kinds, so the kind selects the section. This one has no
    // Accounting entry, and the file falls back to the instance path.
    psSetInstance(InstanceKind::storageAgent, "one");
    EXPECT_EQ(psGetInstancePath(), "/srv/agent/");
    EXPECT_EQ(psGetAccountingFileName(), "/srv/agent/qvtaccnt.log");
    EXPECT_EQ(psGetConsolePath(), "/adm/");
    psSetInstance(InstanceKind::server, "other");
    EXPECT_EQ(psGetInstancePath(), folderCurrent() + "/");
    EXPECT_TRUE(fileExists(psMessageFileName())) << "beside the program";
    EXPECT_TRUE(fileExists(psHelpFileName("AMENG")));
}

TEST(Paths, areMadeFull)
{
    const std::string here = folderCurrent();
    // Dots and double slashes are resolved, and nothing leads above the root. An empty path stays
    // empty and does not become the current folder.
    const std::pair<const char*, std::string> cases[] = {
        {"/a//b/./c/../d/", "/a/b/d"}, {" /../..", "/"}, {"x y", here + "/x y"}, {"./", here}, {"", ""}};
    for (const auto& [path, full] : cases) EXPECT_EQ(pkFullPathName(path), full) << path;
    EXPECT_TRUE(pkIsQualifiedPath(" ../x"));
    EXPECT_FALSE(pkIsQualifiedPath("..x"));
    EXPECT_FALSE(pkIsAbsolutePath("./x"));
}
