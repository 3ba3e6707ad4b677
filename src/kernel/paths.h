// Where the files of this instance lie, as the registry file says it. Folders end in "/", so that a name can be put
// behind them. The start opens the registry and names the instance before anybody else asks; then all of this is fixed.
#pragma once

#include <string>
#include <string_view>

enum class InstanceKind { server, storageAgent };

[[nodiscard]] int psOpenRegistry(const std::string& path);      // 0 or the system's error number; none: an empty one
bool psSetInstance(InstanceKind kind, const std::string& name); // false: the registry does not know it

std::string psRegFileName();                                                       // of the registry
std::string psRegGetKeyName();                                                     // the name of this instance
std::string psRegGetValue(std::string_view name, std::string_view otherwise = {}); // of this instance
std::string psGetInstancePath(); // the folder of this instance; the current folder when the registry knows none
std::string psInInstance(std::string_view path); // one that is not absolute begins in that folder
std::string psGetAccountingFileName();

// The program's own files are found beside the program, so they are there before the registry is read.
std::string psGetDistPath(); // texts, help and web files
std::string psMessageFileName();
std::string psHelpFileName(std::string_view language); // abbreviated: "AMENG"
std::string psGetInstallPath();                        // the programs of the server
std::string psGetConsolePath();                        // the administrative client

std::string psShowPaths(); // in whole lines

// Of any text; blanks before the path do not count.
bool pkIsAbsolutePath(std::string_view path);
bool pkIsQualifiedPath(
    std::string_view path); // absolute, or it says that it begins at the current folder: "./x", "../x"
std::string pkFullPathName(std::string_view path); // without "." and ".."; empty for an empty path
bool pkIsDirectory(const std::string& path);
