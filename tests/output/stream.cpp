/*
 * Tests the stream that carries a command's output from the threads that write it to the one that
 * reads it. Text records have a kind byte, a length of two bytes and their content, while a
 * StreamWriter for a table sends its bytes in pieces without a length. Writers wait while the
 * stream is full and readers while bytes are lacking, until cancelling or closing frees them.
 * Where the format matters the tests read raw bytes, otherwise whole records.
 */
#include "output/stream.h"

#include <atomic>
#include <thread>

#include "output/outmsg.h"
#include "output/streamwriter.h"

// No message has this number, so its text is the fixed "<<message 65000>>".
static constexpr Message<> unknownMessage{65000};

// Waits until all the bytes are there, so count must not exceed what is written.
static std::string readBytes(OutStreamDesc& stream, std::size_t count)
{
    std::string bytes(count, '?');
    EXPECT_EQ(outReadStream(stream, std::as_writable_bytes(std::span(bytes))), 0);
    return bytes;
}

static std::string readText(OutStreamDesc& stream)
{
    StreamRecord record;
    EXPECT_EQ(outReadRecord(stream, record), 0);
    EXPECT_EQ(record.kind, RecordKind::text);
    return record.text;
}

// Closes the stream at the end of the scope, also when an ASSERT leaves the test early. A test may
// have closed it before, so closing twice must be possible.
struct OpenStream {
    OutStream stream = outOpenStream("AMENG", catchNothing, StreamType::command);
    ~OpenStream() { outCloseStream(stream); }
    operator OutStreamDesc&() { return *stream; }
    operator OutStreamDesc*() { return stream.get(); }
};

// Administrative clients decode the records themselves.
TEST(OutputStream, RecordsHaveTheirFixedBytes)
{
    using namespace std::string_literals;
    OpenStream out;
    outWriteText(out, "one line");
    // The line break in the insert becomes a blank, and the text waits for its line end in the
    // next call. There each ~ ends a line, while \~ is a plain tilde, which gets a record of one
    // byte without a line end.
    outPrintf(out, "%s", "be\ngun");
    outPrintf(out, ", ended~~\\~");
    outPutConfirm(out, unknownMessage.number, {});
    // 11 and 0x01020304 appear with their highest byte first.
    outCmdComplete(out, 11, 0x01020304);
    const std::string expected = "\1\0\x09one line\n"s
                                 "\1\0\x0f"s
                                 "be gun, ended\n\n"s
                                 "\1\0\1~"s
                                 "\4\0\x12<<message 65000>>\n"s
                                 "\xff\0\x0b\1\2\3\4"s;
    EXPECT_EQ(readBytes(out, expected.size()), expected);
}

TEST(OutputStream, TextsOfAnyLengthArriveWhole)
{
    OpenStream out;
    std::string text;
    for (int i = 0; i < 50'000; i++) text += "line " + std::to_string(i) + '\n';
    // The texts are larger than the stream, so a single thread would wait forever for itself to
    // read.
    std::thread writer([&] {
        outWriteText(out, text);
        outWriteText(out, std::string(200'000, 'x'));
        outCmdComplete(out, 0);
    });
    std::string lines;
    std::size_t longLine = 0;
    for (StreamRecord record; outReadRecord(out, record) == 0 && record.kind == RecordKind::text;) {
        // A length of two bytes cannot cover 200,000 characters, so the long line comes in several
        // records whose sizes are added up.
        if (record.text.starts_with('x'))
            longLine += record.text.size();
        else
            lines += record.text + '\n';
    }
    writer.join();
    EXPECT_EQ(lines, text);
    EXPECT_EQ(longLine, 200'000u);
}

TEST(OutputStream, WhatIsWrittenDuringATableFollowsIt)
{
    OpenStream out;
    {
        // The table has the stream to itself until its scope ends. Texts written meanwhile are set
        // aside and no writer waits for the table, or this thread and the join below would hang.
        StreamWriter table(out, RecordKind::table);
        table.append("first");
        outWriteText(out, "from the table's thread");
        std::thread([&] { outWriteText(out, "from another one"); }).join();
        {
            // A table begun inside another is set aside too, in its turn behind the two texts.
            StreamWriter inner(out, RecordKind::table);
            inner.append("inner");
        }
        table.append("last");
    }
    outWriteText(out, "behind");
    EXPECT_EQ(readBytes(out, 10), "\2firstlast");
    EXPECT_EQ(readText(out), "from the table's thread");
    EXPECT_EQ(readText(out), "from another one");
    EXPECT_EQ(readBytes(out, 6), "\2inner");
    EXPECT_EQ(readText(out), "behind");
}

TEST(OutputStream, ManyWritersNeverMix)
{
    static constexpr int writers = 20, lines = 500;
    OpenStream out;
    std::vector<std::thread> threads;
    for (int writer = 0; writer < writers; writer++)
        threads.emplace_back([&, writer] {
            const std::string fill(static_cast<std::size_t>(writer) * 10, 'x');
            for (int line = 0; line < lines; line++)
                outWriteText(out, std::to_string(writer) + ' ' + std::to_string(line) + ' ' + fill);
        });
    std::vector<int> next(writers);
    for (int i = 0; i < writers * lines; i++) {
        int writer = 0, line = 0, fill = 0;
        const std::string text = readText(out);
        // %n stores where the fill begins and is not counted in the result, hence 2. The fill's
        // length is ten times the writer's number, which reveals mixed lines.
        ASSERT_EQ(std::sscanf(text.c_str(), "%d %d %n", &writer, &line, &fill), 2) << text;
        // Lines of different writers may alternate freely, but each writer's own lines stay in
        // order.
        EXPECT_EQ(line, next[writer]++) << "in the writer's order";
        EXPECT_EQ(text.size() - static_cast<std::size_t>(fill), static_cast<std::size_t>(writer) * 10);
    }
    for (std::thread& thread : threads) thread.join();
}

TEST(OutputStream, CancellingFreesReaderAndWriters)
{
    OpenStream out;
    std::atomic<int> read{-1};
    std::thread reader([&] {
        // Asks for ten bytes, while "abc" makes a record of seven: kind, length, three letters and
        // the line end.
        std::byte buffer[10];
        read = outReadStream(out, buffer);
    });
    outWriteText(out, "abc"); // the reader waits for more
    outCancelStream(out);
    reader.join();
    EXPECT_EQ(read, 5);
    EXPECT_TRUE(outStreamIsCancelled(out));
    outWriteText(out, "dropped");

    OpenStream full;
    std::atomic<int> parts{0};
    std::thread tableWriter([&] {
        StreamWriter table(full, RecordKind::table);
        // parts counts the appends that have returned. The one that is waiting when the stream is
        // closed returns as well and is counted, hence at most 8 below.
        for (; !table.isCancelled(); parts++) table.append(std::string(10'000, 'x'));
    });
    while (parts < 7) std::this_thread::yield(); // then the stream is full
    std::thread textWriter([&] { outWriteText(full, "waits too"); });
    outCloseStream(full.stream);
    tableWriter.join();
    textWriter.join();
    EXPECT_LE(parts, 8);
    std::byte byte[1];
    EXPECT_EQ(outReadStream(full, byte), 5);
}
