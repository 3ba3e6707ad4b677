// Checks whether the other server of a session still runs while its answer takes hours: a tape is missing, or a large
// file is being stored. The question goes over a separate connection, where each server answers at once.
#pragma once

#include "session/session.h"

// False: the session's partner has not answered for COMMTIMEOUT, or an import has waited for four hours. A partner that
// has called this server counts as silent only if it has answered before. Never waits: the result is that of the last
// check, and when that is old, a new check begins.
bool smIsPartnerThere(const SESSDESC& sess, std::uint64_t nowNs); // clockMonotonicNs
