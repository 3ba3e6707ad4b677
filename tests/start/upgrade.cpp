// The start modes of the upgrade utility, with a database that was in use.
#include "command/admtables.h"
#include "inventory/imzpx.h"
#include "platform/file.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
class Upgrade : public testing::Test
{
protected:
    Upgrade() { EXPECT_EQ(system(("ln -s " KORB_BUILD_FOLDER "/korbserver " + utility).c_str()), 0); }

    int run(const std::string& words, const std::string& program, const std::string& before = {})
    {
        FILE* const pipe = popen(
            (before + " " + program + " -r " + server.folder.path() + "/registry " + words + " 2>&1").c_str(), "r");
        output.clear();
        for (char bytes[4096]; const std::size_t count = std::fread(bytes, 1, sizeof bytes, pipe);)
            output.append(bytes, count);
        return WEXITSTATUS(pclose(pipe));
    }
    int run(const std::string& words) { return run(words, utility); }
    bool says(int number) const
    {
        return output.find("KVQ" + std::to_string(10'000 + number).substr(1)) != output.npos;
    }

    TestServer server;
    const std::string utility = server.folder / "qvtupgrd64";
    std::string output; // of the last run
};

std::uint32_t idOf(const char* node) { return admGetNodeId(node).value_or(0); }

bool isConversionNeeded()
{
    tmTxn txn(HERE);
    return imZpxConversionNeeded(txn);
}

void setConversion(std::uint32_t state)
{
    ImAttributes attributes;
    attributes.fsConversion = state;
    tmTxn txn(HERE);
    EXPECT_EQ(imAttributes.update(txn, attributes, &ImAttributes::fsConversion), 0);
    EXPECT_EQ(txn.end(), tmOk);
}
} // namespace

TEST_F(Upgrade, IsPreparedUnlessSomethingStandsInItsWay)
{
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    server.add(NodeRegistration{.name = "FILER", .password = "secret", .type = NodeType::nas});
    store(BackupObject{.node = idOf("ANN"), .fs = 1, .high = "/", .low = "a"});
    store(ArchiveObject{.node = idOf("FILER"), .fs = 1, .high = "/", .low = "a"});
    server.halt();
    EXPECT_EQ(run("PREPAREDB"), 0) << output;
    EXPECT_TRUE(says(991) && !says(1444) && !says(1445) && !says(1398)) << output;

    server.start();
    store(ArchiveObject{.node = idOf("ANN"), .fs = 1, .high = "/", .low = "a"});
    store(BackupObject{.node = idOf("FILER"), .fs = 1, .state = ImState::inactive, .high = "/", .low = "a"});
    server.halt();
    EXPECT_EQ(run("prep"), 0) << output;
    EXPECT_TRUE(says(991) && says(1444) && says(1445)) << output;
    EXPECT_EQ(run("EXTRACTDB HLADDRESS=target LLADDRESS=1500"), 1);
    EXPECT_TRUE(says(1444) && says(8013)) << output;

    for (const char* mode : {"PREPAREDB", "EXTRACTDB HLADDRESS=target LLADDRESS=1500"}) { // the nodes cannot be read
        EXPECT_EQ(run(mode, utility, "KORB_FAULTS='fail upgrade.nodes 99'"), 4);
        EXPECT_TRUE(says(2032) && !says(991) && !says(8013)) << output;
    }

    server.start();
    setConversion(1);
    server.halt();
    for (const char* mode : {"PREPAREDB", "EXTRACTDB HLADDRESS=target LLADDRESS=1500"}) {
        EXPECT_EQ(run(mode), 4);
        EXPECT_TRUE(says(1398) && !says(991) && !says(8013)) << output;
    }
}

TEST_F(Upgrade, OldNamesOfMainframesMustBeConverted)
{
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    setConversion(0);
    const auto change = [](auto work) {
        tmTxn txn(HERE);
        EXPECT_EQ(work(static_cast<tmTxnDesc*>(txn)), 0);
        EXPECT_EQ(txn.end(), tmOk);
    };
    change([](tmTxnDesc* txn) { return filespaces.insert(txn, {.node = idOf("ANN"), .id = 1, .type = "YTB"}); });
    EXPECT_FALSE(isConversionNeeded());
    change([](tmTxnDesc* txn) { return nodes.update(txn, Node{.name = "ANN", .platform = "ZPXOS"}, &Node::platform); });
    EXPECT_TRUE(isConversionNeeded());
    change([](tmTxnDesc* txn) {
        return filespaces.update(txn, {.node = idOf("ANN"), .id = 1, .type = "HFS"}, &Filespace::type);
    });
    EXPECT_FALSE(isConversionNeeded());
    setConversion(1); // was interrupted
    EXPECT_TRUE(isConversionNeeded());
}

TEST_F(Upgrade, ChecksWhatItIsTold)
{
    server.halt();
    const std::string manifest = server.folder / "manifest";
    const std::string toTape = "EXTRACTDB DEVCLASS=tape MANIFEST=" + manifest + " ",
                      toServer = "EXTRACTDB HLA=host LLA=1500 ";
    const struct {
        std::string words;
        int message;
    } cases[] = {
        {"PREPAREDB FIX=YES", 2020},
        {"PREPAREDB now", 2023},
        {"EXTRACTDB", 2022},
        {"EXTRACTDB DEVCLASS=tape", 2022},
        {"EXTRACTDB HLADDRESS=host", 2022},
        {"EXTRACTDB HLADDRESS = host", 2005},
        {"EXTRACTDB HLADDRESS =host", 2003},
        {"EXTRACTDB HLADDRESS=", 2004},
        {"EXTRACTDB \\\"now", 2002},
        {toServer + "MANIFEST=" + manifest, 2022},
        {toServer + "SCRATCH=YES", 2022},
        {toServer + "LLADDRESS=15a", 1998},
        {toServer + "EVENTBASEDUSED=N", 8013},
        {toServer + "MAXSTREAM=5", 1998},
        {toServer + "MAXSTREAM=5 MAXPROCESS=5", 8013},
        {toServer + "MAXPROCESS=21", 1998},
        {toTape + "LLADDRESS=1500", 2356},
        {toTape + "DEVCLASS=" + std::string(31, 'x'), 2343},
        {toTape + "VOLUMENAMES=" + std::string(1025, 'x'), 2345},
        {toTape + "SCRATCH=NO", 2022},
        {toTape + "SCRATCH=NO MAXSTREAM=3 VOLUMENAMES=a,b", 1377},
        {toTape + "SCRATCH=NO MAXSTREAM=3 'VOLUMENAMES=a, b,c'", 8013},
        {toTape + "MANIFEST=/nowhere/manifest", 1998},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(run(test.words), test.message == 8013 ? 1 : 3) << test.words;
        EXPECT_TRUE(says(test.message)) << test.words << '\n' << output;
    }
    EXPECT_FALSE(fileExists(manifest));
    ASSERT_EQ(fileReplace(manifest, "of last week"), 0);
    EXPECT_EQ(run(toTape), 1) << output;
    std::string content;
    EXPECT_EQ(fileReadAll(manifest, content), 0);
    EXPECT_EQ(content, "of last week");

    for (const char* mode : {"PREPAREDB", "EXTRACTDB"}) {
        EXPECT_EQ(run(mode, KORB_BUILD_FOLDER "/korbserver"), 2);
        EXPECT_TRUE(says(2000)) << output;
    }
}
