/*
 * Tests how verbs are built, read, checked and traced, in part for every verb of the catalogue.
 * valueOf makes the bytes for a field, setField and builtVerb put them into a verb, and valueIn
 * reads them back; the check and the random test start from verbs built the same way. The check
 * fixture turns the messages on stderr into a short string, and the trace fixture must end its
 * trace before the file is read.
 */
#include "session/verbs/verb.h"

#include <random>
#include <sstream>
#include <thread>

#include "output/stream.h"
#include "output/tracecontrol.h"
#include "platform/file.h"
#include "session/session.h"
#include "session/verbs/verbcheck.h"
#include "session/verbs/verbinfo.h"
#include "session/verbs/verbs.h"
#include "support/memoryconnection.h"
#include "support/testfolder.h"

// ---- All fields of all verbs ---------------------------------------------------------------------------------------

// A value for the field, made of `mark`.
static std::vector<std::byte> valueOf(const VerbFieldInfo& field, std::byte mark)
{
    // Indexed by the number of the VerbType, so the order must follow that enum and a new type
    // needs an entry. The 0 stands for fixed fields, whose size comes from the catalogue instead.
    static constexpr std::size_t sizes[] = {1, 2, 4, 8, 7, 8, 8, 0, 8};
    std::size_t size = sizes[static_cast<std::size_t>(field.type)];
    if (field.type == VerbType::fixed) size = field.longest;
    // A `longest` of 0 means no limit. Otherwise the 8 bytes are cut to it, so that the value also
    // passes the length check.
    const bool isLimited = field.longest && (field.type == VerbType::text || field.type == VerbType::block);
    std::vector<std::byte> value(isLimited ? std::min<std::size_t>(size, field.longest) : size, mark);
    // The first two bytes of a date are its year: a mark of 5 gives 1905, where the bare marks
    // would make 0x0505, or 1285.
    if (field.type == VerbType::date)
        putBe16(value.data(), static_cast<std::uint16_t>(1900 + std::to_integer<int>(mark)));
    return value;
}

// Turns the catalogue's type, known only at run time, into the typed handles the builder takes.
// The value must be as long as the type needs, and numbers are read big-endian from it so that the
// verb ends up with the same bytes.
static void setField(VerbBuilder& verb, const VerbFieldInfo& field, std::span<const std::byte> value)
{
    const std::uint16_t offset = field.offset;
    switch (field.type) {
    case VerbType::u8:
        return void(verb.set(VerbNumber<std::uint8_t>{offset}, static_cast<std::uint8_t>(value[0])));
    case VerbType::u16:
        return void(verb.set(VerbNumber<std::uint16_t>{offset}, be16(value.data())));
    case VerbType::u32:
        return void(verb.set(VerbNumber<std::uint32_t>{offset}, be32(value.data())));
    case VerbType::u64:
        return void(verb.set(VerbNumber<std::uint64_t>{offset}, be64(value.data())));
    case VerbType::date:
        return void(verb.set(VerbDate{offset}, smVerbToDate(value.data())));
    case VerbType::text:
        return void(verb.set(VerbText{offset}, {reinterpret_cast<const char*>(value.data()), value.size()}));
    case VerbType::block:
        return void(verb.set(VerbBlock{offset}, value));
    case VerbType::fixed:
        return void(verb.set(VerbFixed{offset, static_cast<std::uint16_t>(value.size())}, value));
    case VerbType::rest:
        return void(verb.set(VerbRest{offset}, value));
    }
}

// Reads raw bytes instead of typed values: texts and blocks through their stored offset and
// length, numbers, dates and fixed fields as `size` bytes in place. So the wire forms are
// compared, and a wrong byte order shows.
static std::vector<std::byte> valueIn(const Verb& verb, const VerbFieldInfo& field, std::size_t size)
{
    const bool isText = field.type == VerbType::text || field.type == VerbType::block;
    std::span<const std::byte> value;
    if (isText)
        value = verb[VerbBlock{field.offset}];
    else
        value = verb[VerbFixed{field.offset, static_cast<std::uint16_t>(size)}];
    if (field.type == VerbType::rest) value = verb[VerbRest{field.offset}].last(size);
    return {value.begin(), value.end()};
}

// `markOf` is a plain function pointer, so the lambdas given to it can't capture. finish() gives
// only a span, hence the copy before the builder goes.
static std::vector<std::byte> builtVerb(const VerbInfo& info, std::byte (*markOf)(std::size_t field))
{
    VerbBuilder verb(static_cast<VerbCode>(info.code));
    const std::span<const VerbFieldInfo> fields = verbFieldsOf(info);
    for (std::size_t i = 0; i < fields.size(); i++) setField(verb, fields[i], valueOf(fields[i], markOf(i)));
    const std::span<std::byte> bytes = verb.finish();
    return {bytes.begin(), bytes.end()};
}

TEST(VerbCatalogue, EveryFieldOfEveryVerbComesBackAsItWasSet)
{
    // Each field gets its own mark, 1 for the first and 2 for the second, so fields that overlap
    // or swap places are noticed.
    const auto markOf = [](std::size_t field) { return static_cast<std::byte>(field + 1); };
    for (const VerbInfo& info : verbCatalogue()) {
        std::vector<std::byte> bytes = builtVerb(info, markOf);
        const Verb verb(bytes);
        ASSERT_EQ(verb.code(), info.code);
        ASSERT_EQ(verb.bytes().size(), bytes.size());
        const std::span<const VerbFieldInfo> fields = verbFieldsOf(info);
        for (std::size_t i = 0; i < fields.size(); i++) {
            const std::vector<std::byte> value = valueOf(fields[i], markOf(i));
            EXPECT_EQ(valueIn(verb, fields[i], value.size()), value) << verb.name() << ' ' << fields[i].name;
        }
    }
}

TEST(VerbCatalogue, OldArchivesHaveTheirTextsFurtherAhead)
{
    // The 3-byte text has offset 0 within the verb's variable part, which begins at byte 70 while
    // the version is 0 and at byte 83 for version 2. The 86 bytes thus end exactly with the later
    // text.
    std::vector<std::byte> bytes(83 + 3);
    verbWriteHeader(bytes.data(), VB_ArchInsNorm, bytes.size());
    putBe16(&bytes[vb::ArchInsNorm::node.offset + 2], 3);
    bytes[70] = std::byte{'a'}, bytes[83] = std::byte{'b'};
    EXPECT_EQ(Verb(bytes)[vb::ArchInsNorm::node][0], 'a');
    bytes[vb::ArchInsNorm::version.offset] = std::byte{2};
    EXPECT_EQ(Verb(bytes)[vb::ArchInsNorm::node][0], 'b');
}

TEST(VerbCatalogue, ValuesOfTheInventoryAndOfVerbs)
{
    struct Row {
        std::uint8_t (*map)(std::uint8_t);
        std::vector<std::pair<int, int>> pairs;
    };
    // The two directions are no inverses of each other: object type 3 goes out as 1, but 1 comes
    // in as 2.
    const Row rows[] = {
        {smObjTypeToWire, {{0, 255}, {1, 2}, {2, 1}, {3, 1}, {6, 7}, {9, 9}, {11, 13}, {23, 25}, {24, 1}, {98, 253}}},
        {smObjTypeFromWire,
         {{255, 0}, {5, 0}, {2, 1}, {1, 2}, {7, 6}, {10, 10}, {13, 11}, {25, 23}, {12, 2}, {254, 99}}},
        {smGroupTypeToWire, {{1, 1}, {2, 2}, {3, 0}, {4, 4}}},
        {smDataTypeToWire, {{1, 0}, {2, 1}, {3, 2}, {128, 255}, {4, 0}}},
        {smDataTypeFromWire, {{0, 1}, {1, 2}, {2, 3}, {255, 128}, {3, 1}}},
    };
    for (const Row& row : rows)
        for (const auto& [from, to] : row.pairs)
            EXPECT_EQ(row.map(static_cast<std::uint8_t>(from)), to) << &row - rows << ' ' << from;
}

// ---- The check -----------------------------------------------------------------------------------------------------

class VerbCheckTest : public testing::Test
{
protected:
    VerbCheckTest()
    {
        sess.connection = MemoryConnection::pair().first;
        sess.funcMap.set(canUserId);
    }

    // Returns the invalid fields with their offsets, as "platform 5, id 11".
    std::string faults(const Verb& verb, bool terminateOnError = false)
    {
        // googletest allows one capture of stderr at a time, so a test that captures by itself
        // can't use this method and has to call the check directly.
        testing::internal::CaptureStderr();
        const bool isValid = smIsValidVerbEx(sess, verb, terminateOnError);
        std::istringstream told(testing::internal::GetCapturedStderr());
        std::string fields;
        for (std::string line; std::getline(told, line);) {
            // Relies on both phrases being in every captured line. From "field platform of" and
            // "(offset 5)" comes "platform 5".
            const auto between = [&line](const char* begin, const char* end) {
                const std::size_t place = line.find(begin) + std::strlen(begin);
                return line.substr(place, line.find(end, place) - place);
            };
            fields += (fields.empty() ? "" : ", ") + between("field ", " of") + ' ' + between("(offset ", ")");
        }
        // Ties the result to the messages: a verb is valid exactly when nothing was told about it.
        EXPECT_EQ(isValid, fields.empty());
        return fields;
    }
    std::string faults(VerbBuilder& verb) { return faults(Verb(verb.finish())); }

    SmSession sess{7};
};

TEST_F(VerbCheckTest, AcceptsEveryVerbOfTheCatalogue)
{
    for (const VerbInfo& info : verbCatalogue()) {
        if (info.code == VB_GroupHandler) continue; // only few values are valid for its action
        // The check looks at values and not just at lengths, so every mark is 1: a u8 is 1, a u16
        // is 257 and a date lies in 1901.
        std::vector<std::byte> bytes = builtVerb(info, [](std::size_t) { return std::byte{1}; });
        EXPECT_EQ(faults(Verb(bytes)), "") << info.name;
    }
}

// The limits are tried from both sides: 64 and 16 characters pass, 65 and 17 fail. Both faults are
// told in one call, so the check goes on after the first.
TEST_F(VerbCheckTest, TellsOfEveryFieldThatIsTooLong)
{
    VerbBuilder signOn(VB_SignOn);
    signOn.set(vb::SignOn::id, std::string(64, 'a')).set(vb::SignOn::platform, std::string(16, 'b'));
    EXPECT_EQ(faults(signOn), "");
    signOn.set(vb::SignOn::id, std::string(65, 'a')).set(vb::SignOn::platform, std::string(17, 'b'));
    EXPECT_EQ(faults(signOn), "platform 5, id 11");

    VerbBuilder query(VB_BackQry);
    query.set(vb::BackQry::ll, std::string(257, 'a'));
    EXPECT_EQ(faults(query), "low-level qualifier 17");
    sess.funcMap.set(canLongNames);
    EXPECT_EQ(faults(query), "");

    VerbBuilder store(VB_LFStoreMgr);
    store.set(vb::LFStoreMgr::segCount, 2).set(vb::LFStoreMgr::segments, std::vector<std::byte>(150));
    store.set(vb::LFStoreMgr::volIds, std::vector<std::byte>(65000));
    EXPECT_EQ(faults(store), "");
    // The limit grows with the count: 150 bytes pass for two segments but not for one. The name
    // told ends in a space, hence the two spaces before the offset.
    store.set(vb::LFStoreMgr::segCount, 1);
    EXPECT_EQ(faults(store), "bfSegInfo  20");
}

TEST_F(VerbCheckTest, FieldsLieWithinTheVerb)
{
    // The offset counts from byte 8, behind the header and the field's own offset and length, and
    // 10 bytes follow there. So 9 + 1 just fits, 9 + 2 and 10 + 1 reach beyond, and with length 0
    // the offset doesn't matter, not even 0xFFFF.
    struct Row {
        std::uint16_t offset, length;
        bool isGood;
    };
    for (const Row row :
         {Row{0, 10, true}, {9, 1, true}, {0xFFFF, 0, true}, {9, 2, false}, {10, 1, false}, {0, 11, false}}) {
        std::vector<std::byte> bytes(8 + 10);
        verbWriteHeader(bytes.data(), VB_PSQry, bytes.size());
        putBe16(&bytes[4], row.offset);
        putBe16(&bytes[6], row.length);
        EXPECT_EQ(faults(Verb(bytes)), row.isGood ? "" : "node name 4") << row.offset << ' ' << row.length;
    }
}

TEST_F(VerbCheckTest, SomeFieldsCountOnlyUnderAFlag)
{
    VerbBuilder update(VB_MigrUpd);
    update.set(vb::MigrUpd::alias, std::string(1025, 'a')).set(vb::MigrUpd::updateFlags, 1);
    EXPECT_EQ(faults(update), "");
    EXPECT_EQ(faults(update.set(vb::MigrUpd::updateFlags, 3)), "alias 18");

    VerbBuilder image(VB_RemoteOpInit);
    image.set(vb::RemoteOpInit::pool, std::string(31, 'a')).set(vb::RemoteOpInit::moverType, 1);
    EXPECT_EQ(faults(image), "");
    EXPECT_EQ(faults(image.set(vb::RemoteOpInit::opType, 2)), "destinationPool 17");
    // 3 contains the bit 2 and still passes, so opType counts as a value here and not as a set of
    // flags.
    EXPECT_EQ(faults(image.set(vb::RemoteOpInit::opType, 3)), "");
}

TEST_F(VerbCheckTest, SomeVerbsHaveRulesOfTheirOwn)
{
    const auto signOn = [this](std::uint8_t sessType, std::uint8_t clientType) {
        VerbBuilder verb(VB_SignOn1);
        return faults(verb.set(vb::SignOn1::sessType, sessType).set(vb::SignOn1::clientType, clientType));
    };
    EXPECT_EQ(signOn(2, 2), "");
    EXPECT_EQ(signOn(2, 1), "idType 7");
    EXPECT_EQ(signOn(4, 0), "sessType 6, idType 7");

    // For type 4 the filespace must be a known name in the right case, and the name decides how
    // much objInfo is needed: "fsinfo" passes with 8 bytes and fails with 7.
    const auto insert = [this](std::uint8_t type, std::string_view filespace, std::size_t infoSize) {
        VerbBuilder verb(VB_BackIns1);
        verb.set(vb::BackIns1::objType, type).set(vb::BackIns1::fsId, std::as_bytes(std::span(filespace)));
        return faults(verb.set(vb::BackIns1::objInfo, std::vector<std::byte>(infoSize)));
    };
    EXPECT_EQ(insert(2, "1", 0), "");
    EXPECT_EQ(insert(3, "1", 0), "objType 8");
    EXPECT_EQ(insert(4, "fsinfo", 8), "");
    EXPECT_EQ(insert(4, "fsinfo", 7), "objInfo 25");
    EXPECT_EQ(insert(4, "corrname", 3), "objInfo 25");
    EXPECT_EQ(insert(4, "FSINFO", 8), "filespace 4");

    VerbBuilder group(VB_GroupHandler), toc(VB_LoadToc), end(VB_PNEnd);
    EXPECT_EQ(faults(group.set(vb::GroupHandler::action, 6)), "");
    EXPECT_EQ(faults(group.set(vb::GroupHandler::action, 7)), "action 12");
    EXPECT_EQ(faults(toc.set(vb::LoadToc::objIds, std::vector<std::byte>(16))), "");
    EXPECT_EQ(faults(toc.set(vb::LoadToc::objIds, std::vector<std::byte>(12))), "idList 15");
    EXPECT_EQ(faults(end.set(VerbText{21}, "a")), "reserved2 21");

    std::vector<std::byte> query(16);
    // The buffer stays 16 bytes long, and the header alone says how many count. 12 lies between
    // two valid sizes, so a mere minimum would not do as a check.
    for (const std::size_t size : {9, 12, 16}) {
        verbWriteHeader(query.data(), VB_BackActiveQry, size);
        EXPECT_EQ(faults(Verb(query)).empty(), size != 12) << size;
    }
}

TEST_F(VerbCheckTest, KnowsTheCodesAndSizesOfBothForms)
{
    const auto verb = [this](std::uint32_t code, std::size_t size) {
        std::vector<std::byte> bytes(size);
        verbWriteHeader(bytes.data(), code, size);
        return faults(Verb(bytes));
    };
    EXPECT_EQ(verb(VB_Data, shortVerbLimit), "");
    EXPECT_EQ(verb(VB_Data, shortVerbLimit + 1), "verb length 0");
    EXPECT_EQ(verb(VB_TableData, longVerbLimit), "");
    EXPECT_EQ(verb(VB_TableData, longVerbLimit + 1), "extended verb length 8");
    EXPECT_EQ(verb(0x3D, 4), "verbCode 2");
    EXPECT_EQ(verb(0x1A00, 12), "extVerbCode 4");

    std::vector<std::byte> bytes(42);
    verbWriteHeader(bytes.data(), VB_TableData, bytes.size());
    putBe32(&bytes[4], VB_SignOn);
    EXPECT_EQ(faults(Verb(bytes)), "extVerbCode 4") << "a short verb in the long form";
    EXPECT_EQ(faults(Verb()), "verb length 0");
}

TEST_F(VerbCheckTest, EndsTheSessionOnlyWhenAsked)
{
    std::vector<std::byte> bytes(4);
    verbWriteHeader(bytes.data(), 0x3D, bytes.size());
    EXPECT_NE(faults(Verb(bytes), false), "");
    EXPECT_EQ(sess.termReason, TermReason::none);
    EXPECT_NE(faults(Verb(bytes), true), "");
    EXPECT_EQ(sess.termReason, TermReason::protocol);
}

// ---- The trace -----------------------------------------------------------------------------------------------------

class VerbTraceTest : public testing::Test
{
protected:
    VerbTraceTest()
    {
        for (const char* const name : {"SESSION", "INTERACTION", "VERBDUMP"}) trEnableClasses(out.get(), name);
        EXPECT_EQ(trBeginTrace(out.get(), path, 0, TraceForm::plain), 0);
    }
    ~VerbTraceTest() override { end(); }

    // Runs twice when a test has called written(), the second time from the destructor, so a trace
    // that has ended must not be ended again.
    void end()
    {
        if (trIsActive()) trEndTrace(out.get());
        trDisableClasses(out.get());
    }
    std::string written()
    {
        end();
        std::string content;
        EXPECT_EQ(fileReadAll(path, content), 0);
        return content;
    }

    const OutStream out = outOpenStream("AMENG", catchNothing, StreamType::command);
    const TestFolder folder;
    const std::string path = folder / "trace";
    SmSession sess{7};
};

TEST_F(VerbTraceTest, ShowsAllFieldsButNoSecret)
{
    for (const VerbInfo& info : verbCatalogue()) {
        VerbBuilder verb(static_cast<VerbCode>(info.code));
        for (const VerbFieldInfo& field : verbFieldsOf(info)) {
            const std::string_view text = field.isSecret ? "pAsSwOrD" : "shown";
            if (field.type == VerbType::text || field.type == VerbType::block)
                setField(verb, field, {reinterpret_cast<const std::byte*>(text.data()), text.size()});
        }
        smTraceVerb(sess, Verb(verb.finish()), VerbWay::received);
    }
    const std::string trace = written();
    // These two show that fields were written at all; without them an empty trace would pass the
    // search for secrets.
    EXPECT_NE(trace.find("\"shown\""), std::string::npos);
    EXPECT_NE(trace.find("password           8 bytes, secret"), std::string::npos);
    // Besides the plain text, this looks for the start of its bytes in hex, as one run and broken
    // after four bytes.
    for (const char* const secret : {"pAsSwOrD", "7041735377", "70417353 77"})
        EXPECT_EQ(trace.find(secret), std::string::npos) << secret;
}

TEST_F(VerbTraceTest, DrawsWhoTalksToWhom)
{
    VerbBuilder open(VB_TbOp);
    // The newline in the table's name must come out as a dot, so that a name can't begin a line of
    // its own in the trace.
    open.set(vb::TbOp::operation, 2).set(vb::TbOp::table, "Backup.Objects\nfaked");
    sess.isOutbound = true;
    smTraceVerb(sess, Verb(open.finish()), VerbWay::sent);
    sess.isOutbound = false;
    std::thread([this] {
        VerbBuilder ping(VB_Ping);
        smTraceVerb(sess, Verb(ping.finish()), VerbWay::handedOutAgain);
    }).join();
    const std::string trace = written();
    EXPECT_NE(trace.find("[TbOp : OPEN Backup.Objects.faked______] ----->> (00007)\n"), std::string::npos) << trace;
    EXPECT_NE(trace.find("(push ) ----->>         [Ping__________________________________]\n"), std::string::npos)
        << trace;
}

// ---- Random bytes --------------------------------------------------------------------------------------------------

// Each verb has a buffer of exactly its size, so that the address sanitizer finds every read beyond it.
TEST_F(VerbCheckTest, AnyBytesAreReadWithinTheirBounds)
{
    static constexpr int count = 100'000;
    std::vector<std::vector<std::byte>> verbs;
    for (const VerbInfo& info : verbCatalogue())
        verbs.push_back(builtVerb(info, [](std::size_t) { return std::byte{1}; }));
    // The fixed seed gives the same verbs in every run, so a failure can be repeated.
    std::mt19937 random(20240503);
    testing::internal::CaptureStderr();
    for (int i = 0; i < count; i++) {
        const std::vector<std::byte>& sound = verbs[random() % verbs.size()];
        // About three of four verbs keep their size; the others are cut to anything from 0 bytes
        // to one less than the whole.
        const std::size_t size = random() % 4 ? sound.size() : random() % sound.size();
        std::vector<std::byte> bytes(sound.begin(), sound.begin() + static_cast<std::ptrdiff_t>(size));
        // Changes up to three bytes. An empty verb has none to change, and `% size` would then
        // divide by zero.
        for (std::size_t changes = random() % 4; changes && size; changes--)
            bytes[random() % size] = static_cast<std::byte>(random());
        // The results don't matter, as a changed verb may be valid or not; reading it without a
        // bad access is the test.
        const Verb verb(bytes);
        (void)smIsValidVerbEx(sess, verb, false);
        smDumpVerb(verb);
    }
    (void)testing::internal::GetCapturedStderr();
}
