/*
 * Fills the inventory tables with the rows that belong to a stored object, and on request the
 * storage pool with its data. Each function works in one transaction of its own, and a failed step
 * marks the test as failed without stopping it. The ids that store() returns are what storeData()
 * takes.
 */
#include "support/objects.h"

#include <gtest/gtest.h>

#include "bitfile/bfquery.h"
#include "db/tm.h"
#include "inventory/imfs.h"
#include "inventory/imids.h"
#include "inventory/imlongname.h"

std::uint32_t addHome(std::uint32_t node)
{
    Filespace home{.node = node, .name = "/home", .type = "EXT4"};
    TmTxn txn(HERE);
    EXPECT_EQ(imAddFs(txn, home), imOk);
    EXPECT_EQ(txn.end(), tmOk);
    return home.id;
}

// The shared part for backup and archive objects. The id is assigned first, because the rows carry
// it. An insertion date that the test has set is kept; otherwise it is today.
template <typename Row>
static std::uint64_t store(const Table<Row>& table, Row& object, ImCopy copy, std::uint64_t bytes,
                           const std::optional<Date>& expires)
{
    TmTxn txn(HERE);
    EXPECT_EQ(imAssignObjId(object.id), imOk);
    if (object.inserted.isNone()) object.inserted = localDate();
    EXPECT_EQ(imInsertLongName(txn, object.node, object.fs, object.high, object.low), imOk);
    EXPECT_EQ(table.insert(txn, object), 0);
    EXPECT_EQ(storedObjects.insert(txn, {object.id, copy, object.node, object.fs, object.type, object.high, object.low,
                                         object.copyGroup, bytes, std::uint16_t{0xFFFF}}),
              0);
    const ExpiringObject entry{
        object.node, object.fs,      copy, object.copyGroup, object.managementClass, expires.value_or(noDate),
        object.id,   std::uint8_t{1}};
    // Without a date there is no expiring row, and the 0 lets the check pass.
    EXPECT_EQ(expires ? expiringObjects.insert(txn, entry) : 0, 0);
    EXPECT_EQ(txn.end(), tmOk);
    return object.id;
}

std::uint64_t store(BackupObject object, std::uint64_t bytes)
{
    // An inactive version needs a date from which its expiration counts; today serves if the test
    // gave none. An active one without a date gets no expiring row.
    if (object.state == ImState::inactive && !object.deactivated) object.deactivated = localDate();
    return store(backupObjects, object, ImCopy::backup, bytes, object.deactivated);
}

std::uint64_t store(ArchiveObject object, std::uint64_t bytes)
{
    std::optional<Date> begin;
    // An archive object with a null retention gets no expiring row.
    if (!object.retention.isNull()) begin = object.retention.date();
    return store(archiveObjects, object, ImCopy::archive, bytes, begin);
}

// These objects have a row for their external id instead of a long name, and never an expiring
// one. The external id also takes the place of the high-level name in the stored object. The
// insertion date is always today.
std::uint64_t store(SpaceManagedObject object, std::uint64_t bytes)
{
    TmTxn txn(HERE);
    EXPECT_EQ(imAssignObjId(object.id), imOk);
    object.inserted = localDate();
    EXPECT_EQ(spaceManagedObjects.insert(txn, object), 0);
    EXPECT_EQ(externalIds.insert(txn, {object.externalId, object.node, object.fs}), 0);
    EXPECT_EQ(storedObjects.insert(txn, {object.id, ImCopy::spaceManaged, object.node, object.fs, ImObject::file,
                                         object.externalId, object.name, 0, bytes, std::uint16_t{0xFFFF}}),
              0);
    EXPECT_EQ(txn.end(), tmOk);
    return object.id;
}

void storeData(const std::vector<std::uint64_t>& ids, std::uint64_t bytes)
{
    BfSession session;
    TmTxn txn(HERE);
    for (const std::uint64_t id : ids) {
        // The stored row tells the node, copy type and filespace that bfCreate() needs.
        StoredObject object;
        EXPECT_EQ(imGetObject(txn, id, object), imOk);
        std::uint64_t left = bytes;
        // Only the amount counts: the buffer keeps what it holds. For 10000 bytes and buffers of
        // 4096, the calls give 4096, 4096, 1808 and then 0.
        const BfSource source = [&left](std::span<std::byte> buffer, std::size_t& received) {
            received = std::min<std::uint64_t>(buffer.size(), left);
            left -= received;
            return 0;
        };
        const std::uint32_t group = imGroupOf(object.copy, object.fs);
        EXPECT_EQ(bfCreate(session, txn, {id, bytes, object.node, group, "BACKUPPOOL"}, source), bfOk);
    }
    EXPECT_EQ(txn.end(), tmOk);
}
