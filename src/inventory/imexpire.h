// Deletes objects that the policy does not keep any longer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "process/process.h"

struct ImExpiration {
    bool isQuiet = false;
    bool skipsDirectories = false;
    std::optional<std::uint32_t> minutes{};    // time limit
    std::uint32_t firstNode = 0, lastNode = 0; // 0: all nodes
    std::string administrator{};               // who has started the expiration
};
enum class ImExpirationRc { ok, runsAlready, noThread, notRunning, isStarting };

// Begins an expiration; with `waits` also awaits its end. procFailed, after a message: it failed, or another one runs.
[[nodiscard]] ProcRc imBeginExpiration(const ImExpiration& wanted, ProcessNumber& process, OutStreamDesc* out = nullptr,
                                       bool waits = false);
ImExpirationRc imCancelExpiration();

// Starts the periodic expiration if its interval is not 0 and it is not running. 0, or -1 after a message.
[[nodiscard]] int imStartExpiration();
void imEndExpiration(); // at the halt; waits for the run, which must have been cancelled
