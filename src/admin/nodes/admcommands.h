// The commands on nodes, administrators, their rights, node groups and option sets.
#pragma once

#include "command/command.h"

AdmRc admRegisterNodeCmd(admCmdDesc& cmd);
AdmRc admUpdateNodeCmd(admCmdDesc& cmd);
AdmRc admRenameNode(admCmdDesc& cmd);
AdmRc admRemoveNode(admCmdDesc& cmd);
AdmRc admLockNodeCmd(admCmdDesc& cmd);
AdmRc admUnlockNodeCmd(admCmdDesc& cmd);
AdmRc admQueryNode(admCmdDesc& cmd);

AdmRc admRegisterAdminCmd(admCmdDesc& cmd);
AdmRc admUpdateAdminCmd(admCmdDesc& cmd);
AdmRc admRenameAdmin(admCmdDesc& cmd);
AdmRc admRemoveAdmin(admCmdDesc& cmd);
AdmRc admLockAdminCmd(admCmdDesc& cmd);
AdmRc admUnlockAdminCmd(admCmdDesc& cmd);
AdmRc admQueryAdmin(admCmdDesc& cmd);

AdmRc admGrantAuthority(admCmdDesc& cmd);
AdmRc admRevokeAuthority(admCmdDesc& cmd);
AdmRc admGrantProxy(admCmdDesc& cmd);
AdmRc admRevokeProxy(admCmdDesc& cmd);
AdmRc admQueryProxy(admCmdDesc& cmd);

AdmRc admSetPassExp(admCmdDesc& cmd);
AdmRc admResetPassExp(admCmdDesc& cmd);

AdmRc admDefineOptionSet(admCmdDesc& cmd);
AdmRc admUpdateOptionSet(admCmdDesc& cmd);
AdmRc admCopyOptionSet(admCmdDesc& cmd);
AdmRc admDeleteOptionSet(admCmdDesc& cmd);
AdmRc admDefineClientOption(admCmdDesc& cmd);
AdmRc admUpdateClientOption(admCmdDesc& cmd);
AdmRc admDeleteClientOption(admCmdDesc& cmd);
AdmRc admQueryOptionSet(admCmdDesc& cmd);
AdmRc admQryOptionSets(admCmdDesc& cmd); // option sets, for exports
AdmRc admQryClientOptions(admCmdDesc& cmd);

AdmRc admDefineNodeGroup(admCmdDesc& cmd);
AdmRc admUpdateNodeGroup(admCmdDesc& cmd);
AdmRc admDeleteNodeGroup(admCmdDesc& cmd);
AdmRc admDefineGroupMember(admCmdDesc& cmd);
AdmRc admDeleteGroupMember(admCmdDesc& cmd);
AdmRc admQueryNodeGroup(admCmdDesc& cmd);
