// Which device classes a storage agent can use by itself: those with a library of which it reaches a drive.
#pragma once

#include <string>
#include <vector>

#include "device/pvrclass.h"

struct PvrAgentPath {
    // Where the agent finds the directories of a FILE class, in their order; none: where the server has them.
    std::vector<std::string> directories{};
};
// Answered by whoever knows the paths, from its start to its end (null). Without an answer there are none.
using PvrAgentPaths = bool (*)(const std::string& agent, const DevClass& devClass, PvrAgentPath& path);
void pvrSetAgentPaths(PvrAgentPaths find);

// A volume's name becomes the one that it has for the agent.
[[nodiscard]] bool pvrTestLanFreePath(const std::string& agent, const DevClass& devClass,
                                      std::string* volume = nullptr);
