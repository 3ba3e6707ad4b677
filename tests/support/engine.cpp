/*
 * Runs the database engine in a new folder: volume files are made and formatted there, and the
 * engine is started on them. That folder is the current one while the object lives, so the
 * destructor halts the engine and returns to the previous folder before the new one goes away. A
 * crash is simulated by a child process that starts the engine on the same volumes and kills
 * itself.
 */
#include "support/engine.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "kernel/options.h"
#include "kernel/optiontable.h"
#include "platform/file.h"
#include "start/engine.h"

std::string TestEngine::makeVolume(const std::string& name, int megabytes)
{
    File file;
    EXPECT_EQ(file.open(folder / name, fileWrite | fileCreate), 0);
    EXPECT_EQ(file.allocate(std::uint64_t(megabytes) << 20), 0);
    return folder / name;
}

TestEngine::TestEngine(const EngineVolumes& volumes) : before(folderCurrent())
{
    EXPECT_EQ(chdir(folder.path().c_str()), 0);
    optSetDefaults();
    options.bufPoolSizeKB = 4096;
    options.logPoolSizeKB = 512;
    std::vector<std::string> logs, databases;
    const int databaseSize = volumes.databaseMegabytes ? volumes.databaseMegabytes : volumes.megabytes;
    for (int i = 0; i < volumes.logs; i++) logs.push_back(makeVolume("log" + std::to_string(i), volumes.megabytes));
    for (int i = 0; i < volumes.databases; i++) databases.push_back(makeVolume("db" + std::to_string(i), databaseSize));
    EXPECT_EQ(formatEngine(logs, databases), 0);
    start();
}

void TestEngine::start()
{
    ASSERT_EQ(startEngine(), 0);
    isRunning = true;
}

void TestEngine::halt()
{
    if (isRunning) haltEngine();
    isRunning = false;
}

TestEngine::~TestEngine()
{
    halt();
    EXPECT_EQ(chdir(before.c_str()), 0);
}

void killAfter(TestEngine& engine, const std::function<void()>& work)
{
    // The engine has to be halted before fork(): the child gets only the calling thread, and both
    // processes would otherwise use the same volumes.
    engine.halt();
    const pid_t child = fork();
    if (child == 0) {
        engine.start();
        work();
        kill(getpid(), SIGKILL);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) << status;
}

void runAndKill(TestEngine& engine, const std::function<void()>& work)
{
    killAfter(engine, work);
    engine.start();
}
