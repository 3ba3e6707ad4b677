// The commands on nodes, administrators, their rights, node groups and option sets.
#pragma once

#include "command/command.h"

AdmRc AdmRegisterNode(admCmdDesc& cmd);
AdmRc AdmUpdateNode(admCmdDesc& cmd);
AdmRc AdmRenameNode(admCmdDesc& cmd);
AdmRc AdmRemoveNode(admCmdDesc& cmd);
AdmRc AdmLockNodeCmd(admCmdDesc& cmd);
AdmRc AdmUnlockNodeCmd(admCmdDesc& cmd);
AdmRc AdmQueryNode(admCmdDesc& cmd);

AdmRc AdmRegisterAdmin(admCmdDesc& cmd);
AdmRc AdmUpdateAdmin(admCmdDesc& cmd);
AdmRc AdmRenameAdmin(admCmdDesc& cmd);
AdmRc AdmRemoveAdmin(admCmdDesc& cmd);
AdmRc AdmLockAdminCmd(admCmdDesc& cmd);
AdmRc AdmUnlockAdminCmd(admCmdDesc& cmd);
AdmRc AdmQueryAdmin(admCmdDesc& cmd);

AdmRc AdmGrantAuthority(admCmdDesc& cmd);
AdmRc AdmRevokeAuthority(admCmdDesc& cmd);
AdmRc AdmGrantProxy(admCmdDesc& cmd);
AdmRc AdmRevokeProxy(admCmdDesc& cmd);
AdmRc AdmQueryProxy(admCmdDesc& cmd);

AdmRc AdmSetPassExp(admCmdDesc& cmd);
AdmRc AdmResetPassExp(admCmdDesc& cmd);

AdmRc AdmDefineOptionSet(admCmdDesc& cmd);
AdmRc AdmUpdateOptionSet(admCmdDesc& cmd);
AdmRc AdmCopyOptionSet(admCmdDesc& cmd);
AdmRc AdmDeleteOptionSet(admCmdDesc& cmd);
AdmRc AdmDefineClientOption(admCmdDesc& cmd);
AdmRc AdmUpdateClientOption(admCmdDesc& cmd);
AdmRc AdmDeleteClientOption(admCmdDesc& cmd);
AdmRc AdmQueryOptionSet(admCmdDesc& cmd);
AdmRc AdmQryOptionSets(admCmdDesc& cmd); // option sets, for exports
AdmRc AdmQryClientOptions(admCmdDesc& cmd);

AdmRc AdmDefineNodeGroup(admCmdDesc& cmd);
AdmRc AdmUpdateNodeGroup(admCmdDesc& cmd);
AdmRc AdmDeleteNodeGroup(admCmdDesc& cmd);
AdmRc AdmDefineGroupMember(admCmdDesc& cmd);
AdmRc AdmDeleteGroupMember(admCmdDesc& cmd);
AdmRc AdmQueryNodeGroup(admCmdDesc& cmd);
