/*
 * Finds a type's functions at its number less one, and judges an object's origin by who changed it
 * last.
 */
#include "profiles/ccobjects.h"

const CcObjectKind& ccObjectKind(CcType type) { return ccObjectKinds[static_cast<std::size_t>(type) - 1]; }

TbRc ccIsFromManager(TmTxnDesc* txn, CcType type, const std::string& name, bool& isFrom)
{
    std::string changer;
    const TbRc rc = ccObjectKind(type).findChanger(txn, name, changer);
    isFrom = changer == admConfigManager;
    return rc;
}
