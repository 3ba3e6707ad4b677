// The device configuration files: this server's identity, other servers, and device classes. They are read by storage
// agents at each start, and by a server whose database is lost. They consist of commands, so that they can be edited.
#pragma once

#include <string>
#include <string_view>

// Reads the first valid file of the option DEVCONFIG. 1: there is none, which has been reported. Of the device
// classes, only `deviceClass` is defined, or none, since the directories of the others may not exist.
int ssReadDevConfig(const std::string& deviceClass = {});

// The results of writing all files with the committed configuration.
enum class DevConfigRc { written, noFiles, failed }; // failures have been reported
DevConfigRc ssWriteDevConfig();
bool ssWriteDevConfigFile(const std::string& file); // false: failed, with a message
std::string ssMakeDevConfig();                      // the text of the files, with passwords
bool ssIsDevConfig(std::string_view start);         // whether a file with this beginning is a device configuration file

// Adds lines for the next start, for example of a storage agent, and keeps all other lines.
DevConfigRc ssAddToDevConfig(const std::string& lines);
// Adds the keys of stored passwords, for a server that has lost its other files, and keeps all other lines.
void ssKeepKeysInDevConfig();
