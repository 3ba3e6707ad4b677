// Shared by the files on profiles and subscriptions.
#pragma once

#include "command/change.h"
#include "profiles/ccexchange.h"
#include "profiles/ccobjects.h"

inline constexpr std::size_t ccLongestProfile = 30;

extern const CcObjectKind ccKinds[7];

// admMayChange refuses most changes of objects from the configuration manager. After a change, admNoteChange gives the
// object's profiles new versions. See AdmWatch.
[[nodiscard]] AdmRc admMayChange(const AdmCmdDesc& cmd, TmTxnDesc* txn);
[[nodiscard]] AdmRc admNoteChange(const AdmCmdDesc& cmd, TmTxnDesc* txn);
[[nodiscard]] AdmAnswer admNoteAdmin(TmTxnDesc* txn, const std::string& admin, bool isNew);
std::string admManagerOf(const std::string& admin);

AdmValue aProfile(std::string& to);
[[nodiscard]] AdmRc ccCheckProfile(const AdmCmdDesc& cmd, const std::string& name); // checks the length
[[nodiscard]] AdmRc ccReply(const AdmCmdDesc& cmd, TbRc tbRc, const std::string& profile);
// Runs admChange with the profiles locked. `asManager`: whether the server must or must not be a configuration manager.
AdmRc ccChange(const AdmCmdDesc& cmd, bool asManager, const std::function<AdmRc(AdmChange&, const CcRole&)>& work);
