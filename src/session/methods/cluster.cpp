// A single thread answers all questions of the cluster software, one after the other.
#include "session/methods/cluster.h"

#include <array>
#include <charconv>

#include "db/tm.h"
#include "kernel/paths.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/file.h"
#include "session/methods/acceptor.h"

enum ClusterCode { // fixed: sent
    clusterRefused = 111,
    clusterOnline = 115,
    clusterOnlineDone = 117,
    clusterOffline = 119,
    clusterOfflineDone = 121,
    clusterIsAliveAsked = 123,
    clusterAlive = 125,
};

// False: the oldest transaction is still the same as at the last question, and no new transaction can begin.
static bool clusterIsAlive(Tsn& lastOldest)
{
    const Tsn oldest = tmGetOldestTsn();
    const bool isStill = oldest != Tsn() && oldest == lastOldest;
    lastOldest = oldest;
    if (!isStill) return true;
    TRACE(SHMINFO, "transaction %s is still the oldest one", tmFormatTsn(oldest).c_str());
    return static_cast<bool>(TmTxn(HERE));
}

static ClusterCode answerTo(int request, Tsn& lastOldest)
{
    switch (request) {
    case clusterOnline:
        return clusterOnlineDone;
    case clusterOffline:
        return clusterOfflineDone;
    case clusterIsAliveAsked:
        return clusterIsAlive(lastOldest) ? clusterAlive : clusterRefused;
    default:
        return clusterRefused;
    }
}

static void serve(Socket agent, Tsn& lastOldest)
{
    static constexpr std::uint32_t patienceMilliseconds = 1000;
    std::array<char, 16> line{};
    std::size_t size = 0;
    if (agent.setReceiveTimeout(patienceMilliseconds) ||
        agent.receive(std::as_writable_bytes(std::span(line)), {}, size))
        return;
    int request = 0;
    std::from_chars(line.data(), line.data() + size, request);
    const std::string answer = std::to_string(answerTo(request, lastOldest)) + "\n";
    TRACE(SHMINFO, "the cluster asks %d, answer %s", request, answer.c_str());
    (void)agent.send(std::as_bytes(std::span(answer)));
}

static std::unique_ptr<Acceptor> acceptor; // used only by the thread that starts and halts the server
static std::string openedFile;

int clusterStartInterface(const std::string& clusterBase)
{
    static constexpr LocalAccess ownAccount{0600}; // the agents run as root
    const std::string file = psGetInstancePath() + clusterBase + ".cluster";
    const auto tellError = [file](int error) { outMsgf(CLUSTER_OPEN_ERROR, file, fileErrorText(error)); };
    Socket socket;
    if (const int error = socket.listenLocal(file, ownAccount)) {
        tellError(error);
        return -1;
    }
    openedFile = file;
    const auto answer = [lastOldest = std::make_shared<Tsn>()](Socket agent) {
        serve(std::move(agent), *lastOldest);
        return true;
    };
    acceptor = Acceptor::start(std::move(socket),
                               {"ClusterInterfaceThread", answer, tellError, SHM_TERM_NOMEM, SHM_THREAD_CREATION});
    if (!acceptor) {
        clusterHaltInterface();
        return -1;
    }
    outMsgf(CLUSTER_READY, file);
    return 0;
}

void clusterHaltInterface()
{
    if (!openedFile.empty()) (void)fileRemove(openedFile); // once the socket closes, the file may be another server's
    openedFile.clear();
    acceptor.reset();
}
