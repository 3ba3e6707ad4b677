// The accounting file: a line for every client session that has ended, for whoever charges for them.
#pragma once

#include "session/session.h"

// Appends the session's line. What goes wrong is told, and harms no session. Callers ask admIsAccountingOn first.
void psWriteAccountingRecord(const SESSDESC& sess, std::string_view node);
