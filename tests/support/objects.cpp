#include "support/objects.h"

#include <gtest/gtest.h>

#include "db/tm.h"
#include "inventory/imids.h"
#include "inventory/imlongname.h"

template <typename Row>
static std::uint64_t store(const Table<Row>& table, Row& object, ImCopy copy, std::uint64_t bytes,
                           const std::optional<Date>& expires)
{
    tmTxn txn(HERE);
    EXPECT_EQ(imAssignObjId(object.id), imOk);
    if (object.inserted.isNone()) object.inserted = LocalDate();
    EXPECT_EQ(ImInsertLongName(txn, object.node, object.fs, object.high, object.low), imOk);
    EXPECT_EQ(table.insert(txn, object), 0);
    EXPECT_EQ(storedObjects.insert(txn, {object.id, copy, object.node, object.fs, object.type, object.high, object.low,
                                         object.copyGroup, bytes, std::uint16_t{1}}),
              0);
    const ExpiringObject entry{
        object.node, object.fs,      copy, object.copyGroup, object.managementClass, expires.value_or(noDate),
        object.id,   std::uint8_t{1}};
    EXPECT_EQ(expires ? expiringObjects.insert(txn, entry) : 0, 0);
    EXPECT_EQ(txn.end(), tmOk);
    return object.id;
}

std::uint64_t store(BackupObject object, std::uint64_t bytes)
{
    if (object.state == ImState::inactive && !object.deactivated) object.deactivated = LocalDate();
    return store(backupObjects, object, ImCopy::backup, bytes, object.deactivated);
}

std::uint64_t store(ArchiveObject object, std::uint64_t bytes)
{
    std::optional<Date> begin;
    if (!object.retention.isNull()) begin = object.retention.date();
    return store(archiveObjects, object, ImCopy::archive, bytes, begin);
}
