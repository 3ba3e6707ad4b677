// Filespaces in the form sent to clients.
#pragma once

#include "inventory/imtables.h"
#include "session/verbs/verb.h"

VerbBuilder imDescribeFilespace(const Filespace& fs, bool isLong); // false: for older clients
