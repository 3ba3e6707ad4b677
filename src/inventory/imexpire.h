// The deletion of what policy no longer keeps. One run at a time goes through the inventory, as a background process.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "process/process.h"

struct ImExpiration {     // what a run is to do
    bool isQuiet = false; // tells nothing about single filespaces and objects
    bool skipsDirectories = false;
    std::optional<std::uint32_t> minutes{};    // then it ends, and the next run goes on there
    bool removesForeign = false;               // also then: what other servers keep here and no longer need
    std::uint32_t firstNode = 0, lastNode = 0; // 0: all nodes
    std::string administrator{};               // who asked for it; empty: nobody
};
enum class ImExpirationRc { ok, runsAlready, noThread, notRunning, isStarting };

// Tells the stream when another run goes on, which is procFailed, and who waits everything.
[[nodiscard]] ProcRc imBeginExpiration(const ImExpiration& wanted, ProcessNumber& process, outStreamDesc* out = nullptr,
                                       bool waits = false);
ImExpirationRc imCancelExpiration();

// Expires at once and then every so many hours, as its option says. It ends when that is 0, and says so in the
// inventory's state in the same step, under the mutex.
int ImExpirationThread();
// Starts it when it has something to do and does not live yet: as the last start step that it needs, and whenever the
// option has changed. 0, or -1 after a message.
[[nodiscard]] int imStartExpiration();
void imEndExpiration(); // at the halt; waits for the run, which somebody has cancelled
