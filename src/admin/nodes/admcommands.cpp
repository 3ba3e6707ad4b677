// The table of the commands that admcommands.h declares.
#include "admin/nodes/admcommands.h"

// Pairs the words of each command with the function that runs it, and hands the pairs over in one
// call while the program's static objects are set up. Several names may lead to one function:
// REGISTER and UPDATE take ADMIN, ADMINX and USERID to the same handler, while the other
// administrator verbs have rows just for ADMIN and USERID. A change to such a handler therefore
// reaches each of its names.
static constexpr AdmCommandRow rows[] = {
    {"REGISTER NODE", admRegisterNodeCmd},
    {"UPDATE NODE", admUpdateNodeCmd},
    {"RENAME NODE", admRenameNode},
    {"REMOVE NODE", admRemoveNode},
    {"LOCK NODE", admLockNodeCmd},
    {"UNLOCK NODE", admUnlockNodeCmd},
    {"QUERY NODE", admQueryNode},

    {"REGISTER ADMIN", admRegisterAdminCmd},
    {"UPDATE ADMIN", admUpdateAdminCmd},
    {"RENAME ADMIN", admRenameAdmin},
    {"REMOVE ADMIN", admRemoveAdmin},
    {"LOCK ADMIN", admLockAdminCmd},
    {"UNLOCK ADMIN", admUnlockAdminCmd},
    {"QUERY ADMIN", admQueryAdmin},
    {"REGISTER ADMINX", admRegisterAdminCmd},
    {"UPDATE ADMINX", admUpdateAdminCmd},
    {"REGISTER USERID", admRegisterAdminCmd},
    {"UPDATE USERID", admUpdateAdminCmd},
    {"RENAME USERID", admRenameAdmin},
    {"REMOVE USERID", admRemoveAdmin},
    {"LOCK USERID", admLockAdminCmd},
    {"UNLOCK USERID", admUnlockAdminCmd},
    {"QUERY USERID", admQueryAdmin},

    {"GRANT AUTHORITY", admGrantAuthority},
    {"REVOKE AUTHORITY", admRevokeAuthority},
    {"GRANT PROXYNODE", admGrantProxy},
    {"REVOKE PROXYNODE", admRevokeProxy},
    {"QUERY PROXYNODE", admQueryProxy},

    {"SET PASSEXP", admSetPassExp},
    {"RESET PASSEXP", admResetPassExp},

    {"DEFINE CLOPTSET", admDefineOptionSet},
    {"UPDATE CLOPTSET", admUpdateOptionSet},
    {"COPY CLOPTSET", admCopyOptionSet},
    {"DELETE CLOPTSET", admDeleteOptionSet},
    {"DEFINE CLIENTOPT", admDefineClientOption},
    {"UPDATE CLIENTOPT", admUpdateClientOption},
    {"DELETE CLIENTOPT", admDeleteClientOption},
    {"QUERY CLOPTSET", admQueryOptionSet},
    {"QRY CLOPTSET", admQryOptionSets},
    {"QRY CLOPTIONS", admQryClientOptions},

    {"DEFINE NODEGROUP", admDefineNodeGroup},
    {"UPDATE NODEGROUP", admUpdateNodeGroup},
    {"DELETE NODEGROUP", admDeleteNodeGroup},
    {"DEFINE NODEGROUPMEMBER", admDefineGroupMember},
    {"DELETE NODEGROUPMEMBER", admDeleteGroupMember},
    {"QUERY NODEGROUP", admQueryNodeGroup},
};

// The comma operator drops the result of the call and yields true, so the bool exists to make the
// call run during static initialization. The rows are constexpr and thus ready by then, but the
// language fixes no order between the static objects of different source files.
static const bool areRegistered = (admRegisterCommands(rows), true);
