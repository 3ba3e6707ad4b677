#include "support/server.h"

#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <iostream>
#include <utility>

#include "accounts/accounts.h"
#include "accounts/tables.h"
#include "command/command.h"
#include "command/halt.h"
#include "kernel/optionfile.h"
#include "kernel/optiontable.h"
#include "kernel/serverstate.h"
#include "messages/start.h"
#include "messages/storage.h"
#include "output/events.h"
#include "output/output.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/socket.h"
#include "platform/thread.h"
#include "session/methods/np.h"
#include "session/methods/shm.h"
#include "session/methods/tcp.h"
#include "start/engine.h"
#include "start/instance.h"
#include "support/client.h"

static constexpr std::uint32_t patienceMs = 60'000;

// Uses ports that the system does not assign by itself. An abstract socket with the same number is held as long as the
// server exists, so that other test processes do not take the port.
static std::vector<int> portHolders;
int freePort()
{
    constexpr int first = 10'000, count = 18'000; // client.sh and ask.sh use those behind these
    static int next = static_cast<int>(getpid()) * 8 % count;
    for (;;) {
        next = (next + 1) % count;
        sockaddr_un name{AF_UNIX, ""};
        const std::string number = "korb-test-" + std::to_string(first + next);
        std::copy(number.begin(), number.end(), name.sun_path + 1); // a leading zero byte: not in any folder
        const int holder = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        Socket socket;
        if (bind(holder, reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0 &&
            socket.listen(static_cast<std::uint16_t>(first + next)) == 0) {
            portHolders.push_back(holder);
            return first + next;
        }
        close(holder);
    }
}

static int run(StartRequest request, int (*mode)(StartRequest&), std::vector<std::string> words)
{
    request.words = std::move(words);
    return mode(request);
}

TestServer::TestServer(const std::string& optionLines) : port(freePort()), tlsPort(freePort())
{
    const std::string home = folder / "home";
    request.registryFile = folder / "registry";
    request.key = "server1";
    request.console = false;
    testing::internal::CaptureStderr();
    EXPECT_EQ(::run(request, runInstall, {"INSTALL", "PATH=" + home}), 0);
    const std::string first = std::to_string(port), second = std::to_string(tlsPort);
    const std::string lines =
        "TCPPORT " + first + "\nSSLTCPPORT " + second + "\nSHMPORT " + first + "\nBUFPOOLSIZE 4096\nEXPINTERVAL 0\n";
    EXPECT_EQ(fileReplace(home + "/" + optFileBaseName(), lines + optionLines), 0);
    EXPECT_EQ(::run(request, runFormat, {"FORMAT", "1", "log=13", "1", "db=65"}), 0);
    testing::internal::GetCapturedStderr();
    start();
    addNeighbours();
}

// Neighbours are nodes, pools and a second domain that each server has before the test makes its own. Their names are
// not in the order of their ids, and the test's names come between them.
void TestServer::addNeighbours()
{
    for (const char* const command :
         {"DEFINE DEVCLASS WALL DEVTYPE=FILE DIRECTORY=/var/tmp", "DEFINE STGPOOL YARD WALL MAXSCRATCH=9",
          "DEFINE STGPOOL TOWER WALL POOLTYPE=COPY MAXSCRATCH=9",
          "DEFINE STGPOOL ROOF WALL POOLTYPE=ACTIVEDATA MAXSCRATCH=9", "COPY DOMAIN STANDARD GARDEN",
          "ACTIVATE POLICYSET GARDEN STANDARD", "REGISTER NODE WEB SECRET USERID=NONE DOMAIN=GARDEN",
          "REGISTER NODE MAIL SECRET USERID=NONE", "REGISTER NODE DB SECRET USERID=NONE DOMAIN=GARDEN",
          "REGISTER NODE LAPTOP SECRET USERID=NONE"})
        run(command);
    catchUp();
    const Locked locked(mutex); // each change warns of it when the test wants no DEVCONFIG file
    std::erase_if(told, [](const ToldMessage& one) { return one.number == SS_DEVCONFIG_FLUSH_NOFILES.number; });
}

void TestServer::run(const std::string& command)
{
    AdmCmdDesc cmd;
    cmd.administrator = serverConsole;
    cmd.text = command;
    EXPECT_EQ(admCommand(cmd), RC_OK) << command;
}

TestServer::~TestServer()
{
    halt();
    optSetDefaults();
    for (const int holder : std::exchange(portHolders, {})) close(holder);
}

void TestServer::start()
{
    stream = outOpenStream("AMENG", catchConsole, StreamType::activityLog);
    listener = std::thread([this, open = stream] { listen(open); });
    signal(SIGPIPE, SIG_IGN);
    ASSERT_EQ(startSteps(request), 0);
    isRunning = true;
    EXPECT_TRUE(says(START_READY));
    outElDisableVector(receiverConsole, EventVector().set()); // the terminal is for the results of the tests
}

void TestServer::halt()
{
    if (isRunning) {
        admHaltServer(START_CAUSE_CALL);
        haltSteps();
        pkEndHalt();
        EXPECT_TRUE(says(START_ENDED));
    }
    isRunning = false;
    if (!listener.joinable()) return;
    outCancelStream(*stream);
    listener.join();
    outCloseStream(stream);
}

int TestServer::workInDatabase(const std::function<int()>& work) const
{
    testing::internal::CaptureStderr();
    const int rc = ::workInDatabase(request, work);
    const std::string told = testing::internal::GetCapturedStderr();
    if (testing::Test::HasFailure()) std::cerr << told;
    return rc;
}

// ---- Peers ---------------------------------------------------------------------------------------------------------

void TestServer::add(const NodeRegistration& node)
{
    EXPECT_EQ(commit([&](TmTxnDesc* txn) { return admRegisterNode(txn, node); }), admOk);
}

void TestServer::add(const AdminRegistration& admin)
{
    EXPECT_EQ(commit([&](TmTxnDesc* txn) { return admRegisterAdmin(txn, admin); }), admOk);
}

void TestServer::add(const ServerDefinition& server)
{
    EXPECT_EQ(commit([&](TmTxnDesc* txn) { return admDefineServer(txn, server); }), admOk);
}

void TestServer::addSystemAdmin(const std::string& name, const std::string& password)
{
    add(AdminRegistration{.name = name, .password = password});
    EXPECT_EQ(commit([&name](TmTxnDesc* txn) {
                  Administrator row;
                  if (const AdmAnswer answer = admLockAdmin(txn, name, row)) return answer;
                  return admAnswerOfTable(systemAdmins.insert(txn, {row.id, localDate(), "test"}));
              }),
              admOk);
}

Connection TestServer::connect(Way way) const
{
    switch (way) {
    case Way::tcp:
        return tcpOpen("127.0.0.1", std::to_string(port));
    case Way::tls:
        return tlsOpen("127.0.0.1", std::to_string(tlsPort), folder / "home/cert.arm");
    case Way::pipe:
        return npOpen(npOpenedFile());
    case Way::sharedMemory:
        return shmOpen(port);
    }
    return nullptr;
}

// ---- Messages ------------------------------------------------------------------------------------------------------

void TestServer::listen(const OutStream& from)
{
    StreamRecord record;
    while (outReadRecord(*from, record) == 0) {
        const Locked locked(mutex);
        if (record.kind == RecordKind::message)
            told.push_back({record.number, record.severity, record.session, record.text});
        else
            marksHeard++;
        changed.broadcast();
    }
}

// Sends a mark after all messages so far, and waits until it is read.
void TestServer::catchUp()
{
    if (!isRunning) return;
    EXPECT_TRUE(outFlush(patienceMs));
    outWriteText(stream.get(), "mark");
    const Locked locked(mutex);
    for (const unsigned mark = ++marksWritten; marksHeard < mark;) changed.wait(mutex);
}

std::vector<ToldMessage> TestServer::messages()
{
    catchUp();
    const Locked locked(mutex);
    return told;
}

void TestServer::forget()
{
    catchUp();
    const Locked locked(mutex);
    told = {};
}

std::string TestServer::troubles()
{
    catchUp();
    const Locked locked(mutex);
    std::string numbers;
    for (const ToldMessage& each : told)
        if (each.severity != 'I') numbers += std::to_string(10'000 + each.number).substr(1) + " ";
    return numbers;
}

unsigned TestServer::countHeld(unsigned number) const
{
    return static_cast<unsigned>(
        std::count_if(told.begin(), told.end(), [number](const ToldMessage& each) { return each.number == number; }));
}

unsigned TestServer::countOf(unsigned number)
{
    catchUp();
    const Locked locked(mutex);
    return countHeld(number);
}

bool TestServer::awaits(unsigned number, unsigned times)
{
    const std::uint64_t until = clockMonotonicNs() + patienceMs * std::uint64_t{1'000'000};
    const Locked locked(mutex);
    while (countHeld(number) < times)
        if (!changed.waitUntil(mutex, until)) return countHeld(number) >= times;
    return true;
}

bool untilTrue(const std::function<bool()>& isTrue, std::uint32_t milliseconds)
{
    constexpr std::uint32_t pauseMs = 5;
    for (std::uint32_t waited = 0; waited < milliseconds; waited += pauseMs) {
        if (isTrue()) return true;
        threadSleep(pauseMs);
    }
    return isTrue();
}
