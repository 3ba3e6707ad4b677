// SHOW commands for threads, memory, mutexes, paths and the like.
#include "accounts/admin.h"
#include "accounts/settings.h"
#include "command/command.h"
#include "kernel/paths.h"
#include "kernel/pkmem.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "messages/kernel.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/mutex.h"
#include "platform/thread.h"

template <void (*display)(AdmCmdDesc&)> static AdmRc show(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    display(cmd);
    return RC_OK;
}

static void showAffinity(AdmCmdDesc& cmd)
{
    outPrintf(cmd.out, "This computer has %u processors.~", processorCount());
    std::vector<bool> usable;
    if (const int error = processorAffinity(usable)) return outTextf(cmd.out, AFFINITY_NOGO_GET, error);
    for (std::size_t i = 0; i < usable.size(); i++)
        outPrintf(cmd.out, "Processor %zu: %s~", i, usable[i] ? "the server may use it" : "not used by the server");
}

static void showMutexes(AdmCmdDesc& cmd)
{
    const bool all = cmd.tokens.size() > 2;
    for (const std::string& line : pkxGetInfoMtx(all)) outWriteText(cmd.out, line);
    outPrintf(cmd.out, "%d mutexes exist now.~", pkxNumMtx());
}

static void showThreads(AdmCmdDesc& cmd)
{
    const bool full = cmd.tokens.size() > 2 && strAbbrevMatch(strUpper(cmd.tokens[2].text), "FULL", 1);
    outWriteText(cmd.out, pkShowThreads(full));
}

static void showMemoryByThread(AdmCmdDesc& cmd)
{
    const std::string thread = cmd.tokens.size() > 2 ? cmd.tokens[2].text : "";
    const ThreadIndex index = thread.empty() ? pkGetThreadIndex() : static_cast<int>(aToInt64(thread));
    outWriteText(cmd.out, pkShowMemoryByThread(index));
}

static void showNames(AdmCmdDesc& cmd)
{
    outPrintf(cmd.out, "Name of this server: %s~Its entry in the registry: %s~", admGetServerName().c_str(),
              psInstanceName().c_str());
}

static const AdmCommands commands{
    {"SHOW AFFINITY", show<showAffinity>},
    {"SHOW PATHS", show<[](AdmCmdDesc& cmd) { outWriteText(cmd.out, psShowPaths()); }>},
    {"SHOW MUTEX", show<showMutexes>},
    {"SHOW CONDVAR", show<[](AdmCmdDesc& cmd) { outPrintf(cmd.out, "%d conditions exist now.~", conditionCount()); }>},
    {"SHOW THREADS", show<showThreads>},
    {"SHOW MEMORY", show<[](AdmCmdDesc& cmd) { outWriteText(cmd.out, pkShowMemory()); }>},
    {"SHOW MEMUTIL", show<showMemoryByThread>},
    {"SHOW REGKEY", show<showNames>},
};
