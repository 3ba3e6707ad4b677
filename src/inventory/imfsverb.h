// Filespaces as clients and programs get them.
#pragma once

#include "inventory/imtables.h"
#include "session/verbs/verb.h"

VerbBuilder smDescribeFilespace(const Filespace& fs, bool isLong); // not long: for clients of the former level
