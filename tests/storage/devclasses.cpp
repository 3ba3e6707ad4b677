// The device classes in memory are changed only by committed transactions.
#include "storage/ssclass.h"
#include "support/server.h"

#include <gtest/gtest.h>

// Runs each definition, update and deletion of the class FILES twice, first in a transaction that
// is aborted, then in one that commits. The helper compares the class pointer from before the work
// with those found before and after the transaction's end. The pairs depend on their order, since
// a commit leaves the class with which the next pair begins.
static void change(const std::function<SsRc(TmTxnDesc*)>& work, bool lasts = true)
{
    TmTxn txn(HERE);
    const DevClassPointer before = pvrFindDevClass("FILES");
    EXPECT_EQ(work(txn), ssOk);
    EXPECT_EQ(pvrFindDevClass("FILES"), before);
    if (lasts)
        EXPECT_EQ(txn.end(), tmOk);
    else
        txn.abort();
    EXPECT_EQ(pvrFindDevClass("FILES") == before, !lasts);
}

static ClassChanges limitedTo(std::uint32_t mounts)
{
    ClassChanges changes;
    changes.set(&DeviceClass::mountLimit, ssClassNumber(mounts));
    return changes;
}

TEST(DeviceClasses, ChangeInMemoryOnceTheirChangeLasts)
{
    const TestServer server;
    change([](TmTxnDesc* txn) { return ssDefineClass(txn, "ANN", "FILES", limitedTo(20)); }, false);
    change([](TmTxnDesc* txn) { return ssDefineClass(txn, "ANN", "FILES", limitedTo(20)); });
    const DevClassPointer taken = pvrFindDevClass("FILES");
    ASSERT_TRUE(taken);
    change([](TmTxnDesc* txn) { return ssUpdateClass(txn, "ANN", "FILES", limitedTo(7)); }, false);
    change([](TmTxnDesc* txn) { return ssUpdateClass(txn, "ANN", "FILES", limitedTo(7)); });
    EXPECT_EQ(pvrFindDevClass(taken->id)->mountLimit, 7u);
    // Whoever took the class before the update still sees the old limit, as the commit puts
    // another object in its place instead of altering this one.
    EXPECT_EQ(taken->mountLimit, 20u);
    change([](TmTxnDesc* txn) { return ssDeleteClass(txn, "FILES"); }, false);
    change([](TmTxnDesc* txn) { return ssDeleteClass(txn, "FILES"); });
    EXPECT_FALSE(pvrFindDevClass("FILES"));
}
