// Libraries of shared FILE classes: the server defines them, with as many drives as volumes can be open at once.
#pragma once

#include "command/admchange.h"
#include "storage/ssclass.h"

// Completes the attributes of a FILE class that follow from its other ones, and reports contradictions. For a new
// class, only the name of `old` is set.
[[nodiscard]] AdmRc admCompleteFileClass(const admCmdDesc& cmd, const ClassDefinition& old, ClassChanges& changes);
// Defines the library that a new or changed class needs, and adjusts the number of its drives to the mount limit.
[[nodiscard]] AdmRc pvrDoAdditionalDefines(const admCmdDesc& cmd, AdmChange& change, const std::string& devClass);
