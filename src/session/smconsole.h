// Sessions of administrators who watch the server: a remote console shows what the server says, a mount console what it
// asks of operators.
#pragma once

#include <cstddef>
#include <vector>

struct SmSession;
struct StreamRecord;

void smRemoteConsoleSession(SmSession& sess);
void smMountConsoleSession(SmSession& sess);

// What a client or another server has reported, as a message that tells where it comes from.
StreamRecord smEventMessage(const std::vector<std::byte>& event);
bool smIsOwnEvent(const std::vector<std::byte>& event); // an event of this server, whose message consoles get anyway
