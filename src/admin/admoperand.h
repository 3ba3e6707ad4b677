// Operands that several commands take.
#pragma once

#include "command/admsettings.h"
#include "command/operands.h"

// For commands with name and password: refuses more words without showing them.
[[nodiscard]] AdmRc admOneWordAtMost(const admCmdDesc& cmd);
// Reports the rule that a new password breaks. An empty one is accepted.
[[nodiscard]] AdmRc admCheckNewPassword(const admCmdDesc& cmd, std::string_view password);

AdmValue aClearable(std::string& to, std::size_t longest); // blanks clear the text

inline constexpr std::size_t ssLongestName = 30; // of storage pools, device classes and collocation groups
inline constexpr std::size_t ssLongestVolName = 1024;
AdmValue aFileList(std::vector<std::string>& to); // at least one file
// Volumes outside of pools: names separated by commas, or FILE: and a file with one name per line. admReadVolumeList
// reads that file.
AdmValue admVolumeList(std::vector<std::string>& names);
[[nodiscard]] AdmRc admReadVolumeList(const admCmdDesc& cmd, std::vector<std::string>& names);
