// Writes a record whose length is not known at its start, such as a table. Other output for the stream, also from the
// same thread, is held back until the record ends.
//
//     StreamWriter writer(out, RecordKind::table);
//     writer.append(bytes);    as often as needed
#pragma once

#include "output/stream.h"

class StreamWriter
{
public:
    // Without a stream the console shows the record when it ends.
    StreamWriter(OutStreamDesc* stream, RecordKind kind);
    ~StreamWriter();
    StreamWriter(const StreamWriter&) = delete;
    StreamWriter& operator=(const StreamWriter&) = delete;

    // Waits while the stream is full. Bytes for a cancelled stream are dropped.
    void append(std::span<const std::byte> bytes);
    void append(std::string_view bytes) { append(std::as_bytes(std::span(bytes))); }
    bool isCancelled() const; // no reader is left: a long query can stop

private:
    void finish();

    OutStreamDesc* const stream;
    const bool collects; // the record is collected here until it ends
    std::string collected;
};

// Adds a whole event record, its kind first, to every open stream that catches events for one of these receivers (bit
// n: receiver n). Never waits.
void outCatchEvent(unsigned receivers, std::span<const std::byte> record);
