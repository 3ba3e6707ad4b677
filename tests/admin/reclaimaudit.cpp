// AUDIT RECLAIM, and the commands for the files that it lists.
#include <filesystem>

#include "accounts/accounts.h"
#include "accounts/admin.h"
#include "accounts/node.h"
#include "accounts/tables.h"
#include "bitfile/bfreclaim.h"
#include "bitfile/bftables.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
using Rows = std::vector<std::vector<std::string>>;

class ReclaimAudits : public testing::Test
{
protected:
    ReclaimAudits()
    {
        server.add(AdminRegistration{.name = "JOE", .password = "joes"});
        server.add(NodeRegistration{.name = "ANN", .password = "secret"});
        TmTxn txn(HERE);
        Administrator one;
        EXPECT_EQ(admLockAdmin(txn, "JOE", one), admOk);
        EXPECT_EQ(systemAdmins.insert(txn, {one.id, localDate(), "test"}), 0);
        EXPECT_EQ(txn.end(), tmOk);
        joe = std::make_unique<AdminClient>(server.connect(), asAdmin("JOE"), "joes");
        node = admGetNodeId("ANN").value_or(0);
        fs = addHome(node);
        const std::string directory = server.folder / "volumes";
        std::filesystem::create_directory(directory);
        run("DEFINE VOLUME BACKUPPOOL one FORMATSIZE=30 WAIT=YES");
        run("DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=" + directory);
    }
    AdminReply run(const std::string& command, int rc = RC_OK)
    {
        const AdminReply reply = joe->run(command);
        EXPECT_EQ(reply.rc, rc) << command << "\n" << reply.text;
        return reply;
    }
    void process(const std::string& command) // and waits for its end
    {
        run(command);
        while (joe->run("QUERY PROCESS").rc != RC_NOTFOUND) continue;
    }
    Rows suspects() { return joe->run("SELECT LL_NAME, CATEGORY, AUDIT_STATE, ENTRYTYPE FROM RECLAIM_ANALYSIS").rows; }
    std::vector<std::uint64_t> backUp(const std::vector<std::string>& names, std::uint64_t bytes) // into one aggregate
    {
        std::vector<std::uint64_t> ids;
        for (const std::string& name : names)
            ids.push_back(store(BackupObject{node, fs, ImState::active, ImObject::file, "/", name, 1}, bytes));
        storeData(ids, bytes);
        return ids;
    }
    template <typename Row, typename Field>
    static void falsify(const Table<Row>& table, Row row, Field Row::*field, Field value)
    {
        TmTxn txn(HERE);
        EXPECT_EQ(table.fetch(txn, row), 0);
        row.*field = value;
        EXPECT_EQ(table.update(txn, row, field), 0);
        EXPECT_EQ(txn.end(), tmOk);
    }

    TestServer server;
    std::unique_ptr<AdminClient> joe;
    std::uint32_t node = 0, fs = 0;
};
} // namespace

TEST_F(ReclaimAudits, ListsFilesOfAggregatesWithAnotherSizeAndNoOthers)
{
    const auto sound = backUp({"a", "b"}, 1000), bad = backUp({"c", "d", "e"}, 1000);
    run("DELETE OBJECT " + std::to_string(sound[0])); // the aggregate keeps its size
    falsify(aggregates, {bad[0]}, &Aggregate::size, std::uint64_t{5000});
    process("AUDIT RECLAIM FORCEREANALYSIS=RESET");
    const std::string active = "Backup(Active)";
    EXPECT_EQ(suspects(), (Rows{{"c", "DEFINITE", "Identified", active},
                                {"d", "DEFINITE", "Identified", active},
                                {"e", "DEFINITE", "Identified", active}}));

    run("REMOVE RECLAIM 0." + std::to_string(bad[0]));
    process("DELETE RECLAIM BOB");
    process("DELETE RECLAIM ANN FILESPACE=/other");
    process("DELETE RECLAIM ANN FILETYPE=INACTIVE");
    EXPECT_EQ(suspects().size(), 2u);
    falsify(aggregates, {bad[0]}, &Aggregate::size, std::uint64_t{3000}); // the right size again
    process("DELETE RECLAIM A* FILESPACE=/h*");
    EXPECT_TRUE(suspects().empty());
    EXPECT_EQ(run("SELECT LL_NAME FROM BACKUPS").rows, (Rows{{"b"}, {"c"}}));
    process("CLEANUP RECLAIM");
    run("AUDIT RECLAIM", RC_ERROR);
}

TEST_F(ReclaimAudits, KeepsReclamationFromVolumesThatItWouldOnlyCopy)
{
    const std::string reclaim = "RECLAIM STGPOOL SERIAL THRESHOLD=10 WAIT=YES";
    run("DEFINE DEVCLASS SMALL DEVTYPE=FILE MAXCAPACITY=2M DIRECTORY=" + std::string(server.folder / "volumes"));
    run("DEFINE STGPOOL SERIAL SMALL MAXSCRATCH=9 RECLAIM=100");
    run("UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=SERIAL");
    const auto ids = backUp({"a", "b"}, 900'000);
    run("MIGRATE STGPOOL BACKUPPOOL LOWMIG=0 WAIT=YES");
    run("DELETE OBJECT " + std::to_string(ids[0]));
    process("AUDIT RECLAIM FORCEREANALYSIS=RESET");
    EXPECT_NE(run(reclaim, RC_NOTFOUND).text.find("Reconstruction of aggregates is disabled"), std::string::npos);
    process("CLEANUP RECLAIM");
    run(reclaim);
}

// Once files are restored from a copy, DELETE RECLAIM STATE=MARKEDDAMAGED only takes them off the list.
TEST_F(ReclaimAudits, MarksWhatCanBeRestoredFromACopy)
{
    const auto ids = backUp({"a", "b"}, 1000);
    run("DEFINE STGPOOL COPIES FILES POOLTYPE=COPY MAXSCRATCH=9");
    run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES");
    TmTxn txn(HERE);
    DiskBitfile row;
    ASSERT_EQ(diskBitfiles.first(txn, row, ids[0]), 0);
    txn.abort();
    const std::uint64_t size = row.size;
    falsify(diskBitfiles, row, &DiskBitfile::size, std::uint64_t{1});
    process("AUDIT RECLAIM FORCEREANALYSIS=RESET EXAMINECOPIES=YES MODE=ABBREV");
    EXPECT_EQ(suspects(), (Rows{{"a", "DEFINITE", "Marked Damaged", "Backup(Active)"},
                                {"b", "DEFINITE", "Marked Damaged", "Backup(Active)"}}));
    falsify(diskBitfiles, row, &DiskBitfile::size, size);
    run("RESTORE STGPOOL BACKUPPOOL WAIT=YES");
    process("DELETE RECLAIM ANN STATE=MARKEDDAMAGED");
    EXPECT_TRUE(suspects().empty());
    EXPECT_EQ(run("SELECT LL_NAME FROM BACKUPS").rows.size(), 2u);
}

// Only a rebuilt aggregate can lack its last bytes. After the audit no aggregate is rebuilt until CLEANUP RECLAIM.
TEST_F(ReclaimAudits, DoubtsTheEndOfAggregatesThatWereBuiltAnew)
{
    const auto ids = backUp({"a", "b", "c", "d", "e"}, 100'000);
    const auto volume = [this] {
        return run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='TAPES'").rows.back().at(0);
    };
    run("DEFINE STGPOOL TAPES FILES MAXSCRATCH=9");
    run("MOVE DATA one STGPOOL=TAPES WAIT=YES");
    run("DELETE OBJECT " + std::to_string(ids[0]));
    run("MOVE DATA " + volume() + " WAIT=YES");
    {
        TmTxn txn(HERE);
        ReclaimAuditState state;
        state.lastSuspicious = UINT64_MAX;
        ASSERT_EQ(reclaimAuditStates.insert(txn, state), 0);
        ASSERT_EQ(txn.end(), tmOk);
    }
    process("AUDIT RECLAIM FORCEREANALYSIS=RESET");
    EXPECT_TRUE(suspects().empty());
    process("AUDIT RECLAIM FORCEREANALYSIS=YES LASTONLY=NO");
    const Rows doubtful = suspects(); // the files that end in the last 256 KB
    ASSERT_EQ(doubtful.size(), 3u);
    EXPECT_EQ(doubtful[0], (std::vector<std::string>{"c", "POSSIBLE", "Identified", "Backup(Active)"}));

    const auto aggregateSize = [&] {
        TmTxn txn(HERE);
        AggregatedFile place;
        EXPECT_EQ(aggregatedFiles.first(txn, place, ids[1]), 0);
        Aggregate aggregate{place.aggregate};
        EXPECT_EQ(aggregates.fetch(txn, aggregate), 0);
        return aggregate.size;
    };
    EXPECT_EQ(aggregateSize(), 400'000u);
    run("DELETE OBJECT " + std::to_string(ids[4]));
    run("MOVE DATA " + volume() + " WAIT=YES");
    EXPECT_EQ(aggregateSize(), 400'000u);
    process("CLEANUP RECLAIM");
    run("MOVE DATA " + volume() + " WAIT=YES");
    EXPECT_EQ(aggregateSize(), 300'000u);
}
