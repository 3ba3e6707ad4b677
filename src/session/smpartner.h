// Checks whether the other server of a session still runs while its answer takes hours.
#pragma once

#include "session/session.h"

// False: the session's partner has not answered for COMMTIMEOUT, or an import has waited for four hours. Never waits: a
// thread asks the partner, and until it knows the answer, the result is true.
bool smIsPartnerThere(const SESSDESC& sess, std::uint64_t nowNs);
