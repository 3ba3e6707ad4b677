// The device classes that a storage agent can use by itself: those with a library of which it reaches a drive.
#pragma once

#include <map>
#include <string>

#include "device/pvrclass.h"

struct PvrAgentPath {
    // The agent's names for the directories of a FILE class, by their names here; none: the names are the same.
    std::map<std::string, std::string> directories{};
};
// Set by the component that has the paths, from its start to its end (null). Without it there are no paths.
using PvrAgentPaths = bool (*)(const std::string& agent, const DevClass& devClass, PvrAgentPath& path);
void pvrSetAgentPaths(PvrAgentPaths find);

// Replaces a volume's name by the one that it has for the agent. Also false if the volume's directory has none there.
[[nodiscard]] bool pvrTestLanFreePath(const std::string& agent, const DevClass& devClass,
                                      std::string* volume = nullptr);
// Whether the agent also reaches all volumes that the class will make, in any of its directories.
[[nodiscard]] bool pvrReachesNewVolumes(const std::string& agent, const DevClass& devClass);
