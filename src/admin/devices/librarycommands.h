// Shared by the commands on libraries, drives and library volumes.
#pragma once

#include "command/change.h"
#include "device/mms/mms.h"

struct MmsObject { // the object of a command, for messages
    std::string library{}, drive{}, volume{};
    std::string keyword{};     // the keyword that is wrong or missing
    std::string libraryType{}; // empty: the library's own type
    std::string owner{};       // the server that cannot own the volume
};
// Prints the message for a result code of a library operation.
AdmRc pvrCmdReportRc(const AdmCmdDesc& cmd, MmsRc rc, MmsObject object);

// The keywords REMOVE and CAP. `knowsUntilFull`: REMOVE can be UNTILEEFULL.
std::vector<AdmKeyword> admRemovalKeywords(struct MmsCheckout& request, bool knowsUntilFull);

// Whether `server` is the name of a defined server, or of this one. An empty name means this server.
bool admCanOwnVolumes(const std::string& server);

// ---- Attributes ----------------------------------------------------------------------------------------------------

// Read the operands of DEFINE and UPDATE. Errors are reported.
[[nodiscard]] AdmRc mmsParseLibAttrs(AdmCmdDesc& cmd, std::string& library, LibraryChanges& changes);
[[nodiscard]] AdmRc mmsParseDriveParms(AdmCmdDesc& cmd, std::string& library, std::string& drive,
                                       DriveChanges& changes);
// Refuses a new library if this server does not offer its type. `type` gets the type's name.
[[nodiscard]] AdmRc admCheckLibraryType(const AdmCmdDesc& cmd, const LibraryChanges& changes, std::string& type);

// ---- Device configuration files ------------------------------------------------------------------------------------

std::string admLibraryConfigLines(); // libraries, drives and volumes
AdmRc admDefineLibraryFromConfig(AdmCmdDesc& cmd);
AdmRc admDefineDriveFromConfig(AdmCmdDesc& cmd);
void admTakeLibVolumeLine(std::string_view line); // reads a comment line about a library volume; skips other lines
