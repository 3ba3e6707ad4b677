// Operands that several of these commands take: passwords, which no message may show, and texts that can be cleared.
#pragma once

#include "command/admsettings.h"
#include "command/operands.h"

// A name and a password can be given as words. What follows them could be a part of the password, so it is refused here
// and not shown.
[[nodiscard]] AdmRc admOneWordAtMost(const admCmdDesc& cmd);
// Says which rule it breaks. An empty one is none.
[[nodiscard]] AdmRc admCheckNewPassword(const admCmdDesc& cmd, std::string_view password);

AdmValue aClearable(std::string& to, std::size_t longest); // blanks: empty

inline constexpr std::size_t ssLongestName = 30; // of storage pools and device classes
inline constexpr std::size_t ssLongestVolName = 1024;
AdmValue aFileList(std::vector<std::string>& to); // of one file at least
// Volumes without a pool: names divided by commas, or FILE: and a file with one in each line, which is read afterwards:
// not everybody may. RC_IFILEOPEN: it could not be read.
AdmValue admVolumeList(std::vector<std::string>& names);
[[nodiscard]] AdmRc admReadVolumeList(const admCmdDesc& cmd, std::vector<std::string>& names);
