// Gives a command to another server and shows here what it answers. Several servers can get the same command at once.
#pragma once

#include <cstdint>
#include <string>

#include "platform/mutex.h"
#include "session/signon/outbound.h"

class OutputTurn // lets one server after the other write its whole output
{
public:
    void take();
    void give();

private:
    PkMutex mutex{"&srvDescP->mutex"};
    PkCondition changed;
    bool isTaken GUARDED_BY(mutex) = false;
};

struct RoutedCommand {
    OutStreamDesc* out = nullptr;
    std::string text;         // the command as the servers get it
    std::string shown;        // the command without its passwords
    std::uint32_t issuer = 0; // the session that gave the command; 0: none
    OutputTurn turn{};
};

// Returns the command's return code on the other server, or servFailed.
int issueCmd(SmServSess& server, RoutedCommand& command);

void smCancelCommandsOf(SmSession& issuer);
