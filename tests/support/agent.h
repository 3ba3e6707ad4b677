// A storage agent in the test's process. Its server is another process.
#pragma once

#include <string>

#include <gtest/gtest.h>

#include "support/testfolder.h"

class TestServer;

class TestAgent
{
public:
    explicit TestAgent(bool queuesChanges = true);
    ~TestAgent();
    TestAgent(const TestAgent&) = delete;
    TestAgent& operator=(const TestAgent&) = delete;

    void haltServer() { EXPECT_EQ(command("halt"), "halted"); }
    void startServer() { EXPECT_EQ(command("start"), "started"); }
    void cancelSessionsAtServer() { EXPECT_EQ(command("cancel"), "cancelled"); }
    // Returns the number of faults in the database, "some" or "0" open transactions, and how many sessions agents have.
    std::string examineServer() { return command("examine"); }

    // For main().
    static bool isServer(int count, char** words);
    static int serve(char** words);
    // define() prepares a server, connect() makes this process its agent.
    static void define(TestServer& server);
    static void connect(const std::string& port, const TestFolder& folder);

private:
    std::string command(const std::string& word);
    std::string answer();

    const TestFolder folder;
    int process = -1, toServer = -1, fromServer = -1;
};
