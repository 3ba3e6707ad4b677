// Sets instances up and finds them again.
#include "start/instance.h"

#include <cerrno>

#include "admin/deviceconfig/devconfig.h"
#include "kernel/listfile.h"
#include "kernel/optionfile.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/secretoptions.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "log/lvm.h"
#include "messages/start.h"
#include "output/dump.h"
#include "output/outmsg.h"
#include "platform/crypto.h"
#include "platform/file.h"
#include "platform/registry.h"
#include "start/steps.h"
#include "storage/disk/ds.h"

// Sets up an instance, holds its folder for one process and closes its files to other users.
// runInstall() settles the folder, fills it and enters it in the registry under the key from
// keyOf(). A later process finds that entry in takeInstance(), which also locks a file in the
// folder; folderLock keeps the lock until leaveInstance(), so that two processes do not work in
// one folder. makeFilesPrivate() needs the instance to be set, since it gets its names from the
// instance's path, the options and, on a server, the volumes.
static constexpr const char* lockName = "korb.lock";
static constexpr const char* defaultFolder = "/var/lib/korb/";

static File folderLock; // held while the process uses the folder

static bool isServer(const StartRequest& request) { return request.kind == InstanceKind::server; }

static std::string keyOf(const StartRequest& request)
{
    return (isServer(request) ? "Server/" : "StorageAgent/") + request.key;
}

static bool lockFolder(const std::string& folder)
{
    // The lock file is made if it is missing. A folder that cannot be used and one that is already
    // locked give different messages.
    const int error = folderLock.open(folder + lockName, fileRead | fileWrite | fileCreate);
    if (error) {
        outMsgf(START_FOLDER_ERROR, folder, fileErrorText(error));
        return false;
    }
    if (folderLock.lock()) return true;
    outMsgf(START_IN_USE, folder);
    return false;
}

bool takeInstance(const StartRequest& request)
{
    if (const int error = psOpenRegistry(request.registryFile)) {
        outMsgf(START_REGISTRY_ERROR, request.registryFile, fileErrorText(error));
        return false;
    }
    // The registry must be open before the key is looked up in it, and the instance set before its
    // path is asked for.
    if (!psSetInstance(request.kind, request.key)) {
        outMsgf(START_NOT_INSTALLED, keyOf(request), request.registryFile);
        return false;
    }
    return lockFolder(psGetInstancePath());
}

// The lock ends with the old File object; the lock file itself stays in the folder.
void leaveInstance() { folderLock = File(); }

// ---- Other users of the machine ------------------------------------------------------------------------------------

// Takes away other users' rights to a file. Nothing is changed if the file and its folder have different owners: the
// server may run as the folder's owner the next time.
static void makePrivate(const std::string& name)
{
    File file;
    if (!fileIsOpenToOthers(name)) return;
    // The order matters: ownership is tested on the open file, and the rights change only after
    // that test. If one step fails, the other message is sent and the server goes on.
    const bool isPrivate = file.open(name, fileRead | fileWrite) == 0 && file.isOfFolder() && file.makePrivate() == 0;
    outMsgf(isPrivate ? START_FILE_CLOSED : START_FILE_OPEN, name);
}

void makeFilesPrivate()
{
    const std::string folder = psGetInstancePath();
    for (const char* const name : {lockName, optFileBaseName(), passwordKeyFile, "cert.kdb"})
        makePrivate(folder + name);
    // An option can name any file, so only one that passes as a device configuration has its
    // rights changed.
    for (const std::string& name : options.deviceConfigFiles.get())
        if (psCheckList(psInInstance(name), ssIsDevConfig) == 0) makePrivate(psInInstance(name));
    if (isStorageAgent()) return;
    makePrivate(psInInstance(options.databasePageShadowFile.get()));
    for (const LvId kind : {lvDb, lvLog})
        for (const LvmVolumeInfo& volume : lvmQueryVolumes(kind))
            for (const LvmVolumeInfo::Copy& copy : volume.copies) makePrivate(psInInstance(copy.name));
    for (const std::string& volume : dsVolumeNames()) makePrivate(volume);
}

static constexpr const char* firstOptions =
    R"(* The options of this server, one a line. An option that is not here has its default.
* Lines that begin with an asterisk are comments.
*
* TCPPORT 1500
* SHMPORT 1
* MAXSESSIONS 100
* IDLETIMEOUT 15
* EXPINTERVAL 24
*
DEVCONFIG devconfig.txt
VOLUMEHISTORY volhist.txt
TXNGROUPMAX 1000
)";

// The ports differ from a server's defaults.
static constexpr const char* firstAgentOptions =
    R"(* The options of this storage agent, one a line. An option that is not here has its default.
* Lines that begin with an asterisk are comments.
*
DEVCONFIG devconfig.txt
TCPPORT 1502
SHMPORT 2
)";

static int makePasswordKey(const std::string& folder)
{
    std::array<std::byte, 16> key;
    // A key that is there is kept: a new one could not decrypt what the old one encrypted.
    if (fileExists(folder + passwordKeyFile)) return 0;
    return randomBytes(key) ? fileReplace(folder + passwordKeyFile, hexDump(key, dumpHex)) : EIO;
}

static int makeFolder(const StartRequest& request, const std::string& folder)
{
    if (const int error = folderMake(folder)) {
        outMsgf(START_FOLDER_ERROR, folder, fileErrorText(error));
        return 1;
    }
    const std::string file = folder + optFileBaseName();
    if (fileExists(file)) return 0; // kept from an earlier instance in this folder
    // The option file comes last, because its presence marks the folder as set up. If a step
    // fails, the next INSTALL passes the test above and keeps a key that was already made.
    int error = isServer(request) ? makePasswordKey(folder) : 0;
    if (!error) error = fileReplace(file, isServer(request) ? firstOptions : firstAgentOptions);
    if (error) {
        outMsgf(START_FILE_ERROR, file, fileErrorText(error));
        return 1;
    }
    return 0;
}

static int enterInRegistry(const StartRequest& request, Registry& registry, const std::string& folder)
{
    registry.set(keyOf(request), "Path", folder);
    int error = folderMake(folderOf(request.registryFile));
    if (!error) error = registry.save();
    if (error) {
        outMsgf(START_REGISTRY_ERROR, request.registryFile, fileErrorText(error));
        return 1;
    }
    outMsgf(START_INSTALLED, keyOf(request), folder);
    return 0;
}

static bool readPath(const StartRequest& request, std::string& folder)
{
    for (std::size_t i = 1; i < request.words.size(); i++) {
        const std::string& word = request.words[i];
        // The first equals sign ends the keyword, so a path may have more of them. The slash added
        // below is needed because file names are appended to the folder directly.
        const std::size_t equals = word.find('=');
        if (equals == word.npos || strUpper(word.substr(0, equals)) != "PATH" || equals + 1 == word.size()) {
            outMsgf(START_BAD_OPERAND, "INSTALL", word);
            return false;
        }
        folder = pkFullPathName(word.substr(equals + 1)) + "/";
    }
    return true;
}

int runInstall(StartRequest& request)
{
    std::string folder = defaultFolder + request.key + "/";
    if (!readPath(request, folder)) return 2;
    Registry registry;
    if (const int error = registry.open(request.registryFile)) {
        outMsgf(START_REGISTRY_ERROR, request.registryFile, fileErrorText(error));
        return 1;
    }
    if (registry.has(keyOf(request))) {
        outMsgf(START_ALREADY_INSTALLED, keyOf(request), registry.value(keyOf(request), "Path"));
        return 1;
    }
    // The registry entry is made last, so that it does not name a folder whose setup failed.
    if (const int rc = makeFolder(request, folder)) return rc;
    return enterInRegistry(request, registry, folder);
}
