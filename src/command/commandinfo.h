// The catalogue of all commands.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

enum AgentUse : std::uint8_t { // how a storage agent treats the command
    runsOnAgent,
    notOnAgent,
    forwardedByAgent, // to its server
    wordOnly,         // refused: a word for scripts, for the administrative client or for the server's start
};

// The rights that allow a command. An administrator needs only one of them. Whether it covers the command's domain or
// storage pool is checked by the command itself.
enum AdmRight : std::uint8_t {
    needsNothing = 0, // allowed to every administrator, or checked by the command itself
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
    unsigned least;    // number of letters in the keyword's shortest form
    const char* value; // the allowed words, such as "(YES,NO)", or the kind of value, such as "pool"
    bool takesMany;
    const char* usual; // the default value
};

struct AdmCommandInfo {
    const char* verb;
    unsigned leastVerb; // number of letters in the verb's shortest form
    const char* object; // null: the command is one word
    unsigned leastObject;
    bool isScheduled;
    AgentUse agentUse;
    std::uint8_t rights; // a sum of AdmRight values
    std::span<const AdmKeywordInfo> keywords;
};
std::span<const AdmCommandInfo> admCatalogue();
std::span<const AdmKeywordInfo> admKeywordsOf(std::string_view command);
