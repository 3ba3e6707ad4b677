// Recovery plans that the server in this process keeps on another server.
#include "command/command.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/drm.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "platform/thread.h"
#include "process/process.h"
#include "support/adminclient.h"
#include "support/program.h"
#include "support/server.h"

namespace
{
// Runs two servers, alpha inside this process and far as a separate program, and checks recovery
// plans that alpha writes and far stores. The constructor makes alpha known to far as a node and
// far known to alpha as a server, so the names and the password on both sides must agree. run()
// gives a command to alpha and runThere() to far; both hand back the reply after checking its
// return code.
class RemotePlans : public testing::Test
{
protected:
    RemotePlans()
    {
        far.prepare("FORMAT 1 log=33 1 db=33");
        far.start();
        for (const char* command :
             {"register node alpha alphas type=server", "define volume archivepool keep formatsize=40",
              "register admin joe joes", "grant authority joe classes=system"})
            far.type(command);
        EXPECT_TRUE(far.says(ADM_VOL_STORAGE_DEFINED) && far.says(ADM_AUTH_GRANTED));
        joe = std::make_unique<AdminClient>(far.connect(), asAdmin("JOE"), "joes");
        alpha.addSystemAdmin("ADMIN", "admin");
        admin = std::make_unique<AdminClient>(alpha.connect(), asAdmin("ADMIN"), "admin");
        run("set servername alpha");
        run("define server far nodename=alpha password=alphas hladdress=127.0.0.1 lladdress=" +
            std::to_string(far.port));
        run("define devclass remote devtype=server servername=far maxcapacity=30m retryperiod=0");
        EXPECT_EQ(folderMake(alpha.folder / "plans"), 0);
    }
    AdminReply run(const std::string& command, int rc = RC_OK) { return give(*admin, command, rc); }
    AdminReply runThere(const std::string& command, int rc = RC_OK) { return give(*joe, command, rc); }
    static AdminReply give(AdminClient& client, const std::string& command, int rc)
    {
        AdminReply reply = client.run(command);
        EXPECT_EQ(reply.rc, rc) << command << "\n" << reply.text;
        return reply;
    }

    // The order matters: far takes its port from alpha, so alpha has to be built first, and the
    // two clients at the end are destroyed before the servers they talk to.
    TestServer alpha;
    TestProgram far{"korbserver", alpha.port + 2};
    std::unique_ptr<AdminClient> joe, admin;
};
} // namespace

TEST_F(RemotePlans, AreFoundAndReadFromBothSides)
{
    // saverpf=yes leaves a copy in the plans folder too. Its text and size are what the answers of
    // both servers are compared with.
    EXPECT_TRUE(run("prepare devclass=remote saverpf=yes planprefix=" + (alpha.folder / "plans/") + " wait=yes")
                    .says(DRM_RPF_CREATED_ON_TARGET));
    std::vector<std::string> files;
    std::string text;
    ASSERT_EQ(folderList(alpha.folder / "plans", files), 0);
    ASSERT_EQ(files.size(), 1u);
    ASSERT_EQ(fileReadAll(alpha.folder / "plans/" + files[0], text), 0);

    const std::string name = "FAR." + files[0], size = std::to_string(text.size());
    const std::vector<std::vector<std::string>> row{{name, "ALPHA", "REMOTE", "RPFILE", size}};
    const std::string columns = "select rpf_name, node_name, devclass_name, type, rpf_size from ";
    EXPECT_EQ(run(columns + "drmsrpf").rows, row);
    EXPECT_EQ(runThere(columns + "drmtrpf").rows, row);
    EXPECT_EQ(run("query rpfile devclass=rem*").rows.size(), 1u);
    EXPECT_EQ(runThere("query rpfile nodename=al*").rows.size(), 1u);
    EXPECT_EQ(run("query volhistory type=rpfile").rows.size(), 1u);

    EXPECT_EQ(run("query rpfcontent " + name + " devclass=remote").text, text);
    EXPECT_EQ(runThere("query rpfcontent " + name + " nodename=alpha").text, text);

    // The stanzas come back in the plan's order and not in the order asked for: LOG.VOLUMES stands
    // first although it is named second. No machine is defined, so machine.characteristics gives a
    // message instead of text.
    const std::string some = " stanzanames=stgpools.restore,log.volumes,machine.characteristics";
    const AdminReply part = runThere("query rpfcontent " + name + " nodename=alpha" + some);
    EXPECT_TRUE(part.says(DRM_NO_INFO_FOR_STANZA));
    EXPECT_EQ(part.text.find("begin LOG.VOLUMES"), 0u);
    EXPECT_NE(part.text.find("end STGPOOLS.RESTORE macro"), std::string::npos);
    EXPECT_EQ(part.text.find("DB.VOLUMES"), std::string::npos);
}

TEST_F(RemotePlans, ExpireButForTheNewest)
{
    // The first plan is complete only in the second in which the next one begins.
    pointHold("volume.committed");
    // There is no wait=yes here: the process is held until the release below, and the command
    // would not return before it.
    run("prepare devclass=remote");
    EXPECT_TRUE(pointAwait("volume.committed"));
    for (const std::int64_t begun = clockSeconds(); clockSeconds() == begun;) threadSleep(5);
    pointRelease("volume.committed");
    // A plan that begins in the same second as another is refused, so the command repeats until it
    // succeeds.
    EXPECT_TRUE(untilTrue([this] { return admin->run("prepare devclass=remote wait=yes").rc == RC_OK; }));
    // Both plans are younger than a day and stay; with 0 days the older one goes and the newest is
    // kept.
    run("set drmrpfexpiredays 1");
    run("expire inventory wait=yes");
    EXPECT_EQ(run("query volhistory type=rpfile").rows.size(), 2u);
    run("set drmrpfexpiredays 0");
    run("expire inventory wait=yes");
    EXPECT_EQ(run("query volhistory type=rpfile").rows.size(), 1u);
    EXPECT_TRUE(
        untilTrue([this] { return admin->run("select * from drmsrpf where rpf_delete='Yes'").rows.size() == 1; }));
}

TEST_F(RemotePlans, TellWhatIsWrong)
{
    run("define devclass files devtype=file directory=" + (alpha.folder / "plans"));
    EXPECT_TRUE(run("prepare devclass=files", RC_SYNTAX).says(DRM_INVALID_DEVCL));
    EXPECT_TRUE(run("query rpfile devclass=remote", RC_NOTFOUND).says(ADM_NO_MATCH));
    // Exactly one of devclass and nodename has to be given; none and both are refused alike.
    run("query rpfile", RC_SYNTAX);
    run("query rpfile devclass=remote nodename=alpha", RC_SYNTAX);
    // The plan far.1 does not exist, yet the answer is a syntax error: stanza names are checked
    // before the plan is looked up.
    EXPECT_TRUE(run("query rpfcontent far.1 devclass=remote stanzanames=nothing", RC_SYNTAX).says(DRM_INV_STANZA_NAME));
    EXPECT_TRUE(run("query rpfcontent far.1 devclass=remote", RC_NOTFOUND).says(ADM_NO_MATCH));
    far.stop();
    EXPECT_TRUE(run("prepare devclass=remote wait=yes", RC_ERROR).says(DRM_RPF_VV_CANNOT_BE_CREATED));
}
