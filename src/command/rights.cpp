#include "command/rights.h"

#include <algorithm>

#include "command/change.h"
#include "messages/server.h"

AdmRc admReadClasses(const AdmCmdDesc& cmd, const std::vector<std::string>& words, unsigned& classes)
{
    classes = 0;
    for (const std::string& word : words) {
        const auto known = std::find_if(std::begin(admClassWords), std::end(admClassWords),
                                        [&](const AdmClassWord& row) { return admFits(word, row.word, row.least); });
        if (known == std::end(admClassWords)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_CLASSES, word);
        classes |= known->value;
    }
    return RC_OK;
}

bool admHolds(const AdminEntry& admin, unsigned classes)
{
    unsigned held = 0;
    if (admin.isSystem) held |= classSystem;
    if (admin.isAnalyst) held |= classAnalyst;
    if (admin.isOperator) held |= classOperator;
    if (!admin.policy.isEmpty()) held |= classPolicy;
    if (!admin.storage.isEmpty()) held |= classStorage;
    if (!admin.nodes.empty()) held |= classNode;
    return (held & classes) != 0;
}
