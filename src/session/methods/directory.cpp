// A server's entry in the directory. It is always written whole, as the nodes stand in memory at that moment, so what
// was missed once comes with the next change.
#include "session/methods/directory.h"

#include <cstdio>
#include <utility>

#include "command/admdirectory.h"
#include "command/admsettings.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "platform/mutex.h"
#include "platform/socket.h"
#include "session/methods/np.h"

static pkMutex writing{"&directoryEntry"};         // of two writers, the later one knows more
static std::string entryFile GUARDED_BY(writing);  // empty: the server does not register
static std::string serverPart GUARDED_BY(writing); // of the entry

static std::string line(const char* name, const std::string& value) { return std::string(name) + " = " + value + "\n"; }

static std::string comment()
{
    const std::string own = platformOptions.directoryComment.get();
    if (!own.empty()) return own;
    const Date now = LocalDate();
    char text[64];
    std::snprintf(text, sizeof text, "Registered %04d-%02d-%02d %02d:%02d:%02d", now.fullYear(), now.month, now.day,
                  now.hour, now.minute, now.second);
    return text;
}

static std::string describeServer(const std::string& server)
{
    std::string text = "[Server/" + server + "]\n" + line("Comment", comment()) +
                       line("TcpIp", socketHostName() + " " + std::to_string(platformOptions.tcpPort));
    if (!npOpenedFile().empty()) text += line("NamedPipe", npOpenedFile());
    return text;
}

static int writeEntry() REQUIRES(writing)
{
    std::string text = serverPart;
    for (const auto& node : nodeDirectory.all())
        if (node->type != NodeType::server) text += line("Node", node->name);
    return fileReplace(entryFile, text);
}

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
    return writeEntry();
}

int psAdRegister()
{
    if (!platformOptions.directoryRegister) return 0;
    const std::string server = admGetServerName(), folder = directoryFolder(), file = folder + "/" + server;
    const int folderError = folderMake(folder);
    if (!folderError) outMsgf(DIAG_AD_SERVER_NOERROR);
    const int entryError = startEntry(file, describeServer(server)); // also without the folder, which may come later
    const int error = folderError ? folderError : entryError;
    if (error)
        outMsgf(DIAG_AD_SERVER_ERROR, file, fileErrorText(error));
    else
        outMsgf(DIAG_AD_SERVER_DEFINED, server);
    return error;
}

int psAdUnregister()
{
    const Locked locked(writing);
    const std::string file = std::exchange(entryFile, "");
    return file.empty() || !platformOptions.directoryUnregister ? 0 : fileRemove(file);
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

static int update(const std::string& node, Message<Text> done, Message<Text> failed)
{
    int error;
    {
        const Locked locked(writing);
        if (entryFile.empty()) return 0;
        error = writeEntry();
    }
    outMsgf(error ? failed : done, node);
    return error;
}

int psAdDefineNode(const std::string& name) { return update(name, DIAG_AD_NODE_DEFINED, DIAG_AD_NODE_NOTDEFINED); }

int psAdDeleteNode(const std::string& name) { return update(name, DIAG_AD_NODE_DELETED, DIAG_AD_NODE_NOTDELETED); }

int psAdRenameNode(const std::string&, const std::string& newName)
{
    return update(newName, DIAG_AD_NODE_RENAMED, DIAG_AD_NODE_NOTRENAMED);
}
