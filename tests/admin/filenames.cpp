// Names of files in commands.
#include "kernel/paths.h"
#include "messages/admin.h"
#include "platform/file.h"
#include "process/fmtvol.h"
#include "support/adminclient.h"
#include "support/server.h"

namespace
{
struct FileNames : testing::Test {
    TestServer server;
    std::optional<AdminClient> joe;

    FileNames()
    {
        server.addSystemAdmin("JOE", "joes");
        joe.emplace(server.connect(), asAdmin("JOE"), "joes");
    }
    int run(const std::string& command) // and waits for its process
    {
        const int rc = joe->run(command).rc;
        EXPECT_TRUE(untilTrue([] {
            ProcInfo process;
            return !procNextInfo(1, process);
        }));
        return rc;
    }
    static std::string contentOf(const std::string& file)
    {
        std::string content;
        EXPECT_EQ(fileReadAll(psInInstance(file), content), 0) << file;
        return content;
    }
};
} // namespace

TEST_F(FileNames, BelongToOneVolumeFromTheCommandToItsDefinition)
{
    const std::string define = "DEFINE VOLUME BACKUPPOOL new FORMATSIZE=5 WAIT=YES", path = psInInstance("new");
    {
        const ProcVolumeName taken(path);
        for (const std::string& command : {define, std::string("DEFINE DBVOLUME ./new FORMATSIZE=5 WAIT=YES"),
                                           std::string("BACKUP DEVCONFIG FILENAMES=new")})
            EXPECT_NE(joe->run(command).rc, RC_OK) << command;
        EXPECT_FALSE(fileExists(path));
        ASSERT_EQ(fileReplace(path, std::string(5 << 20, '\0')), 0); // the file as it is while the volume is being made
        for (const char* const command :
             {"DEFINE VOLUME ARCHIVEPOOL ./new", "DEFINE DBVOLUME new", "DEFINE LOGVOLUME new"})
            EXPECT_TRUE(joe->run(command).says(ADM_VOLUME_IN_USE)) << command;
        ASSERT_EQ(fileRemove(path), 0);
    }
    EXPECT_EQ(joe->run(define).rc, RC_OK);
    ASSERT_EQ(fileRemove(path), 0); // as if the volume's disk were missing
    EXPECT_TRUE(joe->run("DEFINE DBVOLUME new FORMATSIZE=5").says(ADM_VOLUME_ALREADY_DEFINED));
    EXPECT_TRUE(joe->run("DEFINE LOGVOLUME large FORMATSIZE=20000").says(ADM_LOG_MAX_CAPACITY_EXCEEDED));
}

TEST_F(FileNames, CostNobodyAFileWhenAListIsWrittenThere)
{
    for (const std::string& command : {std::string("DEFINE VOLUME BACKUPPOOL volume FORMATSIZE=2 WAIT=YES"),
                                       std::string("DEFINE SCRIPT ONE \"query db\""),
                                       "DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=" + psGetInstancePath()})
        ASSERT_EQ(joe->run(command).rc, RC_OK) << command;
    ASSERT_EQ(fileReplace(psInInstance("letter"), "Dear Joe\n"), 0);
    const std::string volume = contentOf("volume");
    const struct {
        std::string command;
        bool isOfAnyText = false; // the command also appends to other text files
    } cases[] = {{"BACKUP DEVCONFIG FILENAMES="},
                 {"BACKUP VOLHISTORY FILENAMES="},
                 {"EXPORT POLICY DEVCLASS=FILES USEDVOLUMELIST="},
                 {"QUERY SCRIPT FORMAT=RAW OUTPUTFILE=", true}};
    for (const auto& [command, isOfAnyText] : cases) {
        (void)run(command + "volume");
        EXPECT_EQ(contentOf("volume"), volume) << command;
        if (!isOfAnyText) (void)run(command + "letter");
        EXPECT_EQ(contentOf("letter"), "Dear Joe\n") << command;
        ASSERT_EQ(fileReplace(psInInstance("list"), ""), 0);
        for (int time = 0; time < 2; time++) EXPECT_EQ(run(command + "list"), RC_OK) << command << time;
        EXPECT_NE(contentOf("list"), "") << command;
    }
}
