/*
 * Sends commands over a signed-on test session and rebuilds each reply from the bytes that come
 * back. The output is one stream cut into verbs at arbitrary places, so take() gathers verbs in
 * received until it has the bytes asked for, and the record and table readers above it consume
 * them strictly in order. Once isOver is set it stays set: take() then yields zero bytes and the
 * loops stop. A reply cut off before its end record keeps rc at -1.
 */
#include "support/adminclient.h"

#include "output/stream.h"
#include "output/table.h"

bool AdminReply::says(std::uint16_t number) const
{
    // Adding 10,000 and dropping the first digit pads to four digits: 87 becomes 10087, then
    // KVQ0087. This holds for numbers up to 9999.
    const std::string digits = std::to_string(10'000 + number).substr(1);
    return (text + question).find("KVQ" + digits) != std::string::npos;
}

AdminClient::AdminClient(Connection connection, const TestSignOn& as, const std::string& password)
    : TestClient(std::move(connection)), kind(as.kind)
{
    EXPECT_TRUE(enter(as, password));
}

bool AdminClient::give(const std::string& command, How how)
{
    const std::span<const std::byte> clear = std::as_bytes(std::span(command));
    std::vector<std::byte> bytes(clear.begin(), clear.end());
    // Without a session key, for another kind of session or for an empty command, bytes keeps the
    // plain copy made above and is sent as it is.
    const bool isSecret = sess.key.size() && kind == SessionKind::admin && !command.empty();
    if (isSecret && !smEncrypt(sess.key, clear, bytes)) return false;
    VerbBuilder verb(VB_AdmCmd);
    verb.set(vb::AdmCmd::command, {reinterpret_cast<const char*>(bytes.data()), bytes.size()})
        .set(vb::AdmCmd::impliedCommit, how.impliedCommit)
        .set(vb::AdmCmd::confirmMode, how.confirms);
    return send(std::move(verb));
}

AdminReply AdminClient::run(const std::string& command, How how)
{
    give(command, how);
    return answer();
}

// ---- Output --------------------------------------------------------------------------------------------------------

std::string AdminClient::take(std::size_t size)
{
    while (received.size() < size && !isOver) {
        const Verb verb = receive();
        isOver = verb.code() != VB_AdmCmdResp;
        if (isOver) break;
        EXPECT_LE(verb.bytes().size(), 2048u);
        const std::span<const std::byte> bytes = verb[vb::AdmCmdResp::output];
        received.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    }
    // The zeros have the full length asked for, so callers may index into the result without
    // checking isOver first.
    if (isOver) return std::string(size, '\0');
    std::string taken = received.substr(0, size);
    received.erase(0, size);
    return taken;
}

unsigned AdminClient::take16() { return be16(take(2).data()); }

std::string AdminClient::takeValue(int& kind)
{
    // The head is six bytes: the kind in byte 0 and the length of the value, high byte first, in
    // bytes 4 and 5. Dates come out unpadded: 07 E8 03 05 gives 2024-3-5, and a date with a time
    // loses its time.
    const std::string head = take(6), value = take(be16(head.data() + 4));
    const auto part = [&value](std::size_t at) { return std::to_string(static_cast<std::uint8_t>(value[at])); };
    const auto date = [&] { return std::to_string(be16(value.data())) + "-" + part(2) + "-" + part(3); };
    kind = static_cast<std::uint8_t>(head[0]);
    switch (kind) {
    case itemUnsigned:
        return std::to_string(be32(value.data()));
    case itemSigned:
        return std::to_string(static_cast<std::int32_t>(be32(value.data())));
    case itemDate:
    case itemDateTime:
        return date();
    case itemTime:
        return part(0) + ":" + part(1);
    default:
        return value;
    }
}

void AdminClient::takeTable(AdminReply& reply)
{
    const unsigned columns = take16();
    take(take16()); // the title
    reply.headings.clear();
    for (unsigned i = 0; i < columns; i++) {
        take(3);
        reply.headings.push_back(take(take16()));
    }
    bool isInList = false;
    for (std::vector<std::string> row; !isOver;) {
        int kind = 0;
        const std::string value = takeValue(kind);
        if (kind == itemTableEnds) return;
        // A list fills one column: its opening item adds the cell, later values are joined to it,
        // and the row cannot be completed until the list ends. With two columns, ANN followed by a
        // list of A and B gives ANN and "A,B", if the opening item has an empty value.
        if (kind == itemListEnds)
            isInList = false;
        else if (isInList)
            row.back() += (row.back().empty() ? "" : ",") + value;
        else
            row.push_back(value);
        if (kind == itemListBegins) isInList = true;
        if (row.size() == columns && !isInList) reply.rows.push_back(std::exchange(row, {}));
    }
}

AdminReply AdminClient::answer()
{
    AdminReply reply;
    while (!isOver) {
        const auto kind = static_cast<RecordKind>(take(1)[0]);
        if (isOver) break;
        switch (kind) {
        case RecordKind::text:
            reply.text += take(take16());
            break;
        case RecordKind::question:
            reply.question += take(take16());
            break;
        case RecordKind::table:
            takeTable(reply);
            break;
        case RecordKind::end:
            reply.rc = static_cast<int>(take16());
            take(4);
            return reply;
        default:
            // The length of an unknown record is not known either, so the start of the next one
            // cannot be found and reading has to stop.
            ADD_FAILURE() << "a record of kind " << static_cast<int>(kind);
            isOver = true;
        }
    }
    return reply;
}
