// Checks whether a session's partner, another server, still runs while it works on a request for hours.
#pragma once

#include "session/session.h"

// Whether the partner still runs. A thread pings it; the result is false when a ping was not answered for COMMTIMEOUT,
// or when an import has waited for four hours. This routine itself never waits.
bool smIsPartnerThere(const SmSession& sess, std::uint64_t nowNs);
