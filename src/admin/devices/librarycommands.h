// What the commands on libraries, their drives and their volumes share.
#pragma once

#include "command/admchange.h"
#include "device/mms/mms.h"

struct MmsObject { // what a command is about, as far as it has that
    std::string library{}, drive{}, volume{};
    std::string keyword{};     // whose value is wrong
    std::string libraryType{}; // empty: that which the library has
    std::string owner{};       // whose the volume cannot be
};
// How an answer of the libraries is told. 0: RC_OK, without a message.
AdmRc pvrCmdReportRc(const admCmdDesc& cmd, MmsRc rc, MmsObject object);

// REMOVE and CAP of commands that take volumes out of libraries: where to, and what if there is no room. CAP counts
// only where a library has a choice of ports.
std::vector<AdmKeyword> admRemovalKeywords(struct MmsCheckout& request, bool knowsUntilFull);

// This server, which an empty name means, too, or one that it knows.
bool admCanOwnVolumes(const std::string& server);

// ---- Attributes ----------------------------------------------------------------------------------------------------

// The operands of DEFINE and UPDATE, also as the device configuration files have them; says what is wrong.
[[nodiscard]] AdmRc MmsParseLibAttrs(admCmdDesc& cmd, std::string& library, LibraryChanges& changes);
[[nodiscard]] AdmRc MmsParseDriveParms(admCmdDesc& cmd, std::string& library, std::string& drive,
                                       DriveChanges& changes);
// Of a new library: its type is one that this server can work with.
[[nodiscard]] AdmRc admCheckLibraryType(const admCmdDesc& cmd, const LibraryChanges& changes, std::string& type);

// ---- Device configuration files ------------------------------------------------------------------------------------

std::string admLibraryConfigLines(); // libraries and drives, by commands that define them anew
AdmRc admDefineLibraryFromConfig(admCmdDesc& cmd);
AdmRc admDefineDriveFromConfig(admCmdDesc& cmd);
void admTakeLibVolumeLine(std::string_view line); // a comment for all else; other lines are passed over
