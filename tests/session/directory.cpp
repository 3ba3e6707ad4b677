#include "session/methods/directory.h"

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "platform/file.h"
#include "support/server.h"
#include "support/testfolder.h"

class DirectoryEntry : public testing::Test
{
protected:
    DirectoryEntry()
    {
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
        platformOptions.directoryRegister = platformOptions.directoryUnregister = true;
        platformOptions.directoryComment.set("Third floor");
    }
    ~DirectoryEntry() override
    {
        smAdUnregister();
        nodeDirectory.clear();
        platformOptions.directoryRegister = platformOptions.directoryUnregister = false;
        platformOptions.directoryController.set("");
        platformOptions.directoryComment.set("");
    }
    static void setNode(const std::string& name, std::uint32_t id, NodeType type = NodeType::client)
    {
        const auto node = std::make_shared<Node>();
        node->name = name;
        node->id = id;
        node->type = type;
        nodeDirectory.publish(name, node);
    }
    std::string entry() const
    {
        std::string text;
        (void)fileReadAll(folder / ("directory/" + server), text);
        return text;
    }
    std::string nodesOfEntry() const
    {
        const std::string text = entry();
        return text.substr(std::min(text.size(), text.find("Node = ")));
    }
    const TestFolder folder;
    const std::string server = admGetServerName();
};

TEST_F(DirectoryEntry, followsTheNodes)
{
    setNode("ADA", 1);
    setNode("OTHERSERVER", 2, NodeType::server);
    ASSERT_EQ(smAdRegister(), 0);
    EXPECT_TRUE(entry().starts_with("[Server/" + server + "]\nComment = Third floor\nTcpIp = ")) << entry();
    EXPECT_EQ(nodesOfEntry(), "Node = ADA\n");
    setNode("BEN", 3);
    smAdFollowNode("BEN", true);
    EXPECT_EQ(nodesOfEntry(), "Node = ADA\nNode = BEN\n");
    nodeDirectory.publish("ADA", nullptr);
    smAdFollowNode("ADA", false);
    EXPECT_EQ(nodesOfEntry(), "Node = BEN\n");
    smAdFollowPort(4711);
    EXPECT_NE(entry().find(" 4711\n"), std::string::npos);
    EXPECT_EQ(smAdUnregister(), 0);
    EXPECT_EQ(entry(), "");
}

TEST_F(DirectoryEntry, whatWasMissedComesLater)
{
    platformOptions.directoryController.set("shared");
    ASSERT_EQ(fileReplace(folder / "shared", "in the way"), 0);
    EXPECT_NE(smAdRegister(), 0);
    ASSERT_EQ(fileRemove(folder / "shared"), 0);
    ASSERT_EQ(folderMake(folder / "shared"), 0);
    setNode("BEN", 2);
    smAdFollowNode("BEN", true);
    EXPECT_TRUE(fileExists(folder / ("shared/" + server)));
}

TEST_F(DirectoryEntry, isNotMadeUnlessWanted)
{
    platformOptions.directoryRegister = false;
    EXPECT_EQ(smAdRegister(), 0);
    smAdFollowNode("ADA", true);
    EXPECT_FALSE(fileExists(folder / "directory"));
}

TEST(DirectoryOfAServer, KnowsItsNewNodes)
{
    TestServer server("ADREGISTER YES\nADCOMMENT here\n");
    server.add(NodeRegistration{.name = "ADA", .password = "secret"});
    std::string text;
    EXPECT_EQ(fileReadAll(server.folder / ("home/directory/" + admGetServerName()), text), 0);
    EXPECT_NE(text.find("Node = ADA\n"), std::string::npos) << text;
}
