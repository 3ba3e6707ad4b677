// The device classes that a storage agent can use by itself.
#pragma once

#include <map>
#include <string>

#include "device/pvrclass.h"

struct PvrAgentPath {
    // The agent's names for the directories of a FILE class, by the server's names; empty: the names are the same.
    std::map<std::string, std::string> directories{};
};
// Tells whether the agent reaches the class's drives, and how.
using PvrAgentPaths = bool (*)(const std::string& agent, const DevClass& devClass, PvrAgentPath& path);
void pvrSetAgentPaths(PvrAgentPaths find);

// Whether the agent reaches the class's drives, and the volume's directory. `volume` gets its name on the agent.
[[nodiscard]] bool pvrTestLanFreePath(const std::string& agent, const DevClass& devClass,
                                      std::string* volume = nullptr);
// Whether the agent reaches all volumes that the class will make.
[[nodiscard]] bool pvrReachesNewVolumes(const std::string& agent, const DevClass& devClass);
