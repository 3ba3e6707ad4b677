// What the commands on profiles and subscriptions share.
#pragma once

#include "command/admchange.h"
#include "config/ccexchange.h"
#include "config/ccobjects.h"

inline constexpr std::size_t ccLongestProfile = 30;

extern const CcObjectKind ccKinds[7];

// Of objects that can be in profiles; see AdmWatch.
[[nodiscard]] AdmRc ccMayChange(const admCmdDesc& cmd, tmTxnDesc* txn);
[[nodiscard]] AdmRc ccNoteChange(const admCmdDesc& cmd, tmTxnDesc* txn);
[[nodiscard]] AdmAnswer ccNotePassword(tmTxnDesc* txn, const std::string& admin);

AdmValue aProfile(std::string& to);
[[nodiscard]] AdmRc ccCheckProfile(const admCmdDesc& cmd, const std::string& name);       // its length
[[nodiscard]] AdmRc ccReply(const admCmdDesc& cmd, int tbRc, const std::string& profile); // tbNotFound: it is missing
// As admChange, with the tables locked. Says so when this server does not have the role for the command.
AdmRc ccChange(const admCmdDesc& cmd, bool asManager, const std::function<AdmRc(AdmChange&, const CcRole&)>& work);
