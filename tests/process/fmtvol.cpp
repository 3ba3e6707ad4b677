/*
 * Formats volumes of 3 MB in a temporary folder and checks both the return code and what is left
 * on the disk. Injected file faults and a limit on space bring about the failures, and after each
 * of those no file may remain.
 */
#include "process/fmtvol.h"

#include <sys/stat.h>

#include "kernel/paths.h"
#include "output/repository.h"
#include "platform/file.h"
#include "platform/filefaults.h"
#include "support/testfolder.h"

TEST(FormatVolume, makesAFileWithRealSpaceOrNone)
{
    const TestFolder folder;
    // The folder "new" does not exist yet; formatting has to create it.
    const std::string place = folder / "new", path = place + "/volume";
    {
        ProcVolumeFormat volume(path, 3);
        ASSERT_EQ(procFormatVolumeSerially(volume), FMT_OK);
        // The size is given in megabytes: 3 << 20 is 3145728 bytes.
        EXPECT_EQ(volume.bytes, 3u << 20);
        EXPECT_EQ(procFormatVolumeSerially(volume), FMT_EXISTS);
    }
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_size, 3 << 20);
    // st_blocks counts units of 512 bytes. A file with holes would have the right size but fewer
    // blocks.
    EXPECT_GE(status.st_blocks * 512, 3 << 20);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    // A volume left here would turn each case below into FMT_EXISTS.
    ASSERT_EQ(fileRemove(path), 0);

    const struct {
        FmtRc expected;
        FileFault fault;
    } cases[] = {
        {FMT_CREATE_FAILED, {.operation = FileOperation::open, .name = place, .error = EACCES, .lasts = true}},
        {FMT_WRITE_FAILED, {.operation = FileOperation::write, .name = place, .pass = 2}},
        {FMT_WRITE_FAILED, {.operation = FileOperation::sync, .name = place}},
        {FMT_NO_SPACE, {.operation = FileOperation::write, .name = place, .error = ENOSPC}},
    };
    for (const auto& [expected, fault] : cases) {
        fileFail(fault);
        ProcVolumeFormat failing(path, 3);
        EXPECT_EQ(procFormatVolumeSerially(failing), expected);
        EXPECT_FALSE(fileExists(path));
        filesForgetFaults();
    }
    // Room for 2 MB, while the volume needs 3.
    filesSetSpace(2 << 20);
    ProcVolumeFormat tooLarge(path, 3);
    EXPECT_EQ(procFormatVolumeSerially(tooLarge), FMT_NO_SPACE);
    EXPECT_EQ(tooLarge.bytes, 0u) << "which shows at once";
    filesForgetFaults();
    ASSERT_EQ(fileReplace(folder / "plain", ""), 0);
    // "plain" is a file, so no folder of that name can be made.
    ProcVolumeFormat nowhere(folder / "plain/volume", 3);
    EXPECT_EQ(procFormatVolumeSerially(nowhere), FMT_NO_FOLDER);
}

TEST(FormatVolume, endsWhenItIsCancelled)
{
    ASSERT_EQ(outLoadMessages(psMessageFileName()), "");
    const TestFolder folder;
    ProcVolumeFormat volume(folder / "volume", 3);
    EXPECT_NE(volume.text().find(volume.path), std::string::npos);
    // Cancelled before it starts.
    volume.cancel();
    EXPECT_EQ(procFormatVolumeSerially(volume), FMT_CANCELLED);
    EXPECT_FALSE(fileExists(volume.path));
}
