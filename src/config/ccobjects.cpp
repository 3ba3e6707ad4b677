/*
 * Finds the table row for a type of object, and tells through it whether the configuration manager
 * was an object's last changer.
 */
#include "config/ccobjects.h"

static std::span<const CcObjectKind> objectKinds;
void ccSetObjectKinds(std::span<const CcObjectKind> kinds) { objectKinds = kinds; }
// Types count from 1: script, 4, is at index 3, so rows must follow the enum's order.
const CcObjectKind& ccObjectKind(CcType type) { return objectKinds[static_cast<std::size_t>(type) - 1]; }

int ccIsFromManager(tmTxnDesc* txn, CcType type, const std::string& name, bool& isFrom)
{
    std::string changer;
    const int rc = ccObjectKind(type).findChanger(txn, name, changer);
    isFrom = changer == admConfigManager;
    return rc;
}
