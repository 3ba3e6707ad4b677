// Parses the records of a stream, for readers that show them.
#include <array>

#include "kernel/bytes.h"
#include "output/stream.h"

namespace
{
// Turns stream bytes into the fields of a StreamRecord: outReadRecord takes the kind, after a mark
// if there is one, and readFields takes what that kind calls for. A RecordReader carries the first
// failure in rc; later reads are then skipped and take gives zeros, so the single steps need no
// checks. Fields that nobody wants are read too, because the next record begins right behind them.
struct RecordReader {
    OutStreamDesc& stream;
    int rc = 0; // the result of the first failed read

    void read(void* to, std::size_t size)
    {
        if (rc == 0) rc = outReadStream(stream, {static_cast<std::byte*>(to), size});
    }
    template <std::size_t size> std::array<std::uint8_t, size> take()
    {
        std::array<std::uint8_t, size> field{};
        read(field.data(), size);
        return field;
    }
    unsigned take16() { return be16(take<2>().data()); }
    std::uint32_t take32() { return be32(take<4>().data()); }
    std::string takeText()
    {
        std::string text(take16(), ' ');
        read(text.data(), text.size());
        // Only one line end goes, so an empty last line of the text survives.
        if (text.ends_with('\n')) text.pop_back();
        return text;
    }
    Date takeDate()
    {
        const auto date = take<7>();
        // The year is sent in full but kept as a count from 1900: the bytes 07 E8 are 2024 and
        // become 124.
        return {static_cast<std::uint8_t>(be16(date.data()) - 1900), date[2], date[3], date[4], date[5], date[6]};
    }
    std::vector<std::byte> takeEvent();
};
} // namespace

// Reads an event: a head with the offsets and lengths of eleven parts, followed by the parts.
std::vector<std::byte> RecordReader::takeEvent()
{
    static constexpr std::size_t headSize = 73, places = 17, parts = 11;
    std::vector<std::byte> event(headSize);
    read(event.data(), headSize);
    std::size_t size = headSize;
    // Each part has its offset and then its length in the head. Only the lengths count here, so
    // the parts must follow without gaps or overlap: lengths 10 and 20 and nine zeros make 73 + 30
    // = 103 bytes.
    for (std::size_t part = 0; part < parts; part++) size += be16(&event[places + 4 * part + 2]);
    event.resize(size);
    read(event.data() + headSize, size - headSize);
    return event;
}

static void readFields(RecordReader& from, StreamRecord& record)
{
    switch (record.kind) {
    case RecordKind::bytes:
        // Callers get such bytes as text and need no case of their own for them.
        record.kind = RecordKind::text;
        [[fallthrough]];
    case RecordKind::text:
    case RecordKind::question:
        record.text = from.takeText();
        break;
    case RecordKind::message:
        record.date = from.takeDate();
        record.number = static_cast<std::uint16_t>(from.take16());
        record.severity = static_cast<char>(from.take<1>()[0]);
        record.text = from.takeText();
        break;
    case RecordKind::event:
        record.bytes = from.takeEvent();
        break;
    case RecordKind::width:
        (void)from.take16();
        break;
    case RecordKind::end:
        (void)from.take16(); // the return code
        record.value = from.take32();
        break;
    case RecordKind::mark:
    case RecordKind::table:
        break;
    }
}

int outReadRecord(OutStreamDesc& stream, StreamRecord& record)
{
    RecordReader from{stream};
    record = {};
    record.kind = static_cast<RecordKind>(from.take<1>()[0]);
    if (record.kind == RecordKind::mark) {
        record.session = from.take32();
        record.process = from.take32();
        from.take<3>();
        record.kind = static_cast<RecordKind>(from.take<1>()[0]);
    }
    if (from.rc == 0) readFields(from, record);
    return from.rc;
}
