// The catalogue of all commands.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

enum AgentUse : std::uint8_t { // how a storage agent treats the command
    runsOnAgent,
    notOnAgent,
    forwardedByAgent, // to its server
    wordOnly,         // refused as a command
};

// The rights for a command, of which an administrator needs one. The command itself checks whether the right includes
// its domain or pool.
enum AdmRight : std::uint8_t {
    needsNothing = 0, // every administrator may, or the command itself checks
    needsSystem = 1,
    needsPolicy = 2,
    needsStorage = 4,
    needsOperator = 8,
    needsAnalyst = 16,
    needsAllPolicy = 32, // policy authority over all domains
    needsAllStorage = 64,
};

struct AdmKeywordInfo {
    const char* name;
    unsigned least;    // letters of its shortest form
    const char* value; // the words that can be its value, as "(YES,NO)", or what the value is, such as "pool"
    bool takesMany;
    const char* usual; // the default value
};

struct AdmCommandInfo {
    const char* verb;
    unsigned leastVerb; // letters of its shortest form
    const char* object; // null: the command is one word
    unsigned leastObject;
    bool isScheduled;
    AgentUse agentUse;
    std::uint8_t rights; // AdmRight
    std::span<const AdmKeywordInfo> keywords;
};
std::span<const AdmCommandInfo> admCatalogue();
std::span<const AdmKeywordInfo> admKeywordsOf(std::string_view command);
