/*
 * Runs a built program as a child process with a registry, home and log in a folder of its own.
 * prepare() runs it to its end, while a start leaves it running with a pipe to its input. Its
 * output goes to the log, which is searched for message numbers. type() and stop() need the pipe,
 * so they are valid only after a start.
 */
#include "support/program.h"

#include <gtest/gtest.h>

#include <utility>

#include "buildfolder.h"
#include "platform/file.h"
#include "session/methods/tcp.h"
#include "support/server.h"

TestProgram::TestProgram(const std::string& name, int port)
    : port(port), program(KORB_BUILD_FOLDER "/" + name + " -r " + (folder / "registry") + " ")
{
    prepare("INSTALL PATH=" + (folder / "home"));
    const std::string number = std::to_string(port), lines = "TCPPORT " + number + "\nSHMPORT " + number + "\n";
    const std::string options = folder / (name == "korbagent" ? "home/qvtsta.opt" : "home/zoruzev.opt");
    // The installation above has created the options; the ports are added to what it wrote.
    std::string installed;
    EXPECT_EQ(fileReadAll(options, installed), 0);
    EXPECT_EQ(fileReplace(options, installed + "\n" + lines), 0);
}

void TestProgram::stop()
{
    type("halt");
    // pclose() waits for the end of the program. The null keeps the destructor from stopping it
    // again.
    EXPECT_EQ(pclose(std::exchange(console, nullptr)), 0) << told();
}

TestProgram::~TestProgram()
{
    if (console) stop();
}

void TestProgram::prepare(const std::string& words)
{
    EXPECT_EQ(std::system((program + words + " >" + (folder / "log")).c_str()), 0) << words << "\n" << told();
}

void TestProgram::startUntil(unsigned number)
{
    // After a restart, the old log would still hold the awaited message and end the wait too
    // early.
    EXPECT_EQ(fileReplace(folder / "log", ""), 0);
    const std::string endsWithTest = "exec setpriv --pdeathsig KILL "; // kills the program when the test's thread ends
    console = popen((endsWithTest + program + ">" + (folder / "log")).c_str(), "w");
    EXPECT_TRUE(awaits(number)) << told();
}

void TestProgram::type(const std::string& command)
{
    std::fputs((command + "\n").c_str(), console);
    // Without the flush the command could stay in the buffer of the pipe.
    std::fflush(console);
}

Connection TestProgram::connect() const { return tcpOpen("127.0.0.1", std::to_string(port)); }

std::string TestProgram::told() const
{
    std::string text;
    EXPECT_EQ(fileReadAll(folder / "log", text), 0);
    return text;
}

bool TestProgram::awaits(unsigned number)
{
    // Adding 10'000 keeps leading zeros: 987 becomes "10987", then "KVQ0987".
    const std::string identifier = "KVQ" + std::to_string(10'000 + number).substr(1);
    return untilTrue([&] { return told().find(identifier) != std::string::npos; });
}
