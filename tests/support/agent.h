// A storage agent in the test's process, whose server is a process of its own:
//
//     TestAgent agent;
//     tmTxn txn(HERE);                     // is one of the server
//     ...
//     agent.restartServer();
//
// All tables that the tests declare exist on that server.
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
    // Tables that are damaged, and how many transactions and sessions of agents the server still knows.
    std::string examineServer() { return command("examine"); }

    // The main asks first: the server is the same program again.
    static bool isServer(int count, char** words);
    static int serve(char** words);
    // What both sides do before. A test that needs more than TestAgent does it in two processes of its own.
    static void define(TestServer& server);
    static void connect(const std::string& port, const TestFolder& folder);

private:
    std::string command(const std::string& word);
    std::string answer();

    const TestFolder folder;
    int process = -1, toServer = -1, fromServer = -1;
};
