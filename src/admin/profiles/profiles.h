// What the commands on profiles and subscriptions share.
#pragma once

#include "command/admchange.h"
#include "config/ccexchange.h"

inline constexpr std::size_t ccLongestProfile = 30;

AdmValue aProfile(std::string& to);
[[nodiscard]] AdmRc ccCheckProfile(const admCmdDesc& cmd, const std::string& name);       // its length
[[nodiscard]] AdmRc ccReply(const admCmdDesc& cmd, int tbRc, const std::string& profile); // tbNotFound: it is missing
// As admChange, with the tables locked. Says so when this server does not have the role for the command.
AdmRc ccChange(const admCmdDesc& cmd, bool asManager, const std::function<AdmRc(AdmChange&, const CcRole&)>& work);
