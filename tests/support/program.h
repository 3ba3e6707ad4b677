// A server or a storage agent as a program of its own. The test types at its console:
//
//     TestProgram beta("korbserver", port);
//     beta.prepare("FORMAT 1 log=13 1 db=13");
//     beta.start();
//     beta.type("register admin joe joes");
//     AdminClient joe(beta.connect(), asAdmin("JOE"), "joes");
#pragma once

#include <cstdio>
#include <string>

#include "kernel/message.h"
#include "messages/start.h"
#include "session/methods/comm.h"
#include "support/testfolder.h"

class TestProgram
{
public:
    TestProgram(const std::string& name, int port); // also installs it
    ~TestProgram();
    TestProgram(const TestProgram&) = delete;
    TestProgram& operator=(const TestProgram&) = delete;

    void prepare(const std::string& words); // runs the program in another start mode
    void start() { start(START_READY); }
    template <typename... I> void start(Message<I...> awaited) { startUntil(awaited.number); }
    void stop();
    void type(const std::string& command);
    template <typename... I> bool says(Message<I...> message) { return awaits(message.number); }
    Connection connect() const;

    const int port;

private:
    void startUntil(unsigned number);
    std::string told() const;
    bool awaits(unsigned number); // false: not within ten seconds

    const TestFolder folder;
    const std::string program;
    FILE* console = nullptr;
};
