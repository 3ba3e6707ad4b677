// The files of this instance, as the registry file defines their places. Folders end in "/".
#pragma once

#include <string>
#include <string_view>

enum class InstanceKind { server, storageAgent };

[[nodiscard]] int psOpenRegistry(const std::string& path); // 0 (even without the file) or the system's error number
bool psSetInstance(InstanceKind kind, const std::string& name); // false: no such instance in the registry

std::string psRegFileName();
std::string psInstanceName();
std::string psRegGetValue(std::string_view name, std::string_view otherwise = {}); // a value of this instance
std::string psGetInstancePath();                 // the instance's folder; the current folder when the registry has none
std::string psInInstance(std::string_view path); // completes a relative path with the instance's folder
std::string psGetAccountingFileName();

// The program's own files. The first three routines also work before the registry is read.
std::string psGetDistPath(); // texts, help and web files
std::string psMessageFileName();
std::string psHelpFileName(std::string_view language); // the language is abbreviated: "AMENG"
std::string psGetInstallPath();                        // the programs of the server
std::string psGetConsolePath();                        // the administrative client

std::string psShowPaths();

bool pkIsAbsolutePath(std::string_view path);
bool pkIsQualifiedPath(std::string_view path);     // absolute, or begins with "./" or "../"
std::string pkFullPathName(std::string_view path); // without "." and ".."; empty for an empty path
