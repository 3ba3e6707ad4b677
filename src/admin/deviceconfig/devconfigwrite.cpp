// Writes the device configuration files. Writers take turns, so that an older configuration never replaces a newer one.
#include "admin/admoperand.h"
#include "admin/deviceconfig/devconfig.h"
#include "admin/deviceconfig/serversconfig.h"
#include "admin/devices/librarycommands.h"
#include "admin/storage/classoperands.h"
#include "kernel/listfile.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "messages/storage.h"
#include "nas/nacatalogue.h"
#include "platform/file.h"
#include "platform/filesystem.h"
#include "platform/mutex.h"

// ---- The text ------------------------------------------------------------------------------------------------------

std::string ssMakeDevConfig()
{
    std::string text = "/* " + outGetMsgText(DC_TITLE) + " */\n";
    for (const std::string& line : admKeyConfigLines()) text += line;
    for (const DevClassPointer& one : pvrAllDevClasses())
        if (const std::string command = admDefineClassText(*one); !command.empty()) text += command + "\n";
    return text + admServerConfigLines() + admLibraryConfigLines() + naConfigLines();
}

// ---- Files ---------------------------------------------------------------------------------------------------------

static PkMutex writing{"device configuration files"};

static bool write(const std::string& path, const std::string& text) REQUIRES(writing)
{
    const int error = psWriteList(path, text, ssIsDevConfig, filePrivate); // the file has passwords
    if (error) outMsgf(error == EEXIST ? FMT_FILE_EXISTS : SS_DEVCONFIG_FLUSH_ERROR, path);
    return !error;
}

static bool writeFile(const std::string& file)
{
    const Locked locked(writing);
    return write(psInInstance(file), ssMakeDevConfig());
}

static DevConfigRc forAllFiles(bool (*work)(const std::string& file, const std::string& lines),
                               const std::string& lines = {})
{
    const std::vector<std::string> files = options.deviceConfigFiles.get();
    if (files.empty()) {
        outMsgf(SS_DEVCONFIG_FLUSH_NOFILES);
        return DevConfigRc::noFiles;
    }
    DevConfigRc rc = DevConfigRc::written;
    for (const std::string& file : files)
        if (!work(file, lines)) rc = DevConfigRc::failed;
    return rc;
}

DevConfigRc ssWriteDevConfig()
{
    return forAllFiles([](const std::string& file, const std::string&) { return writeFile(file); });
}

static bool addTo(const std::string& file, const std::string& lines)
{
    const Locked locked(writing);
    const std::string path = psInInstance(file);
    std::string text;
    if (fileExists(path) && fileReadAll(path, text)) {
        outMsgf(SS_DEVCONFIG_OPEN_FAILED, path);
        return false;
    }
    if (!text.empty() && text.back() != '\n') text += '\n';
    if (!write(path, text + lines)) return false;
    outMsgf(SS_DEVCONFIG_FLUSH_FILE, path);
    return true;
}

DevConfigRc ssAddToDevConfig(const std::string& lines)
{
    outMsgf(SS_DEVCONFIG_FLUSH);
    return forAllFiles(addTo, lines);
}

void ssKeepKeysInDevConfig()
{
    for (const std::string& file : options.deviceConfigFiles.get()) {
        const std::string path = psInInstance(file);
        AdmSecret text;
        std::string missing;
        if (fileExists(path) && (psCheckList(path, ssIsDevConfig) || fileReadAll(path, text.text))) continue;
        if (text.text.empty()) {
            if (folderIsOwn(folderOf(path))) (void)writeFile(file);
            continue;
        }
        for (const std::string& line : admKeyConfigLines())
            if (text.text.find(line) == text.text.npos) missing += line;
        if (!missing.empty()) (void)addTo(file, missing);
    }
}

// ---- BACKUP DEVCONFIG ----------------------------------------------------------------------------------------------

static AdmRc backUpAll(const AdmCmdDesc& cmd)
{
    switch (ssWriteDevConfig()) {
    case DevConfigRc::written:
        return admTell(cmd, RC_OK, ADM_DEVCONFIG_ALL_WRITTEN, cmd.name);
    case DevConfigRc::noFiles:
        return admRefuse(cmd, RC_SYNTAX, ADM_DEVCONFIG_NONE_CONFIGURED);
    case DevConfigRc::failed:
        break;
    }
    return admRefuse(cmd, RC_ERROR, ADM_DEVCONFIG_FILE_ERROR_ONE);
}

static AdmRc backUpDevConfig(AdmCmdDesc& cmd)
{
    std::vector<std::string> files;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FILENAMES", aFileList(files)}})) return rc;
    if (files.empty()) return backUpAll(cmd);
    AdmRc rc = RC_OK;
    for (const std::string& file : files)
        if (writeFile(file))
            outTextf(cmd.out, ADM_DEVCONFIG_WRITTEN, cmd.name, file);
        else
            rc = admRefuse(cmd, RC_OFILEOPEN, ADM_DEVCONFIG_FILE_ERROR, file);
    return rc;
}

static const AdmCommands commands{{"BACKUP DEVCONFIG", backUpDevConfig}};
