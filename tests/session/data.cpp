// Objects between clients and the storage.

#include "session/data/smdata.h"
#include "session/sessionpair.h"

// Builds the header that is stored in front of an object's data. It states 5000 bytes whatever
// data a test puts behind it, and a larger nameSize makes it longer.
static std::vector<std::byte> storedHeader(std::size_t nameSize = 20)
{
    VerbBuilder verb(VB_BackInsNorm);
    verb.set(vb::BackInsNorm::version, 1)
        .set(vb::BackInsNorm::objType, 2)
        .set(vb::BackInsNorm::node, "MILL")
        .set(vb::BackInsNorm::mgmtClass, "STANDARD")
        .set(vb::BackInsNorm::hl, std::string(nameSize, '/'))
        .set(vb::BackInsNorm::ll, "file")
        .set(vb::BackInsNorm::size, 5000);
    return copyOf(verb.finish());
}

// Gives the body that testVerb makes for this size. The tests compare it with extended verbs too,
// so a body must not depend on the verb's code.
static std::vector<std::byte> testData(std::size_t size)
{
    const std::vector<std::byte> verb = testVerb(VB_Data, size);
    return {verb.begin() + shortVerbHeader, verb.end()};
}

static std::vector<std::byte> joined(std::initializer_list<std::span<const std::byte>> parts)
{
    std::vector<std::byte> all;
    for (const std::span<const std::byte> part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

// ---- From the client -----------------------------------------------------------------------------------------------

static void sendVerbs(SmSession& sess, std::initializer_list<std::pair<std::uint32_t, std::size_t>> verbs)
{
    for (const auto& [code, size] : verbs) {
        std::vector<std::byte> verb = testVerb(code, size);
        // A failed ASSERT leaves this helper only, and the calling test goes on.
        ASSERT_TRUE(smSendVerb(sess, verb));
    }
    // The server reads in the same thread later, so the verbs must have left the client's buffer
    // by then.
    ASSERT_TRUE(smFlushVerb(sess));
}

static int readObject(SmSession& sess, std::size_t pull, std::vector<std::byte>& object)
{
    for (;;) {
        std::vector<std::byte> buffer(pull);
        std::size_t received = 0;
        if (const int rc = smRecvNextData(sess, buffer, received)) return rc;
        object.insert(object.end(), buffer.begin(), buffer.begin() + static_cast<std::ptrdiff_t>(received));
        // A buffer that isn't filled marks the end: 2000 bytes pulled by 700 come as 700, 700 and
        // 600. If the size is a multiple of pull, one more call returns 0 bytes.
        if (received < pull) return 0;
    }
}

TEST(DataRecv, TheStorageGetsTheHeaderAndAllData)
{
    const std::vector<std::byte> header = storedHeader();
    const std::vector<std::byte> expected = joined({header, testData(2000), testData(300000), testData(1)});
    // The pulls cut the object in different places: 10 bytes end within the header, 262144 within
    // the large verb, and 1000000 take everything at once.
    for (const CrcMode mode : {CrcMode::off, CrcMode::data, CrcMode::all})
        for (const std::size_t pull : {10u, 1000u, 262144u, 1000000u}) {
            SCOPED_TRACE(pull);
            SessionPair pair;
            pair.setCrc(mode);
            // The Confirm lies between data verbs and must not show up in the object. EndTxn ends
            // the object and has to remain for the next smRecvVerb.
            sendVerbs(pair.client,
                      {{VB_Data, 2000}, {VB_Confirm, 0}, {VB_ExtendedData, 300000}, {VB_Data, 1}, {VB_EndTxn, 2}});
            ASSERT_EQ(smBeginDataRecv(pair.server, header), 0);
            std::vector<std::byte> object;
            ASSERT_EQ(readObject(pair.server, pull, object), 0);
            EXPECT_TRUE(object == expected);
            // 2000 + 300000 + 1 bytes from the client. The header put in front isn't counted.
            EXPECT_EQ(pair.server.objectBytes, 302001u);
            EXPECT_EQ(smRecvVerb(pair.server).code(), VB_EndTxn);
            EXPECT_FALSE(smTakeCrcFailure(pair.server));
            // The answer to the Confirm still lies in the server's buffer and reaches the client
            // by this flush.
            ASSERT_TRUE(smFlushVerb(pair.server));
            EXPECT_EQ(smRecvVerb(pair.client)[vb::ConfirmResp::status], 1);
        }
}

TEST(DataRecv, DamagedObjectsAreMarked)
{
    struct {
        CrcMode mode;
        std::size_t fromEnd; // place of the damage
        bool isMarked;
    } const cases[] = {{CrcMode::off, 500, false},
                       {CrcMode::data, 500, true},
                       {CrcMode::all, 500, true},
                       {CrcMode::data, 20, false},
                       {CrcMode::all, 20, true}};
    for (const auto& [mode, fromEnd, isMarked] : cases) {
        SessionPair pair;
        pair.setCrc(mode);
        sendVerbs(pair.client, {{VB_Data, 2000}, {VB_EventLog, 100}});
        // The EventLog is the last verb and has a body of 100 bytes, so 500 from the end lies in
        // the object's data and 20 in the EventLog.
        pair.serverEnd->damage(pair.serverEnd->arrived() - fromEnd);
        ASSERT_EQ(smBeginDataRecv(pair.server), 0);
        std::vector<std::byte> object;
        // Damage doesn't stop the receive: the object arrives in full, and the failure is learned
        // from smTakeCrcFailure alone.
        ASSERT_EQ(readObject(pair.server, 700, object), 0);
        EXPECT_EQ(object.size(), 2000u);
        // Damage in the EventLog counts in mode all although no one has received that verb yet, so
        // the mark can stem from the verb behind the object.
        EXPECT_EQ(smTakeCrcFailure(pair.server), isMarked);
    }
}

TEST(DataRecv, WhatIsLeftIsDroppedUpToTheNextVerb)
{
    SessionPair pair;
    pair.setCrc(CrcMode::data);
    sendVerbs(pair.client,
              {{VB_Data, 2000}, {VB_Data, 0}, {VB_ExtendedData, 200000}, {VB_Confirm, 0}, {VB_SignOff, 0}});
    std::vector<std::byte> buffer(100);
    std::size_t received = 0;
    ASSERT_EQ(smBeginDataRecv(pair.server, storedHeader()), 0);
    ASSERT_EQ(smRecvNextData(pair.server, buffer, received), 0);
    // Drops the rest, even the empty data verb that would be a protocol error while reading. The
    // Confirm on the way is still answered, with 2 instead of 1.
    ASSERT_EQ(smAbsorbData(pair.server), 0);
    EXPECT_EQ(smRecvVerb(pair.server).code(), VB_SignOff);
    ASSERT_TRUE(smFlushVerb(pair.server));
    EXPECT_EQ(smRecvVerb(pair.client)[vb::ConfirmResp::status], 2);
    EXPECT_EQ(smAbsorbData(pair.server), 0) << "there is nothing left";
}

TEST(DataRecv, ObjectsThatCannotBeStoredEndTheReceive)
{
    // Both cases return -1, and the reason tells them apart: a client that signs off within an
    // object has broken no rule, while an empty data verb is an error of protocol.
    struct {
        const char* name;
        std::initializer_list<std::pair<std::uint32_t, std::size_t>> verbs;
        TermReason reason;
    } const cases[] = {
        {"the client gives up", {{VB_Data, 10}, {VB_SignOff, 0}}, TermReason::none},
        {"no data in a data verb", {{VB_Data, 0}}, TermReason::protocol},
    };
    for (const auto& [name, verbs, reason] : cases) {
        SCOPED_TRACE(name);
        SessionPair pair;
        sendVerbs(pair.client, verbs);
        ASSERT_EQ(smBeginDataRecv(pair.server), 0);
        std::vector<std::byte> object;
        EXPECT_EQ(readObject(pair.server, 1000, object), -1);
        EXPECT_EQ(pair.server.termReason, reason);
    }
}

TEST(DataRecv, NoVerbIsReceivedWithinAnObject)
{
    SessionPair pair;
    ASSERT_EQ(smBeginDataRecv(pair.server), 0);
    // Nothing was sent, so the refusal has to come from the object that is still being received,
    // not from the verb itself.
    EXPECT_FALSE(smRecvVerb(pair.server));
    EXPECT_EQ(pair.server.termReason, TermReason::internal);
}

// ---- To the client -------------------------------------------------------------------------------------------------

struct Sent {
    // Code and body size of the verbs in the order of their arrival, without the verb headers.
    std::vector<std::pair<std::uint32_t, std::size_t>> verbs;
    // The bodies joined together. Descriptions of objects are left out, so this can be compared
    // with the data alone.
    std::vector<std::byte> data;
};

static Sent received(SessionPair& pair)
{
    Sent sent;
    EXPECT_TRUE(smFlushVerb(pair.server));
    // Both ends live in this thread and the server has been flushed, so no bytes left means that
    // nothing more will come.
    while (pair.clientEnd->arrived() > 0) {
        const Verb verb = smRecvVerb(pair.client);
        // Without this a broken verb could keep the loop running. The check of termReason below
        // then reports it.
        if (!verb) break;
        // The header's size depends on the code, since extended verbs have a longer one.
        const std::span<std::byte> body = verb.bytes().subspan(verbHeaderSize(verb.code()));
        sent.verbs.emplace_back(verb.code(), body.size());
        if (verb.code() != VB_BackInsNorm) sent.data.insert(sent.data.end(), body.begin(), body.end());
    }
    EXPECT_EQ(pair.client.termReason, TermReason::none);
    return sent;
}
using Verbs = std::vector<std::pair<std::uint32_t, std::size_t>>;

TEST(DataSend, DataGoesOutInTheLargestVerbsThatTheClientTakes)
{
    // A short verb holds 32764 bytes behind its 4 byte header, so 100000 = 3 * 32764 + 1708. An
    // extended one holds 1048564 behind 12 bytes, so one byte more needs a second verb. The
    // partial object of 40000 bytes begins with 16382, half of a short verb's data, and 23618
    // follow.
    struct {
        bool isExtended, isPartial;
        std::size_t size;
        Verbs verbs;
    } const cases[] = {
        {false, false, 100000, {{VB_Data, 32764}, {VB_Data, 32764}, {VB_Data, 32764}, {VB_Data, 1708}}},
        {true, false, 100000, {{VB_ExtendedData, 100000}}},
        {true, false, 1048565, {{VB_ExtendedData, 1048564}, {VB_ExtendedData, 1}}},
        {true, true, 40000, {{VB_PartialObjData, 16382}, {VB_PartialObjData, 23618}}},
        {false, true, 32764, {{VB_PartialObjData, 32764}}},
    };
    for (const CrcMode mode : {CrcMode::off, CrcMode::data, CrcMode::all})
        for (const auto& [isExtended, isPartial, size, verbs] : cases) {
            SCOPED_TRACE(size);
            SessionPair pair;
            pair.setCrc(mode);
            pair.server.funcMap.set(canExtendedData, isExtended);
            // With its 12 header bytes the verb is exactly size bytes long. The data looks like a
            // verb itself, and still has to arrive unchanged.
            const std::vector<std::byte> data = testVerb(VB_ExtendedData, size - 12);
            smBeginDataSend(pair.server, {.isPartial = isPartial});
            // The length is told after smBeginDataSend and before the first data.
            ASSERT_EQ(smSetRetrieveLength(pair.server, size), 0);
            ASSERT_EQ(smSendData(pair.server, data), 0);
            const Sent sent = received(pair);
            EXPECT_EQ(sent.verbs, verbs);
            EXPECT_TRUE(sent.data == data);
            EXPECT_EQ(pair.server.objectBytes, size);
        }
}

TEST(DataSend, StoredHeadersAreTakenOffWhereverPiecesEnd)
{
    // The data is itself a verb of 4 + 496 bytes, so taking off more than the one stored header
    // would be noticed.
    const std::vector<std::byte> header = storedHeader(), data = testVerb(VB_Data, 496);
    const std::vector<std::byte> object = joined({header, data});
    // The first piece ends within the 4 bytes that begin a verb, right behind them, around the end
    // of the header, or with the object. In the last case the second piece is empty and must do no
    // harm.
    for (const std::size_t first : {std::size_t{1}, std::size_t{3}, std::size_t{4}, header.size() - 1, header.size(),
                                    header.size() + 1, object.size()}) {
        SCOPED_TRACE(first);
        SessionPair pair;
        smBeginDataSend(pair.server, {.headerSize = static_cast<std::uint16_t>(header.size())});
        ASSERT_EQ(smSetRetrieveLength(pair.server, object.size()), 0);
        ASSERT_EQ(smSendData(pair.server, std::span(object).first(first)), 0);
        ASSERT_EQ(smSendData(pair.server, std::span(object).subspan(first)), 0);
        EXPECT_TRUE(received(pair).data == data);
    }
}

TEST(DataSend, TheBeginningOfAnObjectIsJudged)
{
    const std::vector<std::byte> good = storedHeader();
    std::vector<std::byte> tooShort = good;
    // A verb begins with its length in two bytes, so this header now claims 50 bytes. The bytes
    // behind stay as they were.
    putBe16(tooShort.data(), 50);
    const std::size_t size = good.size();
    struct {
        const char* name;
        std::size_t expectedSize;
        std::vector<std::byte> object;
        // What smSendData returns. The same bytes give 13 where a header was recorded and 0 where
        // none was, because they then count as data.
        int result;
        // What reaches the client. The object is the start and 100 more bytes: 100 arrive if a
        // header is taken off, 5 + 100 = 105 if five plain bytes stay in front, and 0 after a
        // refusal.
        std::size_t dataSize;
    } const cases[] = {
        {"as recorded", size, good, 0, 100},
        {"recorded wrongly", size - 5, good, 0, 100},
        {"not recorded", 0, good, 0, 100},
        {"shorter than any", size, tooShort, 13, 0},
        {"data that looks like one", 0, tooShort, 0, good.size() + 100},
        {"another verb", size, testVerb(VB_EventLog, 60), 13, 0},
        {"none where one must be", size, testBytes({1, 2, 3, 4, 5}), 13, 0},
        {"none", 0, testBytes({1, 2, 3, 4, 5}), 0, 105},
        {"destroyed on purpose", size, copyOf(smGetDummyShredVerb()), 24, 0},
    };
    for (const auto& [name, expectedSize, start, result, dataSize] : cases) {
        SCOPED_TRACE(name);
        SessionPair pair;
        const std::vector<std::byte> object = joined({start, std::vector<std::byte>(100)});
        // The recorded size is a hint: when it is 5 too small or 0, a valid header is still taken
        // off by its own length.
        smBeginDataSend(pair.server, {.headerSize = static_cast<std::uint16_t>(expectedSize)});
        ASSERT_EQ(smSetRetrieveLength(pair.server, object.size()), 0);
        EXPECT_EQ(smSendData(pair.server, object), result);
        EXPECT_EQ(received(pair).data.size(), dataSize);
    }
}

TEST(DataSend, TheSmallestObjectsHaveNoHeader)
{
    SessionPair pair;
    smBeginDataSend(pair.server, {});
    // Two bytes are fewer than the four that begin a verb. They must go out as data and not be
    // held back for more.
    ASSERT_EQ(smSetRetrieveLength(pair.server, 2), 0);
    ASSERT_EQ(smSendData(pair.server, testBytes({7, 8})), 0);
    EXPECT_EQ(received(pair).verbs, (Verbs{{VB_Data, 2}}));
}

// ---- No-query restores ---------------------------------------------------------------------------------------------

static bool describeMoved(ObjectNow& now)
{
    // The path becomes 14 letters shorter and the class 18 longer than in the stored header, so
    // the new header is 4 bytes longer and can't simply be written over the old one.
    now.highLevel = "/moved";
    now.lowLevel = "file";
    now.mgmtClass = "A-CLASS-WITH-A-LONGER-NAME";
    return true;
}

TEST(DataSend, ARestoreDescribesObjectsAsTheyAreNow)
{
    SessionPair pair;
    const std::vector<std::byte> header = storedHeader();
    const std::vector<std::byte> object = joined({header, testBytes({1, 2, 3})});
    for (const bool isEnhanced : {false, true}) {
        pair.server.funcMap.set(canEnhancedHeaders, isEnhanced);
        SmRestore& restore = smRestoreOf(pair.server);
        // Also sets the state back for the second round. The header states 5000 bytes, which is
        // below 5001, so the client isn't asked for a confirmation.
        restore = {.isRunning = true, .confirm = ConfirmMode::largeObjects, .confirmSize = 5001};
        restore.describe = describeMoved;
        smBeginDataSend(pair.server, {.headerSize = static_cast<std::uint16_t>(header.size())});
        ASSERT_EQ(smSetRetrieveLength(pair.server, object.size()), 0);
        ASSERT_EQ(smSendData(pair.server, object), 0);
        EXPECT_EQ(restore.state, NqrState::described);
        ASSERT_TRUE(smFlushVerb(pair.server));

        const Verb told = smRecvVerb(pair.client);
        EXPECT_EQ(told.code(), isEnhanced ? VB_BackInsNormEnhanced : VB_BackInsNorm);
        // The node isn't set by describeMoved and comes from the stored header, as does the size
        // of 5000, although just 3 bytes follow.
        EXPECT_EQ(told[vb::BackInsNorm::node], "MILL");
        EXPECT_EQ(told[vb::BackInsNorm::hl], "/moved");
        EXPECT_EQ(told[vb::BackInsNorm::mgmtClass], "A-CLASS-WITH-A-LONGER-NAME");
        EXPECT_EQ(told[vb::BackInsNorm::size], 5000u);
        if (isEnhanced) {
            EXPECT_EQ(told[vb::BackInsNormEnhanced::state], 1);
        }
        // The data follows in a verb of its own: 4 header bytes and 3 of data.
        EXPECT_EQ(smRecvVerb(pair.client).bytes().size(), 7u);
    }
}

TEST(DataSend, ARestoreSendsSpaceManagedObjectsWithoutData)
{
    SessionPair pair;
    const std::vector<std::byte> header = storedHeader();
    bool isDescribed = false;
    SmRestore& restore = smRestoreOf(pair.server);
    restore.isRunning = true;
    // Returns the value just assigned, so the object counts as described and as space-managed at
    // once.
    restore.describe = [](ObjectNow& now) { return now.isSpaceManaged = true; };
    restore.sendMigratedVerb = [&] {
        isDescribed = true;
        return true;
    };
    smBeginDataSend(pair.server, {});
    // Here -1 means that no data may follow. The callback has taken over the answer, and as it
    // sends nothing in this test, the client gets no verb.
    EXPECT_EQ(smSendData(pair.server, joined({header, testBytes({1, 2, 3})})), -1);
    EXPECT_TRUE(isDescribed);
    EXPECT_EQ(restore.state, NqrState::described);
    EXPECT_TRUE(received(pair).verbs.empty());
}

TEST(DataSend, AClientIsAskedAfterSoManyDataVerbs)
{
    SessionPair pair;
    SmRestore& restore = smRestoreOf(pair.server);
    // An interval of 2 puts a Confirm behind two data verbs.
    restore = {.isRunning = true, .state = NqrState::announced, .confirmInterval = 2};
    smBeginDataSend(pair.server, {.isPartial = true});
    // The answers are sent before the questions, because smSendData waits for them in this same
    // thread. The second byte is the verb's length, 5, and the last one the status.
    for (const int status : {1, 2}) ASSERT_TRUE(pair.clientEnd->send(testBytes({0, 5, VB_ConfirmResp, 0xA5, status})));
    ASSERT_TRUE(pair.clientEnd->flush());
    EXPECT_EQ(smSendData(pair.server, std::vector<std::byte>(100000)), -1) << "the second answer is no";
    // The second answer ends the sending after 4 * 16382 = 65528 of the 100000 bytes.
    const Verbs asked{{VB_PartialObjData, 16382}, {VB_PartialObjData, 16382}, {VB_Confirm, 0},
                      {VB_PartialObjData, 16382}, {VB_PartialObjData, 16382}, {VB_Confirm, 0}};
    EXPECT_EQ(received(pair).verbs, asked);
}
