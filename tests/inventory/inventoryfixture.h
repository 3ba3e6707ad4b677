// A server's administration and inventory, over a new database with one node.
#pragma once

#include "accounts/accountsfixture.h"
#include "accounts/node.h"
#include "inventory/im_private.h"
#include "inventory/imfs.h"

// Starts the inventory on top of the administration, registers one node and keeps its id for the
// helpers. Those that add or look up filespaces run their work through `done`, which owns the
// transaction, so a test passes just the call it wants to try. Counting rows opens a transaction
// of its own, and policy changes go through `commit` instead.
class Inventory : public Administration
{
protected:
    Inventory()
    {
        EXPECT_EQ(imInit(), 0);
        EXPECT_EQ(commit([](TmTxnDesc* txn) { return admRegisterNode(txn, {"ANN", "secret"}); }), admOk);
        node = admGetNodeId("ANN").value_or(0);
    }
    ~Inventory() override { imHalt(); }
    // The inventory is halted before the administration beneath it restarts. `node` keeps its
    // value, so a test goes on with the same id.
    void restart()
    {
        imHalt();
        Administration::restart();
        EXPECT_EQ(imInit(), 0);
    }

    // Runs `work` in a transaction, which is committed if the answer is 0.
    template <typename Work> static ImRc done(Work work)
    {
        TmTxn txn(HERE);
        const ImRc rc = work(static_cast<TmTxnDesc*>(txn));
        // A nonzero answer leaves before the commit; otherwise the commit's own answer is
        // returned, so imOk means that both succeeded.
        return rc ? rc : imCommit(HERE, txn);
    }
    std::uint32_t add(const std::string& name) const
    {
        Filespace fs{node};
        fs.name = name;
        fs.type = "EXT4";
        EXPECT_EQ(done([&fs](TmTxnDesc* txn) { return imAddFs(txn, fs); }), imOk);
        return fs.id;
    }
    Filespace read(std::uint32_t id) const
    {
        Filespace fs;
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetFsDefinition(txn, node, id, fs); }), imOk);
        return fs;
    }
    std::uint32_t find(const std::string& name) const // returns a filespace's id, or 0
    {
        std::uint32_t id = 0;
        const ImRc rc = done([&](TmTxnDesc* txn) { return imGetFsId(txn, node, name, id); });
        EXPECT_TRUE(rc == imOk || rc == imNoFs) << rc;
        return rc ? 0 : id;
    }
    template <typename Row> static std::size_t count(const Table<Row>& table)
    {
        TmTxn txn(HERE);
        TbRc rc;
        std::size_t rows = 0;
        for ([[maybe_unused]] const Row& row : table.scan(txn, rc)) rows++;
        // The scan reports through `rc`, so a failure shows here and not as a low count.
        EXPECT_EQ(rc, 0);
        return rows;
    }

    // Sets how many days archives of the default class are kept.
    static void keepArchives(std::uint16_t days, bool beginWithEvent, std::optional<std::uint16_t> least = {})
    {
        EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                      CopyGroup group{"STANDARD", pmActiveSet, "STANDARD", CopyType::archive};
                      // Finds the group by the values set above; the update below then names the
                      // three columns to write.
                      EXPECT_EQ(copyGroups.fetch(txn, group), 0);
                      group.archiveDays = days;
                      group.beginsWithEvent = beginWithEvent;
                      group.leastDays = least;
                      EXPECT_EQ(copyGroups.update(txn, group, &CopyGroup::archiveDays, &CopyGroup::beginsWithEvent,
                                                  &CopyGroup::leastDays),
                                0);
                      return admOk;
                  }),
                  admOk);
    }

    std::uint32_t node = 0;
};
