// Other servers that this one works with can take hours for an answer: a tape is not there, a large file is being
// stored. Whether one still lives is asked over a connection of its own, to which each server answers at once.
#pragma once

#include "session/session.h"

// False: the session's partner has not answered for COMMTIMEOUT. Of one that has called this server that counts only
// when it could be reached before. Or an import has waited for four hours. Waits for nothing: the answer is that of the
// last question, and when that is old, the next one is asked.
bool smIsPartnerThere(const SESSDESC& sess, std::uint64_t nowNs); // clockMonotonicNs
