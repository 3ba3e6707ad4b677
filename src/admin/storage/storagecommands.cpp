#include "admin/storage/storagecommands.h"

#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/output.h"

AdmRc ssReply(const admCmdDesc& cmd, SsRc rc, std::initializer_list<AdmReply> replies, std::string_view object)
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
    default:
        return admReply(cmd, admInternal);
    }
}

namespace
{
struct AccessRow {
    VolumeAccess access;
    const char* name;
    unsigned least;
    Message<> word;
};
constexpr AccessRow accesses[] = {{VolumeAccess::readWrite, "READWRITE", 5, RESP_READWRITE},
                                  {VolumeAccess::readOnly, "READONLY", 5, RESP_READONLY},
                                  {VolumeAccess::unavailable, "UNAVAILABLE", 4, RESP_UNAVAILABLE},
                                  {VolumeAccess::offsite, "OFFSITE", 2, RESP_OFFSITE},
                                  {VolumeAccess::destroyed, "DESTROYED", 3, RESP_DESTROYED}};
} // namespace

AdmValue anAccess(VolumeAccess& to)
{
    return [&to](std::string_view text) {
        for (const AccessRow& row : accesses)
            if (admFits(text, row.name, row.least)) {
                to = row.access;
                return true;
            }
        return false;
    };
}

static const AccessRow* rowOf(VolumeAccess access)
{
    for (const AccessRow& row : accesses)
        if (row.access == access) return &row;
    return nullptr;
}

Cell ssAccessWord(VolumeAccess access)
{
    const AccessRow* const row = rowOf(access);
    return row ? row->word : RESP_UNKNOWN;
}

const char* ssAccessName(VolumeAccess access)
{
    const AccessRow* const row = rowOf(access);
    return row ? row->name : "";
}
