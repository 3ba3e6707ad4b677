// The accounting file: a line for every client session that has ended.
#pragma once

#include "session/session.h"

// Appends the session's line. Errors are only logged. Callers ask admIsAccountingOn first.
void smWriteAccountingRecord(const SmSession& sess, std::string_view node);
