// The table of the commands that admcommands.h declares.
#include "admin/nodes/admcommands.h"

static constexpr AdmCommandRow rows[] = {
    {"REGISTER NODE", AdmRegisterNode},
    {"UPDATE NODE", AdmUpdateNode},
    {"RENAME NODE", AdmRenameNode},
    {"REMOVE NODE", AdmRemoveNode},
    {"LOCK NODE", AdmLockNodeCmd},
    {"UNLOCK NODE", AdmUnlockNodeCmd},
    {"QUERY NODE", AdmQueryNode},

    {"REGISTER ADMIN", AdmRegisterAdmin},
    {"UPDATE ADMIN", AdmUpdateAdmin},
    {"RENAME ADMIN", AdmRenameAdmin},
    {"REMOVE ADMIN", AdmRemoveAdmin},
    {"LOCK ADMIN", AdmLockAdminCmd},
    {"UNLOCK ADMIN", AdmUnlockAdminCmd},
    {"QUERY ADMIN", AdmQueryAdmin},
    {"REGISTER ADMINX", AdmRegisterAdmin},
    {"UPDATE ADMINX", AdmUpdateAdmin},
    {"REGISTER USERID", AdmRegisterAdmin},
    {"UPDATE USERID", AdmUpdateAdmin},
    {"RENAME USERID", AdmRenameAdmin},
    {"REMOVE USERID", AdmRemoveAdmin},
    {"LOCK USERID", AdmLockAdminCmd},
    {"UNLOCK USERID", AdmUnlockAdminCmd},
    {"QUERY USERID", AdmQueryAdmin},

    {"GRANT AUTHORITY", AdmGrantAuthority},
    {"REVOKE AUTHORITY", AdmRevokeAuthority},
    {"GRANT PROXYNODE", AdmGrantProxy},
    {"REVOKE PROXYNODE", AdmRevokeProxy},
    {"QUERY PROXYNODE", AdmQueryProxy},

    {"SET PASSEXP", AdmSetPassExp},
    {"RESET PASSEXP", AdmResetPassExp},

    {"DEFINE CLOPTSET", AdmDefineOptionSet},
    {"UPDATE CLOPTSET", AdmUpdateOptionSet},
    {"COPY CLOPTSET", AdmCopyOptionSet},
    {"DELETE CLOPTSET", AdmDeleteOptionSet},
    {"DEFINE CLIENTOPT", AdmDefineClientOption},
    {"UPDATE CLIENTOPT", AdmUpdateClientOption},
    {"DELETE CLIENTOPT", AdmDeleteClientOption},
    {"QUERY CLOPTSET", AdmQueryOptionSet},
    {"QRY CLOPTSET", AdmQryOptionSets},
    {"QRY CLOPTIONS", AdmQryClientOptions},

    {"DEFINE NODEGROUP", AdmDefineNodeGroup},
    {"UPDATE NODEGROUP", AdmUpdateNodeGroup},
    {"DELETE NODEGROUP", AdmDeleteNodeGroup},
    {"DEFINE NODEGROUPMEMBER", AdmDefineGroupMember},
    {"DELETE NODEGROUPMEMBER", AdmDeleteGroupMember},
    {"QUERY NODEGROUP", AdmQueryNodeGroup},
};

static const bool areRegistered = (admRegisterCommands(rows), true);
