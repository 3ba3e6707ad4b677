// Records of definitions in export streams, and notes about the names of filespaces on the target server.
#include "export/xidefinitions.h"
#include "export/xisessions.h"
#include "kernel/bytes.h"
#include "kernel/unicode.h"

// Writes definitions to byte records with the layouts' put and reads them back with get, at nine
// stream versions for nodes and at the current one for domains. Fields that a version lacks come
// back empty or zero, and damaged records are refused. For filespaces, a short note kept in the
// row has to give back the name on the target together with the row's own name.
TEST(ExportRecords, OlderStreamsHaveFewerFields)
{
    const struct {
        int version;
        std::size_t node, group;
    } sizes[] = {{17, 96, 50}, {15, 92, 50}, {14, 78, 50}, {13, 78, 47}, {12, 56, 43},
                 {8, 54, 43},  {5, 52, 43},  {4, 48, 43},  {3, 36, 43}};
    XiNode node;
    node.name = "ANN";
    node.url = "http://x";
    node.validateProtocol = 2;
    node.emails = "ann@x.org";
    for (const auto& one : sizes) {
        SCOPED_TRACE(one.version);
        EXPECT_EQ(xiNodeLayout.fixedSizeOf(one.version), one.node);
        EXPECT_EQ(xiCopyGroupLayout.fixedSizeOf(one.version), one.group);
        // A fresh node for each version, so that a value read in an earlier round can't stand in
        // for a missing field.
        XiNode read;
        const std::vector<std::byte> record = xiNodeLayout.put(node, one.version);
        ASSERT_TRUE(xiNodeLayout.get(record, one.version, read));
        EXPECT_EQ(read.name, "ANN");
        EXPECT_EQ(read.url, one.version >= 4 ? "http://x" : "");
        EXPECT_EQ(read.validateProtocol, one.version >= 9 ? 2 : 0);
        EXPECT_EQ(read.emails, one.version >= 17 ? "ann@x.org" : "");
    }
}

TEST(ExportRecords, NothingOutsideOfARecordIsRead)
{
    const XiDomain domain{"ENG", std::string("a name in Unicode") + std::string(unicodeTag), 30, 365};
    const std::vector<std::byte> record = xiDomainLayout.put(domain);
    XiDomain read;
    ASSERT_TRUE(xiDomainLayout.get(record, xiVersion, read));
    EXPECT_EQ(read.name, domain.name);
    EXPECT_EQ(read.description, domain.description);
    // ENG in EBCDIC; its three bytes start at 16, so the description follows at 19.
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(&record[16]), 3), "\xC5\xD5\xC7");
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(&record[19]), 6), "a name"); // Unicode is not converted
    // Every shorter prefix must fail, from no bytes at all to a record lacking just its last byte.
    for (std::size_t size = 0; size < record.size(); size++)
        EXPECT_FALSE(xiDomainLayout.get(std::span(record).first(size), xiVersion, read)) << size;
    std::vector<std::byte> wrong = record;
    putBe16(&wrong[4], 0xFFFF); // the offset of the name
    EXPECT_FALSE(xiDomainLayout.get(wrong, xiVersion, read));
    // A description of xiLongestRecord bytes leaves no room for the other fields, which put
    // reports with an empty record.
    EXPECT_TRUE(xiDomainLayout.put({"ENG", std::string(xiLongestRecord, 'x')}).empty());
}

TEST(ExportRecords, LongNamesFindRoomInARow)
{
    const std::string tag(unicodeTag), longest = '/' + std::string(1000, 'x');
    const struct {
        std::string name, onTarget;
    } cases[] = {{longest, longest + "x"},
                 {longest, longest},
                 {longest + "\xC3\xB6" + tag, longest + "12" + tag},
                 {"/a", "/1"},
                 {"/a", ""},
                 {"/a", longest.substr(0, 30)}};
    for (const auto& [name, onTarget] : cases) {
        const ExportFilespace row{"", "ANN", name, xiNoteName(name, onTarget)};
        EXPECT_EQ(xiNotedName(row), onTarget);
        // The note stays below 40 bytes even for names over 1000, so it can't hold such a name
        // whole.
        EXPECT_LT(row.nameOnTarget.size(), 40u);
    }
}
