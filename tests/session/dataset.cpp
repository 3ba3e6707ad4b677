// Restores from stored streams of verbs, and the audit of stored headers.
#include "session/data/smdata.h"
#include "session/data/smobjaudit.h"
#include "session/data/smobjset.h"
#include "session/sessionpair.h"

using Codes = std::vector<std::uint32_t>;

// ---- Object sets ---------------------------------------------------------------------------------------------------

class DataSet : public testing::Test
{
protected:
    DataSet()
    {
        // After two objects the next one begins a new transaction.
        set.groupObjects = 2;
        // Decides by the name whether an object is restored, and hands back the filter that is
        // sent along with it.
        set.isWanted = [](const Verb& object, std::string& hlFilter) {
            hlFilter = "/wanted";
            return object[vb::ObjectInsNorm::ll] != "other";
        };
        set.beginTxn = [] { return 0; };
        set.endTxn = [this](std::uint8_t) {
            ended++;
            return 0;
        };
        smRestoreOf(pair.server).confirm = ConfirmMode::largeObjects; // the client is asked nothing
    }

    // Takes one verb of the set. In these tests 0 asks for the next one, 91 says that the rest
    // isn't needed, and -1 is a refusal.
    int send(std::span<const std::byte> verb) { return smSendObject(pair.server, set, verb); }
    // The size is merely what the verb states. The data comes from sendData, which sends 100 bytes
    // whatever is stated here.
    int sendBegin(std::uint64_t id, const char* name = "file", std::uint8_t type = 1, std::uint64_t size = 100)
    {
        VerbBuilder verb(VB_ObjectInsNorm);
        verb.set(vb::ObjectInsNorm::version, 3).set(vb::ObjectInsNorm::objType, type).set(vb::ObjectInsNorm::objId, id);
        verb.set(vb::ObjectInsNorm::size, size)
            .set(vb::ObjectInsNorm::ll, name)
            .set(vb::ObjectInsNorm::filespace, name);
        return send(verb.finish());
    }
    // The id has to be that of the object begun before.
    int sendData(std::uint64_t id)
    {
        VerbBuilder verb(VB_FramedData);
        verb.set(vb::FramedData::version, 2).set(vb::FramedData::objId, id);
        verb.set(vb::FramedData::data, std::vector<std::byte>(100));
        return send(verb.finish());
    }
    int sendEnd()
    {
        VerbBuilder verb(VB_EndFramedData);
        return send(verb.set(vb::EndFramedData::version, 2).finish());
    }
    // Reads until nothing is left and so empties the client's end. A second call shows just what
    // was sent since.
    Codes received()
    {
        Codes codes;
        EXPECT_TRUE(smFlushVerb(pair.server));
        while (pair.clientEnd->arrived() > 0) codes.push_back(smRecvVerb(pair.client).code());
        return codes;
    }

    SessionPair pair;
    ObjectSetSend set;
    int ended = 0;
};

TEST_F(DataSet, ObjectsAreGroupedIntoTransactions)
{
    for (const std::uint64_t id : {1, 2, 3}) {
        EXPECT_EQ(sendBegin(id), 0);
        EXPECT_EQ(sendData(id), 0);
        EXPECT_EQ(sendEnd(), 0);
    }
    const Codes object{VB_ObjectInsNorm, VB_FramedData, VB_EndFramedData};
    // With two objects to a group, the third one gets a BeginTxn of its own.
    Codes expected{VB_BeginTxn};
    for (int i = 0; i < 3; i++) {
        if (i == 2) expected.push_back(VB_BeginTxn);
        expected.insert(expected.end(), object.begin(), object.end());
    }
    EXPECT_EQ(received(), expected);
    // The first transaction ended when the third object began. The second one stays open, because
    // the set hasn't ended.
    EXPECT_EQ(ended, 1);
    EXPECT_TRUE(set.isInTxn && pair.server.inTxn);
    EXPECT_EQ(set.restoredObjects, 3u);
    EXPECT_EQ(set.restoredBytes, 300u);
}

TEST_F(DataSet, UnwantedAndDeclinedObjectsAreSkipped)
{
    // The data and the end of an unwanted object are accepted with 0, but nothing goes out, not
    // even a BeginTxn.
    EXPECT_EQ(sendBegin(1, "other"), 0);
    EXPECT_EQ(sendData(1), 0);
    EXPECT_EQ(sendEnd(), 0);
    EXPECT_EQ(received(), Codes());

    // Drops the confirm mode set by the fixture, so that the client is asked again.
    smRestoreOf(pair.server) = {};
    smRestoreOf(pair.server).confirmSize = 100;
    // The answer must be there before the question, since both ends run in this thread. Its value
    // 3 declines the object.
    ASSERT_TRUE(pair.clientEnd->send(testBytes({0, 7, VB_ConfirmRespNum, 0xA5, 3, 0, 0})) && pair.clientEnd->flush());
    // An object of 100 bytes isn't larger than confirmSize and goes out unasked; 101 bytes lead to
    // a Confirm.
    for (const std::uint64_t size : {100, 101}) { // the client is asked about the second one
        EXPECT_EQ(sendBegin(2, "file", 1, size), 0);
        EXPECT_EQ(sendData(2), 0);
        EXPECT_EQ(sendEnd(), 0);
    }
    // The declined object shows its first verb and the Confirm, but neither data nor end. It is
    // the second of its group, so there is no new BeginTxn.
    EXPECT_EQ(received(),
              (Codes{VB_BeginTxn, VB_ObjectInsNorm, VB_FramedData, VB_EndFramedData, VB_ObjectInsNorm, VB_Confirm}));
}

TEST_F(DataSet, EachClientGetsTheFormThatItUnderstands)
{
    for (const bool isNew : {false, true}) {
        // The first round clears the bits and the second sets them, on the same session.
        for (const Capability bit : {takesNewSets, sendsSeveralSetRequests, takesNewerSets})
            pair.server.funcMap.set(bit, isNew);
        // No end verb follows this one, and the next round's object is accepted all the same.
        ASSERT_EQ(sendBegin(1, "directory", 2), 0);
        ASSERT_TRUE(smFlushVerb(pair.server));
        const Verb verb = smRecvVerb(pair.client);
        // The stored verb has version 3. An older client gets it rewritten as version 2, with an
        // empty filter.
        EXPECT_EQ(verb[vb::ObjectInsNorm::version], isNew ? 3 : 2);
        EXPECT_EQ(verb[vb::ObjectInsNorm::hlFilter], isNew ? "/wanted" : "");
        EXPECT_EQ(verb[vb::ObjectInsNorm::ll], "directory");
    }
}

TEST_F(DataSet, AQueryIsAnsweredFromTheFilespacesInFront)
{
    set.mode = ObjectSetMode::filespaceQuery;
    set.filespacePattern = "/home\x18";
    EXPECT_EQ(sendBegin(1, "/home/mill", 8), 0);
    EXPECT_EQ(sendBegin(2, "/other", 8), 0);
    // The filespaces, type 8, stand in front of the set. The first object of another type ends the
    // query with 91, so the rest needn't be read.
    EXPECT_EQ(sendBegin(3, "file"), 91);
    ASSERT_TRUE(smFlushVerb(pair.server));
    EXPECT_EQ(smRecvVerb(pair.client)[vb::FSQryRespEnhanced::name], "/home/mill");
    // The filespace that doesn't fit the pattern got no answer.
    EXPECT_EQ(pair.clientEnd->arrived(), 0u);
}

TEST_F(DataSet, OneObjectAloneCanBeWanted)
{
    set.onlyObject = 7;
    EXPECT_EQ(sendBegin(7), 0);
    EXPECT_EQ(sendData(7), 0);
    // The end of the one wanted object is also the end of the work, so 91 comes here and not with
    // the next object.
    EXPECT_EQ(sendEnd(), 91);
    // A single object is sent without a BeginTxn.
    EXPECT_EQ(received(), (Codes{VB_ObjectInsNorm, VB_FramedData, VB_EndFramedData}));
    EXPECT_EQ(sendData(8), -1);
    // The return value is -1 in both cases, and the status tells data without its object, 14, from
    // an object that isn't the wanted one, 2.
    EXPECT_EQ(set.status, 14);
    EXPECT_EQ(sendBegin(8), -1);
    EXPECT_EQ(set.status, 2);
}

TEST_F(DataSet, WhatIsNoVerbOfASetIsRefused)
{
    EXPECT_EQ(send(testVerb(VB_ScriptDef, 100)), -1);
    // Three bytes are too few for a verb's header.
    EXPECT_EQ(send(testBytes({1, 2, 3})), -1);
    std::vector<std::byte> cut = testVerb(VB_FramedData, 100);
    // The verb states 104 bytes but only 60 are handed over.
    cut.resize(60);
    EXPECT_EQ(send(cut), -1);
    // Not a refusal: the table of contents ends the set with 91, and none of it goes to the
    // client.
    EXPECT_EQ(send(testVerb(VB_ObjectSetTOCIndex, 300)), 91);
    EXPECT_EQ(received(), Codes());
}

// ---- The audit -----------------------------------------------------------------------------------------------------

TEST(DataAudit, HeadersAreFollowedOverPieces)
{
    const std::vector<std::byte> header = testVerb(VB_BackInsNorm, 116); // 120 bytes
    std::vector<std::byte> lookalike(120);
    // The fourth byte is the one by which a verb is known. The rest stays 0, so the length and
    // code make no header.
    lookalike[3] = verbMagic;
    // The status is 2 while a header goes on into the next piece, 3 once its end has been seen,
    // and 1 where there is none. The same lookalike is plain data if 0 is recorded, but a damaged
    // header if 120 is.
    struct {
        const char* name;
        std::vector<std::byte> start;
        int recorded;
        std::vector<std::size_t> pieces;
        std::vector<int> status;
        int rc;
        // The size to be recorded instead. It is empty where the record was right, or where no
        // header was found to correct it by.
        std::optional<int> corrected;
    } const cases[] = {
        {"in two pieces", header, 120, {50, 4000}, {2, 3}, auditOk, {}},
        {"in one", header, 120, {4050}, {3}, auditOk, {}},
        {"first bytes apart", header, 120, {2, 3000}, {2, 3}, auditOk, {}},
        {"recorded wrongly", header, 100, {4050}, {3}, auditOk, 120},
        {"not recorded", header, -1, {4050}, {3}, auditOk, 120},
        {"plain data", lookalike, 0, {50, 4000}, {1, 1}, auditOk, {}},
        {"damaged", lookalike, 120, {4050}, {1}, auditBadHeader, {}},
    };
    for (const auto& [name, start, recorded, pieces, status, rc, corrected] : cases) {
        SCOPED_TRACE(name);
        // Remembers between the pieces how far the header has come, so a new object needs a new
        // one.
        SmAudit audit;
        audit.reports = true;
        audit.recordedSize = [size = recorded](std::uint64_t, int& headerSize) {
            headerSize = size;
            return 0;
        };
        std::vector<std::byte> object = start;
        // Longer than the pieces together, which take 4050 bytes at most, so the audit doesn't
        // reach the end of the object.
        object.resize(5000);
        std::size_t offset = 0;
        std::optional<int> lastCorrected;
        for (std::size_t i = 0; i < pieces.size(); i++) {
            AuditStatus found{};
            std::optional<int> size;
            EXPECT_EQ(smAuditObjectData(audit, 9, std::span(object).subspan(offset, pieces[i]), found, size), rc);
            EXPECT_EQ(static_cast<int>(found), status[i]);
            // A correction may come with one piece and not with the next, so the last one is kept.
            if (size) lastCorrected = size;
            offset += pieces[i];
        }
        EXPECT_EQ(lastCorrected, corrected);
    }
}
