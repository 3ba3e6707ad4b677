// An aggregate and its copies are damaged in many ways. No command may give up a file that any copy still has.
#include <fstream>

#include "accounts/accounts.h"
#include "bitfile/bfquery.h"
#include "bitfile/pools.h"
#include "kernel/paths.h"
#include "process/process.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
// Each Case is a short script: the test carries out its steps on a fresh server, tries to read the
// three files and compares those that fail with `lost`. The fixture builds a disk pool with TAPES
// as its next pool and COPIES for the backup, and stores the files. step() interprets the script;
// words such as spoil or away are its own, and everything else goes to the server as a command of
// JOE. Volumes are damaged directly on disk, behind the server's back. Finally all is deleted and
// nothing may remain counted.
struct Case {
    const char* name;
    std::vector<std::string> steps; // see DamagedCopies::step
    std::set<int> lost{};           // files that cannot be read after the steps
};
// Makes the test framework print the name of a case instead of its raw bytes.
std::ostream& operator<<(std::ostream& out, const Case& one) { return out << one.name; }

// Three files in one aggregate on a disk volume, P in the steps. Their backup is on two volumes, C in the steps.
struct DamagedCopies : testing::TestWithParam<Case> {
    static constexpr std::uint64_t size = 400'000; // a checksum covers 256 KB, so damage can hit one file alone
    TestServer server;
    // Filled in the constructor, because JOE must be registered before he can sign on. It stands
    // after the server and so is destroyed before it.
    std::optional<AdminClient> joe;
    std::vector<std::uint64_t> files{};
    // Takes back the latest damage only. It is empty until spoil() has run, so a script must not
    // mend first.
    std::function<void()> mend{};

    DamagedCopies()
    {
        server.addSystemAdmin("JOE", "joes");
        server.add(NodeRegistration{.name = "ANN", .password = "secret"});
        joe.emplace(server.connect(), asAdmin("JOE"), "joes");
        EXPECT_EQ(folderMake(psInInstance("files")), 0);
        // The three files have 1,200,000 bytes and a volume takes 1,048,576, so the backup needs a
        // second volume, which gets the end of file 2.
        step("DEFINE DEVCLASS FILES DEVTYPE=FILE MAXCAPACITY=1M DIRECTORY=" + psInInstance("files"));
        step("DEFINE STGPOOL COPIES FILES POOLTYPE=COPY MAXSCRATCH=9");
        step("DEFINE STGPOOL TAPES FILES MAXSCRATCH=9");
        step("UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=TAPES");
        step("DEFINE VOLUME BACKUPPOOL one FORMATSIZE=5 WAIT=YES");
        storeFiles();
    }
    void storeFiles()
    {
        const std::uint32_t node = admGetNodeId("ANN").value_or(0), fs = addHome(node);
        BfSession session;
        // One session and one transaction for all three files, which brings them into the same
        // aggregate.
        TmTxn txn(HERE);
        for (int i = 0; i < 3; i++)
            files.push_back(
                store(BackupObject{node, fs, ImState::active, ImObject::file, "/", std::to_string(i)}, size));
        for (const std::uint64_t id : files)
            EXPECT_EQ(storeBitfile(session, txn, id, size, "BACKUPPOOL", node, imGroupOf(ImCopy::backup, fs)), bfOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Sorted by name, as spoil() takes the first volume for file 0 and the last for file 2, and
    // "last" in a step means the same one.
    std::vector<std::string> volumesOf(const std::string& pool)
    {
        std::vector<std::string> names;
        const std::string query = "SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='" + pool + "'";
        for (const auto& row : joe->run(query + " ORDER BY VOLUME_NAME").rows) names.push_back(row.at(0));
        return names;
    }
    // Damages some bytes of the first or the last file, at `tenths` tenths of its length.
    void spoil(const std::vector<std::string>& volumes, int file, std::uint64_t tenths)
    {
        const std::string& volume = file ? volumes.back() : volumes.front();
        std::ifstream in(volume, std::ios::binary);
        const std::string all((std::istreambuf_iterator(in)), {});
        const std::uint64_t place = size * tenths / 10;
        std::string bytes(64, ' ');
        // Computes again what store() wrote at this place of the file, to find it in the volume
        // without knowing the volume's layout.
        for (std::size_t i = 0; i < bytes.size(); i++)
            bytes[i] = static_cast<char>(byteAt(files[static_cast<std::size_t>(file)], place + i));
        // File 0 cannot have its byte number `place` any nearer to the start of the volume, so the
        // search begins there. The last file is searched from the end.
        const std::size_t at = file ? all.rfind(bytes) : all.find(bytes, place); // other files can have these bytes
        ASSERT_NE(at, all.npos);
        // Holds copies of name and position because mend calls it after spoil() has returned.
        // Opening for both reading and writing keeps the rest of the volume.
        const auto put = [volume, at](const std::string& what) {
            std::fstream out(volume, std::ios::in | std::ios::out | std::ios::binary);
            const auto size = static_cast<std::streamsize>(what.size());
            ASSERT_TRUE(out.seekp(static_cast<std::streamoff>(at)).write(what.data(), size).flush().good());
        };
        put(std::string(64, '?'));
        mend = [=] { put(bytes); };
    }
    // Runs a command and waits for its process. With P, C or T in place of a volume, it runs for each volume of that
    // pool. "spoil P 0 8" damages file 0 on P after 8 tenths of the file. "away C last" sets the access of the pool's
    // last volume.
    void step(const std::string& text)
    {
        static const std::map<std::string, std::string> pools{{"P", "BACKUPPOOL"}, {"C", "COPIES"}, {"T", "TAPES"}};
        static const std::map<std::string, std::string> accesses{
            {"away", "UNAVAILABLE"}, {"offsite", "OFFSITE"}, {"destroyed", "DESTROYED"}, {"back", "READWRITE"}};
        // Steps call each other, so a failure shows the whole chain of them.
        SCOPED_TRACE(text);
        std::istringstream words(text);
        std::string word, pool, more;
        // These are just the second and third word: after "forget" the one called pool is the
        // number of a file, and after "mend" both are empty.
        words >> word >> pool >> more;
        if (word == "forget") {
            step("DELETE OBJECT " + std::to_string(files[std::stoul(pool)]));
        } else if (word == "spoil") {
            const int file = std::stoi(more);
            std::uint64_t tenths;
            // Without a number, file 0 is damaged at byte 40,000, on the first volume of the
            // backup. File 2 is damaged at 360,000, about byte 1,160,000 of all, which is on the
            // second.
            if (!(words >> tenths)) tenths = file ? 9 : 1;
            spoil(volumesOf(pools.at(pool)), file, tenths);
        } else if (word == "mend") {
            mend();
        } else if (accesses.count(word)) {
            const std::vector<std::string> volumes = volumesOf(pools.at(pool));
            for (const std::string& volume : volumes) {
                if (more == "last" && volume != volumes.back()) continue;
                // P is the disk pool, whose volume is also varied offline, or online for "back",
                // before its access is set.
                if (pool == "P") step(std::string(word == "back" ? "VARY ONLINE " : "VARY OFFLINE ") + volume);
                step("UPDATE VOLUME " + volume + " ACCESS=" + accesses.at(word));
            }
        } else {
            // The blanks on both sides keep letters inside words from matching. In "AUDIT VOLUME P
            // FIX=YES" the blank is at 12, so the one character at 13 is replaced by the volume,
            // and the finished command goes through step() again.
            for (const auto& [letter, name] : pools)
                if (const std::size_t at = text.find(" " + letter + " "); at != text.npos) {
                    for (const std::string& volume : volumesOf(name))
                        step(std::string(text).replace(at + 1, 1, volume));
                    return;
                }
            (void)joe->run(text);
            // The return code is ignored, since only the fate of the files counts. Commands
            // without WAIT=YES, such as AUDIT, go on in a process, and the next step must not
            // overtake it.
            EXPECT_TRUE(untilTrue([] {
                ProcInfo process;
                return !procNextInfo(1, process);
            }));
        }
    }
    // A file counts as lost unless all its bytes come back; deleted files are therefore lost too.
    std::set<int> lost()
    {
        std::set<int> all;
        for (int i = 0; i < 3; i++) {
            BfRc rc;
            BfSession session;
            if (retrieve(session, files[static_cast<std::size_t>(i)], {}, rc) != std::int64_t{size}) all.insert(i);
        }
        return all;
    }
};
} // namespace

TEST_P(DamagedCopies, LoseOnlyWhatNoneOfThemGives)
{
    for (const std::string& one : GetParam().steps) step(one);
    // Read while volumes are still away, since that decides which copy must serve. Only then does
    // everything come back for the deletion.
    EXPECT_EQ(lost(), GetParam().lost);
    for (const char* const pool : {"P", "C", "T"}) step(std::string("back ") + pool);
    step("DELETE FILESPACE ANN /home WAIT=YES");
    // Whatever was damaged, cached or moved, no file, byte or segment may still be counted once
    // the filespace is gone.
    const Occupancy none = occupancy();
    EXPECT_EQ(none.files + none.bytes + none.logicalBytes + none.segments, 0u);
}

static const std::string backUp = "BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES", auditP = "AUDIT VOLUME P FIX=YES",
                         auditC = "AUDIT VOLUME C FIX=YES", move = "MOVE DATA P STGPOOL=TAPES WAIT=YES",
                         restore = "RESTORE STGPOOL BACKUPPOOL WAIT=YES";
// Two damages at the same place, 40,000, lose file 0. With 8 tenths the copy is hit at 320,000,
// beyond the first 256 KB, so each side can give the part that the other lacks and nothing is
// lost. Half a copy loses only file 2, whose end is on the second volume. Files given up by
// "forget" are in the expected set as well, because reading them fails.
INSTANTIATE_TEST_SUITE_P(
    All, DamagedCopies,
    testing::Values(
        Case{"DifferentFilesOnEachSide", {backUp, "spoil P 0", "spoil C 2", auditC, auditP, restore, "away C"}},
        Case{"TheSameFileOnBothSides", {backUp, "spoil P 0", "spoil C 0", auditC, auditP, move, "away C"}, {0}},
        Case{"TheSameFileAtOtherPlaces", {backUp, "spoil P 0", "spoil C 0 8", auditC, auditP, restore, move}},
        Case{"TheOtherPlaceIsAway", {backUp, "spoil P 0", "spoil C 0 8", auditC, auditP, "away C", move, "back C"}},
        Case{"TheCopyIsWhole", {backUp, "spoil P 0", auditP, move, "away P", "away C"}, {0}},
        Case{"TheDamagePasses", {backUp, "spoil P 0", move, "mend", "away C"}},
        Case{"TheDamagePassesLate", {backUp, "spoil P 0", move, "mend", auditP, move, "away P", "away C"}},
        Case{"TheCopyIsAway", {backUp, "spoil P 0", "away C", auditP, move, "away P"}, {0}},
        Case{"TheCopyComesBack", {backUp, "spoil P 0", "offsite C", auditP, move, "back C", restore, "away C"}},
        Case{"TheOriginalIsDestroyed",
             {backUp, "spoil C 2", "destroyed P", auditC, "MOVE DATA C WAIT=YES",
              "RESTORE VOLUME P NEWSTGPOOL=TAPES WAIT=YES", "away C"},
             {2}},
        Case{"HalfOfTheCopyIsAway",
             {backUp, "destroyed P", "away C last", "RESTORE VOLUME P NEWSTGPOOL=TAPES WAIT=YES", "away C"},
             {2}},
        Case{"TheOtherHalfIsOffsite",
             {backUp, "forget 0", "forget 1", "offsite C last", "RECLAIM STGPOOL COPIES THRESHOLD=50 WAIT=YES",
              "away P"},
             {0, 1}},
        Case{"ThereIsNoCopy", {"spoil P 2", move, "away P"}, {2}},
        Case{"TheDamagedFileIsDeleted", {backUp, "spoil P 0", "spoil C 0", "forget 0", move, "away C"}, {0}},
        Case{"TheCachedOneIsDamaged",
             {"UPDATE STGPOOL BACKUPPOOL CACHE=YES", "MIGRATE STGPOOL BACKUPPOOL LOWMIG=0 WAIT=YES", "spoil P 0",
              "spoil T 2", "away T", auditP, "back T"}}),
    [](const auto& one) { return std::string(one.param.name); });
