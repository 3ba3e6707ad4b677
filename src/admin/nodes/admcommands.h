// The commands on nodes, administrators, their rights, node groups and option sets.
#pragma once

#include "command/command.h"

// Declares command functions that share one signature, a command descriptor in and an AdmRc out,
// so that pointers to them fit in one table of command words. A function with another signature
// could not stand in that table.
AdmRc admRegisterNodeCmd(AdmCmdDesc& cmd);
AdmRc admUpdateNodeCmd(AdmCmdDesc& cmd);
AdmRc admRenameNode(AdmCmdDesc& cmd);
AdmRc admRemoveNode(AdmCmdDesc& cmd);
AdmRc admLockNodeCmd(AdmCmdDesc& cmd);
AdmRc admUnlockNodeCmd(AdmCmdDesc& cmd);
AdmRc admQueryNode(AdmCmdDesc& cmd);

// The administrator functions also serve the USERID forms of their commands, and register and
// update the ADMINX forms too.
AdmRc admRegisterAdminCmd(AdmCmdDesc& cmd);
AdmRc admUpdateAdminCmd(AdmCmdDesc& cmd);
AdmRc admRenameAdmin(AdmCmdDesc& cmd);
AdmRc admRemoveAdmin(AdmCmdDesc& cmd);
AdmRc admLockAdminCmd(AdmCmdDesc& cmd);
AdmRc admUnlockAdminCmd(AdmCmdDesc& cmd);
AdmRc admQueryAdmin(AdmCmdDesc& cmd);

AdmRc admGrantAuthority(AdmCmdDesc& cmd);
AdmRc admRevokeAuthority(AdmCmdDesc& cmd);
AdmRc admGrantProxy(AdmCmdDesc& cmd);
AdmRc admRevokeProxy(AdmCmdDesc& cmd);
AdmRc admQueryProxy(AdmCmdDesc& cmd);

AdmRc admSetPassExp(AdmCmdDesc& cmd);
AdmRc admResetPassExp(AdmCmdDesc& cmd);

AdmRc admDefineOptionSet(AdmCmdDesc& cmd);
AdmRc admUpdateOptionSet(AdmCmdDesc& cmd);
AdmRc admCopyOptionSet(AdmCmdDesc& cmd);
AdmRc admDeleteOptionSet(AdmCmdDesc& cmd);
AdmRc admDefineClientOption(AdmCmdDesc& cmd);
AdmRc admUpdateClientOption(AdmCmdDesc& cmd);
AdmRc admDeleteClientOption(AdmCmdDesc& cmd);
// Runs QUERY CLOPTSET, whereas admQryOptionSets runs QRY CLOPTSET: the two differ by the verb
// alone, so take care not to swap them.
AdmRc admQueryOptionSet(AdmCmdDesc& cmd);
AdmRc admQryOptionSets(AdmCmdDesc& cmd); // option sets, for exports
AdmRc admQryClientOptions(AdmCmdDesc& cmd);

AdmRc admDefineNodeGroup(AdmCmdDesc& cmd);
AdmRc admUpdateNodeGroup(AdmCmdDesc& cmd);
AdmRc admDeleteNodeGroup(AdmCmdDesc& cmd);
AdmRc admDefineGroupMember(AdmCmdDesc& cmd);
AdmRc admDeleteGroupMember(AdmCmdDesc& cmd);
AdmRc admQueryNodeGroup(AdmCmdDesc& cmd);
