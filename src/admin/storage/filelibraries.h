// Libraries of shared FILE classes, which the server defines together with their drives.
#pragma once

#include "command/change.h"
#include "storage/ssclass.h"

// Whether the volumes lie with another server, which manages the class's library.
bool admIsOfOtherServer(const DeviceClass& one);
// Adds missing attributes to the changes of a FILE class, such as the library of a shared class, and reports
// contradictions. For a new class, only the name of `old` is set.
[[nodiscard]] AdmRc admCompleteFileClass(const AdmCmdDesc& cmd, const ClassDefinition& old, ClassChanges& changes);
// Defines the library that a new or changed shared FILE class needs, and adjusts the number of the library's drives.
[[nodiscard]] AdmRc pvrDoAdditionalDefines(const AdmCmdDesc& cmd, AdmChange& change, const std::string& devClass);
