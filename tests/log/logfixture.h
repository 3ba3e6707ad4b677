// A recovery log that a test can stop and start again.
#pragma once

#include "buildfolder.h"
#include "kernel/paths.h"
#include "log/log_private.h"
#include "log/lvm_private.h"
#include "output/repository.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "support/testfolder.h"

// Gives each test an instance whose registry and volumes lie in a folder of its own. A test calls
// format() once, then start() and stop() as often as it likes; start() returns the first error of
// the volume layer or of the log. The destructor drops injected faults before it stops the log, so
// they cannot disturb the shutdown.
struct LogTest : testing::Test {
    static void SetUpTestSuite() { EXPECT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), ""); }
    LogTest()
    {
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
        pkInitThreads();
    }
    ~LogTest() override
    {
        filesForgetFaults();
        pointsForget();
        stop();
    }

    std::string makeVolume(const std::string& name, std::uint64_t megabytes) const
    {
        File file;
        EXPECT_EQ(file.open(folder / name, fileWrite | fileCreate), 0);
        EXPECT_EQ(file.resize(megabytes << 20), 0);
        return folder / name;
    }
    void format(std::uint32_t segments) const // a multiple of 4
    {
        // One megabyte more than the segments need, as the log's pages begin behind it: 4 segments
        // take 5 MB.
        const std::vector<std::string> log{makeVolume("log", segments + 1)}, db{makeVolume("db", 5)};
        ASSERT_EQ(lvmInstall(log, db), lvmOk);
        ASSERT_EQ(logFormat(), 0);
        lvmEnd();
    }
    [[nodiscard]] int start() const
    {
        if (const LvmRc rc = lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal)) return rc;
        return logInit(ringPages, LvmWriteMode::parallel);
    }
    // Also runs after a failed start, and again in the destructor after a test has stopped the log
    // itself.
    static void stop()
    {
        logEnd();
        lvmEnd();
    }

    const TestFolder folder;
    std::uint32_t ringPages = 128;
};

// The same arguments give the same bytes, so a reader can rebuild what was written. Eight
// neighbouring bytes are equal.
inline std::vector<std::byte> logTestBody(std::size_t size, std::uint64_t number)
{
    std::vector<std::byte> body(size);
    for (std::size_t i = 0; i < size; i++)
        body[i] = static_cast<std::byte>((number + i / 8) * 0x9E3779B97F4A7C15u >> 56);
    return body;
}
