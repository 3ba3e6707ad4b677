// The database engine with its volumes in a folder.
#pragma once

#include <functional>
#include <string>

#include "support/testfolder.h"

struct EngineVolumes {
    int logs = 1, databases = 1;
    int megabytes = 13;        // size of each volume
    int databaseMegabytes = 0; // 0: as `megabytes`
};

class TestEngine
{
public:
    explicit TestEngine(const EngineVolumes& volumes = {}); // formats and starts it
    ~TestEngine();
    TestEngine(const TestEngine&) = delete;
    TestEngine& operator=(const TestEngine&) = delete;

    void start();
    void halt();
    std::string makeVolume(const std::string& name, int megabytes); // a file for another volume

    const TestFolder folder;

private:
    const std::string before; // the previous current folder
    bool isRunning = false;
};

// Both run the work with the engine in another process, which kills itself at the end of the work. killAfter leaves the
// engine halted, runAndKill starts it again.
void killAfter(TestEngine& engine, const std::function<void()>& work);
void runAndKill(TestEngine& engine, const std::function<void()>& work);
