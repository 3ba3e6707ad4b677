// Each work of a server on each kind of storage, with more data than one volume holds.
#include <cstdlib>

#include "buildfolder.h"
#include "inventory/imtables.h"
#include "messages/device.h"
#include "support/storagetest.h"
#include "support/virtuallibrary.h"

namespace
{
// Takes a server through backup, restore, export, import, pool copies and migration, once for each
// entry of kinds. The fixture builds a library if the kind has drives, then defines pools and
// nodes and makes data too large for one volume. The test sends its commands through work, which
// waits for the process to end and expects no troubles, and checks the data by restoring it with
// the client program and comparing folders. The steps share one server and build on what earlier
// ones left there, so their order matters.
struct Kind {
    std::string name;
    std::vector<std::string> drives; // of a library; none: the volumes are files
    std::string devClass;
    bool readsWhileItWrites = false;
};
std::ostream& operator<<(std::ostream& out, const Kind& kind) { return out << kind.name; }
const Kind kinds[] = {
    {"OneDrive", {"LTO5"}, "DEVTYPE=LTO LIBRARY=ROBOT"},
    {"OneEmptiedDrive", {"LTO5"}, "DEVTYPE=LTO LIBRARY=ROBOT MOUNTRETENTION=0"},
    {"TwoDrives", {"LTO5", "LTO5"}, "DEVTYPE=LTO LIBRARY=ROBOT", true},
    {"TwoSides", {"UDO1"}, "DEVTYPE=OPTICAL LIBRARY=ROBOT"},
    {"OneFile", {}, "DEVTYPE=FILE DIRECTORY=. MOUNTLIMIT=1 MAXCAPACITY=1M"},
};

// Two nodes store the same files: ANN on disk first, BEN on the kind's volumes at once.
struct EveryKind : StorageTest, testing::WithParamInterface<Kind> {
    const TestLibrary library{{.slots = 40, .ports = 1, .drives = GetParam().drives}};
    // Members are initialized in the order of their declaration, so library must stand before
    // these paths, which use its folder.
    const std::string files = library.folder / "files", back = library.folder / "back";

    EveryKind() : StorageTest("VOLUMEHISTORY history.txt\nEXPORTKEY ours\n")
    {
        if (!GetParam().drives.empty()) defineLibrary();
        run("DEFINE DEVCLASS MEDIA " + GetParam().devClass);
        for (const std::string command :
             {"DEFINE STGPOOL TAPES MEDIA MAXSCRATCH=20", "DEFINE STGPOOL COPIES MEDIA POOLTYPE=COPY MAXSCRATCH=20",
              "DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=20 WAIT=YES", "UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=TAPES",
              "UPDATE COPYGROUP GARDEN STANDARD STANDARD DESTINATION=TAPES", "ACTIVATE POLICYSET GARDEN STANDARD",
              "REGISTER NODE BEN SECRET USERID=NONE DOMAIN=GARDEN"})
            run(command);
        TmTxn txn(HERE); // the database, too, needs several volumes
        // 2000 rows with 1400 bytes of info make 2.8 million bytes, so that a database backup goes
        // beyond a file volume of MAXCAPACITY=1M.
        for (std::uint64_t id = 1; id <= 2000; id++)
            EXPECT_EQ(backupObjects.insert(txn, {.node = 99, .id = id, .info = std::string(1400, 'i')}), 0);
        EXPECT_EQ(txn.end(), tmOk);
        // Four files of 700000 random bytes, 2.8 million together, which compression could not
        // shrink to fit one volume.
        shell("mkdir " + files + "; for i in 3 1 4 2; do head -c 700000 /dev/urandom >" + files + "/$i; done");
    }
    void defineLibrary()
    {
        run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
        run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
        for (std::size_t i = 0; i < GetParam().drives.size(); i++)
            defineDrive("ROBOT", "D" + std::to_string(i), library.drive(static_cast<int>(i)));
        // One volume for each of the 40 slots, VOL100 to VOL139. They must be in the library
        // before LABEL LIBVOLUME searches it.
        for (int i = 0; i < 40; i++)
            library.add("slot" + std::to_string(i), "VOL" + std::to_string(100 + i), "megabytes 1");
        runUntil("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH", MMS_AUTO_LABEL_COMPLETED);
    }

    static void shell(const std::string& command) { EXPECT_EQ(std::system(command.c_str()), 0) << command; }
    void client(const std::string& node, const std::string& words) const
    {
        shell("KORB_PASSWORD=secret " KORB_BUILD_FOLDER "/korb-backup localhost:" + std::to_string(server.port) + " " +
              node + " " + words + " >" + (library.folder / "said"));
    }
    void expectAllOf(const std::string& node) const
    {
        client(node, "--restore " + files + " " + back);
        // The restored folder is removed only if it equals the original, so the next comparison
        // cannot pass on files left from this one.
        shell("diff -r " + files + " " + back + " && rm -r " + back);
    }
    void work(const std::string& command)
    {
        // Comes before the command, so that what earlier commands reported does not count as the
        // end or the troubles of this one.
        server.forget();
        run(command);
        EXPECT_TRUE(endsProcess());
        EXPECT_EQ(server.troubles(), "") << command;
    }
    std::string volumesOf(const std::string& type) // of all works of this type
    {
        std::string names;
        for (const auto& row : run("SELECT VOLUME_NAME FROM VOLHISTORY WHERE TYPE='" + type + "'").rows)
            names += (names.empty() ? "" : ",") + row.front();
        // The names are joined as VOLUMENAMES expects them, such as VOL100,VOL101. A comma
        // therefore proves that at least two volumes were written; one name or none fails here.
        EXPECT_NE(names.find(','), names.npos) << "one volume was enough: " << names;
        return names;
    }
    void handOut(const std::string& node)
    {
        work("GENERATE BACKUPSET " + node + " WEEKLY DEVCLASS=MEDIA");
        work("EXPORT NODE " + node + " FILEDATA=ALL DEVCLASS=MEDIA SCRATCH=YES");
        // With the node's files gone from the server, the restore at the end can succeed only with
        // what the import brought back from the export volumes.
        work("DELETE FILESPACE " + node + " *");
        work("IMPORT NODE " + node + " FILEDATA=ALL DEVCLASS=MEDIA VOLUMENAMES=" + volumesOf("EXPORT"));
        // Comes after the import has taken its volume names from this history. Without it,
        // volumesOf would also list these volumes when the next node is exported.
        work("DELETE VOLHISTORY TYPE=EXPORT TODATE=TODAY");
        expectAllOf(node);
    }
};
} // namespace

TEST_P(EveryKind, OfStorageGoesOnToItsNextVolume)
{
    for (const std::string node : {"BEN", "ANN"}) {
        client(node, files);
        expectAllOf(node);
    }
    // The volume names are not needed here; volumesOf is called for its check that the backup took
    // more than one volume.
    work("BACKUP DB TYPE=FULL DEVCLASS=MEDIA");
    (void)volumesOf("BACKUPFULL");
    handOut("ANN");
    // BEN's files lie on the kind's own volumes, so exporting them reads one volume while writing
    // another. A kind with a single drive or mount point cannot do that.
    if (GetParam().readsWhileItWrites) handOut("BEN");

    work("BACKUP STGPOOL BACKUPPOOL COPIES");
    // From here on ANN's files can no longer come from the disk volume, and the pool is restored
    // from COPIES into the new volume.
    run("UPDATE VOLUME disk ACCESS=DESTROYED");
    run("DEFINE VOLUME BACKUPPOOL other FORMATSIZE=20 WAIT=YES");
    work("RESTORE STGPOOL BACKUPPOOL");
    expectAllOf("ANN");
    work("MIGRATE STGPOOL BACKUPPOOL LOWMIG=0");
    // LOWMIG=0 lets migration empty the pool, so the restore that follows has to read ANN's files
    // from TAPES.
    EXPECT_EQ(valueOf("SELECT COUNT(*) FROM OCCUPANCY WHERE STGPOOL_NAME='BACKUPPOOL'"), "0");
    expectAllOf("ANN");
}

INSTANTIATE_TEST_SUITE_P(, EveryKind, testing::ValuesIn(kinds), [](const auto& kind) { return kind.param.name; });
