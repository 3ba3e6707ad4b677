// A log with records whose content can be checked.
#pragma once

#include "log/logfixture.h"

// Writes records whose bodies follow from their numbers, so that tests can check content without
// keeping it. write() puts the LSN of record n at lsns[n]; expectAll() and expectRead() compute
// body(n) again and compare. Records logged in another way are missing in `lsns`, and a scan that
// meets one fails. begin() or another start of the log must come first.
struct LogRecords : LogTest {
    void begin(std::uint32_t segments) const
    {
        format(segments);
        ASSERT_EQ(start(), 0);
    }
    void restart() const
    {
        stop();
        ASSERT_EQ(start(), 0);
    }

    // Adds an empty copy of the log, which counts as complete.
    void addLogCopy(const std::string& name) const
    {
        const std::string path = makeVolume(name, LVMV->volumes[lvLog]->allocatedPartitions * 4 + 1);
        const Locked lock(LVMV->mutex);
        const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
        LvmCopySet& set = *LVMV->copySets[static_cast<std::size_t>(LVMV->volumes[lvLog]->partitions[0].copySet)];
        LvmDisk* disk = nullptr;
        ASSERT_EQ(lvmAddDisk(path, disk), lvmOk);
        // The disk joins the copies of the log's first partition and takes the first free place,
        // marked -1, in their set. The set must still have one.
        disk->copyIndex = set.copyIndex;
        disk->volume = lvLog;
        disk->state = LvmCopyState::synced;
        *std::find(set.disks.begin(), set.disks.end(), -1) = disk->diskIndex;
        ASSERT_EQ(lvmInitVolumeArea(*disk), lvmOk);
        ASSERT_EQ(lvmCheckpoint(LvmCkpt::disksAndCopies), lvmOk);
        ASSERT_EQ(lvmWriteDefFile(), lvmOk);
    }

    // Mostly small bodies; some run over many pages.
    static std::vector<std::byte> body(std::size_t number)
    {
        // Record 50 gets 50 * 31 % 400 = 350 bytes. Numbers that 37 divides may get up to
        // logMaxRecord bytes, but record 0 is empty.
        return logTestBody(number % 37 == 0 ? number * 7919 % (logMaxRecord + 1) : number * 31 % 400, number);
    }
    void write(std::size_t count)
    {
        // The owner follows from the place in this call, not from the record's number: write(1)
        // logs for logDb each time.
        for (std::size_t i = 0; i < count; i++)
            lsns.push_back(logWriteRecord(i % 2 ? logTm : logDb, body(lsns.size())));
    }
    // Writes until the head has entered the segment `count` further on. The last one is thus only
    // begun.
    void writeSegments(std::uint64_t count)
    {
        const std::uint64_t until = logSegmentOf(logGetHeadLsn()) + count;
        while (logSegmentOf(logGetHeadLsn()) < until) write(1);
    }

    void expectAll(std::size_t first = 0) const
    {
        // `first` must be the number of a record that has not been truncated. The scan must then
        // return each later record in order, and nothing behind the last.
        LogScan scan(lsns.at(first), logGetHeadLsn());
        LogRecord record;
        for (std::size_t i = first; i < lsns.size(); i++) {
            ASSERT_TRUE(scan.next(record)) << i;
            ASSERT_EQ(record.lsn, lsns[i]) << i;
            ASSERT_TRUE(record.body == body(i)) << i;
        }
        EXPECT_FALSE(scan.next(record));
    }
    void expectRead(std::size_t number) const
    {
        LogRecord record;
        ASSERT_EQ(logReadRecord(lsns.at(number), record), 0) << number;
        ASSERT_TRUE(record.lsn == lsns[number] && record.body == body(number)) << number;
    }

    std::vector<LogLsn> lsns; // by the record's number
};
