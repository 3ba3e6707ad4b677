// The query column "Managing profile".
#pragma once

#include <string>

#include "output/table.h"
#include "profiles/cctables.h"

Cell ccProfilesOf(CcType type, const std::string& name); // empty: the object was defined on this server
