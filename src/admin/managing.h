// The query column "Managing profile".
#pragma once

#include <string>

#include "config/cctables.h"
#include "output/table.h"

Cell ccProfilesOf(CcType type, const std::string& name); // empty: the object was defined on this server
