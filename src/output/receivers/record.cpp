// The two layouts of events. The record for files and user exits has a fixed layout, since other programs read it.
#include "output/receivers/record.h"

#include <algorithm>

#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "messages/output.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/stream.h"

// Makes the stream record: a head of fixed size, with the offset and length of each text, followed by the texts.
std::vector<std::byte> eventStreamRecord(const Event& event)
{
    static constexpr std::size_t pairs = 18, fixedSize = 74, longest = 65535;
    const std::string* const texts[] = {&event.server, &event.node,     &event.owner,  &event.method, &event.address,
                                        &event.port,   &event.schedule, &event.domain, &event.text,   &event.inserts};
    std::vector<std::byte> record(fixedSize);
    record[0] = static_cast<std::byte>(RecordKind::event);
    putBe16(&record[1], event.number);
    record[3] = static_cast<std::byte>(event.severity);
    record[4] = static_cast<std::byte>(event.origin);
    putBe32(&record[5], event.session);
    putBe16(&record[9], event.insertCount);
    putBe16(&record[11], static_cast<std::uint16_t>(event.date.fullYear()));
    bytes::store(&record[13],
                 std::array{event.date.month, event.date.day, event.date.hour, event.date.minute, event.date.second});

    std::size_t pair = pairs;
    for (const std::string* text : texts) {
        const std::size_t offset = record.size() - fixedSize, size = std::min(text->size(), longest - offset);
        putBe16(&record[pair], static_cast<std::uint16_t>(offset));
        putBe16(&record[pair + 2], static_cast<std::uint16_t>(size));
        pair += 4;
        const std::byte* const start = reinterpret_cast<const std::byte*>(text->data());
        record.insert(record.end(), start, start + size);
    }
    return record;
}

Event eventOfStreamRecord(std::span<const std::byte> record)
{
    static constexpr std::size_t pairs = 17, fixedSize = 73;
    Event event;
    std::string* const texts[] = {&event.server, &event.node,     &event.owner,  &event.method, &event.address,
                                  &event.port,   &event.schedule, &event.domain, &event.text,   &event.inserts};
    if (record.size() < fixedSize) return event;
    const auto part = [record](std::size_t at) { return static_cast<std::uint8_t>(record[at]); };
    event.number = be16(&record[0]);
    event.severity = static_cast<char>(record[2]);
    event.origin = static_cast<EventOrigin>(record[3]);
    event.session = be32(&record[4]);
    event.insertCount = be16(&record[8]);
    event.date = {
        static_cast<std::uint8_t>(be16(&record[10]) - 1900), part(12), part(13), part(14), part(15), part(16)};
    const std::byte* pair = &record[pairs];
    for (std::string* const text : texts) {
        const std::size_t offset = fixedSize + be16(pair), size = be16(pair + 2);
        if (offset + size <= record.size()) text->assign(reinterpret_cast<const char*>(&record[0]) + offset, size);
        pair += 4;
    }
    return event;
}

std::string eventText(const Event& event)
{
    static constexpr std::size_t identifierSize = 8;
    if (event.origin == EventOrigin::own) return event.text;
    const bool isClients = event.origin == EventOrigin::client;
    std::string_view text = event.text;
    std::string identifier;
    if (text.starts_with("KVJ") || text.starts_with("KVQ")) {
        identifier = std::string(text.substr(0, identifierSize)) + ' ';
        text = strTrim(text.substr(std::min(text.size(), identifierSize)));
    }
    return identifier + "(" + outGetMsgText(qvtEvent_Session) + ": " + std::to_string(event.session) + ", " +
           outGetMsgText(isClients ? qvtEvent_Node : HD_EVENT_ORIGIN) + ": " + (isClients ? event.node : event.server) +
           ") " + std::string(text);
}

EventRecord eventRecord(const Event& event)
{
    struct Place {
        std::size_t offset, size;
        const std::string& text;
    };
    const Place places[] = {{26, 65, event.server},     {91, 65, event.node},     {156, 17, event.method},
                            {173, 65, event.owner},     {238, 65, event.address}, {303, 33, event.port},
                            {336, 31, event.schedule},  {367, 31, event.domain},  {398, 1600, event.text},
                            {2002, 1410, event.inserts}};
    EventRecord record{};
    bytes::store(&record[0], std::uint32_t{event.number});
    bytes::store(&record[4], static_cast<std::uint16_t>(event.severity));
    bytes::store(&record[6], static_cast<std::uint16_t>(event.origin));
    bytes::store(&record[8], event.session);
    bytes::store(&record[12], std::uint32_t{2}); // the record's type: an event
    bytes::store(&record[16], std::uint32_t{5}); // the version of the layout
    bytes::store(&record[20], event.date);
    for (const Place& place : places)
        std::memcpy(&record[place.offset], place.text.data(), std::min(place.text.size(), place.size - 1));
    bytes::store(&record[1998], event.insertCount);
    bytes::store(&record[2000], static_cast<std::uint16_t>(std::min<std::size_t>(event.inserts.size(), 1409)));
    return record;
}
