// The device configuration files define servers, device classes, libraries and paths by commands. A storage agent reads
// them when it starts, a server when it needs devices without its database.
#pragma once

#include <string>
#include <string_view>

// Reads the first valid file that the option DEVCONFIG names, and that has `deviceClass`, the only one to be defined.
// Returns 0, or 1 if no file is valid, after a message if `tells`.
int ssReadDevConfig(const std::string& deviceClass = {}, bool tells = true);

enum class DevConfigRc { written, noFiles, failed }; // failures have been reported
DevConfigRc ssWriteDevConfig();
std::string ssMakeDevConfig();              // the text of the files, with passwords
bool ssIsDevConfig(std::string_view start); // whether a device configuration file can begin with this text

DevConfigRc ssAddToDevConfig(const std::string& lines);
// Adds the keys of stored passwords to the files that lack them.
void ssKeepKeysInDevConfig();
