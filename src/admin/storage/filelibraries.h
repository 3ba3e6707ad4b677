// Libraries of shared FILE classes: one of type FILE, with a drive for each volume that can be open at once. The server
// makes them itself.
#pragma once

#include "command/admchange.h"
#include "storage/ssclass.h"

// What follows from the keywords for a FILE class as a whole; says what does not fit together. The old class has at
// least its name.
[[nodiscard]] AdmRc admCompleteFileClass(const admCmdDesc& cmd, const ClassDefinition& old, ClassChanges& changes);
// Gives a class that the transaction has defined or changed the library that it needs, with as many drives as it says.
[[nodiscard]] AdmRc pvrDoAdditionalDefines(const admCmdDesc& cmd, AdmChange& change, const std::string& devClass);
