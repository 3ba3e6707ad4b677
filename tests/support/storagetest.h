// Base of tests with volumes and their devices: a server with an administrator, and a node that stores files in
// BACKUPPOOL. Each test defines its own volumes, devices and libraries, and the pool COPIES if it uses copyAll().
//
//     struct Robots : StorageTest {
//         const TestLibrary library;
//         Robots() { run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI"); ... }
//     };
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "support/adminclient.h"
#include "support/server.h"

using Rows = std::vector<std::vector<std::string>>;

struct StorageTest : testing::Test {
    explicit StorageTest(const std::string& optionLines = {});
    void TearDown() override { halt(); } // before the test's devices are deleted

    void halt();
    void start();
    void restart();

    AdminReply run(const std::string& command, AdmRc rc = RC_OK);
    template <typename... I>
    void runUntil(const std::string& command, Message<I...> end) // also waits for the end of the process
    {
        server.forget();
        run(command);
        EXPECT_TRUE(server.says(end)) << command;
        EXPECT_TRUE(endsProcess()) << command;
    }
    static bool endsProcess();                 // false: a process still runs
    void reply(const std::string& words = {}); // to the newest request to operators
    std::string valueOf(const std::string& select);
    Rows volumes(); // of all libraries: name, status, last use

    void defineDrive(const std::string& ofLibrary, const std::string& name, const std::string& device,
                     const std::string& operands = {});
    void storeFile(std::uint64_t bytes = 1000);
    void addNode(const std::string& name); // with a file of its own
    void copyAll(AdmRc rc = RC_OK) { run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES", rc); }
    void audit(const std::string& volume); // must find no fault

    TestServer server;
    std::optional<AdminClient> joe;

private:
    std::uint32_t node = 0, filespace = 0;
    int stored = 0;
};
