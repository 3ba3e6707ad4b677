#include "admin/storagereply.h"

#include "messages/admin.h"

AdmRc admStorageReply(const AdmCmdDesc& cmd, SsRc rc, std::initializer_list<AdmReply> replies, std::string_view object)
{
    for (const AdmReply& reply : replies)
        if (reply.answer == rc) return admReply(cmd, rc, replies, object);
    switch (rc) {
    case ssOk:
        return RC_OK;
    case ssLockConflict:
        return admReply(cmd, admLockConflict);
    case ssNoMemory:
        return admReply(cmd, admNoMemory);
    case ssNoLogSpace:
        return admReply(cmd, admNoLogSpace);
    case ssNoDbSpace:
        return admReply(cmd, admNoDbSpace);
    case ssNoThread:
        return admRefuse(cmd, RC_NOTHREAD, ADM_NO_THREAD);
    case ssVolAmbiguous:
        return admRefuse(cmd, RC_NOTFOUND, ADM_VOLNAME_AMBIGUOUS, std::string(object));
    default:
        return admReply(cmd, admInternal);
    }
}

AdmRc admBitfileReply(const AdmCmdDesc& cmd, BfRc rc)
{
    static constexpr std::pair<BfRc, SsRc> sameAnswers[] = {
        {bfOk, ssOk},
        {bfLockConflict, ssLockConflict},
        {bfNoMemory, ssNoMemory},
        {bfNoLogSpace, ssNoLogSpace},
        {bfNoDbSpace, ssNoDbSpace},
        {bfNoThread, ssNoThread},
    };
    for (const auto& [bitfileRc, storageRc] : sameAnswers)
        if (bitfileRc == rc) return admStorageReply(cmd, storageRc);
    return admStorageReply(cmd, ssInternal);
}
