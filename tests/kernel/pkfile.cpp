/*
 * Writes and reads text files through PkFile, makes the disk fail on purpose, and opens files of
 * the web help. Plain names are found in the folder of the instance, which the fixture directs to
 * a test folder. Errors of single writes and reads are kept in the file, and close reports them.
 */
#include "kernel/pkfile.h"

#include <cerrno>

#include "kernel/paths.h"
#include "platform/filefaults.h"
#include "support/testfolder.h"

struct PkFiles : testing::Test {
    PkFiles()
    {
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
    }
    // The faults apply to the whole process, and a failed assertion can leave a test early, so
    // they are lifted here in any case.
    ~PkFiles() override { filesForgetFaults(); }
    const TestFolder folder;
    PkFile file;
};

TEST_F(PkFiles, giveBackTheLinesThatWereWritten)
{
    // The long lines must come back whole, and 65,535 bytes with a line feed make exactly 65,536.
    const std::vector<std::string> lines{"first", "", std::string(200'000, 'x'), std::string(65'535, 'y'), "last"};
    for (const char* mode : {"w", "a"}) {
        ASSERT_EQ(file.open("text", mode), 0);
        // The second pass appends the same lines with the other line end, hence the two rounds of
        // reading below. Neither line end is part of what gets returns.
        for (const std::string& line : lines) file.puts(line), file.puts(*mode == 'w' ? "\n" : "\r\n");
        ASSERT_EQ(file.close(), 0);
    }
    // The full path and the plain name reach the same file.
    ASSERT_EQ(file.open(folder / "text", "a"), 0);
    file.puts("end");
    ASSERT_EQ(file.close(), 0);

    ASSERT_EQ(file.open("text", "r"), 0);
    std::string line;
    for (int round = 0; round < 2; round++)
        for (const std::string& written : lines) {
            ASSERT_TRUE(file.gets(line));
            EXPECT_EQ(line, written);
        }
    EXPECT_TRUE(file.gets(line));
    EXPECT_EQ(line, "end") << "without a line end";
    EXPECT_FALSE(file.gets(line));
    EXPECT_EQ(file.error(), 0);
    EXPECT_EQ(file.close(), 0);
    ASSERT_EQ(file.open("text", "r"), 0);
    std::byte bytes[5];
    EXPECT_EQ(file.read(bytes), 5u);
    EXPECT_EQ(bytes[2], std::byte{'r'});
    EXPECT_EQ(file.close(), 0);
}

TEST_F(PkFiles, neverLoseAnError)
{
    ASSERT_EQ(file.open("text", "w"), 0);
    // 300 lines of 1,000 bytes do not fit into 100,000. Later writes could succeed again, but the
    // text would have a hole, so close must still return the first error.
    filesSetSpace(100'000);
    for (int i = 0; i < 300; i++) file.puts(std::string(1'000, 'x'));
    filesForgetFaults();
    file.puts("behind the gap");
    EXPECT_EQ(file.close(), ENOSPC);
    fileFail({.operation = FileOperation::read, .name = "text", .error = EIO, .pass = 2});
    ASSERT_EQ(file.open("text", "r"), 0);
    std::string line;
    // The part read before the failure must not pass for a last line.
    EXPECT_FALSE(file.gets(line));
    EXPECT_EQ(file.close(), EIO) << "and not just the end";
}

TEST_F(PkFiles, ofTheWebStayInTheirFolder)
{
    const std::string web = psGetDistPath() + "web";
    ASSERT_EQ(folderMake(web + "/webhelp/AMENG"), 0);
    ASSERT_EQ(fileReplace(web + "/webhelp/korbtest.html", "common"), 0);
    ASSERT_EQ(fileReplace(web + "/webhelp/AMENG/korbtest.js", "own"), 0);
    // Upper and lower case differ in these names.
    EXPECT_EQ(pkFopenWebFile(file, "AMENG", "korbtest.HTML"), ENOENT);
    // The first lies in the common folder, the second in that of the language, and both are found
    // with the same call.
    for (const char* name : {"korbtest.html", "korbtest.js"}) {
        EXPECT_EQ(pkFopenWebFile(file, "AMENG", name), 0);
        EXPECT_EQ(file.close(), 0);
    }
    for (const char* name : {"../qvtameng.txt", "a/../../qvtameng.txt", "..", "", "webhelp/../../qvtameng.txt"})
        EXPECT_EQ(pkFopenWebFile(file, "AMENG", name), ENOENT) << name;
    // This path would lead to an existing file, so the language has to be checked as strictly as
    // the name.
    EXPECT_EQ(pkFopenWebFile(file, "../webhelp", "korbtest.html"), ENOENT);
}
