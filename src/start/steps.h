// The start and the halt of a server or a storage agent: one list of steps, which the halt takes in reverse order.
#pragma once

#include <string>
#include <vector>

#include "start/korbmain.h"

struct StartRequest {
    InstanceKind kind = InstanceKind::server;
    std::string program;
    std::string registryFile = "/etc/korb/registry";
    std::string key;                // name of the instance in the registry
    std::string clusterBase;        // empty: not in a cluster
    std::vector<std::string> words; // the start mode and its operands
    bool console = true;
};

enum StepUse : unsigned {
    inServer = 1,
    inAgent = 2,
    inBoth = inServer | inAgent,
};

struct StartStep {
    const char* name;
    unsigned use;                      // StepUse
    int (*start)(const StartRequest&); // may be null; returns 0, or an exit code after a message
    void (*halt)();                    // may be null
};

// Does the start steps. If one fails, those before it are halted again, and its exit code is returned.
int startSteps(const StartRequest& request);
void haltSteps();
