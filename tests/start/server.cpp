// The server as a program.
#include "buildfolder.h"
#include "platform/file.h"
#include "start/korbmain.h"
#include "support/testfolder.h"

namespace
{
// Runs the built server program through a shell and judges it by its exit code and by what it
// prints. Each test has a folder of its own with a registry and a home; program() forms the
// command line and shell() runs it and gathers an Outcome. Most tests begin with install(), which
// must come before any start of the server. Where a test needs a running server, the shell waits
// until 8010 appears in its output before going on.
struct Outcome {
    int exitCode;
    std::string output; // standard output and standard error
};

class Server : public testing::Test
{
protected:
    // Only forms the text. Empty words start the server itself on standard input, and callers may
    // append redirections, pipes or further commands.
    std::string program(const std::string& words) const
    {
        return KORB_BUILD_FOLDER "/korbserver -r " + folder + "registry " + words;
    }
    // Returns void because ASSERT_EQ leaves the function without a value. The volumes are the
    // files log and db in the home folder, which later tests damage or remove by these names.
    void install()
    {
        ASSERT_EQ(shell(program("INSTALL PATH=" + home)).exitCode, 0);
        const Outcome outcome = shell(program("FORMAT 1 log=9 1 db=9"));
        ASSERT_EQ(outcome.exitCode, 0) << outcome.output;
    }

    static Outcome shell(const std::string& command)
    {
        // The braces make 2>&1 cover the whole list of commands and not just the last. A command
        // must not end with a semicolon, as another one follows it here.
        FILE* const pipe = popen(("{ " + command + "; } 2>&1").c_str(), "r");
        Outcome outcome;
        // Reads until nothing more comes, so the program can write as much as it likes without
        // blocking before pclose waits for it.
        for (char bytes[4096]; const std::size_t count = std::fread(bytes, 1, sizeof bytes, pipe);)
            outcome.output.append(bytes, count);
        // The code is that of the last command in the list. In "echo halt | server" this is the
        // server.
        outcome.exitCode = WEXITSTATUS(pclose(pipe));
        return outcome;
    }

    // These four are initialised in the order of their declaration, and each is built from one
    // above it, so they must not be reordered.
    const TestFolder testFolder;
    const std::string folder = testFolder.path() + "/";
    const std::string home = folder + "home/";
    const std::string options = home + "zoruzev.opt";
};

bool contains(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }
} // namespace

TEST_F(Server, AnswersWhatIsTypedAndHalts)
{
    install();
    // The doubled backslashes leave the line breaks to the printf of the shell. The empty line
    // between the commands must do no harm, and the unknown command is quoted in capitals.
    const Outcome outcome = shell("printf 'help 2020\\nnonsense\\n\\nhalt\\n' | " + program(""));
    EXPECT_EQ(outcome.exitCode, 0) << outcome.output;
    for (const char* part : {"is ready", "KVQ2020E", "KVQ2000E", "NONSENSE", "KVQ8012I"})
        EXPECT_TRUE(contains(outcome.output, part)) << part << " in\n" << outcome.output;
}

TEST_F(Server, AsksAboutANewDateWhileArchivesAreProtected)
{
    install();
    // The cases share one installation and depend on their order. The first accepts the date
    // without a question and then turns the protection on, which makes the later two ask. The last
    // accepts twice and shows that " Y " with blanks counts as yes.
    const struct {
        const char* typed;
        int asked, accepted;
    } cases[] = {
        {"accept date\\nset archiveretentionprotection on", 0, 1},
        {"accept date\\nno\\nacc d\\nhelp 110\\n!accept date\\nn\\n=\\n\\nyes\\naccept date", 5, 0},
        {"accept date\\nyes\\nquery option\\nacc d\\n Y ", 2, 2},
    };
    for (const auto& test : cases) {
        const Outcome outcome = shell("printf '" + std::string(test.typed) + "\\nhalt\\n' | " + program(""));
        const auto count = [&](const std::string& message) {
            int found = 0;
            // Stepping on by one after a hit keeps the search from finding the same place for
            // ever.
            for (std::size_t at = 0; (at = outcome.output.find(message, at)) != std::string::npos; at++) found++;
            return found;
        };
        EXPECT_EQ(outcome.exitCode, 0) << outcome.output;
        EXPECT_EQ(count("KVQ0893R"), test.asked) << outcome.output;
        EXPECT_EQ(count("KVQ0894I"), test.accepted) << outcome.output;
    }
}

TEST_F(Server, FindsItsFilesAfterAnUpgradeHasReplacedItsProgram)
{
    install();
    const std::string own = folder + "korbserver", log = folder + "log";
    // The program is copied so that it can be deleted while it runs. The group before the pipe
    // waits for the start, removes the file and only then asks for help, whose text must still be
    // found. The log is shown at the end because the server's output went there.
    const Outcome outcome =
        shell("cp " KORB_BUILD_FOLDER "/korbserver " + own + "; ln -s " KORB_BUILD_FOLDER "/generated " + folder +
              "; { until grep -qs 8010 " + log + "; do sleep 0.05; done; rm " + own +
              "; printf 'help 2020\nhalt\n'; } | " + own + " -r " + folder + "registry > " + log + "; cat " + log);
    EXPECT_TRUE(contains(outcome.output, "KVQ2020E")) << outcome.output;
}

TEST_F(Server, RunsTheCommandsOfAFile)
{
    install();
    // Covers a comment, a command continued over two lines with a hyphen, and a last line without
    // a line break. The change of folder lets RUNFILE name the file without a path.
    const std::string run = "cd " + folder +
                            "; printf '/* A node */\nregister -\n node ann\n"
                            "define volume backuppool disk formatsize=5 wait=yes\nquery node' > setup; ";
    const Outcome first = shell(run + program("RUNFILE setup"));
    EXPECT_EQ(first.exitCode, 0) << first.output;
    const std::string begin = "(DEFINE VOLUME) started";
    EXPECT_TRUE(contains(first.output, begin));
    // First and last occurrence are the same, so the volume was defined once.
    EXPECT_EQ(first.output.find(begin), first.output.rfind(begin)) << first.output;
    const Outcome outcome = shell(run + program("RUNFILE setup"));
    EXPECT_EQ(outcome.exitCode, 1); // ANN already exists
    // A row of the node query at the start of a line shows that the commands after the failed one
    // were still carried out.
    EXPECT_TRUE(contains(outcome.output, "\nANN ")) << outcome.output;
    for (const char* const words : {"AUDITDB DETAIL=YES", "AUDITDB INVENTORY FIX=YES"}) {
        const Outcome audit = shell(program(words));
        EXPECT_EQ(audit.exitCode, 0) << audit.output;
        EXPECT_TRUE(contains(audit.output, "KVQ4141I")) << audit.output;
    }
}

TEST_F(Server, AFileOfCommandsFailsWithAnyOfThem)
{
    install();
    // One failure settles the exit code even if later commands succeed, also when it happens
    // inside a script. In the last case the script tests the return code with if(rc_notfound), so
    // the failure counts as handled and the result is 0.
    const std::pair<const char*, int> cases[] = {{"query node nobody*", 0}, // not found is no failure
                                                 {"delete script nothing", 0},
                                                 {"backup db devclass=sefe type=full wait=yes\nquery node *", 1},
                                                 {"define volume backuppool large.vol formatsize=900000", 1},
                                                 {"define nodegroup all\ndefine nodegroupmember all alcie", 1},
                                                 {"define script last 'define stgpool a nix'\nrun last", 1},
                                                 {"define script first 'define stgpool a nix'\n"
                                                  "update script first 'query status'\nrun first",
                                                  1},
                                                 {"define script seen 'define stgpool a nix'\n"
                                                  "update script seen 'if(rc_notfound) query status'\nrun seen",
                                                  0}};
    for (const auto& [commands, exitCode] : cases) {
        // Double quotes here, because the commands themselves contain single ones.
        const Outcome outcome = shell("printf \"" + std::string(commands) + "\" > " + folder + "setup; " +
                                      program("RUNFILE " + folder + "setup"));
        EXPECT_EQ(outcome.exitCode, exitCode) << commands << '\n' << outcome.output;
    }
}

TEST_F(Server, FindsTheKeyOfItsPasswordsOrSaysWhatIsMissing)
{
    install();
    const std::string key = home + "password.key", copy = home + "devconfig.txt";
    const auto run = [this](const std::string& commands) {
        return shell("printf '" + commands + "' > " + folder + "setup; " + program("RUNFILE " + folder + "setup"));
    };
    ASSERT_EQ(run("register admin joe secretword").exitCode, 0);
    // Keeps the true key outside the home folder, to compare with in the loop and to put back at
    // the end.
    shell("cp " + key + " " + folder + "key; echo >> " + folder + "key");
    // Three ways to lose the key: wrong content, no file, and an empty file. The device
    // configuration is saved in each round and put back after it, so that all three start from the
    // same copy.
    for (const char* const loss : {"echo 0123456789ABCDEF > ", "rm ", "truncate -s 0 "}) {
        shell(loss + key + "; cp " + copy + " " + folder + "copy");
        const Outcome outcome = run("update admin joe newsecret"); // the server takes the key from its copy
        EXPECT_TRUE(contains(outcome.output, "KVQ8053W")) << outcome.output;
        // Neither code is negative, so the sum is 0 only if the update succeeded and the key file
        // holds the true key again.
        EXPECT_EQ(outcome.exitCode + shell("grep -qf " + folder + "key " + key).exitCode, 0) << outcome.output;
        shell("cp " + folder + "copy " + copy);
    }
    // With a key file of its own in place, the server must not be misled by a different key in the
    // configuration.
    shell("cp " + key + " " + folder + "own; echo SET PASSWORDKEY 0123456789ABCDEF > " + copy); // another server's key
    ASSERT_EQ(run("update admin joe otherword").exitCode, 0);
    shell("cp " + folder + "own " + key + "; truncate -s 0 " + copy);
    EXPECT_EQ(run("query admin").exitCode, 0);
    EXPECT_EQ(shell("grep SERVERNAME " + copy).exitCode, 0); // the file is complete again
    // With both the file and its copy gone the server must refuse to start, until the option below
    // supplies a key. It then goes on with a warning, which disappears once the true key is back.
    const Outcome outcome = shell("rm " + key + " " + copy + "; " + program("RUNFILE /dev/null"));
    EXPECT_EQ(outcome.exitCode, 1);
    EXPECT_TRUE(contains(outcome.output, "KVQ8054E")) << outcome.output;
    ASSERT_EQ(shell("echo PASSWORDKEY \\\"new one-\\\" >> " + options).exitCode, 0); // the old key is lost
    EXPECT_TRUE(contains(run("update admin joe otherword").output, "KVQ8055W"));
    ASSERT_EQ(shell("sed -i /PASSWORDKEY/d " + options + "; cp " + folder + "key " + key).exitCode, 0);
    EXPECT_FALSE(contains(run("query admin").output, "KVQ8055W"));
}

TEST_F(Server, GoesOnInAnotherTimeZone)
{
    install();
    // In TZ a minus means east of UTC, so these zones are 14 hours ahead and 12 behind. Local time
    // falls back by 26 hours between the two starts.
    for (const char* const zone : {"EAST-14", "WEST+12"}) {
        const Outcome outcome = shell("echo check date > " + folder + "setup; export TZ=" + zone + "; " +
                                      program("RUNFILE " + folder + "setup"));
        EXPECT_EQ(outcome.exitCode, 0) << outcome.output;
    }
}

TEST_F(Server, AsAServiceBeginsNewLogsAfterAHangup)
{
    install();
    const std::string log = folder + "log";
    // The log is renamed while the server has it open. After the hangup it must write to a new
    // file under the old name, so the closing message is looked for there and not in the renamed
    // one.
    const Outcome outcome = shell("echo ConsoleLog = " + log + " >> " + folder + "registry; " + program("SERVICE") +
                                  " & server=$!; until grep -qs 8010 " + log + "; do sleep 0.05; done; mv " + log +
                                  " " + log + ".1; kill -HUP $server; kill $server; wait $server");
    EXPECT_EQ(outcome.exitCode, 0) << outcome.output;
    std::string last;
    ASSERT_EQ(fileReadAll(log, last), 0);
    EXPECT_TRUE(contains(last, "KVQ8012I")) << last;
}

TEST_F(Server, SignalsEndItWithItsLastMessages)
{
    install();
    for (const char* signal : {"TERM", "INT"}) {
        // Named after the signal, so that the second round does not take the first log for a sign
        // that its own server is ready.
        const std::string log = folder + signal;
        // A shell without job control starts background programs with INT ignored, so the server
        // has to set up its own handling for this signal to end it.
        const Outcome outcome = shell(program("SERVICE") + " > " + log + " & server=$!; until grep -q 8010 " + log +
                                      "; do sleep 0.05; done; kill -" + signal + " $server; wait $server");
        EXPECT_EQ(outcome.exitCode, 0);
        std::string output;
        ASSERT_EQ(fileReadAll(log, output), 0);
        EXPECT_TRUE(contains(output, "KVQ8012I")) << output;
    }
}

TEST_F(Server, EveryFailureOfTheStartNamesItsCause)
{
    install();
    // Each case runs its shell command first, where a colon does nothing, then the program. They
    // share one installation and build on each other: a broken options file stays until a later
    // case replaces it, the folder made in its place needs the file removed before, and the case
    // that deletes the home folder must be last.
    struct {
        std::string before, words, named;
        int exitCode = 1;
    } const cases[] = {
        {":", "FORMAT 1 other=9 1 another=9", "KVQ8041E"},
        {":", "FORMAT 2 log=9", "KVQ8036E", 2},
        {":", "EXTEND DB db 400", "KVQ2436E"},
        {":", "EXTEND DB missing 4", "KVQ8042E"},
        {":", "EXTEND DB small=8 8", "KVQ2436E"},
        {":", "EXTEND DB small 4", "KVQ8042E"}, // the attempt before has not made the file
        {":", "RESTORE", "KVQ2022E", 2},
        {":", "SETSTORAGESERVER myname=a", "KVQ8044E", 2},
        {"rm " + home + "zoruzev.dsk*", "", "KVQ8040E"},
        {"rm " + home + "log " + home + "db; KORB_FAULTS='end lvm.checkpoint.recordCopyWritten 5' " +
             program("FORMAT 1 log=9 1 db=9"),
         "", "KVQ0317E"},
        {"echo 'MAXSESIONS 10' > " + options, "", "MAXSESIONS"},
        {"echo 'IDLETIMEOUT 0' > " + options, "", "IDLETIMEOUT"},
        {"rm " + options, "", options},
        {"mkdir " + options, "", options},
        {":", "-k nobody", "Server/nobody"},
        {":", "-x", "-x", 2},
        {":", "--version", "Korb ", 0}, // a question, and no failure
        {":", "FORMT", "FORMT", 2},
        {":", "RUNFILE", "KVQ8043E", 2},
        {":", "RUNFILE missing", "KVQ1475E"},
        {":", "AUDITDB NOTHING", "NOTHING", 2},
        {":", "INSTALL", "server1"},
        {"touch " + folder + "file", "-k other INSTALL PATH=" + folder + "file/below", folder + "file"},
        {"export KORB_FAULTS='space 0'", "-k full INSTALL PATH=" + folder + "full", "No space left"},
        {"rm -r " + home, "", home},
    };
    for (const auto& test : cases) {
        // Input is empty, so a server that starts against expectation meets the end of its input
        // and does not wait for someone to type.
        const Outcome outcome = shell(test.before + "; " + program(test.words) + " < /dev/null");
        EXPECT_EQ(outcome.exitCode, test.exitCode) << test.before << '\n' << outcome.output;
        EXPECT_TRUE(contains(outcome.output, test.named)) << test.named << " in\n" << outcome.output;
    }
}

TEST_F(Server, AnInstallerSetsItUpByACall)
{
    // No FORMAT follows, so the call itself has to leave a database with which the server can
    // start.
    ASSERT_EQ(kvsInitializeServer(folder + "registry", "server1", home), 0);
    EXPECT_TRUE(fileExists(options));
    EXPECT_EQ(shell("echo halt | " + program("")).exitCode, 0);
}

TEST_F(Server, AFolderHasOneServer)
{
    install();
    const Outcome outcome =
        shell("mkfifo " + folder + "console; " + program("") + " < " + folder + "console > " + folder +
              "first & exec 3> " + folder + "console; until grep -q 8010 " + folder + "first; do sleep 0.05; done; " +
              program("SERVICE") + "; code=$?; echo halt >&3; wait; exit $code");
    EXPECT_EQ(outcome.exitCode, 1);
    EXPECT_TRUE(contains(outcome.output, "KVQ8024E")) << outcome.output;
}

TEST_F(Server, AFailedFormatCanBeRepeated)
{
    ASSERT_EQ(shell(program("INSTALL PATH=" + home)).exitCode, 0);
    // The database of size 4 makes this fail. What it leaves behind must not stand in the way of
    // the same command with 9.
    EXPECT_EQ(shell(program("FORMAT 1 log=9 1 db=4")).exitCode, 1);
    EXPECT_EQ(shell(program("FORMAT 1 log=9 1 db=9")).exitCode, 0);
}

TEST_F(Server, ItsVolumesTellWhyItDoesNotStart)
{
    install();
    ASSERT_EQ(shell("echo halt | " + program("")).exitCode, 0);
    // Skips 256 blocks of 4096 bytes, which is the first megabyte, and overwrites the next 300
    // with random bytes. With notrunc the rest of the log stays as it was.
    const std::string damaged = "dd if=/dev/urandom bs=4096 seek=256 count=300 conv=notrunc of=" + home + "log; ";
    EXPECT_EQ(shell(damaged + "echo halt | " + program("")).exitCode, 1);
    // Taken after the failed start and compared at the end, to show that the diagnosis changes
    // neither volume.
    const std::string before = shell("cat " + home + "log " + home + "db | md5sum").output;
    const struct {
        const char *words, *shown;
        int exitCode = 0;
    } cases[] = {
        {"DIAGNOSE 0", "Disk Table Entries"},
        {"diag 0 dbpage=0", "Displaying Page 0 for DB"},
        {"DIAGNOSE 0 LOGPAGE=99999", "99999", 1},
        {"DIAGNOSE 1", "capacity of 8 megabytes"},
        {"DIAGNOSE 2", "DB Page 0 last updated with LSN"},
        {"DIAGNOSE 3 COUNT=2", "KVQ8000I"},
        {"DIAGNOSE 4", "\"4\" is not valid", 2},
        {"DIAGNOSE", "DIAGNOSE", 2},
    };
    for (const auto& test : cases) {
        const Outcome outcome = shell(program(test.words));
        // Page displays can be long, so a failure shows only the first 2000 characters.
        EXPECT_EQ(outcome.exitCode, test.exitCode) << test.words << outcome.output.substr(0, 2000);
        EXPECT_TRUE(contains(outcome.output, test.shown)) << test.words << outcome.output.substr(0, 2000);
    }
    EXPECT_EQ(shell("cat " + home + "log " + home + "db | md5sum").output, before);
}

TEST_F(Server, TheLogStaysExtended)
{
    install();
    // A log volume of 9 gives a capacity of 8 megabytes, and extending by 8 makes 16. The next
    // start has to report the new size, so it must have been stored.
    ASSERT_EQ(shell(program("EXTEND LOG log2=9 8")).exitCode, 0);
    const Outcome outcome = shell("echo halt | " + program(""));
    EXPECT_TRUE(contains(outcome.output, "capacity of 16 megabytes")) << outcome.output;
}

TEST_F(Server, ADamagedListOfVolumesIsReplacedByItsCopy)
{
    install();
    // Only the list itself is spoiled here. Its copy remains, so the server starts with a warning.
    const Outcome outcome = shell("echo damage > " + home + "zoruzev.dsk; echo halt | " + program(""));
    EXPECT_EQ(outcome.exitCode, 0) << outcome.output;
    EXPECT_TRUE(contains(outcome.output, "KVQ0236W")) << outcome.output;
}
