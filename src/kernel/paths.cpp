// The registry has one key per instance, "Server/server1" or "StorageAgent/agent1", with a value for each file or
// folder that is not in its default place.
#include "kernel/paths.h"

#include <algorithm>
#include <vector>

#include "kernel/strings.h"
#include "platform/file.h"
#include "platform/registry.h"

// Finds the folders and files of one instance and of the program itself. psOpenRegistry fills the
// registry and psSetInstance chooses the key, so both must run before values of the instance are
// asked for. Relative names then go through psInInstance, which puts the instance's folder in
// front. The program's own folders do not depend on the chosen instance: they come from fixed
// registry keys or from a look at the disk.
static Registry registry;
static std::string registryFile, instanceKind, instanceName;

int psOpenRegistry(const std::string& path)
{
    // Completed now, so that the name stays right when the current folder changes later.
    registryFile = pkFullPathName(path);
    return registry.open(path);
}

std::string psRegFileName() { return registryFile; }

static std::string instanceKey() { return instanceKind + "/" + instanceName; }

bool psSetInstance(InstanceKind kind, const std::string& name)
{
    instanceKind = kind == InstanceKind::server ? "Server" : "StorageAgent";
    instanceName = name;
    // The kind and name are kept even when the result is false, so psInstanceName returns the
    // rejected name too.
    return registry.has(instanceKey());
}

std::string psInstanceName() { return instanceName; }

std::string psRegGetValue(std::string_view name, std::string_view otherwise)
{
    return registry.value(instanceKey(), name, otherwise);
}

static std::string asFolder(std::string path)
{
    if (!path.ends_with('/')) path += '/';
    return path;
}

// A relative "Path" is completed with the folder that is current at the time of each call.
std::string psGetInstancePath() { return asFolder(pkFullPathName(psRegGetValue("Path", "."))); }

std::string psInInstance(std::string_view path)
{
    return pkIsAbsolutePath(path) ? std::string(path) : psGetInstancePath() + std::string(path);
}

std::string psGetAccountingFileName() { return psInInstance(psRegGetValue("Accounting", "qvtaccnt.log")); }

std::string psGetDistPath()
{
    const std::string program = asFolder(folderOfProgram());
    // The first folder that exists wins. For a program in /opt/bin/ that is
    // /opt/bin/../share/korb/, then /opt/bin/generated/, else /opt/bin/ itself.
    for (const char* place : {"../share/korb/", "generated/"})
        if (folderExists(program + place)) return program + place;
    return program;
}

std::string psMessageFileName() { return psGetDistPath() + "qvtameng.txt"; }

std::string psHelpFileName(std::string_view language) { return psGetDistPath() + "qvt" + strLower(language) + ".hlp"; }

std::string psGetInstallPath() { return asFolder(registry.value("Server", "Path", folderOfProgram())); }

std::string psGetConsolePath() { return asFolder(registry.value("Console", "Path", folderOfProgram())); }

std::string psShowPaths()
{
    const std::pair<const char*, std::string> paths[] = {{"This server's files", psGetInstancePath()},
                                                         {"Accounting file", psGetAccountingFileName()},
                                                         {"Texts and help", psGetDistPath()},
                                                         {"Programs", psGetInstallPath()},
                                                         {"Administrative client", psGetConsolePath()}};
    std::string text;
    for (const auto& [name, path] : paths) text += padString(name, 22, Pad::right) + " " + path + "\n";
    return text;
}

bool pkIsAbsolutePath(std::string_view path) { return strTrim(path).starts_with('/'); }

bool pkIsQualifiedPath(std::string_view path)
{
    path = strTrim(path);
    return path.starts_with('/') || path.starts_with("./") || path.starts_with("../");
}

static std::string_view takePart(std::string_view& path)
{
    const std::size_t end = std::min(path.find('/'), path.size());
    const std::string_view part = path.substr(0, end);
    // The last part has no slash behind it, and removing more than the view holds would be
    // undefined.
    path.remove_prefix(std::min(end + 1, path.size()));
    return part;
}

// Works on the text alone and does not look at links on the disk. The result is also empty when a
// relative path meets an unknown current folder.
std::string pkFullPathName(std::string_view path)
{
    path = strTrim(path);
    const std::string folder = path.starts_with('/') ? "" : folderCurrent();
    if (path.empty() || (folder.empty() && !path.starts_with('/'))) return "";
    const std::string whole = folder + "/" + std::string(path);
    // These are views into `whole`, which must stay unchanged until the result is built.
    std::vector<std::string_view> parts;
    for (std::string_view rest = whole; !rest.empty();) {
        const std::string_view part = takePart(rest);
        // At the root there is nothing to remove, so "/../x" becomes "/x". With the current folder
        // /a/b, "../x/./y" becomes "/a/x/y".
        if (part == ".." && !parts.empty()) parts.pop_back();
        if (!part.empty() && part != "." && part != "..") parts.push_back(part);
    }
    std::string result;
    for (const std::string_view part : parts) result.append("/").append(part);
    return result.empty() ? "/" : result;
}
