// A no-query restore of many small files from a disk pool, FILE volumes and virtual tapes, compared with tar, which
// reads the same files. Also compares the bytes that the server reads with those that it sends:
//
//     bench-smallfiles [files]
#include <filesystem>
#include <fstream>

#include "buildfolder.h"
#include "commands.h"
#include "kernel/pattern.h"
#include "output/repository.h"
#include "platform/file.h"
#include "process/process.h"
#include "support/client.h"
#include "support/server.h"
#include "support/virtuallibrary.h"

// Stores the same generated files three times on a test server and once in a folder, then times
// restores against tar. A file is known by its number alone, from which its folder, name, size and
// content follow, so the server and tar handle equal data without a list of files. main sets the
// number of files first, because the size of the disk volume depends on it. Then it defines the
// storage, writes the folder and, for each kind of storage, backs up once and restores in three
// turns with tar.
static constexpr std::size_t inFolder = 500, mostBytes = 8000;
static std::size_t files = 100'000;

// Sizes run from 1 to 8000 bytes. File 2 has 1 + 15838 % 8000 = 7839 bytes of value 2. As 7919 and
// 8000 share no factor, 8000 consecutive numbers give each size once. The value is the number
// modulo 256.
static std::vector<std::byte> dataOf(std::size_t number)
{
    return std::vector<std::byte>(1 + number * 7919 % mostBytes, static_cast<std::byte>(number));
}

// The files of a folder are stored in the order of the file system, not of their names.
static std::size_t stored(std::size_t number)
{
    // The first term keeps the folder and the second shuffles within it: 501 becomes 711, 502
    // becomes 922 and 503 becomes 633. No two numbers collide, because 211 and 500 share no
    // factor. If the last folder is not full, results may exceed `files` but stay distinct.
    return number / inFolder * inFolder + number % inFolder * 211 % inFolder;
}

static std::string nameOf(std::size_t number) { return "/" + std::to_string(number); }
static std::string folderOf(std::size_t number) { return "/folder" + std::to_string(number / inFolder); }

// Reads only the first line of the counters and checks its label. The number includes reads that
// the system answers from its cache. The server runs in this process, so its reads are counted
// here.
static std::uint64_t bytesRead() // from files by this process, without data from connections
{
    std::ifstream counters("/proc/self/io");
    std::string name;
    std::uint64_t bytes = 0;
    must(static_cast<bool>(counters >> name >> bytes) && name == "rchar:", "read the counters of the process");
    return bytes;
}

namespace
{
class Client : public TestClient
{
public:
    explicit Client(const TestServer& server) : TestClient(server.connect())
    {
        const TestSignOn as{.name = "ANN"};
        must(enter(as, "secret"), "sign on");
        // The session's functions must equal those announced at sign-on, as later verbs depend on
        // them.
        sess.funcMap = as.functions;
    }
    void backUp(const std::string& filespace, const std::string& managementClass)
    {
        namespace V = vb::BackInsNormEnhanced;
        static constexpr std::size_t together = 250;
        // The filespace gets a transaction of its own, committed before the first file refers to
        // it.
        must(send(VB_BeginTxn) && send(VerbBuilder(VB_FSAdd).set(vb::FSAdd::name, filespace)) && !endTxn(), "add");
        for (std::size_t i = 0; i < files; i++) {
            const std::size_t number = stored(i);
            const std::vector<std::byte> data = dataOf(number);
            VerbBuilder insert(VB_BackInsNormEnhanced);
            insert.set(V::node, "ANN").set(V::filespace, filespace).set(V::objType, 1).set(V::size, data.size());
            insert.set(V::hl, folderOf(number)).set(V::ll, nameOf(number)).set(V::mgmtClass, managementClass);
            if (i % together == 0) must(send(VB_BeginTxn), "begin");
            must(send(std::move(insert)) && sendObject(data, VB_Data), "store a file");
            // Commits after each 250 files and after the last one, so 600 files end in
            // transactions of 250, 250 and 100.
            if (i % together == together - 1 || i == files - 1) must(endTxn() == 0, "commit");
        }
    }
    std::uint64_t restore(std::uint32_t fs) // returns the number of bytes received
    {
        namespace V = vb::NoQueryRestore;
        const std::string any = encodePattern("*");
        // Built from single characters because a C string would end at the first zero.
        const std::string path{'\0', '\1', any[0], '\0', '\1', any[0]};
        VerbBuilder request(VB_NoQueryRestore);
        request.set(V::options, std::as_bytes(std::span(path))).set(V::node, "ANN").set(V::fsId, fs).set(V::objType, 5);
        request.set(V::owner, any).set(V::txnByteLimit, 25 << 20).set(V::confirmSize, UINT32_MAX);
        must(send(std::move(request)), "ask for the files");
        std::uint64_t bytes = 0;
        std::size_t count = 0;
        for (;;) {
            const Verb verb = receive();
            must(static_cast<bool>(verb), "receive the files");
            // Only data verbs count towards the bytes returned; the other verbs of the restore do
            // not.
            if (verb.code() == VB_Data || verb.code() == VB_ExtendedData) bytes += verb.bytes().size();
            count += verb.code() == VB_EndObjData;
            // Each transaction of the restore is answered with a vote before the next verb is
            // awaited. A failed send shows up at the next receive.
            if (verb.code() == VB_EndTxn) send(VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1));
            if (verb.code() != VB_EndNoQueryRestore) continue;
            // The check on the count keeps a partial restore from passing as a fast one.
            must(count == files && verb[vb::EndNoQueryRestore::result] == 0, "restore all files");
            return bytes;
        }
    }
};
} // namespace

// The management class is named like its pool, so main can choose the storage by passing that name
// to backUp. The copy group needs both to exist, hence the order.
static void definePool(const std::string& pool, const std::string& devClass)
{
    command("DEFINE STGPOOL " + pool + " " + devClass + " MAXSCRATCH=20");
    command("DEFINE MGMTCLASS STANDARD STANDARD " + pool);
    command("DEFINE COPYGROUP STANDARD STANDARD " + pool + " TYPE=BACKUP DESTINATION=" + pool);
}

static void setUp(const TestServer& server, const TestLibrary& library)
{
    // Allows for files of the greatest size: 100,000 of them give 762 MB, plus 129.
    const std::string megabytes = std::to_string(129 + files * mostBytes / (1 << 20));
    for (const char* const line : {"DEFINE LOGVOLUME log2 FORMATSIZE=257 WAIT=YES", "EXTEND LOG 256 WAIT=YES",
                                   "DEFINE DBVOLUME db2 FORMATSIZE=513 WAIT=YES", "EXTEND DB 512"})
        command(line);
    command("DEFINE VOLUME BACKUPPOOL " + server.folder.path() + "/disk FORMATSIZE=" + megabytes + " WAIT=YES");
    command("DEFINE DEVCLASS FILES DEVTYPE=FILE MAXCAPACITY=100M DIRECTORY=" + server.folder.path());
    // Each of the next commands names what an earlier one defined: library, path, drive, path to
    // the drive, device class.
    command("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
    command("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
    command("DEFINE DRIVE ROBOT D0");
    command("DEFINE PATH SERVER1 D0 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=" + library.drive(0));
    command("DEFINE DEVCLASS TAPES DEVTYPE=LTO LIBRARY=ROBOT");
    command("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH");
    // Labelling goes on as a process after the command returns. The tapes are ready only when no
    // process is left.
    const auto isIdle = [] {
        ProcInfo info;
        return !procNextInfo(1, info);
    };
    must(untilTrue(isIdle), "label the tapes");
    definePool("FILEPOOL", "FILES");
    definePool("TAPEPOOL", "TAPES");
    // Comes last so that the policy set is activated with both new management classes in it.
    command("ACTIVATE POLICYSET STANDARD STANDARD");
}

static void writeFiles(const std::string& folder)
{
    for (std::size_t i = 0; i < files; i++) {
        // The same order as in backUp, so tar and the server meet the files in a like sequence.
        const std::size_t number = stored(i);
        const std::vector<std::byte> data = dataOf(number);
        std::filesystem::create_directories(folder + folderOf(number));
        std::ofstream(folder + folderOf(number) + nameOf(number))
            .write(reinterpret_cast<const char*>(data.data()), static_cast<std::streamsize>(data.size()));
    }
}

int main(int count, char** arguments)
{
    if (count > 1) files = static_cast<std::size_t>(std::atoi(arguments[1]));
    must(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt").empty(), "load the messages");
    const TestLibrary library;
    // The tapes must be in the library before setUp, which searches it for volumes to label.
    for (int i = 0; i < 2; i++)
        library.add("slot" + std::to_string(i), "VOL00" + std::to_string(i) + "L5", "megabytes 2000");
    TestServer server("BUFPOOLSIZE 65536\nTXNGROUPMAX 4000\n");
    server.addSystemAdmin("JOE", "joes");
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    setUp(server, library);
    const std::string tree = server.folder.path() + "/tree";
    writeFiles(tree);
    // Counts along with the server, which is expected to number the node's filespaces 1, 2 and 3
    // as they are added.
    std::uint32_t fs = 0;
    for (const auto& [place, managementClass] :
         {std::pair("disk", "DEFAULT"), std::pair("FILE volumes", "FILEPOOL"), std::pair("tapes", "TAPEPOOL")}) {
        Client client(server);
        client.backUp(std::string("/") + managementClass, managementClass);
        fs++;
        std::vector<double> korb, tar;
        double read = 0;
        for (int turn = 0; turn < 3; turn++) {
            const std::uint64_t before = bytesRead();
            std::uint64_t sent = 0;
            korb.push_back(medianSeconds(1, [&] { sent = client.restore(fs); }));
            // Taken before tar runs. Later turns overwrite it, so the last one is printed; 1.0
            // means that the server reads as much as it sends.
            read = static_cast<double>(bytesRead() - before) / static_cast<double>(sent);
            // The pipe through cat matters: GNU tar skips the contents of files when its archive
            // is /dev/null itself.
            tar.push_back(medianSeconds(1, [&] { run("tar -cf - -C '" + tree + "' . | cat > /dev/null"); }));
        }
        const double all = static_cast<double>(files), korbSeconds = median(korb), tarSeconds = median(tar);
        // The percentage is the server's speed relative to tar's: 4 s against tar's 2 s prints 50.
        std::printf("%-12s korb %6.0f files/s   tar %6.0f files/s   %3.0f %%   it reads %.1f times what it sends\n",
                    place, all / korbSeconds, all / tarSeconds, tarSeconds / korbSeconds * 100, read);
    }
}
