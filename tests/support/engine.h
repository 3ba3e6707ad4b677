// The server's engine in a folder of its own: volumes, log, database. It is started and halted like a server's, or left
// as a power failure leaves it.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "support/testfolder.h"

struct EngineVolumes {
    int logs = 1, databases = 1;
    int megabytes = 13;        // of each: 12 of them can be used
    int databaseMegabytes = 0; // 0: the same
};

class TestEngine
{
public:
    explicit TestEngine(const EngineVolumes& volumes = {}); // formatted and started
    ~TestEngine();
    TestEngine(const TestEngine&) = delete;
    TestEngine& operator=(const TestEngine&) = delete;

    void start();
    void halt();
    std::string makeVolume(const std::string& name, int megabytes); // a file, for a volume to be added

    const TestFolder folder;

private:
    const std::string before; // the current folder, where the definition file lies meanwhile
    bool isRunning = false;
};

// Runs the work in a process that ends as if the power had failed, at the latest behind it. The first routine leaves
// the engine down, the second one starts it.
void killAfter(TestEngine& engine, const std::function<void()>& work);
void runAndKill(TestEngine& engine, const std::function<void()>& work);
