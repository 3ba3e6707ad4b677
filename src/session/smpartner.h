// Another server can take hours for an answer: a tape is missing, or a large file is being stored. Whether that server
// still runs is asked over a separate connection, which each server answers at once.
#pragma once

#include "session/session.h"

// False: the session's partner has not answered for COMMTIMEOUT, or an import has waited for four hours. A partner that
// has called this server counts as silent only if it has answered before. Never waits: the result is that of the last
// question, and when that is old, the next one is asked.
bool smIsPartnerThere(const SESSDESC& sess, std::uint64_t nowNs); // clockMonotonicNs
