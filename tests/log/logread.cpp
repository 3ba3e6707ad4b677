// Reads of single records and scans, from memory and from the volume.
#include <thread>

#include "log/logrecords.h"

// Checks what single reads and scans return, from memory, from the volume, and after damage or a
// loss of power. The tests write numbered records through LogRecords and compare them with bodies
// computed anew. A restart between writing and reading makes the log fetch its pages from the
// volume. damage() changes the volume's file directly, so it is called after such a restart and
// before the page is read.
struct LogRead : LogRecords {
    static bool isReadable(LogLsn lsn)
    {
        LogRecord record;
        return logReadRecord(lsn, record) == 0;
    }
    // Returns the first record that begins at `lsn` or later, or 0 if there is none before the
    // head.
    static LogLsn firstFrom(LogLsn lsn)
    {
        LogScan scan(lsn, logGetHeadLsn());
        LogRecord record;
        return scan.next(record) ? record.lsn : 0;
    }
    void damage(const std::string& volume, LogLsn lsn) const
    {
        File file;
        ASSERT_EQ(file.open(folder / volume, fileRead | fileWrite), 0);
        const std::string bytes(200, 'x');
        // The file begins with the volume's own area, and the segment may lie in any slot, so the
        // place is looked up in the running log.
        const std::uint64_t page = lvmAreaPages + logVolumePage(logFindSegment(lsn), lsn);
        // The 200 bytes from 1000 on cover the marker at 1016 and run into the next sector.
        ASSERT_EQ(file.writeAt(page * lvmPageSize + 1000, std::as_bytes(std::span(bytes))), 0);
    }
};

TEST_F(LogRead, findsEveryRecordInMemoryAndOnTheVolume)
{
    begin(8);
    writeSegments(4);
    expectAll();
    for (std::size_t i = lsns.size(); i-- > 0;) expectRead(i);
    // The loop above reads backwards, as a rollback does. Four segments have 1024 pages, and fewer
    // than 128 random reads must do for them.
    EXPECT_LT(LOGV->randomReads, 4 * logSegmentPages / 8) << "a rollback needs fewer reads than pages";
    restart();
    expectAll();
    for (std::size_t i = 0; i < lsns.size(); i += 7) expectRead(i);
}

TEST_F(LogRead, readsNothingWhereNoRecordBegins)
{
    begin(4);
    write(100);
    EXPECT_FALSE(isReadable(logGetHeadLsn()));
    EXPECT_FALSE(isReadable(logGetTruncLsn() - 1));
    EXPECT_FALSE(isReadable(lsns[50] + 1));
    // The last byte of a page lies behind the room for records, and the page's own LSN is that of
    // its header. No record can begin at either.
    EXPECT_FALSE(isReadable(logPageLsn(lsns[50]) + 4095));
    EXPECT_FALSE(isReadable(logPageLsn(lsns[50])));
}

TEST_F(LogRead, scansBeginAndEndAnywhere)
{
    begin(4);
    write(500);
    for (std::size_t i = 30; i < 80; i++) {
        EXPECT_EQ(firstFrom(lsns[i] + 1), lsns[i + 1]);
        // A scan's end limits where records begin, not where they end: one byte is enough to get
        // the whole record. With equal bounds the scan is empty.
        LogScan whole(lsns[i], lsns[i] + 1), none(lsns[i], lsns[i]);
        LogRecord record;
        ASSERT_TRUE(whole.next(record));
        EXPECT_TRUE(record.body == body(i)) << "it goes on behind the scan's end";
        EXPECT_FALSE(whole.next(record));
        EXPECT_FALSE(none.next(record));
    }
    EXPECT_EQ(firstFrom(logGetHeadLsn()), 0u);
}

// The last page of the log has only one byte of the last record.
TEST_F(LogRead, scansReachTheLastByte)
{
    begin(4);
    // Header and body take 4009 bytes, one more than a page has room for. The head is then one
    // byte behind the header of the next page.
    const LogLsn lsn = logWriteRecord(logTm, logTestBody(logPageRoom - LogRecordHeader::size + 1, 1));
    ASSERT_EQ(logGetHeadLsn(), logPageLsn(lsn) + lvmPageSize + logPageHeader + 1);
    EXPECT_EQ(firstFrom(lsn), lsn);
}

TEST_F(LogRead, dropsWhatAPowerFailureCutOff)
{
    format(4);
    ringPages = 32; // so small that full pages are soon written
    filesKeepUnsynced(folder / "journal");
    ASSERT_EQ(start(), 0);
    write(10);
    logForce(lsns.back());
    // This record is neither forced nor added to `lsns`. So expectAll() later demands that a scan
    // passes over its remains without returning it.
    const LogLsn cut = logWriteRecord(logTm, logTestBody(logMaxRecord, 1));
    const auto isBegun = [=] {
        const Locked lock(LOGV->mutex);
        // Past `cut`, at least the record's beginning has been written. The mutex is released
        // between two looks, so that the writing can go on.
        return LOGV->writtenLsn > cut;
    };
    while (!isBegun()) std::this_thread::yield(); // the end of the record is only in memory
    filesCutPower();
    stop();
    filesLoseUnsynced(folder / "journal");

    for (int i = 0; i < 2; i++) { // the second time, records follow the cut one
        ASSERT_EQ(start(), 0);
        // The head is not set back to the cut record: its LSN is not used again.
        EXPECT_GT(logGetHeadLsn(), cut);
        EXPECT_FALSE(isReadable(cut));
        expectAll();
        write(10);
        expectAll();
        stop();
    }
    ASSERT_EQ(start(), 0);
}

TEST_F(LogRead, takesTheGoodCopyOfADamagedPage)
{
    format(4);
    ASSERT_EQ(lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal), lvmOk);
    // Adding the copy needs the volumes but not a running log. The new copy counts as synced
    // though it is empty, so the log is formatted again to give both the same content.
    addLogCopy("mirror");
    ASSERT_EQ(logFormat(), 0);
    lvmEnd();
    ASSERT_EQ(start(), 0);
    writeSegments(1);
    restart();
    damage("log", lsns[200]);
    // The two records must lie in different pages, or no good copy of the page would be left.
    damage("mirror", lsns[900]);
    expectRead(200);
    expectRead(900);
    // Damaged again, so that the scan also meets bad copies on the volumes, whatever the single
    // reads did with them.
    damage("log", lsns[200]);
    damage("mirror", lsns[900]);
    expectAll();
}

TEST_F(LogRead, neverReturnsADamagedRecord)
{
    begin(4);
    writeSegments(1);
    restart();
    damage("log", lsns[200]);
    EXPECT_FALSE(isReadable(lsns[200]));
    EXPECT_TRUE(isReadable(lsns[900]));
    testing::internal::CaptureStderr();
    // A scan that meets the damage throws. If it just returned false, the hole would look like the
    // end of the log.
    EXPECT_THROW(expectAll(), LogLost);
    EXPECT_NE(testing::internal::GetCapturedStderr().find("KVQ0315S"), std::string::npos);
}

TEST_F(LogRead, isShownToServicePeople)
{
    begin(4);
    write(100);
    logOnShow(logDb, [](const LogRecord& record) { return "a change of " + std::to_string(record.body.size()); });
    const auto shown = [](void (*show)(OutStreamDesc*, std::string_view), LogLsn lsn) {
        testing::internal::CaptureStdout();
        show(nullptr, logLsnToString(lsn));
        return testing::internal::GetCapturedStdout();
    };
    // Record 50 has 50 * 31 % 400 = 350 bytes. As an even one it belongs to logDb, whose function
    // adds the second line.
    EXPECT_NE(shown(logShowRecord, lsns[50]).find("Owner=DB, Length=350\na change of 350"), std::string::npos);
    EXPECT_NE(shown(logShowRecord, logGetHeadLsn()).find("is not less than the headLsn"), std::string::npos);
    const std::string page = shown(logShowPage, lsns[50]);
    // Checked both ways: records that begin in the page are shown, and those that begin elsewhere
    // are not.
    for (std::size_t i = 0; i < lsns.size(); i++)
        EXPECT_EQ(page.find("Lsn=" + logLsnToString(lsns[i]) + ", Owner") != page.npos,
                  logPageLsn(lsns[i]) == logPageLsn(lsns[50]))
            << i;

    restart();
    // The restart has emptied the cache, so this read brings in the page that is looked for below.
    EXPECT_TRUE(isReadable(lsns[0]));
    testing::internal::CaptureStdout();
    logShowReadCache(nullptr);
    const std::string cached = testing::internal::GetCapturedStdout();
    EXPECT_NE(cached.find("Page Lsn " + logLsnToString(logPageLsn(lsns[0]))), cached.npos) << cached;
}
