// Operands that several commands take.
#pragma once

#include "accounts/settings.h"
#include "command/operands.h"

// Refuses further words after name and password. The message does not show them.
[[nodiscard]] AdmRc admOneWordAtMost(const AdmCmdDesc& cmd);
// Refuses a new password that breaks a rule, and reports the rule. An empty password is accepted.
[[nodiscard]] AdmRc admCheckNewPassword(const AdmCmdDesc& cmd, std::string_view password);

AdmValue noting(bool& isGiven, AdmValue value);            // also tells that the keyword is given
AdmValue aClearable(std::string& to, std::size_t longest); // a value of blanks clears the text

inline constexpr std::size_t ssLongestName = 30; // of storage pools, device classes and collocation groups
inline constexpr std::size_t ssLongestVolName = 1024;
AdmValue aFileList(std::vector<std::string>& to); // at least one file
// Volumes outside of storage pools: names separated by commas, or "FILE:" and the name of a file that lists one volume
// per line. admReadVolumeList reads that file.
AdmValue admVolumeList(std::vector<std::string>& names);
[[nodiscard]] AdmRc admReadVolumeList(const AdmCmdDesc& cmd, std::vector<std::string>& names);
