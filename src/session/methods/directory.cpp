// A server's entry in the directory. Each change writes the whole entry anew.
#include "session/methods/directory.h"

#include <set>
#include <utility>

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "platform/mutex.h"
#include "platform/socket.h"
#include "session/methods/np.h"

static PkMutex writing{"directory entry"};        // held from reading the nodes to the end of writing
static std::string entryFile GUARDED_BY(writing); // empty: the server does not register
// The lines above the nodes, kept so that a change of a node need not build them again. A change
// of the port replaces them.
static std::string serverPart GUARDED_BY(writing);
static std::set<std::string> listed GUARDED_BY(writing); // the nodes in the server's entry

static std::string line(const char* name, const std::string& value) { return std::string(name) + " = " + value + "\n"; }

// The option's text, if there is one, takes the place of the time of registration.
static std::string comment()
{
    const std::string own = platformOptions.directoryComment.get();
    if (!own.empty()) return own;
    const Date now = localDate();
    return strFormat("Registered %04d-%02d-%02d %02d:%02d:%02d", now.fullYear(), now.month, now.day, now.hour,
                     now.minute, now.second);
}

// For server A and port 1500 the text has the heading [Server/A], a comment and a TcpIp line with
// the host's name and 1500. The NamedPipe line appears only while the pipe is open.
static std::string describeServer(const std::string& server, std::int64_t port)
{
    std::string text = "[Server/" + server + "]\n" + line("Comment", comment()) +
                       line("TcpIp", socketHostName() + " " + std::to_string(port));
    if (!npOpenedFile().empty()) text += line("NamedPipe", npOpenedFile());
    return text;
}

static int writeEntry() REQUIRES(writing)
{
    std::string text = serverPart;
    std::set<std::string> names;
    for (const auto& node : nodeDirectory.all()) {
        // Other servers are no clients and stay out; smAdFollowNode applies the same test.
        if (node->type == NodeType::server) continue;
        text += line("Node", node->name);
        names.insert(node->name);
    }
    const int error = fileReplace(entryFile, text, fileShared);
    // Changes only after a successful write. After a failed one the set still tells what was last
    // written, so the next change of the same node tries again.
    if (!error) listed = std::move(names);
    return error;
}

// A relative folder counts from the instance's path, not from the working directory.
static std::string directoryFolder()
{
    const std::string folder = platformOptions.directoryController.get();
    if (folder.empty()) return psGetInstancePath() + "directory";
    return pkIsAbsolutePath(folder) ? folder : psGetInstancePath() + folder;
}

static int startEntry(const std::string& file, const std::string& description)
{
    const Locked locked(writing);
    entryFile = file;
    serverPart = description;
    // If the first write fails, the empty set makes a later change of any client node write the
    // entry.
    listed.clear();
    return writeEntry();
}

int smAdRegister()
{
    // `entryFile` stays empty, which turns smAdFollowNode and smAdFollowPort into calls without
    // effect.
    if (!platformOptions.directoryRegister) return 0;
    const std::string server = admGetServerName(), folder = directoryFolder(), file = folder + "/" + server;
    const int folderError = folderMake(folder);
    if (!folderError) outMsgf(DIAG_AD_SERVER_NOERROR);
    // If the folder cannot be made now, later changes write the entry.
    const int entryError = startEntry(file, describeServer(server, platformOptions.tcpPort));
    admOnNodeChange(smAdFollowNode);
    // The folder's error goes first, since a missing folder also makes the write of the entry
    // fail.
    const int error = folderError ? folderError : entryError;
    if (error)
        outMsgf(DIAG_AD_SERVER_ERROR, file, fileErrorText(error));
    else
        outMsgf(DIAG_AD_SERVER_DEFINED, server);
    return error;
}

int smAdUnregister()
{
    // Stops new calls first. A call already under way then waits for the lock or finds `entryFile`
    // empty, so it cannot write the file again after its removal.
    admOnNodeChange(nullptr);
    const Locked locked(writing);
    const std::string file = std::exchange(entryFile, "");
    // If the options keep the file, it stays, but this server no longer updates it.
    return file.empty() || !platformOptions.directoryUnregister ? 0 : fileRemove(file);
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

void smAdFollowNode(const std::string& name, bool exists)
{
    int error;
    {
        // The block ends the lock before the messages go out.
        const Locked locked(writing);
        const auto node = exists ? nodeDirectory.find(name) : nullptr;
        const bool isWanted = node && node->type != NodeType::server;
        // Writes only if the entry disagrees with the node. An update of a listed client node
        // gives true == true and returns; a removed one gives false == true and goes on. Since the
        // whole entry is written from the present nodes, a former name disappears with it.
        if (entryFile.empty() || isWanted == (listed.count(name) > 0)) return;
        error = writeEntry();
    }
    if (exists)
        outMsgf(error ? DIAG_AD_NODE_NOTDEFINED : DIAG_AD_NODE_DEFINED, name);
    else
        outMsgf(error ? DIAG_AD_NODE_NOTDELETED : DIAG_AD_NODE_DELETED, name);
}

void smAdFollowPort(std::int64_t port)
{
    const Locked locked(writing);
    if (entryFile.empty()) return;
    // Builds the pipe's line and the comment anew as well, not just the port.
    serverPart = describeServer(admGetServerName(), port);
    (void)writeEntry();
}
