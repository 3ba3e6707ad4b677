// Gives a command to another server and shows here what it answers. Several servers can get the same command at once.
#pragma once

#include <cstdint>
#include <string>

#include "platform/mutex.h"
#include "session/signon/outbound.h"

class OutputTurn // whose output may be written now: that of one server after the other
{
public:
    void take();
    void give();

private:
    pkMutex mutex{"&srvDescP->mutex"};
    pkCondition changed;
    bool isTaken GUARDED_BY(mutex) = false;
};

struct RoutedCommand {
    outStreamDesc* out = nullptr;
    std::string text;         // as the servers get it
    std::string shown;        // without the passwords in it
    std::uint32_t issuer = 0; // the session that gave it and whose end ends it; 0: none
    OutputTurn turn{};
};

// The command's return code there; ServRc when it could not be sent or its output did not come to an end, which has
// been told.
int IssueCmd(SmServSess& server, RoutedCommand& command);

void smCancelCommandsOf(SESSDESC& issuer);
