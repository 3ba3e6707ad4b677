// The temporary tables into which a table of contents is read, with the same columns as the ones that they stand for.
#include "inventory/im_private.h"

static const Table<ObjectPosition> positions{
    "Object.Position",
    1,
    {&ObjectPosition::id, &ObjectPosition::set, &ObjectPosition::stamp, &ObjectPosition::order1,
     &ObjectPosition::orders2And3, &ObjectPosition::orders4And5, &ObjectPosition::volume, &ObjectPosition::place},
    0,
    false};

ImRc imCreateTocTempTables(ImTocTables& tables)
{
    ImRc result = imOk;
    const auto create = [&result](const auto& like, std::unique_ptr<tbHandle>& table) {
        if (!result) result = imTableRc(HERE, like.createTemporary(table), DIAG_TB_CREATE, like);
    };
    create(backupObjects, tables.backupObjects);
    create(storedObjects, tables.storedObjects);
    create(filespaces, tables.filespaces);
    create(groupMembers, tables.groupMembers);
    create(groupLeaders, tables.groupLeaders);
    create(positions, tables.positions);
    create(nameParts, tables.nameParts);
    create(namePartsById, tables.namePartsById);
    return result;
}

ImRc imInsertTempFs(tbHandle& table, const Filespace& fs)
{
    Filespace known{fs.node, fs.id};
    const int rc = filespaces.fetch(table, known);
    if (rc != tbNotFound) return imTableRc(HERE, rc, DIAG_TB_FETCH, filespaces);
    return imTableRc(HERE, filespaces.insert(table, fs), DIAG_TB_INSERT, filespaces);
}

ImRc imInsertTempObjectPosition(tbHandle& table, const ObjectPosition& position)
{
    const int rc = positions.remove(table, position);
    if (rc && rc != tbNotFound) return imTableRc(HERE, rc, DIAG_TB_DELETE, positions);
    return imTableRc(HERE, positions.insert(table, position), DIAG_TB_INSERT, positions);
}

ImRc imGetObjectPosition(tbHandle& table, std::uint64_t id, ObjectPosition& position)
{
    position.id = id;
    const int rc = positions.fetch(table, position);
    return rc == tbNotFound ? imNotFound : imTableRc(HERE, rc, DIAG_TB_FETCH, positions);
}
