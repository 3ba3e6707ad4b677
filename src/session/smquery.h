// Queries on the present sessions.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "command/command.h"
#include "kernel/date.h"

AdmRc smQuerySession(AdmCmdDesc& cmd);
void smRegisterSessionCommands();

struct SessionsRow { // of the SQL table SESSIONS, by its columns
    std::uint32_t sessionId = 0;
    Date startTime;
    std::string commMethod, state;
    std::uint64_t waitSeconds = 0, bytesSent = 0, bytesReceived = 0;
    std::string sessionType, clientPlatform, clientName;
    std::optional<std::string> ownerName;
    // Mount point wait, input mount wait, input volume wait, input volume access, and the same three for output.
    std::array<std::optional<std::string>, 7> media;
    std::string lastVerb, verbState;
};
std::vector<SessionsRow> smSessionRows();
