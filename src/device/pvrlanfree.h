// Which device classes a storage agent can use by itself: those with a library of which it reaches a drive.
#pragma once

#include <map>
#include <string>

#include "device/pvrclass.h"

struct PvrAgentPath {
    // Where the agent finds those of a FILE class, by the names that they have here; none: under the same names.
    std::map<std::string, std::string> directories{};
};
// Answered by whoever knows the paths, from its start to its end (null). Without an answer there are none.
using PvrAgentPaths = bool (*)(const std::string& agent, const DevClass& devClass, PvrAgentPath& path);
void pvrSetAgentPaths(PvrAgentPaths find);

// A volume's name becomes the one that it has for the agent. False also: its directory has none there.
[[nodiscard]] bool pvrTestLanFreePath(const std::string& agent, const DevClass& devClass,
                                      std::string* volume = nullptr);
// Also each volume that the class will make, whatever its directory.
[[nodiscard]] bool pvrReachesNewVolumes(const std::string& agent, const DevClass& devClass);
