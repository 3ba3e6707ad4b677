#include "admin/policy/archives.h"

#include "accounts/settings.h"
#include "admin/fsnames.h"
#include "inventory/imretention.h"
#include "messages/admin.h"

AdmRc admDemandNoArchives(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::uint32_t node)
{
    if (!admIsArchRetProt()) return RC_OK;
    bool has = false;
    if (const ImRc rc = imHasArchives(txn, node, has)) return admReplyIm(cmd, rc);
    return has ? admRefuse(cmd, RC_SYNTAX, ADM_ARCHRETPROT_CMD_NOT_ALLOWED) : RC_OK;
}
