// The column "Managing profile" of queries.
#pragma once

#include <string>

#include "config/cctables.h"
#include "output/table.h"

Cell ccProfilesOf(CcType type, const std::string& name); // empty: the object is this server's own
