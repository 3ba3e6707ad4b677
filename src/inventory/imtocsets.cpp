/*
 * Connects object sets with their tables of contents, and lets a transaction read loaded tables in
 * place of the stored ones. A set leads an attribute group with its table of contents as member,
 * so the link can be followed both ways; the set's archive row also has a mark for it. For
 * reading, imCreateShownTables must come first, since imAddShownFs and imShowTables use the
 * handles that it fills.
 */
#include "inventory/imtocsets.h"

#include "db/tbshow.h"
#include "inventory/im_private.h"
#include "inventory/imdescription.h"

ImRc imGetSetContents(TmTxnDesc* txn, std::uint32_t node, std::uint64_t set, std::uint64_t& contents)
{
    TbRc rc;
    // The group can have members of other types, so the scan goes on to the first table of
    // contents. `contents` is unchanged if there is none.
    for (const MixedGroupMember& row : mixedGroupMembers.scan(txn, rc, node, imObjectSetFs, set, ImGroup::attribute)) {
        if (row.memberType != ImObject::tableOfContents) continue;
        contents = row.member;
        return imOk;
    }
    return rc ? imTableRc(HERE, rc) : imNotFound;
}

ImRc imGetDescribedSet(TmTxnDesc* txn, std::uint32_t node, std::uint64_t contents, std::uint64_t& set)
{
    MixedGroupLeader row;
    const TbRc rc = mixedGroupLeaders.first(txn, row, node, imObjectSetFs, contents, ImGroup::attribute);
    // Assigned even if the lookup fails, so `set` has a meaning only with imOk.
    set = row.leader;
    return imTableRc(HERE, rc, imNotFound);
}

ImRc imSetHasContents(TmTxnDesc* txn, std::uint64_t set, bool has)
{
    ArchiveObject row;
    if (const ImRc rc = imGetArchiveRow(txn, set, row)) return rc;
    const ArchiveObject before = row;
    row.attribute = has ? std::optional<std::uint8_t>(1) : std::nullopt;
    // Without a change, neither the row nor the description's counts are touched, so repeated
    // calls do no harm to them.
    if (row.attribute == before.attribute) return imOk;
    if (const TbRc rc = archiveObjects.update(txn, row, &ArchiveObject::attribute)) return imTableRc(HERE, rc);
    return imMoveDescribed(txn, before, row, row.inserted); // corrects the counts of the set's description
}

ImRc imForgetContents(TmTxnDesc* txn, std::uint32_t node, std::uint64_t contents)
{
    std::uint64_t set;
    if (imLockNodeOrFs(txn, node, 0, true, LockMode::exclusiveIntentExclusive) != imOk) return imLockConflict;
    ImRc rc = imGetDescribedSet(txn, node, contents, set);
    if (!rc) rc = imSetHasContents(txn, set, false);
    // imNotFound from either step means that there is no mark to clear, which is success here.
    return rc == imNotFound ? imOk : rc;
}

ImRc imCreateShownTables(ImShownTables& tables)
{
    if (const ImRc rc = imCreateTocTempTables(tables)) return rc;
    if (const TbRc rc = longTexts.createTemporary(tables.longTexts)) return imTableRc(HERE, rc);
    return imTableRc(HERE, filespaceNames.createTemporary(tables.filespaceNames));
}

ImRc imAddShownFs(ImShownTables& tables, const Filespace& fs)
{
    if (const ImRc rc = imInsertTempFs(*tables.filespaces, fs)) return rc;
    // The same filespace is stored a second time under its name, so that queries find the id from
    // the name as well.
    return imTableRc(HERE, filespaceNames.insert(*tables.filespaceNames, {fs.node, fs.name, fs.id}));
}

ImRc imShowTables(TmTxnDesc* txn, const ImShownTables& tables)
{
    ImRc result = imOk;
    const auto show = [&](const auto& like, const std::unique_ptr<TbHandle>& table) {
        // The name is that of the stored table, so existing queries of `txn` read the temporary
        // one unchanged. After a failure the rest is skipped.
        if (!result) result = imTableRc(HERE, tbShowInstead(txn, like.name, *table).of(DIAG_TB_OPEN, like.name));
    };
    show(backupObjects, tables.backupObjects);
    show(storedObjects, tables.storedObjects);
    show(filespaces, tables.filespaces);
    show(filespaceNames, tables.filespaceNames);
    show(groupMembers, tables.groupMembers);
    show(groupLeaders, tables.groupLeaders);
    show(nameParts, tables.nameParts);
    show(namePartsById, tables.namePartsById);
    show(longTexts, tables.longTexts);
    return result;
}
