// Every table that SELECT can name.
#include <random>

#include "accounts/accounts.h"
#include "accounts/actsummary.h"
#include "admin/events/actlog.h"
#include "admin/sqlcatalog.h"
#include "db/icvolhist.h"
#include "inventory/imfs.h"
#include "inventory/imobjectset.h"
#include "inventory/imreclaim.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "process/process.h"
#include "profiles/cctables.h"
#include "sql/sql.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"
#include "support/sqlpeer.h"

namespace
{
// The constructor of SqlTables runs these for every test, from top to bottom, and expects RC_OK
// from each. Order matters because later commands use what earlier ones make: the group STAFF and
// the nodes ANN and BOB must exist before DEFINE NODEGROUPMEMBER. Together with the rows inserted
// directly they fill the tables that GiveAllTheirRows expects not to be empty. Many of the
// passwords contain the word secret, which that test looks for in all texts.
constexpr const char* commands[] = {
    "REGISTER NODE ANN annssecret CONTACT=boss EMAILADDRESS=ann@example.com,ann@home.example",
    "REGISTER NODE BOB bobssecret",
    "REGISTER NODE STORE",
    "GRANT PROXYNODE TARGET=ANN AGENT=BOB,STORE",
    "DEFINE NODEGROUP STAFF DESCRIPTION=people",
    "DEFINE NODEGROUP EMPTY",
    "DEFINE NODEGROUPMEMBER STAFF ANN,BOB",
    "DEFINE CLOPTSET LAPTOPS",
    "DEFINE CLIENTOPT LAPTOPS INCLEXCL 'include *'",
    "DEFINE CLIENTOPT LAPTOPS INCLEXCL 'exclude *.tmp'",
    "DEFINE SERVER NORTH SERVERPASSWORD=northsecret HLADDRESS=north.example LLADDRESS=1500",
    "DEFINE SERVER SOUTH PASSWORD=southsecret NODENAME=KEEPER HLADDRESS=south.example LLADDRESS=1501",
    "DEFINE SERVERGROUP POLES",
    "DEFINE GRPMEMBER POLES NORTH,SOUTH",
    "DEFINE SCRIPT HELLO 'QUERY ADMIN' DESCRIPTION=greets",
    "DEFINE SCRIPT HELLO2 'QUERY NODE'",
    "UPDATE SCRIPT HELLO 'QUERY NODE'",
    "SET SERVERPASSWORD serversecret",
    "DEFINE SPACETRIGGER DB FULLPCT=0 SPACEEXPANSION=30 MAXIMUMSIZE=1000",
    "DEFINE SPACETRIGGER LOG FULLPCT=0 EXPANSIONPREFIX=/more/log",
    "REGISTER NODE FILER filersecret TYPE=NAS",
    "DEFINE VIRTUALFSMAPPING FILER /home /vol/vol1 /home",
    "DEFINE VIRTUALFSMAPPING FILER /data /vol/vol1 2f64c3a4 NAMETYPE=HEXADECIMAL",
    "DEFINE VOLUME BACKUPPOOL store1.vol FORMATSIZE=1 WAIT=YES",
    "DEFINE SPACETRIGGER STG FULLPCT=0",
    "DEFINE DEVCLASS SAFE DEVTYPE=FILE",
    "DEFINE DATAMOVER FILER TYPE=NAS HLADDRESS=127.0.0.1 LLADDRESS=1 USERID=root PASSWORD=secret DATAFORMAT=NDMPDUMP",
    "DEFINE LIBRARY SHELF LIBTYPE=MANUAL",
    "DEFINE DRIVE SHELF ONE",
    "DEFINE PATH SERVER1 ONE SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=SHELF DEVICE=/tmp",
    "DEFINE PATH SOUTH ONE SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=SHELF DEVICE=/tmp",
    "SET DRMPRIMSTGPOOL BACKUPPOOL",
    "SET DRMCOPYSTGPOOL COPIES",
    "DEFINE MACHINE MAIL",
    "DEFINE MACHINE WEB BUILDING=B7 PRIORITY=1",
    "INSERT MACHINE MAIL 1 CHARACTERISTICS=small",
    "INSERT MACHINE MAIL 1 RECOVERYINSTRUCTIONS=hurry",
    "DEFINE MACHNODEASSOCIATION MAIL ANN,BOB",
    "DEFINE RECOVERYMEDIA DISC",
    "DEFINE RECMEDMACHASSOCIATION DISC MAIL,WEB",
    "DEFINE DBBACKUPTRIGGER DEVCLASS=SAFE",
    "DEFINE COLLOCGROUP DESKS",
    "DEFINE COLLOCGROUP EMPTY",
    "DEFINE COLLOCMEMBER DESKS ANN,BOB",
    "CREATE SQLTABLE Nodes RAW_NODES",
    "CREATE SQLTABLE Administrators RAW_ADMINS",
    "CREATE SQLTABLE Server.Connect RAW_SERVERS",
    "DEFINE LIBRARY DESK",
    "DEFINE DRIVE DESK LEFT SERIAL=17",
    "DEFINE SCHEDULE STANDARD NIGHTLY",
    "DEFINE SCHEDULE NEWCOMER CMD='REGISTER NODE ZED zedssecret'",
    "DEFINE ASSOCIATION STANDARD NIGHTLY *",
    "CREATE SQLTABLE Server.Connect.Info RAW_INFOS",
    "CREATE SQLTABLE Administrative.Attributes RAW_SETTINGS",
    "CREATE SQLTABLE Stored.Commands RAW_SCRIPTS",
    "SET DRMFILEPROCESS YES",
    "SET CONFIGMANAGER ON",
};

// Fixture whose server holds rows for the tables of the catalog. Rows come in two ways: joe gives
// commands over a session, and the add functions insert records directly. Queries go through ask,
// which works on the catalog without a session, so they add no session of their own to SESSIONS.
// Many expected answers in the tests list these rows exactly, so an extra object here can change
// them.
class SqlTables : public testing::Test
{
protected:
    SqlTables()
    {
        // The steps build on each other: JOE must exist before he can sign on, the commands
        // register ANN before the add functions look her up, and the file spaces get their numbers
        // before objects refer to them.
        server.addSystemAdmin("JOE", "joessecret");
        joe.emplace(server.connect(), asAdmin("JOE"), "joessecret");
        for (const char* const command : commands) EXPECT_EQ(joe->run(command).rc, RC_OK) << command;
        addFilespaces();
        addBackups();
        const Date start = localDate();
        // The same field appears in different columns by activity: the 7 of BACKUP under
        // COMM_WAIT, the 3 of MOVE DATA under NUM_OFFSITE_VOLS.
        admInsertActivitySummary({.start = start, .end = start, .activity = "BACKUP", .commWaitSeconds = 7});
        admInsertActivitySummary({.start = start, .end = start, .activity = "MOVE DATA", .commWaitSeconds = 3});
        addData(nodeDirectory.find("ANN")->id);
    }

    // Stores data for one backup and one archive object in each of the file spaces 1, 2 and 3. The
    // number is raised before use, so the objects are 1001 to 1006.
    static void addData(std::uint32_t node)
    {
        std::uint64_t id = 1000;
        for (const std::uint32_t fs : {1, 2, 3})
            for (const ImCopy copy : {ImCopy::backup, ImCopy::archive}) {
                const StoredObject object{++id, copy, node, fs, ImObject::file, "/data", "/a"};
                TmTxn txn(HERE);
                EXPECT_EQ(storedObjects.insert(txn, object), 0);
                EXPECT_EQ(txn.end(), tmOk);
                storeData({id}, 1000);
            }
    }

    static void addFilespaces()
    {
        std::string inUnicode;
        EXPECT_EQ(psConvertStr("/\xC3\xBC", TextForm::local, TextForm::unicode, inUnicode), 0);
        TmTxn txn(HERE);
        // The file spaces are numbered as they are added: /var is 1, the Unicode one 2 and /home
        // 3, and the other add functions use 1 and 3 directly. For /var, 1 << 20 of 3 << 20 in use
        // gives PCT_UTIL 33.3, and the capacity is shown as 3.0.
        for (Filespace fs : {Filespace{.name = "/var", .type = "EXT4", .capacity = 3 << 20, .occupancy = 1 << 20},
                             Filespace{.name = inUnicode, .nameCode = imUnicodeFs}, Filespace{.name = "/home"}}) {
            fs.node = nodeDirectory.find("ANN")->id;
            EXPECT_EQ(imAddFs(txn, fs), imOk);
        }
        RestoreSession restore{nodeDirectory.find("ANN")->id, 1, "", "/dir", "/a"};
        restore.stamp = localDate();
        EXPECT_EQ(restoreSessions.insert(txn, restore), 0);
        EXPECT_EQ(txn.end(), tmOk);
        addObjects(nodeDirectory.find("ANN")->id);
    }

    static void addObjects(std::uint32_t node)
    {
        for (const std::uint32_t fs : {1u, 3u})
            for (const ImObject type : {ImObject::file, ImObject::directory, ImObject::file}) {
                // The high-level name is 500 characters long in file space 1 and 1500 in file
                // space 3. With three objects each, the query for LENGTH(HL_NAME) = 1500 counts 3,
                // and the two files beside each directory give SELECT DISTINCT something to merge.
                ArchiveObject archive{node, fs, type, std::string(fs * 500, 'x'), "a", 1};
                archive.managementClass = 1;
                store(archive);
            }
        TmTxn txn(HERE);
        // EXTOBJID shows these bytes as hexadecimal digits: a is 61, b is 62, and the unprintable
        // pair is 0AFF, which sorts first. Only the file a has no name.
        for (const char* const externalId : {"a", "\n\xFF", "b"}) {
            SpaceManagedObject file{node, 3, ImState::active, externalId, 99, localDate()};
            file.name = *externalId == 'a' ? "" : "/home/file";
            EXPECT_EQ(spaceManagedObjects.insert(txn, file), 0);
        }
        ImObjectSet set{.name = "WEEKLY", .description = "all of it", .date = {124, 1, 2}, .days = imKeepSetForever};
        set.volumeTime = static_cast<std::uint32_t>(dateToTime(set.date));
        set.container = 7;
        set.nodes = {{.node = node, .id = 7, .filespace = "/home", .filespaces = {{"/home", 3}, {"/gone", 99}}}};
        EXPECT_EQ(imInsertObjectSet(txn, set), imOk);
        // The second set keeps the name, time and container of the first and differs in type,
        // number, base and data, so BACKUPSETS lists WEEKLY twice, as 7 and as 8.
        set.type = ImObject::objectSetDifference;
        set.nodes = {{.node = node, .id = 8, .base = 7, .filespace = "/home", .data = 2}};
        EXPECT_EQ(imInsertObjectSet(txn, set), imOk);
        // This row has the time and the number 7 that both sets carry as volumeTime and container.
        // BACKUPSETS shows its device class, TAPES, for both of them.
        VolHistRow volume;
        volume.time = static_cast<std::uint32_t>(dateToTime(set.date));
        volume.type = VolHistType::backupSet;
        volume.number = 7;
        volume.deviceClass = "TAPES";
        EXPECT_EQ(icInsertVolHist(txn, volume), 0);
        volume.type = VolHistType::backupFull;
        volume.deviceClass = "SAFE";
        EXPECT_EQ(icInsertVolHist(txn, volume), 0);
        EXPECT_EQ(subscriptions.insert(txn, {ccLocalServer, "NORTH", ccDefaultProfile, 1, set.date}), 0);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Stores six objects: four types and one long name in file space 1, and one inactive version
    // in file space 3. The first query on BACKUPS lists exactly these, five for /var and one for
    // /home.
    static void addBackups()
    {
        BackupObject object{nodeDirectory.find("ANN")->id, 1, ImState::active, ImObject::file, "/dir", "/a", 1};
        object.managementClass = 1;
        for (const ImObject type :
             {ImObject::file, ImObject::tableOfContents, ImObject::groupList, ImObject::groupBase}) {
            object.type = type;
            EXPECT_EQ(imInsertReclaimSuspect(store(object), false, false), imOk);
        }
        object.type = ImObject::file;
        // With the slash the name has 1025 characters. BACKUPS shows it behind a [KVSOBJ: prefix,
        // which the LIKE pattern in TellWhatTheirComponentsKnow expects.
        object.high = "/" + std::string(1024, 'x');
        store(object);
        object.fs = 3;
        object.state = ImState::inactive;
        object.high = "/dir";
        store(object);
    }
    // Adds names that share the start /b and go on with characters around the blank. Compared byte
    // by byte, /b comes before /b with a tab; if the shorter one is padded with blanks, it comes
    // after it, and equals /b with a blank. Searches by key must agree with conditions that do not
    // use the key for all of them. Only GiveAllTheirRows calls this, because the exact answers of
    // the next test have no room for these rows.
    static void addNamesBesideEachOther()
    {
        BackupObject object{nodeDirectory.find("ANN")->id, 1, ImState::active, ImObject::file, "/many", "", 1};
        for (const char* const low : {"/a", "/b", "/b\t", "/b ", "/b!", "/c", "/d"}) {
            object.low = low;
            object.owner = low + 1;
            store(object);
        }
    }

    using Row = std::vector<SqlValue>;
    struct Answer {
        std::vector<SqlType> types;
        std::vector<Row> rows;
    };
    // Runs one statement to its end in a transaction of its own and returns the column types with
    // all rows. A statement that cannot be opened is a failed expectation and does not stop the
    // test, as ASSERT cannot be used in a function that returns a value. sqlEnd is the status of a
    // finished query; another code means that the rows stopped early.
    static Answer ask(const std::string& statement)
    {
        Answer answer;
        SqlQuery query(*sqlCatalog(), "KORB");
        TmTxn txn(HERE);
        int offset = 0;
        const SqlMoment now = sqlCurrentMoment(offset);
        EXPECT_TRUE(query.prepare(statement) && query.open(txn, now, offset, "JOE")) << statement;
        for (int i = 0; i < query.columnCount(); i++) answer.types.push_back(query.columnType(i));
        while (query.fetch()) {
            Row& row = answer.rows.emplace_back();
            for (int i = 0; i < query.columnCount(); i++) row.push_back(query.value(i));
        }
        EXPECT_EQ(query.status().code, sqlEnd) << statement << query.status().code;
        return answer;
    }

    // Declared before joe, so the client is gone before its server is.
    TestServer server;
    std::optional<AdminClient> joe;
};

bool suits(const SqlValue& value, const SqlType& type)
{
    switch (value.content()) {
    case SqlContent::null:
        return true;
    case SqlContent::text:
        return type.isText();
    case SqlContent::exact:
        return type.isExact();
    case SqlContent::real:
        return type.isReal();
    case SqlContent::boolean:
        return type.code == SqlTypeCode::boolean;
    case SqlContent::date:
        return type.code == SqlTypeCode::date;
    case SqlContent::time:
        return type.code == SqlTypeCode::time;
    case SqlContent::timestamp:
        return type.code == SqlTypeCode::timestamp;
    case SqlContent::enumerated:
        // For an enumeration, type.length selects the list of texts, and the value must have a
        // text in it.
        return !sqlCatalog()->valueText(type.length, value.ordinal()).empty();
    default:
        return false;
    }
}

SqlValue firstFrom(const SqlTableDesc& table, const SqlValue& key) // the first key that a scan from `key` reads
{
    int rc = sqlOk;
    TmTxn txn(HERE);
    const auto cursor = table.open(txn, rc);
    // One place per column, all null but the one for the first key column, so only that value is
    // asked for.
    std::vector<SqlValue*> wanted(table.columns.size());
    SqlValue found;
    wanted[table.key[0]] = &found;
    EXPECT_EQ(cursor->reset({&key, 1}, true), sqlOk);
    EXPECT_EQ(cursor->fetch(wanted), sqlOk);
    return found;
}

std::vector<std::string> allSecrets() // as clear text, as they are stored, and in hexadecimal digits
{
    std::vector<std::string> secrets{"SECRET", "secret"};
    for (const auto& node : nodeDirectory.all()) secrets.insert(secrets.end(), {node->password, node->key});
    for (const auto& admin : adminDirectory.all()) secrets.push_back(admin->password);
    for (const auto& other : serverDirectory.all())
        secrets.insert(secrets.end(), {other->password, other->key, other->info.nodePassword, other->info.nodeKey});
    // An empty text is found in every other text, so an unset password would make each search for
    // secrets succeed.
    std::erase(secrets, "");
    // Counts down from the old size, so the hexadecimal forms appended on the way are not
    // converted themselves and the loop ends.
    for (std::size_t i = secrets.size(); i-- > 0;) secrets.push_back(strLower(strToHex(secrets[i])));
    return secrets;
}

// Writes a value so that a WHERE clause can compare with it: exact numbers bare, timestamps as
// TIMESTAMP '...', everything else in quotes. Enumerated values come out as their names because
// the settings know the catalog.
std::string literal(const SqlValue& value, const SqlType& type)
{
    SqlSettings settings;
    settings.enums = sqlCatalog();
    const std::string text = sqlText(value, type, settings);
    if (type.isExact()) return text;
    return (type.code == SqlTypeCode::timestamp ? "TIMESTAMP '" : "'") + text + "'";
}
} // namespace

TEST_F(SqlTables, GiveAllTheirRows)
{
    // The process started below runs while the tables are read, so that there is one to list. It
    // refers to this flag, which is why the end of the test sets it and waits until the process is
    // gone.
    std::atomic<bool> isDone{false};
    ASSERT_EQ(procBeginProcess("WAITING", std::make_shared<ProcStatus>(),
                               [&](ProcStatus&) { return untilTrue([&] { return isDone.load(); }); }),
              procOk);
    addNamesBesideEachOther();
    admHaltActivityLog(); // the log does not change while it is read
    const std::vector<std::string> secrets = allSecrets();
    // The list is doubled by the hexadecimal forms, and the two fixed words make four. More than
    // six therefore means that at least two passwords or keys came from the directories.
    EXPECT_GT(secrets.size(), 6u);
    SqlDb& db = *sqlCatalog();
    int count = 0;
    for (auto table = db.nextBaseTable("", ""); table; table = db.nextBaseTable(table->schema, table->name), count++) {
        const std::string name = table->schema + "." + table->name;
        SCOPED_TRACE(name);
        const Answer all = ask("SELECT * FROM " + name);
        // Tables about other servers, libraries with a robot, or a storage network are empty here.
        const bool isOfOthers = table->name == "DRMSRPF" || table->name == "DRMTRPF" || table->name == "MEDIA" ||
                                table->name == "LIBVOLUMES" || table->name == "SAN";
        // Checked both ways: a table named above must be empty and each other one must have rows.
        // A new table needs rows from the fixture or a place in that list.
        EXPECT_EQ(all.rows.empty(), isOfOthers);
        const Row* before = nullptr;
        for (const Row& row : all.rows) {
            for (std::size_t i = 0; i < row.size(); i++) {
                EXPECT_TRUE(suits(row[i], all.types[i])) << table->columns[i].name;
                if (row[i].content() != SqlContent::text) continue;
                for (const std::string& secret : secrets)
                    EXPECT_EQ(row[i].text().find(secret), std::string_view::npos) << table->columns[i].name;
            }
            // The first row, and each row of a table without a key, counts as in order. Otherwise
            // the key columns are compared with the row before until one differs.
            int order = table->key.empty() || !before ? 1 : 0;
            for (std::size_t i = 0; i < table->key.size() && !order; i++)
                order = sqlOrder(row[table->key[i]], (*before)[table->key[i]]);
            // Equal keys give 0, which is allowed unless the key is unique; a negative order means
            // that the scan went back.
            EXPECT_GE(order, table->isUnique ? 1 : 0);
            before = &row;
        }
        // A column by itself has the same values. Some smaller tables change between queries, so they are left out.
        for (std::size_t i = 0; table->sizeClass == 2 && i < table->columns.size(); i++) {
            // The quotes are needed for names with blanks, such as MIRROR PREFIX 1.
            const Answer one = ask("SELECT \"" + table->columns[i].name + "\" FROM " + name);
            // Ends the test on a mismatch, since the loop below uses the same row numbers in both
            // answers.
            ASSERT_EQ(one.rows.size(), all.rows.size()) << table->columns[i].name;
            for (std::size_t row = 0; row < one.rows.size(); row++)
                EXPECT_EQ(sqlOrder(one.rows[row][0], all.rows[row][i]), 0) << table->columns[i].name;
        }
        if (table->key.empty()) continue;

        // A search by the key finds as many rows as conditions that cannot use the key.
        for (std::size_t i = 0; i < all.rows.size(); i += all.rows.size() / 20 + 1) {
            // The step limits the work to at most 20 rows of each table: 19 rows are all taken,
            // while 100 give a step of 6 and 17 rows.
            const SqlValue& sought = all.rows[i][table->key[0]];
            // Where the table can seek, a scan that starts at an existing key must give that key
            // first.
            EXPECT_TRUE(!table->seekColumns || sqlCompare(firstFrom(*table, sought), sought) == 0);
            std::string wholeKey;
            for (const int column : table->key)
                wholeKey += (wholeKey.empty() ? " WHERE " : " AND ") + table->columns[column].name + " = " +
                            literal(all.rows[i][column], table->columns[column].type);
            EXPECT_GE(ask("SELECT COUNT(*) FROM " + name + wholeKey).rows[0][0].integer(), 1) << wholeKey;
            std::vector<int> bounded = table->limited;
            bounded.push_back(table->key[0]);
            for (const int column : bounded) {
                // A comparison with null is unknown, and so is its NOT, so a null could not find
                // its own row.
                if (all.rows[i][column].isNull()) continue;
                const std::string value = literal(all.rows[i][column], table->columns[column].type);
                // Each pair has an operator and its opposite: c > v must count as many rows as NOT
                // c <= v. The first form may use the key and the second may not, so a difference
                // points to a wrong limit in the search.
                for (const auto& [found, tested] : {std::pair("=", "<>"), {">", "<="}, {">=", "<"}, {"<=", ">"}}) {
                    const std::string start = "SELECT COUNT(*) FROM " + name + " WHERE ";
                    const std::string condition = table->columns[column].name + " " + found + " " + value;
                    const std::string other = "NOT " + table->columns[column].name + " " + tested + " " + value;
                    EXPECT_EQ(ask(start + condition).rows[0][0].integer(), ask(start + other).rows[0][0].integer())
                        << condition;
                }
            }
        }
    }
    EXPECT_GE(count, 31);
    // The seek test above passes by itself for a table without seek columns, so these tables are
    // checked here to have one.
    for (const char* const large : {"NODES", "ACTLOG", "SUMMARY"})
        EXPECT_EQ(db.findBaseTable("KORB", large)->seekColumns, 1u) << large;
    isDone = true;
    EXPECT_TRUE(untilTrue([] { return !procIsRunning("WAITING"); }));
    EXPECT_EQ(admStartActivityLog(), 0);
}

TEST_F(SqlTables, TellWhatTheirComponentsKnow)
{
    // Each value in the expected text is followed by a bar and each row by a line end; a null
    // leaves nothing before its bar. There is no ORDER BY in these statements, so the rows are
    // expected in the order in which the query finds them.
    const std::pair<const char*, const char*> cases[] = {
        {"SELECT ACTIVITY, COMM_WAIT, NUM_OFFSITE_VOLS FROM SUMMARY WHERE ACTIVITY IN ('BACKUP', 'MOVE DATA')",
         "BACKUP|7||\nMOVE DATA||3|\n"},
        {"SELECT NODEGROUP_NAME, DESCRIPTION, NODE_NAME FROM NODEGROUP",
         "EMPTY|||\nSTAFF|people|ANN|\nSTAFF|people|BOB|\n"},
        {"SELECT FILESPACE_NAME, FILESPACE_ID, CAPACITY, PCT_UTIL, UNICODE_FILESPACE FROM FILESPACES",
         "/home|3|0.0|0.0|NO|\n/var|1|3.0|33.3|NO|\n/\xC3\xBC|2|0.0|0.0|YES|\n"},
        {"SELECT FILESPACE_ID FROM FILESPACES WHERE NODE_NAME = 'ANN' AND FILESPACE_NAME > '/home'", "1|\n2|\n"},
        {"SELECT FILESPACE_NAME FROM FILESPACES WHERE NODE_NAME = 'ANN' AND FILESPACE_NAME = '/var' AND FILESPACE_ID > "
         "-5",
         "/var|\n"},
        {"SELECT FILESPACE_NAME, FILESPACE_ID, STATE, TYPE, LL_NAME, OWNER, CLASS_NAME FROM BACKUPS",
         "/home|3|INACTIVE_VERSION|FILE|/a||DEFAULT|\n/var|1|ACTIVE_VERSION|FILE|/a||DEFAULT|\n"
         "/var|1|ACTIVE_VERSION|FILE|/a||DEFAULT|\n/var|1|ACTIVE_VERSION|GROUP BASE|/a||DEFAULT|\n"
         "/var|1|ACTIVE_VERSION|GROUP LIST|/a||DEFAULT|\n/var|1|ACTIVE_VERSION|TOC|/a||DEFAULT|\n"},
        {"SELECT TYPE, DEACTIVATE_DATE FROM BACKUPS WHERE NODE_NAME = 'ANN' AND FILESPACE_NAME = '/var' AND STATE = "
         "'ACTIVE_VERSION' AND TYPE >= 'GROUP LIST'",
         "GROUP LIST||\nTOC||\n"},
        {"SELECT COUNT(*) FROM BACKUPS WHERE HL_NAME LIKE '[KVSOBJ:%.1.%]:/xxx%xxx'", "1|\n"},
        {"SELECT FILESPACE_NAME, TYPE, LL_NAME, CLASS_NAME, OWNER FROM ARCHIVES WHERE NODE_NAME = 'ANN' AND "
         "FILESPACE_NAME = '/home' AND FILESPACE_ID = 3 AND TYPE > 'DIR'",
         "/home|FILE|a|DEFAULT||\n/home|FILE|a|DEFAULT||\n"},
        {"SELECT DISTINCT NODE_NAME, FILESPACE_NAME, FILESPACE_ID, TYPE FROM ARCHIVES WHERE TYPE = 'FILE'",
         "ANN|/home|3|FILE|\nANN|/var|1|FILE|\n"},
        {"SELECT COUNT(*) FROM ARCHIVES WHERE LENGTH(HL_NAME) = 1500", "3|\n"},
        {"SELECT BACKUPSET_NAME, OBJECT_ID, RETENTION, DEVCLASS, TYPE, TOC_EXISTS, DATATYPE FROM BACKUPSETS WHERE "
         "NODE_NAME = 'ANN'",
         "WEEKLY|7|NOLIMIT|TAPES|BACKUPSET FULL|NO|FILE|\nWEEKLY|8|NOLIMIT|TAPES|BACKUPSET DIFF|NO|IMAGE|\n"},
        {"SELECT EXTOBJID, STATE, FILE_NAME FROM SPACEMGFILES",
         "0AFF|ACTIVE_VERSION|/home/file|\n61|ACTIVE_VERSION||\n62|ACTIVE_VERSION|/home/file|\n"},
        {"SELECT OBJID FROM SPACEMGFILES WHERE NODE_NAME = 'ANN' AND FILESPACE_NAME = '/home' AND STATE = "
         "'ACTIVE_VERSION' AND EXTOBJID = '61'",
         "99|\n"},
        {"SELECT VIRTUAL_FS_NAME, PATH, HEXADECIMAL FROM VFSMAPPINGS", "/data|2F64C3A4|YES|\n/home|/home|NO|\n"},
        {"SELECT EXPANSIONPCT, MAXIMUM_DB_SIZE FROM DBSPACETRIGGER", "30|1000|\n"},
        {"SELECT EXPANSION_PREFIX, \"MIRROR PREFIX 1\", CHG_ADMIN FROM LOGSPACETRIGGER", "/more/log||JOE|\n"},
        {"SELECT NAME, DESCRIPTION, CHG_ADMIN FROM SCRIPT_NAMES", "HELLO|greets|JOE|\nHELLO2||JOE|\n"},
        {"SELECT COUNT(*) FROM SCRIPTS WHERE NAME = 'HELLO' AND LINE > 0", "2|\n"},
        {"SELECT COUNT(C2) FROM RAW_SCRIPTS", "0|\n"}, // commands can contain passwords
        {"SELECT PROXY_AGENT, EMAIL_ADDRESS FROM NODES WHERE NODE_NAME = 'ANN'",
         "BOB,STORE|ann@example.com,ann@home.example|\n"},
        {"SELECT PROXY_TARGET, COMPRESSION, NODETYPE, DATAREADPATH FROM NODES WHERE NODE_NAME = 'BOB'",
         "ANN|CLIENT|CLIENT|ANY|\n"},
        {"SELECT SERVER_NAME, NODE_NAME, SERVER_PWD_SET, VVNODE_PWD_SET FROM SERVERS",
         "NORTH||Yes|No|\nSOUTH|KEEPER|No|Yes|\n"},
        {"SELECT CLIENT_OWNER, SYSTEM_PRIV, STORAGE_PRIV FROM ADMINS WHERE ADMIN_NAME = 'ANN'", "ANN|No|No|\n"},
        {"SELECT OPTION_NAME, SEQNUMBER, OPTION_VALUE FROM CLIENTOPTS WHERE SEQNUMBER > 0",
         "INCLEXCL|1|exclude *.tmp|\n"},
        {"SELECT AUTHENTICATION, REGISTRATION, LOGMODE, SERVER_PASSSET FROM STATUS", "On|CLOSED|NORMAL|Yes|\n"},
        {"SELECT CLIENT_NAME, SESSION_TYPE FROM SESSIONS", "JOE|Admin|\n"},
        {"SELECT COUNT(*) FROM DB, LOG WHERE DB.CAPACITY_MB > 0 AND LOG.PCT_UTILIZED < 100", "1|\n"},
    };
    SqlSettings settings;
    settings.enums = sqlCatalog();
    for (const auto& [statement, expected] : cases) {
        const Answer answer = ask(statement);
        std::string text;
        for (const Row& row : answer.rows) {
            for (std::size_t i = 0; i < row.size(); i++) text += sqlText(row[i], answer.types[i], settings) + "|";
            text += "\n";
        }
        EXPECT_EQ(text, expected) << statement;
    }
    EXPECT_EQ(joe->run("UPDATE SERVER NORTH DESCRIPTION=" + std::string(255, 'x')).rc, RC_OK);
    EXPECT_EQ(ask("SELECT DESCRIPTION FROM SERVERS").rows[0][0].text().size(), 255u) << "although it is declared less";
    // The full list has 12 characters and just fits. With 11, ANN and the 8 characters of **more**
    // fill the room exactly, while ANN,BOB with them would need 15.
    EXPECT_EQ(sqlNameList({"ANN", "BOB", "CARL"}, 12), "ANN,BOB,CARL");
    EXPECT_EQ(sqlNameList({"ANN", "BOB", "CARL"}, 11), "ANN**more**");
}

// ---- The same answers as another database --------------------------------------------------------------------------

static void fillLog() // while nobody else writes it
{
    // A fixed seed gives the same entries in each run, as the standard defines the numbers of
    // mt19937.
    std::mt19937 random(1);
    // GONE and the empty name are no nodes, so joins of NODES and ACTLOG meet entries without a
    // partner.
    static constexpr const char* names[] = {"ANN", "BOB", "N3", "N7", "GONE", ""};
    Date date{123, 11, 28};
    EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                  int rc = 0;
                  for (int i = 0; i < 800 && !rc; i++) {
                      // Each entry is less than a day after the one before, so the 800 entries are
                      // made in order of time and cover about 400 days.
                      date = addSeconds(date, static_cast<std::int64_t>(random() % (24 * 3600)));
                      LogEntry entry{.date = date, .number = static_cast<std::uint32_t>(random() % 40)};
                      // The percent sign and the underline are wildcards of LIKE; two of three
                      // entries have the first, the others the second.
                      entry.text = std::to_string(random() % 1000) + (i % 3 ? "% done" : "_of_all");
                      entry.node = names[random() % std::size(names)];
                      rc = activityLog.insert(txn, entry);
                  }
                  return AdmAnswer(rc);
              }),
              admOk);
}

TEST_F(SqlTables, AnswerLikeAnotherDatabase)
{
    for (int i = 0; i < 12; i++) {
        // By turns the nodes have no contact, a_share, 100% sure and ab. An escaped underline
        // finds a_share and leaves ab out; as a wildcard it would find both.
        static constexpr const char* contacts[] = {"", " CONTACT=a_share", " CONTACT='100% sure'", " CONTACT=ab"};
        EXPECT_EQ(joe->run("REGISTER NODE N" + std::to_string(i) + " secret" + contacts[i % 4]).rc, RC_OK);
    }
    admHaltActivityLog();
    fillLog();

    SqlPeer peer;
    // The copies and all compared queries run in this one transaction with a fixed moment, and the
    // log is halted, so both databases answer from the same rows.
    TmTxn txn(HERE);
    const auto open = [&txn](SqlQuery& query, const std::string& statement) {
        return query.prepare(statement) && query.open(txn, {{2024, 5, 6}, {}}, 0, "JOE");
    };
    for (const std::string table : {"NODES", "ADMINS", "ACTLOG", "TABLES", "COLUMNS"}) {
        SqlQuery query(*sqlCatalog(), "KORB");
        ASSERT_TRUE(open(query, "SELECT * FROM " + table));
        peer.copy(table, query);
    }

    const struct {
        const char *statement, *peers = nullptr; // the statement for the other database; null: the same
    } cases[] = {
        {"SELECT A.ADMIN_NAME, N.NODE_NAME, N.CONTACT FROM NODES N, ADMINS A WHERE A.CLIENT_OWNER = N.NODE_NAME"},
        {"SELECT N.NODE_NAME, L.MESSAGE FROM ACTLOG L, NODES N WHERE L.NODENAME = N.NODE_NAME AND L.MSGNO = 7"},
        {"SELECT NODENAME, COUNT(*), MIN(DATE_TIME), SUM(MSGNO) FROM ACTLOG GROUP BY NODENAME HAVING COUNT(*) > 130"},
        {"SELECT N.CONTACT, COUNT(*) FROM NODES N, ACTLOG L WHERE N.NODE_NAME = L.NODENAME GROUP BY N.CONTACT"},
        {"SELECT NODE_NAME FROM NODES N WHERE NOT EXISTS (SELECT * FROM ACTLOG L WHERE L.NODENAME = N.NODE_NAME)"},
        {"SELECT NODE_NAME, (SELECT MAX(DATE_TIME) FROM ACTLOG L WHERE L.NODENAME = N.NODE_NAME) FROM NODES N"},
        {"SELECT MSGNO, MESSAGE FROM ACTLOG L WHERE MSGNO < 9 AND DATE_TIME = (SELECT MIN(DATE_TIME) FROM ACTLOG M "
         "WHERE M.MSGNO = L.MSGNO)"},
        {"SELECT NODE_NAME, CASE WHEN CONTACT IS NULL THEN 'nobody' WHEN CONTACT LIKE '%!% %' ESCAPE '!' THEN 'sure' "
         "ELSE CONTACT END FROM NODES"},
        {"SELECT NODE_NAME FROM NODES WHERE CONTACT LIKE 'a!_%' ESCAPE '!'"},
        {"SELECT DISTINCT NODENAME, MSGNO FROM ACTLOG WHERE MESSAGE NOT LIKE '%_of%' ORDER BY MSGNO DESC, NODENAME"},
        {"SELECT TABNAME, COLCOUNT FROM TABLES T WHERE COLCOUNT = (SELECT COUNT(*) FROM COLUMNS C WHERE C.TABNAME = "
         "T.TABNAME) ORDER BY 1"},
        {"SELECT C.COLNAME, COUNT(*) FROM TABLES T, COLUMNS C WHERE C.TABNAME = T.TABNAME AND T.UNIQUE_INDEX = TRUE "
         "GROUP BY C.COLNAME HAVING COUNT(*) > 2",
         "SELECT C.COLNAME, COUNT(*) FROM TABLES T, COLUMNS C WHERE C.TABNAME = T.TABNAME AND T.UNIQUE_INDEX = 'TRUE' "
         "GROUP BY C.COLNAME HAVING COUNT(*) > 2"},
        {"SELECT MESSAGE FROM ACTLOG WHERE DATE_TIME >= '2024-02-28' AND DATE_TIME < '2024-03-02'"},
        {"SELECT DATE_TIME + INTERVAL '36' HOUR FROM ACTLOG WHERE MSGNO < 20",
         "SELECT datetime(DATE_TIME, '+36 hours') || '.000000' FROM ACTLOG WHERE MSGNO < 20"},
        {"SELECT DATE(DATE_TIME - INTERVAL '1' DAY), DAYOFYEAR(DATE_TIME) FROM ACTLOG",
         "SELECT date(DATE_TIME, '-1 day'), CAST(strftime('%j', DATE_TIME) AS INTEGER) FROM ACTLOG"},
        {"SELECT COUNT(*) FROM ACTLOG WHERE YEAR(DATE_TIME) = 2024 AND MONTH(DATE_TIME) = 2",
         "SELECT COUNT(*) FROM ACTLOG WHERE strftime('%Y-%m', DATE_TIME) = '2024-02'"},
        {"SELECT COUNT(*) FROM ACTLOG WHERE (TIMESTAMP '2024-06-01 00:00:00' - DATE_TIME) DAY > INTERVAL '90' DAY",
         "SELECT COUNT(*) FROM ACTLOG WHERE CAST(julianday('2024-06-01') - julianday(DATE_TIME) AS INTEGER) > 90"},
    };
    for (const auto& [statement, peers] : cases) {
        SqlQuery query(*sqlCatalog(), "KORB");
        SqlAnswer answer, expected = peer.ask(peers ? peers : statement);
        if (open(query, statement)) answer = sqlAnswer(query);
        EXPECT_EQ(query.status().code, sqlEnd) << statement;
        // Two empty answers would agree without testing anything.
        EXPECT_FALSE(expected.empty()) << statement;
        // Without ORDER BY the databases may give their rows in different orders, so both are
        // sorted first.
        if (std::string(statement).find("ORDER BY") == std::string::npos) {
            std::sort(answer.begin(), answer.end());
            std::sort(expected.begin(), expected.end());
        }
        EXPECT_EQ(answer, expected) << statement;
    }
    EXPECT_EQ(admStartActivityLog(), 0);
}

// ---- Slow readers --------------------------------------------------------------------------------------------------

TEST_F(SqlTables, HoldNobodyUp)
{
    constexpr int first = 1000, last = 9999; // of four digits; so many messages do not fit into buffers
    for (int i = first; i <= last; i++) outMsgf(CS_SCHCMD_COMPLETE_SUCCESS, std::to_string(i) + std::string(1500, 'x'));
    admHaltActivityLog(); // so that the log has all messages
    EXPECT_EQ(admStartActivityLog(), 0);
    // Finds the client that has been sent much, by its session number, or gives 0. The answers to
    // joe must stay below 100000 bytes for this to mean the slow one.
    const auto readerOfMuch = [] {
        const Answer found = ask("SELECT SESSION_ID FROM SESSIONS WHERE BYTES_SENT > 100000");
        return found.rows.empty() ? 0 : found.rows[0][0].integer();
    };

    // The client does not read its answer yet. Meanwhile the rows that its query would find next are deleted.
    AdminClient slow(server.connect(), asAdmin("JOE"), "joessecret");
    slow.give("SELECT MESSAGE FROM ACTLOG WHERE MSGNO = 2751");
    // More than 100000 bytes sent show that the query is under way before its rows are deleted.
    ASSERT_TRUE(untilTrue([&] { return readerOfMuch() != 0; }));
    EXPECT_EQ(joe->run("SET ACTLOGRETENTION 1 MGMTSTYLE=SIZE").rc, RC_OK);
    // Must complete while the slow client still has its query open, or a reader would hold up
    // writers.
    EXPECT_EQ(joe->run("REGISTER NODE NEW newssecret").rc, RC_OK);
    EXPECT_TRUE(untilTrue([] { return admGetActivityLogSize().bytes < 2'000'000; }));
    const AdminReply late = slow.answer();
    ASSERT_EQ(late.rc, RC_OK);
    // The 9000 messages would make 9000 rows, and fewer than 8999 show that deleted ones are
    // missing. The first message and the last are both there, so the query got past the gap and
    // went on to the end.
    EXPECT_LT(late.rows.size(), std::size_t{last - first});
    EXPECT_TRUE(std::is_sorted(late.rows.begin(), late.rows.end()));
    EXPECT_NE(late.rows.front()[0].find(std::to_string(first)), std::string::npos);
    EXPECT_NE(late.rows.back()[0].find(std::to_string(last)), std::string::npos);

    // This query finds no row for a very long time.
    slow.give(
        "SELECT COUNT(*) FROM ACTLOG A, ACTLOG B, ACTLOG C, ACTLOG D WHERE A.MSGNO + B.MSGNO + C.MSGNO < D.MSGNO");
    EXPECT_EQ(joe->run("UPDATE NODE NEW CONTACT=someone").rc, RC_OK);
    EXPECT_EQ(joe->run("CANCEL SESSION " + std::to_string(readerOfMuch())).rc, RC_OK);
    EXPECT_EQ(slow.answer().rc, -1);
    // The session leaves the list, so the cancel also stopped a query that had not yet given a
    // row.
    EXPECT_TRUE(untilTrue([&] { return readerOfMuch() == 0; }));
}
