// The bytes of log pages and the texts of LSNs.
#include "log/logfixture.h"

// Builds log pages in plain memory and checks their bytes, without starting a log. A page begins
// with a 16-byte header, and an 8-byte marker in each 512-byte sector repeats the page LSN. add()
// appends at the page LSN and moves it on, so the tests stamp the markers after the last change
// and before they check them. The last test turns LSNs into texts and back in a format that is set
// for the whole process.
struct PageBytes {
    alignas(8) std::byte bytes[lvmPageSize];
};
static constexpr LogLsn base = 0x345000;

// Appends a record. False: the page has too little room.
static bool add(LogPage& page, std::size_t size, std::uint64_t number)
{
    const std::size_t offset = page.pageLsn() - base;
    if (page.roomFrom(offset) < size + LogRecordHeader::size) return false;
    std::byte header[LogRecordHeader::size];
    LogRecordHeader{static_cast<std::uint16_t>(size), logDb, page.pageLsn()}.store(header);
    // Record positions count from behind the page header: the record at offset 16 is stored as 0.
    page.setLastRec(static_cast<std::uint16_t>(offset - logPageHeader));
    if (page.firstRec() == logNoRecord) page.setFirstRec(page.lastRec());
    // The inner copyIn returns the offset behind the header, where the body goes on. A body of 1
    // byte in a new page ends at 16 + 16 + 1 = 33, which gives the page LSN 0x345021.
    page.setPageLsn(base + page.copyIn(page.copyIn(offset, header), logTestBody(size, number)));
    return true;
}

TEST(LogPage, RecordsRunAroundTheMarkers)
{
    // The offsets lie before, in and behind markers, and at the end of the room. From 1015 to 4080
    // there are 3065 bytes, less six markers of 8: a room of 3017. At 4080 the room is 0, and
    // empty data must work as well.
    for (const std::size_t offset : {16, 500, 504, 512, 1015, 1016, 4079, 4080}) {
        PageBytes buffer;
        LogPage page(buffer.bytes);
        page.begin(base, 0, 7);
        const std::size_t room = page.roomFrom(offset);
        const std::vector<std::byte> data = logTestBody(room, offset);
        const std::size_t end = page.copyIn(offset, data);
        page.setPageLsn(base + end);
        // The markers repeat the page LSN, so it must be set first. Stamping before the data is
        // read back also shows that copyIn left the markers' places free: data put there would now
        // be overwritten.
        page.stampMarkers();
        EXPECT_EQ(end, 4080u);
        EXPECT_EQ(page.skip(offset, room), end);
        EXPECT_EQ(page.usedBetween(offset, end), room);
        std::vector<std::byte> read(room);
        EXPECT_EQ(page.copyOut(offset, read), end);
        EXPECT_TRUE(read == data) << offset;
        EXPECT_TRUE(page.markersFit());
        EXPECT_EQ(page.mount(), 7);
    }
    PageBytes buffer;
    const LogPage page(buffer.bytes);
    EXPECT_EQ(page.roomFrom(logPageHeader), logPageRoom);
    EXPECT_EQ(page.usedBetween(logPageHeader, 600), 600u - 16 - 8);
}

TEST(LogPage, BytesAreAsStored)
{
    PageBytes buffer;
    LogPage page(buffer.bytes);
    page.begin(base, logAfterMount, 0x0102);
    ASSERT_TRUE(add(page, 1, 0));
    page.stampMarkers();
    const auto text = [&](std::size_t at, std::size_t size) {
        return std::string(reinterpret_cast<const char*>(buffer.bytes) + at, size);
    };
    // Numbers are stored lowest byte first: the page LSN 0x345021 leads, and the mount number
    // 0x0102 ends the header.
    EXPECT_EQ(text(0, 16), std::string("\x21\x50\x34\0\0\0\0\0\0\0\0\0\x80\x04\x02\x01", 16));
    // The record header holds the body's length 1, the owner, and the record's own LSN 0x345010.
    EXPECT_EQ(text(16, 16), std::string("RDHL\x01\0\x02\0\x10\x50\x34\0\0\0\0\0", 16));
    // The last sector has its marker at 4080, 8 bytes earlier in the sector than the others.
    for (const std::size_t marker : {504, 1016, 1528, 2040, 2552, 3064, 3576, 4080})
        EXPECT_EQ(text(marker, 8), text(0, 8)) << marker;
}

TEST(LogPage, AHalfWrittenPageKeepsItsOlderGeneration)
{
    PageBytes older, newer;
    LogPage page(older.bytes);
    page.begin(base, 0, 1);
    // With their headers the records take 166 to 170 bytes. They end at 16 + 840 + 8 = 864, where
    // the 8 is the marker at 504.
    for (std::uint64_t i = 0; i < 5; i++) ASSERT_TRUE(add(page, 150 + i, i));
    // Copied before any marker is stamped, so that each generation gets markers with its own page
    // LSN.
    newer = older;
    LogPage grown(newer.bytes);
    for (std::uint64_t i = 5; add(grown, 230, i); i++) {
    }
    grown.setStatus(logContinues);
    page.stampMarkers();
    grown.stampMarkers();
    ASSERT_TRUE(page.recordsFit());

    // 0 and 255 are left out: there all sectors are of one generation, and the markers would fit.
    for (unsigned sectors = 1; sectors < 255; sectors++) { // a bit for each sector that was written
        PageBytes mixed = older;
        for (std::size_t i = 0; i < 8; i++)
            if (sectors >> i & 1) std::copy_n(newer.bytes + i * 512, 512, mixed.bytes + i * 512);
        LogPage half(mixed.bytes);
        ASSERT_FALSE(half.markersFit());
        ASSERT_TRUE(half.salvage(base)) << sectors;
        // Sector 0 holds the page header. When it is a new one, salvage must also bring back the
        // older page LSN, last record and status.
        ASSERT_TRUE(std::equal(mixed.bytes, mixed.bytes + lvmTrailerAt, older.bytes)) << sectors;
    }

    PageBytes reused = newer; // one sector was never written
    // The marker at 2552 is now 0 and belongs to neither generation.
    std::fill_n(reused.bytes + 2048, 512, std::byte{});
    EXPECT_FALSE(LogPage(reused.bytes).salvage(base));
}

TEST(LogPage, AChangedHeaderIsNoticed)
{
    PageBytes buffer;
    LogPage page(buffer.bytes);
    page.begin(base, 0, 1);
    for (std::uint64_t i = 0; i < 5; i++) ASSERT_TRUE(add(page, 100, i));
    ASSERT_TRUE(page.recordsFit());
    // Records of 100 + 16 bytes begin at 16, 132, 248, 364 and 480. The offsets hit the record
    // positions in the page header, then the first bytes, length or LSN of a record; 488 is in the
    // LSN of the fifth.
    for (const std::size_t at : {8, 10, 16, 20, 24, 116 + 16, 116 + 20, 116 * 4 + 16 + 8}) {
        buffer.bytes[at] ^= std::byte{1};
        EXPECT_FALSE(page.recordsFit()) << at;
        buffer.bytes[at] ^= std::byte{1};
    }
}

TEST(LogLsn, TextsInEachForm)
{
    struct Case {
        LsnFormat format;
        LogLsn lsn;
        const char* text;
    };
    // Dotted texts give the megabyte, the page in it and the byte in the page: 0x345678 is 3, 0x45
    // = 69 and 0x678 = 1656. Hex texts grow from 8 to 16 digits when the LSN needs more than 32
    // bits.
    for (const Case& c :
         {Case{LsnFormat::hex, 0x345678, "0x00345678"}, Case{LsnFormat::hex, 1ull << 32, "0x0000000100000000"},
          Case{LsnFormat::dotted, 0x345678, "3.69.1656"}, Case{LsnFormat::decimal, 0x345678, "3430008"}}) {
        logSetLsnFormat(c.format);
        EXPECT_EQ(logLsnToString(c.lsn), c.text);
        LogLsn parsed = 0;
        EXPECT_EQ(logParseLsn(nullptr, c.text, parsed), 0);
        EXPECT_EQ(parsed, c.lsn);
    }
    testing::internal::CaptureStderr();
    for (const auto& [format, text] : std::vector<std::pair<LsnFormat, const char*>>{{LsnFormat::hex, "1"},
                                                                                     {LsnFormat::hex, "1.2.3"},
                                                                                     {LsnFormat::dotted, "3.69"},
                                                                                     {LsnFormat::dotted, "1.256.0"},
                                                                                     {LsnFormat::dotted, "1.2.3.4"},
                                                                                     {LsnFormat::decimal, "1.2"},
                                                                                     {LsnFormat::decimal, ""}}) {
        logSetLsnFormat(format);
        // A failed parse must leave the caller's value as it was. One of the failures is 1.256.0,
        // as pages in a megabyte end at 255.
        LogLsn parsed = 5;
        EXPECT_EQ(logParseLsn(nullptr, text, parsed), -1) << text;
        EXPECT_EQ(parsed, 5u);
    }
    testing::internal::GetCapturedStderr();
    logSetLsnFormat(LsnFormat::dotted);
}
