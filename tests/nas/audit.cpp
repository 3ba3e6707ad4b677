// The audit deletes paths without an existing source or destination, and invalid data movers.
#include "nas/naaudit.h"

#include "accounts/accountsfixture.h"
#include "device/mms/mmstables.h"
#include "nas/nacatalogue.h"

// Fills the tables of libraries, drives, data movers and paths and checks what the audit finds in
// them. change() commits rows, audit() then counts faults with or without repair, and count()
// shows what is left. Sound rows come first and must survive; the faulty ones are added to them,
// so the order of the steps matters.
class PathAuditTest : public Administration
{
protected:
    // Commits only if `work` returns 0.
    template <typename Work> void change(Work work)
    {
        TmTxn txn(HERE);
        ASSERT_EQ(work(static_cast<TmTxnDesc*>(txn)), 0);
        ASSERT_EQ(txn.end(), 0);
    }
    // Gives the number of faults, or -1 if the audit itself failed, so a failed audit can't pass
    // for one without faults.
    static int audit(bool fix)
    {
        AuditControl control{.name = "AUDIT", .fix = fix};
        return naAudit(control) ? -1 : control.faults;
    }
    template <typename Row> static std::size_t count(const Table<Row>& table)
    {
        TmTxn txn(HERE);
        TbRc rc;
        std::size_t rows = 0;
        for ([[maybe_unused]] const Row& row : table.scan(txn, rc)) rows++;
        return rows;
    }
    static NaPath path(const char* source, PathSource type, const char* destination, PathDestination toType)
    {
        NaPath one;
        one.source = source;
        one.sourceType = type;
        one.destination = destination;
        one.destinationType = toType;
        return one;
    }
};

TEST_F(PathAuditTest, WhatLeadsNowhereGoes)
{
    const char* const self = "$$LOCALSERVER$$";
    change([&](TmTxnDesc* txn) {
        // Each insert runs only if those before it succeeded, so the first error is returned.
        TbRc rc = libraries.insert(txn, {.name = "SHELF"});
        if (!rc) rc = drives.insert(txn, {.library = "SHELF", .name = "ONE"});
        if (!rc) rc = dataMovers.insert(txn, {.name = "FILER", .format = MoverFormat::ndmpDump});
        if (!rc) rc = naPaths.insert(txn, path(self, PathSource::server, "SHELF", PathDestination::library));
        // A drive is named as library:drive.
        if (!rc) rc = naPaths.insert(txn, path(self, PathSource::server, "SHELF:ONE", PathDestination::drive));
        if (!rc) rc = naPaths.insert(txn, path("FILER", PathSource::dataMover, "SHELF:ONE", PathDestination::drive));
        return rc;
    });
    EXPECT_EQ(audit(false), 0);
    change([&](TmTxnDesc* txn) {
        TbRc rc = dataMovers.insert(txn, {.name = "NONE", .format = MoverFormat::native});
        if (!rc) rc = dataMovers.insert(txn, {.name = "OTHER", .type = 2});
        if (!rc) rc = naPaths.insert(txn, path("GONE", PathSource::server, "SHELF", PathDestination::library));
        if (!rc) rc = naPaths.insert(txn, path("GONE", PathSource::dataMover, "SHELF", PathDestination::library));
        if (!rc) rc = naPaths.insert(txn, path(self, PathSource::server, "SHELF:TWO", PathDestination::drive));
        if (!rc) rc = naPaths.insert(txn, path(self, PathSource::server, "DESK", PathDestination::library));
        if (!rc) rc = naPaths.insert(txn, path(self, PathSource::server, "SHELF", static_cast<PathDestination>(4)));
        return rc;
    });
    // Two data movers and five paths are faulty. This audit repairs nothing, so the next one finds
    // the same rows.
    EXPECT_EQ(audit(false), 7);
    EXPECT_EQ(audit(true), 0);
    // Shows that the repair was committed.
    EXPECT_EQ(audit(false), 0);
    EXPECT_EQ(count(naPaths), 3u);
    EXPECT_EQ(count(dataMovers), 1u);
}
