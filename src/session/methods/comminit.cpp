// Chooses the communication methods.
#include "session/methods/comminit.h"

#include <algorithm>

#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "output/outmsg.h"
#include "platform/socket.h"
#include "session/methods/cluster.h"
#include "session/methods/directory.h"
#include "session/methods/np.h"
#include "session/methods/shm.h"
#include "session/methods/tcp.h"
#include "session/smplaces.h"

static bool isNamed(const std::string& method)
{
    const std::vector<std::string> methods = platformOptions.commMethods.get();
    return std::find(methods.begin(), methods.end(), method) != methods.end();
}

// Without any of these five names, a method is wanted as if DEFAULT were given. With TCPIP alone,
// isWanted("HTTPS") is false; with TCPIP and DEFAULT it is true.
static bool isWanted(const std::string& method)
{
    static const std::string others[] = {"TCPIP", "NAMEDPIPE", "SHAREDMEMORY", "HTTP", "HTTPS"};
    return isNamed(method) || isNamed("DEFAULT") || std::none_of(std::begin(others), std::end(others), isNamed);
}

int smCommInit()
{
    smShareFiles(socketAllowMany());
    // NONE outweighs all other names, and leaves out the directory entry too.
    if (isNamed("NONE")) return 0;
    tcpInit();
    sslTcpInit();
    if (options.webInterface && !isStorageAgent()) {
        if (isNamed("HTTP")) httpInit(); // only if COMMMETHOD names it: passwords cross the network in clear text
        if (isWanted("HTTPS")) httpsInit();
    }
    // Must come before smAdRegister, which writes the pipe's file into the directory entry only if
    // the pipe is already open.
    if (isWanted("NAMEDPIPE")) npInit();
    if (isWanted("SHAREDMEMORY")) shmInit();
    (void)smAdRegister(); // errors have been reported
    return 0;
}

// Also works after NONE: the cluster, pipe and directory parts do nothing when they hold no file.
void smCommHalt()
{
    clusterHaltInterface();
    tcpHalt();
    npHalt();
    shmHalt();
    (void)smAdUnregister();
}

int smCheckClusterStart(const std::string& clusterBase, bool isService)
{
    // An empty name means that the server belongs to no cluster, which is no error.
    if (clusterBase.empty()) return 0;
    if (isService) return clusterStartInterface(clusterBase);
    outDiagf(HERE,
             "A server of a cluster must be started as a service. The cluster cannot ask whether this one works.");
    return 0;
}
