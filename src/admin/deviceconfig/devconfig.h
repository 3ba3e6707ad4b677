// The device configuration files: who this process is, which servers there are, and its device classes. A storage agent
// begins with them, and a server whose database is lost. They hold commands, in lines that a person can read and mend.
#pragma once

#include <string>
#include <string_view>

// Takes the first file of the option DEVCONFIG that is right. 0, or 1 after a message: there is none. Of the device
// classes only this one is taken: the directories of the others may be gone.
int ssReadDevConfig(const std::string& deviceClass = {});

// All files of the option, with what has lasted by now.
enum class DevConfigRc { written, noFiles, failed }; // after a message
DevConfigRc ssWriteDevConfig();
bool ssWriteDevConfigFile(const std::string& file); // false after a message
std::string ssMakeDevConfig();                      // what it writes there; has passwords
bool ssIsDevConfig(std::string_view start);         // of a file

// Adds lines for the next start, such as a storage agent's; all else in the files stays.
DevConfigRc ssAddToDevConfig(const std::string& lines);
// So that a server without its other files can read its passwords. What else a restored one has brought stays.
void ssKeepKeysInDevConfig();
