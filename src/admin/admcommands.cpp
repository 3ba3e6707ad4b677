// The words by which people give these commands.
#include "admin/admcommands.h"

static constexpr AdmCommandRow rows[] = {
    {"REGISTER", 3, "NODE", 1, AdmRegisterNode},
    {"UPDATE", 3, "NODE", 1, AdmUpdateNode},
    {"RENAME", 3, "NODE", 1, AdmRenameNode},
    {"REMOVE", 3, "NODE", 1, AdmRemoveNode},
    {"LOCK", 4, "NODE", 1, AdmLockNodeCmd},
    {"UNLOCK", 6, "NODE", 1, AdmUnlockNodeCmd},
    {"QUERY", 1, "NODE", 1, AdmQueryNode},

    {"REGISTER", 3, "ADMIN", 1, AdmRegisterAdmin},
    {"UPDATE", 3, "ADMIN", 1, AdmUpdateAdmin},
    {"RENAME", 3, "ADMIN", 1, AdmRenameAdmin},
    {"REMOVE", 3, "ADMIN", 1, AdmRemoveAdmin},
    {"LOCK", 4, "ADMIN", 1, AdmLockAdminCmd},
    {"UNLOCK", 6, "ADMIN", 1, AdmUnlockAdminCmd},
    {"QUERY", 1, "ADMIN", 2, AdmQueryAdmin},
    {"REGISTER", 3, "USERID", 1, AdmRegisterAdmin},
    {"UPDATE", 3, "USERID", 1, AdmUpdateAdmin},
    {"RENAME", 3, "USERID", 1, AdmRenameAdmin},
    {"REMOVE", 3, "USERID", 1, AdmRemoveAdmin},
    {"LOCK", 4, "USERID", 1, AdmLockAdminCmd},
    {"UNLOCK", 6, "USERID", 1, AdmUnlockAdminCmd},
    {"QUERY", 1, "USERID", 1, AdmQueryAdmin},

    {"GRANT", 2, "AUTHORITY", 4, AdmGrantAuthority},
    {"REVOKE", 3, "AUTHORITY", 4, AdmRevokeAuthority},
    {"GRANT", 2, "PROXYNODE", 4, AdmGrantProxy},
    {"REVOKE", 3, "PROXYNODE", 4, AdmRevokeProxy},
    {"QUERY", 1, "PROXYNODE", 4, AdmQueryProxy},

    {"SET", 1, "PASSEXP", 5, AdmSetPassExp},
    {"RESET", 3, "PASSEXP", 5, AdmResetPassExp},
    {"ENABLE", 2, "SESSIONS", 2, AdmEnableSessions},
    {"DISABLE", 4, "SESSIONS", 2, AdmDisableSessions},
    {"QUERY", 1, "STATUS", 2, AdmQueryStatus},
    {"QUERY", 1, "OPTION", 3, AdmQueryOption},

    {"DEFINE", 3, "CLOPTSET", 3, AdmDefineOptionSet},
    {"UPDATE", 3, "CLOPTSET", 3, AdmUpdateOptionSet},
    {"COPY", 3, "CLOPTSET", 3, AdmCopyOptionSet},
    {"DELETE", 3, "CLOPTSET", 3, AdmDeleteOptionSet},
    {"DEFINE", 3, "CLIENTOPT", 7, AdmDefineClientOption},
    {"UPDATE", 3, "CLIENTOPT", 7, AdmUpdateClientOption},
    {"DELETE", 3, "CLIENTOPT", 7, AdmDeleteClientOption},
    {"QUERY", 1, "CLOPTSET", 3, AdmQueryOptionSet},
    {"QRY", 3, "CLOPTSET", 8, AdmQryOptionSets},
    {"QRY", 3, "CLOPTIONS", 9, AdmQryClientOptions},

    {"DEFINE", 3, "NODEGROUP", 5, AdmDefineNodeGroup},
    {"UPDATE", 3, "NODEGROUP", 5, AdmUpdateNodeGroup},
    {"DELETE", 3, "NODEGROUP", 5, AdmDeleteNodeGroup},
    {"DEFINE", 3, "NODEGROUPMEMBER", 10, AdmDefineGroupMember},
    {"DELETE", 3, "NODEGROUPMEMBER", 10, AdmDeleteGroupMember},
    {"QUERY", 1, "NODEGROUP", 5, AdmQueryNodeGroup},
};

// The commands belong to the program, like its tables: they need no start.
static const bool areRegistered = (admRegisterCommands(rows), true);
