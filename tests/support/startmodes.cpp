/*
 * Runs a start mode in a forked copy of the test process and hands back its exit code and output.
 * The child writes to one file in the server's folder, emptied at each run, and the parent reads
 * it into told once the child has ended. formatAnew first deletes the old files and then formats
 * by the same path.
 */
#include "support/startmodes.h"

#include <sys/wait.h>
#include <unistd.h>

#include "accounts/node.h"
#include "output/events.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "start/engine.h"

StartModes::StartModes()
{
    EXPECT_EQ(folderMake(volumes), 0);
    run("DEFINE DEVCLASS FILES DEVTYPE=FILE MAXCAPACITY=1M DIRECTORY=" + volumes);
}

void StartModes::run(const std::string& command) { TestServer::run(command); }

bool StartModes::has(const char* node) { return admGetNodeId(node).has_value(); }

int StartModes::start(int (*mode)(StartRequest&), const std::vector<std::string>& words, const char* end, unsigned pass)
{
    const std::string output = server.folder / "output";
    // Text still buffered at the fork would be in both processes and could be written twice.
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        File file;
        if (file.open(output, fileWrite | fileCreate | fileTruncate)) _exit(99);
        // Set in the child, so the point does not end the test process.
        if (end) pointEnd(end, pass);
        outElEnableVector(receiverConsole, EventVector().set());
        StartRequest request;
        request.registryFile = server.folder / "registry";
        request.key = "server1";
        request.console = false;
        request.words = words;
        for (FILE* const stream : {stdout, stderr})
            if (!freopen(output.c_str(), "a", stream)) _exit(98);
        const int rc = mode(request);
        std::fflush(nullptr);
        _exit(rc);
    }
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(fileReadAll(output, told), 0);
    // A process killed by a signal has no exit code, hence -1.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

void StartModes::lose(std::initializer_list<const char*> names) const
{
    for (const char* const name : names) EXPECT_EQ(fileRemove(inHome(name)), 0);
}

void StartModes::formatAnew(const std::string& database)
{
    lose({"db", "log", "zoruzev.dsk", "zoruzev.dsk.copy"});
    ASSERT_EQ(start(runFormat, {"FORMAT", "1", "log=13", "1", database}), 0) << told;
}

void StartModes::spoil(const std::string& file, std::uint64_t at)
{
    File volume;
    std::byte byte[1];
    std::size_t got = 0;
    ASSERT_EQ(volume.open(file, fileRead | fileWrite), 0);
    ASSERT_EQ(volume.readAt(at, byte, got), 0);
    // Flips the lowest bit, so the byte surely differs, and a second call with the same place
    // restores it.
    byte[0] ^= std::byte{1};
    ASSERT_EQ(volume.writeAt(at, byte), 0);
}
