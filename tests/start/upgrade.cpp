// The start modes of the upgrade utility.
#include <set>
#include <thread>

#include "accounts/tables.h"
#include "buildfolder.h"
#include "command/command.h"
#include "db/page.h"
#include "device/pvrclass.h"
#include "inventory/imlongname.h"
#include "inventory/imzpx.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "platform/file.h"
#include "platform/socket.h"
#include "session/verbs/verbs.h"
#include "start/volumeinput.h"
#include "support/objects.h"
#include "support/server.h"
#include "support/virtuallibrary.h"

namespace
{
// Runs the utility as a child process and keeps what it prints, so that tests can look at exit
// status and messages. Files, nodes and objects are stored while the server runs; then halt()
// comes before run(), because the program works on the same registry folder. The classes and
// functions below build on this: some change the database directly, others take the part of the
// reader of the extract.
class Upgrade : public testing::Test
{
protected:
    // The utility is the server program under another name: a symbolic link, not a copy. The
    // members are initialised before this body runs, so the folder and the path in utility exist
    // already.
    Upgrade() { EXPECT_EQ(system(("ln -s " KORB_BUILD_FOLDER "/korbserver " + utility).c_str()), 0); }

    // Returns the exit status and leaves the text in output, which each call overwrites. The line
    // goes through a shell: quotes and backslashes in words are taken off there, and before can
    // set environment variables for this one command.
    int run(const std::string& words, const std::string& program, const std::string& before = {})
    {
        // 2>&1 joins the error stream to the pipe; without it, messages written there would be
        // missing from output.
        FILE* const pipe = popen(
            (before + " " + program + " -r " + server.folder.path() + "/registry " + words + " 2>&1").c_str(), "r");
        output.clear();
        // Reads to the end of the stream before pclose, since a child that prints more than the
        // pipe holds would otherwise wait for a reader. fread gives 0 at the end, which stops the
        // loop.
        for (char bytes[4096]; const std::size_t count = std::fread(bytes, 1, sizeof bytes, pipe);)
            output.append(bytes, count);
        // pclose waits for the child and gives its wait status, not its exit code: an exit with 4
        // arrives as 1024, from which the macro takes the 4.
        return WEXITSTATUS(pclose(pipe));
    }
    int run(const std::string& words) { return run(words, utility); }
    bool says(int number) const
    {
        // Adding 10'000 and cutting off the first digit fills the number up to four digits: 991
        // becomes 10991, then 0991, and KVQ0991 is looked for. It holds for numbers up to 9999.
        return output.find("KVQ" + std::to_string(10'000 + number).substr(1)) != output.npos;
    }

    // Must stay ahead of utility, whose initial value uses the server's folder; members are
    // initialised in the order of their declaration.
    TestServer server{"DEVCONFIG config\n"};
    const std::string utility = server.folder / "qvtupgrd64";
    std::string output;
};

// An unknown node gives 0 instead of an empty optional, so a test goes on and fails at its own
// expectation.
std::uint32_t idOf(const char* node) { return admGetNodeId(node).value_or(0); }

bool isConversionNeeded()
{
    TmTxn txn(HERE);
    return imZpxConversionNeeded(txn);
}

// Names the one column to update, so the default values in the other fields of attributes are not
// meant to be written. The change is committed and therefore still there after the server has
// halted.
void setConversion(std::uint32_t state)
{
    ImAttributes attributes;
    attributes.fsConversion = state;
    TmTxn txn(HERE);
    EXPECT_EQ(imAttributes.update(txn, attributes, &ImAttributes::fsConversion), 0);
    EXPECT_EQ(txn.end(), tmOk);
}
} // namespace

// Four situations follow one another in the same database: nothing special, objects that call for
// warnings, nodes that cannot be read, and an unfinished conversion. Warnings leave the status of
// PREPAREDB at 0; the last two stop both modes with 4 before 991 or 1394 is said.
TEST_F(Upgrade, IsPreparedUnlessSomethingStandsInItsWay)
{
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    server.add(NodeRegistration{.name = "FILER", .password = "secret", .type = NodeType::nas});
    // The plain node has only a backup and the NAS node only an archive here. The opposite pairs,
    // stored further down, are what brings up 1444 and 1445.
    store(BackupObject{.node = idOf("ANN"), .fs = 1, .high = "/", .low = "a"});
    store(ArchiveObject{.node = idOf("FILER"), .fs = 1, .high = "/", .low = "a"});
    server.halt();
    EXPECT_EQ(run("PREPAREDB"), 0) << output;
    EXPECT_TRUE(says(991) && !says(1444) && !says(1445) && !says(1398)) << output;

    server.start();
    store(ArchiveObject{.node = idOf("ANN"), .fs = 1, .high = "/", .low = "a"});
    store(BackupObject{.node = idOf("FILER"), .fs = 1, .state = ImState::inactive, .high = "/", .low = "a"});
    server.halt();
    // The mode can be shortened and written in small letters, and the server program accepts it
    // under its own name too.
    EXPECT_EQ(run("prep", KORB_BUILD_FOLDER "/korbserver"), 0) << output;
    EXPECT_TRUE(says(991) && says(1444) && says(1445)) << output;
    // The status is 1 and not 4: 1394 shows that the extract had begun when it failed, and the
    // warning 1444 came before that.
    EXPECT_EQ(run("EXTRACTDB HLADDRESS=::1 LLADDRESS=1"), 1); // no server has this address
    EXPECT_TRUE(says(1444) && says(1394) && !says(610)) << output;

    for (const char* mode : {"PREPAREDB", "EXTRACTDB HLADDRESS=target LLADDRESS=1500"}) { // the nodes cannot be read
        // The assignment stands in front of the program in the shell line, so the fault reaches
        // this one run and neither the test process nor later runs. The single quotes keep the
        // blanks inside the value.
        EXPECT_EQ(run(mode, utility, "KORB_FAULTS='fail upgrade.nodes 99'"), 4);
        EXPECT_TRUE(says(2032) && !says(991) && !says(1394)) << output;
    }

    server.start();
    // The server has to be up for this change. As it stays in the database, both modes below meet
    // the same state.
    setConversion(1);
    server.halt();
    for (const char* mode : {"PREPAREDB", "EXTRACTDB HLADDRESS=target LLADDRESS=1500"}) {
        EXPECT_EQ(run(mode), 4);
        EXPECT_TRUE(says(1398) && !says(991) && !says(1394)) << output;
    }
}

// Follows one filespace through the states. Type YTB alone asks for nothing; with platform ZPXOS
// it needs the conversion; with type HFS on the same platform it no longer does. State 1 then
// needs it whatever the filespace looks like.
TEST_F(Upgrade, OldNamesOfMainframesMustBeConverted)
{
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    setConversion(0);
    // Commits each change in a transaction of its own, because isConversionNeeded opens another
    // one and has to see the result.
    const auto change = [](auto work) {
        TmTxn txn(HERE);
        EXPECT_EQ(work(static_cast<TmTxnDesc*>(txn)), 0);
        EXPECT_EQ(txn.end(), tmOk);
    };
    change([](TmTxnDesc* txn) { return filespaces.insert(txn, {.node = idOf("ANN"), .id = 1, .type = "YTB"}); });
    EXPECT_FALSE(isConversionNeeded());
    change([](TmTxnDesc* txn) { return nodes.update(txn, Node{.name = "ANN", .platform = "ZPXOS"}, &Node::platform); });
    EXPECT_TRUE(isConversionNeeded());
    change([](TmTxnDesc* txn) {
        return filespaces.update(txn, {.node = idOf("ANN"), .id = 1, .type = "HFS"}, &Filespace::type);
    });
    EXPECT_FALSE(isConversionNeeded());
    setConversion(1); // the conversion was interrupted
    EXPECT_TRUE(isConversionNeeded());
}

// Pairs wrong commands with the message they must bring. None of them may succeed, create a
// manifest or touch one that exists.
TEST_F(Upgrade, ChecksWhatItIsTold)
{
    server.halt();
    const std::string manifest = server.folder / "manifest";
    // Both beginnings end with a blank so that a case can append further words. toServer is
    // complete in itself, with an address at which no server answers.
    const std::string toTape = "EXTRACTDB DEVCLASS=tape MANIFEST=" + manifest + " ",
                      toServer = "EXTRACTDB HLA=::1 LLA=1 ";
    // 1394 marks words that were accepted: the extract began and failed only for want of a server.
    // So MAXSTREAM=5 is refused alone but passes with MAXPROCESS=5. Three streams with the volumes
    // a,b give 1377, while a, b,c passes that check and fails later at the class. Blanks around =
    // make separate words in the shell, and the escaped quote reaches the program as one quote
    // that is never closed.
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
        {toServer + "EVENTBASEDUSED=N", 1394},
        {toServer + "MAXSTREAM=5", 1998},
        {toServer + "MAXSTREAM=5 MAXPROCESS=5", 1394},
        {toServer + "MAXPROCESS=21", 1998},
        {toTape + "LLADDRESS=1500", 2356},
        {toTape + "DEVCLASS=" + std::string(31, 'x'), 2343},
        {toTape + "VOLUMENAMES=" + std::string(1025, 'x'), 2345},
        {toTape + "SCRATCH=NO", 2022},
        {toTape + "SCRATCH=NO MAXSTREAM=3 VOLUMENAMES=a,b", 1377},
        {toTape + "SCRATCH=NO MAXSTREAM=3 'VOLUMENAMES=a, b,c'", 4570}, // there is no class tape
        {toTape + "MANIFEST=/nowhere/manifest", 1998},
    };
    for (const auto& test : cases) {
        EXPECT_NE(run(test.words), 0) << test.words;
        EXPECT_TRUE(says(test.message)) << test.words << '\n' << output;
    }
    EXPECT_FALSE(fileExists(manifest));
    // toTape is well formed but still fails, as its class does not exist. The old content must
    // survive, so the manifest may not be emptied or replaced before the extract has succeeded.
    ASSERT_EQ(fileReplace(manifest, "of last week"), 0);
    EXPECT_NE(run(toTape), 0) << output;
    std::string content;
    EXPECT_EQ(fileReadAll(manifest, content), 0);
    EXPECT_EQ(content, "of last week");
}

// ---- Content of the extract ----------------------------------------------------------------------------------------

namespace
{
using Row = std::vector<std::byte>;

// Collects the stream in encoded form; decode() unpacks a row when it is asked for. told is 0
// until the end verb brings the sender's count, so it also tells whether the stream has ended.
struct Extract { // as the new server reads it
    void take(std::span<std::byte> bytes);
    std::map<std::string, std::vector<Row>> rows;
    std::map<std::string, int> columns; // number of columns, by table
    std::set<std::string> ended;
    std::string server;
    std::uint32_t verbs = 0, told = 0;
};

// Takes one whole verb, header included, and checks the order of the stream: one begin, then for
// each table its begin, its rows and its end, and at last the end of the stream.
void Extract::take(std::span<std::byte> bytes)
{
    const Verb verb(bytes);
    verbs++;
    EXPECT_EQ(told, 0u) << "nothing follows the end";
    // Works in both directions: the first verb must be the begin of the stream, and a later verb
    // must not be one.
    EXPECT_EQ(verbs == 1, verb.code() == VB_BeginStream);
    if (verb.code() == VB_BeginStream) server = verb[vb::BeginStream::serverName];
    if (verb.code() == VB_BeginTable) {
        const std::string name(verb[vb::BeginTable::table]);
        EXPECT_FALSE(columns.contains(name)) << name;
        columns[name] = verb[vb::BeginTable::columns];
    }
    if (verb.code() == VB_EndTable) ended.emplace(verb[vb::EndTable::table]);
    if (verb.code() == VB_EndStream) told = verb[vb::EndStream::verbCount];
    if (verb.code() != VB_TableData) return;
    const std::string name(verb[vb::TableData::table]);
    // Rows may come only between the begin and the end of their table. The begin also brings the
    // number of columns, without which decode() could not read them.
    EXPECT_TRUE(columns.contains(name) && !ended.contains(name)) << name;
    // rowsOffset counts from byte 37 of the verb, not from its first byte.
    std::span<std::byte> left = bytes.subspan(37 + verb[vb::TableData::rowsOffset]);
    EXPECT_EQ(left.size(), verb[vb::TableData::rowsLength]);
    for (std::uint32_t i = 0; i < verb[vb::TableData::rowCount]; i++) {
        // Two bytes of length, high byte first, precede each row and do not count themselves: a
        // row of 300 bytes starts with 01 2C, and the next one begins 302 bytes further on.
        const std::size_t size = be16(left.data());
        const std::span<std::byte> row = left.subspan(2, size);
        rows[name].emplace_back(row.begin(), row.end());
        left = left.subspan(2 + size);
    }
    // The row count and the single lengths together must use up the rows exactly; bytes left over
    // mean that one of them is wrong.
    EXPECT_TRUE(left.empty());
}

// The extract must have seen the begin of this table, since the number of columns comes from
// there. The text buffer has room for 20'000 bytes, enough for the name of 5000 letters that the
// fixture stores.
TbRow decode(const Extract& extract, const std::string& table, std::size_t index)
{
    TbRow row;
    row.columns.resize(static_cast<std::size_t>(extract.columns.at(table)));
    row.texts.resize(20'000);
    EXPECT_GE(tbNetDecodeCols(extract.rows.at(table)[index], row.columns, row.texts), 0);
    return row;
}

// read must fill the whole span or return false. The buffer shrinks to a header, grows to the size
// the header gives, and shrinks again.
void readVerbs(Extract& extract, const std::function<bool(std::span<std::byte>)>& read)
{
    std::vector<std::byte> verb(longVerbHeader);
    // Stops at the end verb without reading on. A read that fails also ends the loop quietly;
    // check() notices it, because told is then still 0 while verbs is not.
    while (extract.told == 0 && read(verb)) {
        verb.resize(verbReadHeader(verb.data()).size);
        ASSERT_TRUE(read(std::span(verb).subspan(longVerbHeader)));
        extract.take(verb);
        verb.resize(longVerbHeader);
    }
}

// Prepares a database with one backup under a very long name and 9000 ordinary ones, and leaves
// the server halted, ready for the utility. Tests that need commands start it again first.
class Extraction : public Upgrade
{
protected:
    Extraction()
    {
        server.add(NodeRegistration{.name = "ANN", .password = "secret"});
        EXPECT_EQ(folderMake(volumes), 0);
        command("DEFINE DEVCLASS FILES DEVTYPE=FILE MAXCAPACITY=1M DIRECTORY=" + volumes);
        const std::uint32_t node = idOf("ANN");
        commit([=](TmTxnDesc* txn) {
            // The long name is entered before the backup that uses it. check() expects the full
            // 5000 letters back inside the backup's own row, not in a table of names.
            std::string high(5000, 'h'), low = "/long";
            const Filespace fs{.node = node, .id = 1, .name = "/home", .delimiter = std::uint8_t{'/'}};
            EXPECT_EQ(filespaces.insert(txn, fs), 0);
            EXPECT_EQ(imInsertLongName(txn, node, 1, high, low), imOk);
            EXPECT_EQ(backupObjects.insert(txn, {.node = node, .fs = 1, .high = high, .low = low, .id = 1}), 0);
            return admOk;
        });
        // Nine transactions of 1000 rows: the ids run from 100 to 9099 and stay clear of id 1, the
        // long name. backups has to remain a multiple of 1000, or the last round would insert too
        // many.
        for (std::uint64_t id = 100; id < 100 + backups; id += 1000)
            commit([=](TmTxnDesc* txn) {
                BackupObject backup{.node = node, .fs = 1, .high = "/dir"};
                backup.info = std::string(100, 'i');
                for (backup.id = id; backup.id < id + 1000; backup.id++) {
                    backup.low = "/" + std::to_string(backup.id);
                    EXPECT_EQ(backupObjects.insert(txn, backup), 0);
                }
                return admOk;
            });
        server.halt();
    }
    // Executes the command inside this process as the server console, so no session or password is
    // needed, but the server must be running.
    static void command(const std::string& text)
    {
        AdmCmdDesc cmd;
        cmd.administrator = serverConsole;
        cmd.text = text;
        EXPECT_EQ(admCommand(cmd), RC_OK) << text;
    }
    // Expects the content that the constructor stored, whichever way the extract has travelled.
    void check(const Extract& extract) const
    {
        // The sender's count includes the begin and the end verb, as verbs does. A lost verb, or a
        // stream without end, makes the two differ.
        EXPECT_EQ(extract.verbs, extract.told);
        EXPECT_EQ(extract.ended.size(), extract.columns.size());
        EXPECT_EQ(extract.rows.at("Nodes").size(), 5u);
        EXPECT_EQ(decode(extract, "Nodes", 0)[0].text(), "ANN");
        EXPECT_FALSE(extract.rows.contains("Filespace.Names"));
        // An assertion, because the loop below reads rows by index up to this number.
        ASSERT_EQ(extract.rows.at("Backup.Objects").size(), backups + 1);
        std::set<std::uint64_t> ids;
        for (std::size_t i = 0; i <= backups; i++) {
            const TbRow row = decode(extract, "Backup.Objects", i);
            // The extract appends five columns to a backup's row. Counting from the end finds them
            // whatever number of columns comes before.
            const std::size_t added = row.size() - 5; // delimiter and code of the filespace, group map, long names
            ids.insert(row[7].number());
            EXPECT_EQ(row[added].number(), std::uint64_t{'/'});
            if (row[7].number() == 1) {
                EXPECT_EQ(row[added + 3].text(), std::string(5000, 'h'));
                EXPECT_EQ(row[added + 4].text(), "/long");
            }
        }
        // The ids are gathered in a set, so a row sent twice in place of another would make it
        // smaller than the number of rows.
        EXPECT_EQ(ids.size(), backups + 1);
    }
    static constexpr std::size_t backups = 9000;
    const std::string volumes = server.folder / "volumes";
};
} // namespace

// Extracts to a tape in a virtual library. The utility must unmount the cartridge when it is done:
// at the end its barcode is back in the slot from which it came.
TEST_F(Extraction, PutsItsTapeAway)
{
    const TestLibrary library;
    library.add("slot0", "VOL001L5", "megabytes 200");
    server.start();
    command("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
    command("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
    command("DEFINE DRIVE ROBOT D1");
    command("DEFINE PATH SERVER1 D1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=" + library.drive(0));
    command("DEFINE DEVCLASS TAPES LIBRARY=ROBOT DEVTYPE=LTO");
    // Labels the cartridge under its barcode and checks it in as scratch, which gives the extract
    // a volume to take. The message is awaited before the halt, as the utility needs the finished
    // library.
    command("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH");
    EXPECT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
    server.halt();
    EXPECT_EQ(run("EXTRACTDB DEVCLASS=TAPES MANIFEST=" + (server.folder / "manifest")), 0) << output;
    EXPECT_EQ(library.barcodeIn("slot0"), "VOL001L5");
}

// Reads the extract back from the volumes listed in the manifest, then damages the database and
// expects the next extract to fail.
TEST_F(Extraction, GoesToVolumesThatAManifestNames)
{
    const std::string manifest = server.folder / "manifest";
    const std::string words = "EXTRACTDB DEVCLASS=FILES MANIFEST=" + manifest;
    ASSERT_EQ(run(words), 0) << output;
    EXPECT_TRUE(says(1382) && says(1380)) << output;
    EXPECT_EQ(output.find("table Filespace"), output.npos) << "every table has a rule";
    std::string text;
    ASSERT_EQ(fileReadAll(manifest, text), 0);
    // 15 is the length of the searched text itself, so at points to the first volume name; the
    // list ends with the line.
    const std::size_t at = text.find("VOLUMENAMES000=") + 15;
    std::string_view list = std::string_view(text).substr(at, text.find('\n', at) - at);
    std::vector<std::string> names;
    for (std::string_view name; psNextListItem(list, name);) names.emplace_back(name);
    // The info texts alone take 900'000 bytes, and names and other tables push the total over the
    // 1M of one volume. So the reading also crosses from one volume to the next.
    EXPECT_GE(names.size(), 2u);
    EXPECT_NE(text.find("DEFINE DEVCLASS FILES"), text.npos);

    Extract extract;
    EXPECT_EQ(server.workInDatabase([&] {
        EXPECT_TRUE(findDevClass("FILES"));
        AsSdInput input(pvrFindDevClass("FILES"), names);
        EXPECT_EQ(input.open(), ssOk);
        readVerbs(extract, [&](std::span<std::byte> bytes) { return input.read(bytes) == ssOk; });
        return 0;
    }),
              0);
    check(extract);

    File database; // damages a page with backups
    ASSERT_EQ(database.open(server.folder / "home/db", fileRead | fileWrite), 0);
    std::vector<std::byte> page(4096);
    std::size_t got = 0;
    std::uint64_t place = 0;
    // Looks for the first leaf page of the table. The condition is tested before another read, so
    // page still holds the page that was found, and it can be changed and written back to place. 0
    // means that none was found.
    for (std::uint64_t number = 256; number < 256 + 4096 && place == 0; number++)
        if (database.readAt(number * 4096, page, got) == 0 && dbPageType(page.data()) == pageLeaf &&
            dbObjName(page.data()) == "Backup.Objects")
            place = number * 4096;
    ASSERT_NE(place, 0u);
    // One flipped bit is enough: the page must be recognised as damaged, not extracted with a
    // wrong value.
    page[2000] ^= std::byte{1};
    ASSERT_EQ(database.writeAt(place, page), 0);
    EXPECT_EQ(run(words), 1);
    EXPECT_TRUE(says(4011) && says(1396) && says(1380) && !says(1394)) << output;
}

// A thread plays the new server: it answers the sign-on and the confirmations and gives the rest
// to extract, while the utility sends from its own process.
TEST_F(Extraction, GoesToANewServerThatConfirmsIt)
{
    Socket port;
    // Port 0 lets the system choose a free port, which is then passed to the utility.
    ASSERT_EQ(port.listen(0), 0);
    Extract extract;
    int confirmed = 0;
    std::thread target([&] {
        Socket source;
        ASSERT_EQ(port.accept(source), 0);
        // A socket may deliver fewer bytes than asked for, so this goes on until the span is full.
        // An error or a closed connection gives false and ends the thread's loop.
        const auto receive = [&source](std::span<std::byte> bytes) {
            for (std::size_t got = 0; !bytes.empty(); bytes = bytes.subspan(got))
                if (source.receive(bytes, {}, got) || got == 0) return false;
            return true;
        };
        std::vector<std::byte> verb(shortVerbHeader);
        while (receive(verb)) {
            // The short header is read first because it is the shorter one. An 8 in its third byte
            // announces the long form, whose remaining bytes must arrive before the header can be
            // decoded.
            if (verb[2] == std::byte{8}) {
                verb.resize(longVerbHeader);
                ASSERT_TRUE(receive(std::span(verb).subspan(shortVerbHeader)));
            }
            const VerbHeader header = verbReadHeader(verb.data());
            verb.resize(header.size);
            ASSERT_TRUE(receive(std::span(verb).subspan(header.headerSize)));
            const auto answer = [&source](VerbBuilder&& reply) { EXPECT_EQ(source.send(reply.finish()), 0); };
            // Verbs that get an answer do not reach extract.take, so extract.verbs counts the
            // stream alone. ++confirmed is never 0 and serves only to count inside the condition.
            if (header.code == VB_Identify)
                answer(std::move(VerbBuilder(VB_IdentifyResp).set(vb::IdentifyResp::serverName, "NEW")));
            else if (header.code == VB_SignOnEnhanced)
                answer(VerbBuilder(VB_SignOnResp));
            else if (header.code == VB_Confirm && ++confirmed)
                answer(std::move(VerbBuilder(VB_ConfirmResp).set(vb::ConfirmResp::status, 1)));
            else if (verbIsLong(header.code))
                extract.take(verb);
            verb.resize(shortVerbHeader);
        }
    });
    EXPECT_EQ(run("EXTRACTDB MAXPROCESS=2 HLADDRESS=127.0.0.1 LLADDRESS=" + std::to_string(port.port())), 0) << output;
    // Shut before the join, so that a thread still waiting for a connection, because the utility
    // never came, does not hold up the test.
    port.shutdown();
    target.join();
    // extract and confirmed belong to the thread until the join and may be read only after it.
    check(extract);
    // One confirmation is due for each full 1000 verbs, without the begin and the end of the
    // stream: 1001 verbs give none, 1002 give one.
    EXPECT_EQ(confirmed, static_cast<int>((extract.verbs - 2) / 1000));
}
