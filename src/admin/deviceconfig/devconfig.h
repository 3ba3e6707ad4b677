// The device configuration files: this server's identity, other servers, and device classes. They are read by storage
// agents at each start, and by a server whose database is lost. They consist of commands, so that they can be edited.
#pragma once

#include <string>
#include <string_view>

// Reads the first valid file of the option DEVCONFIG. 0, or 1 after a message: there is none. `deviceClass`: only this
// class is defined, since the directories of others may not exist.
int ssReadDevConfig(const std::string& deviceClass = {});

// The results of writing all files with the committed configuration.
enum class DevConfigRc { written, noFiles, failed }; // after a message
DevConfigRc ssWriteDevConfig();
bool ssWriteDevConfigFile(const std::string& file); // false after a message
std::string ssMakeDevConfig();                      // the text of these files, with passwords
bool ssIsDevConfig(std::string_view start);         // of a file; tells whether it is one

// Adds lines for the next start, for example of a storage agent, and keeps the others.
DevConfigRc ssAddToDevConfig(const std::string& lines);
// Adds the keys of stored passwords, for a server that has lost its other files. Keeps all other lines.
void ssKeepKeysInDevConfig();
