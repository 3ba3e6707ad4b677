// What a restore brings back, and what it leaves alone.
#include <sys/xattr.h>
#include <unistd.h>

#include <cstring>

#include "client/clientfixture.h"
#include "platform/clock.h"
#include "platform/pointcontrol.h"

using ClientRestores = ClientTest;

// In the rows, code 0 stands for a restore that left nothing open, 2 for one that left something
// here as it was, and 1 for one that had nothing to bring.
TEST_F(ClientRestores, BringWhatIsAskedForAndLeaveAloneWhatIsThere)
{
    struct Row {
        // `before` makes what is backed up, `change` comes between backup and restore. The word
        // "true" is the shell's command that does nothing, for rows without a change or without a
        // further test.
        const char *before, *change; // around a backup, in a folder of its own
        const char* words;
        int code;
        const char *says, *after; // a test of the shell
    };
    // Some rows rule out easy answers. "old" and "new" have the same length, and `touch -r` gives
    // both files the same time, so neither size nor time shows the difference. An unchanged inode
    // number (`stat -c %i`) shows that a file was left in place and not written anew. After `rm -r
    // a`, asking for a/b/c alone must still give the folders a and a/b their stored rights, 750
    // and 700.
    static constexpr Row rows[] = {
        {"mkdir a b; touch a/c; ln -s nowhere d; echo 1 >e", "true", ". ../new", 0, "",
         "diff -r --no-dereference . ../new"},
        {"mkdir -p a/b a/c", "true", "a/b ../new", 0, "", "[ -d ../new ]"},
        {"mkdir a; echo 1 >a/b", "ln -s a c", "c ../new", 0, "", "grep -q 1 ../new/b"},
        {"mkdir -p a/b; echo 1 >a/b/c; ln -s a/ d; ln -s d e", "rm d e", "e/b ../new", 0, "", "grep -q 1 ../new/c"},
        {"ln -s b a; ln -s a b", "true", "a ../new", 0, "", "[ $(readlink ../new/a) = b ]"},
        {"echo 1 >a", "rm a", "a a", 0, "", "grep -q 1 a"},
        {"echo 1 >a", "true", "a ../new", 0, "", "grep -q 1 ../new/a; [ $(stat -c %a ../new) = 755 ]"},
        {"mkdir -m 750 a; mkdir -m 700 a/b; echo 1 >a/b/c", "rm -r a", "a/b/c a/b", 0, "",
         "[ $(stat -c %a a a/b | tr '\n' .) = 750.700. ]"},
        {"mkdir -m 700 a; touch a/b", "rm -r a", "a a/old", 0, "", "[ $(stat -c %a a) = 700 ]"},
        {"touch a", "true", "b ../new", 1, "Nothing is stored", "true"},
        {"mkdir a b; chmod 750 a; chmod 1700 b; touch a/c; chmod 640 a/c", "chmod 777 .", ". ../new", 0, "",
         "[ $(cd ../new; stat -c %a . a b a/c | tr '\n' .) = 755.750.1700.640. ]"},
        {"mkdir a; touch a/b", "rm -r a; chmod 555 .", "--replace . .", 0, "", "[ -e a/b ]"},
        // What is here already
        {"echo 1 >a; echo 1 >b; stat -c %i a >../was", "rm b", ". .", 0, "", "[ $(stat -c %i a) = $(cat ../was) ]"},
        {"touch a b", "chmod 700 . a; rm b", ". .", 2, "a: its rights or its owner differ",
         "[ $(stat -c %a . a b | tr '\n' .) = 700.700.644. ]"},
        {"touch a", "chmod 700 . a", "--replace . .", 0, "", "[ $(stat -c %a . a | tr '\n' .) = 755.644. ]"},
        {"echo old >a; touch -r a ../was", "echo new >a; touch -r ../was a", ". .", 2, "a: what is here differs",
         "grep -q new a"},
        {"echo old >a", "echo new >a; touch -d 2001-01-01 a", ". .", 2, "a: what is here differs", "grep -q new a"},
        {"echo old >a; ln a b", "echo new >a", "--replace . .", 0, "", "! grep new a b"},
        {"echo 1 >a; touch -r a ../was", "touch a", "--replace . .", 0, "", "[ ! a -nt ../was ]"},
        {"echo old >a", "mkdir b; echo new >b/a", "a b", 2, "a: what is here differs", "grep -q new b/a"},
        {"mkdir a; touch a/b", "rm -r a; echo new >a", ". .", 2, "a: it is no folder here", "grep -q new a"},
        {"mkdir a; touch a/b", "rm -r a; echo new >a", "--replace . .", 0, "", "[ -f a/b ]"},
        {"mkdir a; touch a/b", "mv a ../a; ln -s ../a", ". .", 2, "a: it is no folder here", "[ -h a ]"},
    };
    for (const Row& row : rows) {
        // A new folder for each row keeps the stored versions and the "../new" of earlier rows out
        // of this one.
        enter();
        sh(row.before);
        EXPECT_EQ(backUp("."), 0) << said;
        sh(row.change);
        EXPECT_EQ(restore(row.words), row.code) << row.words << "\n" << said;
        EXPECT_TRUE(says(row.says)) << row.words << "\n" << said;
        sh(row.after);
    }
}

// Both rounds exchange files and folders under a running restore: the first into a new target, the
// second over what the first has left, with --replace.
TEST_F(ClientRestores, LeaveWhatIsSavedWhileTheyWork)
{
    sh("mkdir -p docs/new docs/box; truncate -s 2M docs/film; echo old >docs/new/plan; touch -d 2001-01-01 "
       "docs/new/plan");
    EXPECT_EQ(backUp("docs"), 0);
    for (const char* const words : {"docs back", "--replace docs back"}) {
        // The time differs from that of the stored plan, 2001, so what is moved in is another file
        // by its contents and by its time.
        sh("mkdir new; echo new >new/plan; touch -d 2002-02-02 new/plan");
        // The action runs inside the restore. Its `rm` fails unless back/new and back/box exist by
        // then, so the folders must have been made before the point. The file put in the place of
        // the folder box must keep its 600 and not be given the rights meant for the folder.
        pointDo("client.restored",
                [&] { sh("rm -r back/new back/box; mv new back; install -m 600 /dev/null back/box"); });
        EXPECT_EQ(restore(words), 2);
        EXPECT_TRUE(says("plan: it was saved while")) << said;
        // The last command prepares the second round, in which --replace finds a plan that differs
        // from the stored one.
        sh("[ $(stat -c %a back/box) = 600 ]; grep -q new back/new/plan; echo newer >back/new/plan");
    }
}

// A restore that is cut off leaves docs/.korb-0 behind. Until some restore has brought all that is
// missing, a backup must not take the missing files for deleted ones.
TEST_F(ClientRestores, ThatAreCutOffHarmNothing)
{
    sh("mkdir -p docs/new/er docs/open docs/shut; chmod 700 docs/shut; touch docs/letter; truncate -s 2M docs/film");
    EXPECT_EQ(backUp("docs"), 0);
    sh("rm -r docs/new docs/letter docs/film; chmod 755 docs/shut"); // as a new system makes it
    pointDo("client.restored", Killed::now);
    EXPECT_EQ(restore("--replace docs docs"), -1);
    // The stored 700 is in place although the restore was cut off. The 750 is a change by the
    // user, which the later restores must leave alone.
    sh("[ $(stat -c %a docs/shut) = 700 ]; chmod 750 docs/open");
    EXPECT_EQ(backUp("docs"), 2);
    EXPECT_TRUE(says("docs worked here")) << said;
    EXPECT_FALSE(says("-film")) << said; // one of hundreds of halves
    // letter and film may still be missing on the disk, yet the server holds them as current: the
    // backup above has not marked them as deleted.
    EXPECT_EQ(kept("docs"), "film letter new/ new/er/ open/ shut/");
    // Both restores succeed, but they put things elsewhere: the contents of new go into docs as
    // docs/er, and the letter goes to docs/new/letter. Neither brings what the first restore still
    // owes.
    EXPECT_EQ(restore("docs/new docs"), 0) << said;
    EXPECT_EQ(restore("docs/letter docs/new"), 0) << said;
    sh("[ -e docs/.korb-0 ]; rm -r docs/er docs/new/letter"); // what the other one was to bring is still missing
    // Named like something that an interrupted restore leaves behind; the next complete restore
    // has to clear it away.
    sh("touch docs/.korb-7.1-gone");
    EXPECT_EQ(restore("docs docs"), 0) << said;
    // The listing includes hidden names, so it also shows that .korb-0 and the leftover are gone.
    sh("[ \"$(cd docs; find . -mindepth 1 -printf '%P %m\\n' | sort | xargs)\" = "
       "'film 644 letter 644 new 755 new/er 755 open 750 shut 700' ]");
    EXPECT_EQ(backUp("docs"), 0) << said;
}

TEST_F(ClientRestores, WithReplaceBringWhatWasStoredEachTime)
{
    std::string dates[2];
    sh("mkdir docs");
    for (std::string& date : dates) {
        // A whole day apart, so that the two dates differ in the first ten characters, the part
        // that is looked for in the output below.
        clockPass(86400);
        // Each day adds 2 MiB and a line with "day" to each film. After the first day a film has
        // one such line, after the second two.
        sh("for i in 1 2; do truncate -s +2M docs/film$i; echo day >>docs/film$i; done");
        EXPECT_EQ(backUp("docs"), 0);
        date = now();
    }
    // The first arrival at the point only sets the action for the next one, which ends the
    // restore. So one film is back at the first day and the other still has the second.
    pointDo("client.restored", [] { pointDo("client.restored", Killed::now); }); // when one of them has come
    EXPECT_EQ(restore("--replace docs docs", dates[0]), -1);
    EXPECT_EQ(restore("--replace docs docs"), 0);
    // One file only: the film that was not reached is already as stored last.
    EXPECT_TRUE(says("Restored 1 files")) << said;
    EXPECT_TRUE(says("from backups until " + dates[1].substr(0, 10))) << said;
    // Two films with two lines each make 4. -a has grep treat the zeros from `truncate` as text.
    sh("[ $(cat docs/film? | grep -ac day) = 4 ]; rm docs/film1; mkdir docs/film1");
    EXPECT_EQ(restore("--replace docs docs"), 2);
    EXPECT_TRUE(says("earlier comes back with a DATE")) << said;
    sh("[ ! -e docs/.korb-0 ]"); // no backup takes the film for deleted
}

TEST_F(ClientRestores, OfAMemberOfAGroupWorkForTheGroup)
{
    if (user) GTEST_SKIP() << "only the system's administrator can make folders of others";
    sh("mkdir -p share/in; touch share/in/a");
    become(user);
    // The folders now belong to somebody else, so the test's user gets in through the group alone;
    // `become` changes the user and leaves the group.
    sh("chown -R 4321 share; chmod 2770 share share/in");
    become(nobody);
    EXPECT_EQ(backUp("share"), 0) << said;
    // The folder must be made anew by a user who does not own its parent, and still get its
    // set-group-ID bit, the 2 of 2770.
    sh("rm -r share/in");
    EXPECT_EQ(restore("share share"), 0) << said;
    sh("[ $(stat -c %a share/in) = 2770 ]");
}

TEST_F(ClientRestores, GiveFilesTheirAclsAndAttributes)
{
    // An entry takes eight bytes: tag, rights, and the user id as a lower and an upper half. 1001
    // becomes 1001 and 0; the default, all bits set, becomes 65535 twice and is for entries that
    // name nobody.
    const auto entry = [](std::uint16_t tag, std::uint16_t rights, std::uint32_t user = ~0U) {
        const std::uint16_t words[] = {tag, rights, static_cast<std::uint16_t>(user),
                                       static_cast<std::uint16_t>(user >> 16)};
        return std::string(reinterpret_cast<const char*>(words), sizeof words);
    };
    const std::string acl =
        std::string("\2\0\0\0", 4) + entry(1, 7) + entry(2, 4, 1001) + entry(4, 0) + entry(16, 4) + entry(32, 0);
    // Puts the names and values of all attributes into one string to compare. The names come one
    // after another, each with a null at its end, hence the step of its length plus one. If
    // listing fails, the size is -1 and the result is empty.
    const auto rights = [](const char* path) {
        char names[100] = "", value[100] = "";
        std::string all;
        const ssize_t size = llistxattr(path, names, sizeof names);
        for (const char* name = names; name < names + size; name += std::strlen(name) + 1)
            all += name + std::string(value, static_cast<std::size_t>(lgetxattr(path, name, value, sizeof value)));
        return all;
    };
    sh("mkdir pay; touch pay/roll pay/all");
    for (const char* const path : {"pay", "pay/roll"})
        EXPECT_EQ(setxattr(path, "system.posix_acl_access", acl.data(), acl.size(), 0), 0);
    // The null inside the value shows that values are carried by their length, here 5, and not as
    // C strings.
    EXPECT_EQ(setxattr("pay/all", "user.note", "a b\0c", 5, 0), 0);
    const std::string before = rights("pay") + rights("pay/roll") + rights("pay/all");
    EXPECT_EQ(backUp("pay"), 0);
    EXPECT_EQ(restore("pay back"), 0) << said;
    EXPECT_EQ(rights("back") + rights("back/roll") + rights("back/all"), before);
    // With an ACL, chmod changes the mask entry in it, so the attributes of pay really differ now.
    // pay/all has no rights left, so its owner cannot simply open it to compare.
    sh("chmod 777 pay; chmod 0 pay/all; sleep .01");
    EXPECT_EQ(restore("--replace pay pay"), 0) << said;
    EXPECT_EQ(rights("pay") + rights("pay/roll") + rights("pay/all"), before);
}

TEST_F(ClientRestores, OfADateGiveFoldersTheRightsThatAreLeft)
{
    // Only one version of an existing file is kept, so a change pushes the earlier one out of
    // date-based restores. OTHERS, with its 3 days, is there to see that the answer below names
    // the 30 days of the class in use.
    for (const char* const command : {"UPDATE COPYGROUP STANDARD STANDARD STANDARD VEREXISTS=1 RETEXTRA=30",
                                      "DEFINE MGMTCLASS STANDARD STANDARD OTHERS",
                                      "DEFINE COPYGROUP STANDARD STANDARD OTHERS DESTINATION=FILES RETEXTRA=3",
                                      "ACTIVATE POLICYSET STANDARD STANDARD"})
        server.run(command);
    sh("mkdir -p docs/in; chmod 750 docs/in; touch docs/in/a");
    EXPECT_EQ(backUp("docs"), 0);
    const std::string first = now();
    // A new file changes the folder too. With VEREXISTS=1 the folder's new version leaves none
    // from the time of `first`, while the unchanged file a still has its own.
    sh("touch docs/in/b");
    EXPECT_EQ(backUp("docs"), 0);
    // Only for its effect on the clock: what follows is later than the backup.
    now();
    EXPECT_EQ(restore("docs back", first), 0) << said;
    EXPECT_TRUE(says("only some old versions")) << said;
    sh("[ $(stat -c %a back/in) = 750 ]; [ -e back/in/a ]; [ ! -e back/in/b ]; rm docs/in/a");
    EXPECT_EQ(restore("docs/in docs/in", first), 0) << said; // the file has a version of that date, its folder has none
    sh("[ -e docs/in/a ]");
    EXPECT_EQ(restore("docs back", "2001-02-03"), 1);
    EXPECT_TRUE(says("old versions for 30 days: what was changed")) << said;
    // The last word is taken for a date and not for a target, so the target is missing.
    EXPECT_EQ(restore("docs 2001-02-03"), 1);
    EXPECT_TRUE(says("Into which folder?")) << said;
}

TEST_F(ClientRestores, OfABackupSetBringAllWhenTheServerHasNothingElse)
{
    sh("mkdir -p docs/in docs/empty; echo old >docs/in/a; touch docs/in/c; echo 1 >docs/b; truncate -s 2M docs/film "
       "docs/show");
    EXPECT_EQ(backUp("docs/in"), 0);
    pretend("docs/in", Was::onAnotherMachine); // so that two places have the file
    now();
    // a gets a time older than that of its first version, so choosing by the time of the file
    // would bring the wrong one.
    sh("echo new | tee docs/in/a >docs/in/c; touch -d 2001-01-01 docs/in/a");
    EXPECT_EQ(backUp("docs"), 0);
    administrate("GENERATE BACKUPSET ANN YEAR DEVCLASS=FILES WAIT=YES");
    // Deleted only after the set is made, so whatever the restores below bring must come from the
    // set.
    administrate("DELETE FILESPACE ANN * WAIT=YES");
    EXPECT_EQ(backUp(""), 0);
    // Cuts the name from the output, from "YEAR." up to " of ", as the server adds a number that
    // the test cannot know.
    const std::string set = said.substr(said.find("YEAR."), said.find(" of ") - said.find("YEAR."));
    EXPECT_EQ(restore("docs back " + set), 0) << said;
    EXPECT_EQ(restore("docs/in in " + set), 0) << said;
    sh("echo newer | tee back/in/a >back/in/c; rm docs/b; sleep .01");
    EXPECT_EQ(restore("--replace docs back " + set), 0) << said;
    EXPECT_EQ(restore("docs/b docs/b " + set), 0) << said;
    sh("diff -r docs back; diff -r docs/in in; echo newer | tee back/film >back/show; sleep .01");
    // Both films are overwritten at the first arrival: one has just been restored, the other is
    // still to come. Both must keep "newest", and the restore reports it with 2.
    pointDo("client.restored", [&] { sh("echo newest | tee back/film >back/show"); }); // one of them comes later
    EXPECT_EQ(restore("--replace docs back " + set), 2);
    sh("grep -q newest back/film; grep -q newest back/show");
    EXPECT_EQ(restore("docs back YEAR.0"), 1);
    EXPECT_TRUE(says("is no backup set")) << said;
}

TEST_F(ClientRestores, AreCompleteThoughOthersHideAFolderFromTheUser)
{
    if (user) GTEST_SKIP() << "only the system's administrator can make folders of others";
    sh("mkdir -p docs/in; touch docs/in/a; truncate -s 2M docs/b");
    EXPECT_EQ(backUp("docs"), 0);
    become(user);
    sh("chown 0 docs/in; chmod 700 docs/in");
    become(nobody);
    EXPECT_EQ(restore("docs docs"), 2);
    EXPECT_TRUE(says("in/a: Permission denied")) << said;
    // This failure leaves no mark, since nobody's restore has done all it can.
    EXPECT_NE(access("docs/.korb-0", F_OK), 0);
    become(user);
    sh("rm docs/b");
    // Now root's restore is cut off, so the mark it leaves belongs to root.
    pointDo("client.restored", Killed::now);
    EXPECT_EQ(restore("docs docs"), -1);
    become(nobody);
    EXPECT_EQ(restore("docs docs"), 2);
    EXPECT_EQ(access("docs/.korb-0", F_OK), 0) << "the administrator's restore was to bring more";
    become(user);
    // The same again, but with a mark already there that belongs to the ordinary user, 65534, when
    // root's restore begins.
    sh("rm docs/.korb-0 docs/b; touch docs/.korb-0; chown 65534 docs/.korb-0; chmod 600 docs/.korb-0");
    pointDo("client.restored", Killed::now);
    EXPECT_EQ(restore("docs docs"), -1);
    become(nobody);
    EXPECT_EQ(restore("docs docs"), 2);
    EXPECT_EQ(access("docs/.korb-0", F_OK), 0) << "so it is when the user's restore was interrupted before";
}

TEST_F(ClientRestores, NameADiskThatIsNotMounted)
{
    sh("mkdir disk; touch disk/a");
    EXPECT_EQ(backUp("disk"), 0);
    // The server now has the folder as a disk of its own, mounted at the folder's path. That is
    // not so here, and the restore only mentions it: the code stays 0.
    pretend("disk", Was::onADisk);
    EXPECT_EQ(restore("disk disk"), 0);
    EXPECT_TRUE(says("disk is not mounted")) << said;
}

TEST_F(ClientRestores, SetWhatThisMachineCanSet)
{
    struct Case {
        const char* name;
        // What `setExtended` returns. False makes no statement about the other attributes, but for
        // an ACL it comes with a mode cut from 0644 to 0600: without its ACL the file must not be
        // open to a group that the ACL may have shut out.
        bool isSet;
        std::uint32_t mode;
    };
    sh("touch a");
    for (const Case& one :
         {Case{"user.note", true, 0644}, Case{"system.nfs4_acl", true, 0644}, Case{"trusted.note", true, 0644},
          Case{"none.note", false, 0644}, Case{"system.posix_acl_access", false, 0600}}) {
        // An octal escape ends after three digits, so the literal is a null, "1", a space and "x",
        // four bytes. The explicit length is needed because a plain C string would end at the
        // null.
        Attributes its{.mode = 0644, .extended = one.name + std::string("\0001 x", 4)};
        EXPECT_EQ(its.setExtended("a"), one.isSet) << one.name;
        EXPECT_EQ(its.mode, one.mode) << one.name;
    }
}
