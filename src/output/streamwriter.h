// Writes one record whose length nobody knows when it begins, such as a table. It goes out while it is written. What
// anybody else, or the same thread, writes to the stream meanwhile is held back and comes after the record.
//
//     StreamWriter writer(out, RecordKind::table);
//     writer.append(bytes);    as often as needed
#pragma once

#include "output/stream.h"

class StreamWriter
{
public:
    // No stream: the record is shown at the console when it ends.
    StreamWriter(outStreamDesc* stream, RecordKind kind);
    ~StreamWriter();
    StreamWriter(const StreamWriter&) = delete;
    StreamWriter& operator=(const StreamWriter&) = delete;

    // Waits while the stream is full. Bytes for a cancelled stream are dropped.
    void append(std::span<const std::byte> bytes);
    void append(std::string_view bytes) { append(std::as_bytes(std::span(bytes))); }
    bool isCancelled() const; // nobody reads the rest: a long query can stop here

private:
    void finish();

    outStreamDesc* const stream;
    const bool collects; // the record is kept here until it ends
    std::string collected;
};

// For events: a whole event record, its kind first, goes to every open stream that catches events and belongs to one
// of these receivers (bit n: receiver n; consoles are 0, the activity log 2, the event server 8). Never waits: what a
// slow reader has not taken is kept for it.
void outCatchEvent(unsigned receivers, std::span<const std::byte> record);
