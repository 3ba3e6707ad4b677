// Kills the database engine in the middle of its work, and checks what is left:
//
//     korbkill [rounds] [seed]
//
// After the kill, all transactions whose commit had returned must be there, and any other one completely or not at all.
#include <csignal>
#include <cstdio>
#include <cstring>
#include <map>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

#include "buildfolder.h"
#include "db/db_private.h"
#include "db/tb.h"
#include "db/tbtree.h"
#include "kernel/options.h"
#include "kernel/optiontable.h"
#include "kernel/pkthread.h"
#include "log/log.h"
#include "output/repository.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "start/engine.h"

namespace
{
constexpr int threads = 8, keysOfThread = 3000, tableCount = 2;
constexpr const char* tableNames[tableCount] = {"Kill.Plain",
                                                "Kill.Grouped"}; // each thread has its own leaves in this table

// One setup that main runs all rounds on. create makes the volumes from it with the logs numbered
// first, and addMirrors relies on that numbering.
struct Layout {
    const char* name;
    int logs, databases;
    bool mirrored = false, isFull = false;
    int logMegabytes = 13, databaseMegabytes = 21; // of each volume
};

struct Change {
    std::uint32_t table, key;
    std::uint64_t value; // 0: no row
};
// In the journal, a note is this header of 8 bytes followed by its changes of 16 bytes each, so a
// note with 3 changes takes 56 bytes. Notes of the kinds answered and lost carry no changes; they
// settle the note before them.
struct Note { // a record in a thread's journal
    std::uint32_t kind, changes;
};
// A note is written before a commit, after it, or when a restart shows that the commit did not take place.
enum Kind : std::uint32_t { about = 1, answered = 2, lost = 3 };

using Rows = std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint64_t>; // of one thread: value by table and key

// Ends the process at once from whatever thread calls it, without destructors. The exit status is
// not 0, which runToEnd in the parent notices.
[[noreturn]] void fail(const char* what, int code)
{
    std::fprintf(stderr, "%s: %d\n", what, code);
    std::_Exit(3);
}
void must(int code, const char* what)
{
    if (code != 0) fail(what, code);
}

// Separates the one failure that the full layout expects from all others, which end the process.
bool fits(TbRc code, const char* what) // false: the database is full
{
    if (code != tbNoDbSpace) must(code, what);
    return code == 0;
}

std::string journalName(int thread) { return "journal" + std::to_string(thread); }

// Puts header and changes into one buffer and a single write, so that a kill can leave no more
// than a cut note at the end, which replay recognizes by its length.
void write(File& journal, Kind kind, const std::vector<Change>& changes)
{
    std::vector<std::byte> bytes(sizeof(Note) + changes.size() * sizeof(Change));
    const Note note{kind, static_cast<std::uint32_t>(changes.size())};
    std::memcpy(bytes.data(), &note, sizeof note);
    if (!changes.empty()) std::memcpy(bytes.data() + sizeof note, changes.data(), changes.size() * sizeof(Change));
    must(journal.write(bytes), "journal");
}

// Applies the changes in their order, so the last one wins when a transaction touched a key
// several times. A value of 0 removes the row.
void repeat(const std::vector<Change>& changes, Rows& rows)
{
    for (const Change& change : changes) {
        if (change.value)
            rows[{change.table, change.key}] = change.value;
        else
            rows.erase({change.table, change.key});
    }
}

// Reads a thread's journal: `rows` must be in the database, and the changes in `open` may be. A kill can cut off the
// journal's last note.
void replay(int thread, Rows& rows, std::vector<Change>& open)
{
    std::string content;
    // A thread without a journal has committed nothing yet: both results stay empty.
    if (fileReadAll(journalName(thread), content) != 0) return;
    std::size_t at = 0;
    for (Note note; at + sizeof note <= content.size();) {
        std::memcpy(&note, &content[at], sizeof note);
        const std::size_t end = at + sizeof note + note.changes * sizeof(Change);
        // The header promises more changes than the file holds, so the kill hit this write. The
        // commit comes after the write and was not begun, so the note can be dropped.
        if (end > content.size()) break;
        // The note before this one is known to be committed, so its changes move into the rows.
        // After a lost note they are dropped instead, because the resize below empties `open` in
        // both cases.
        if (note.kind == answered) repeat(open, rows);
        open.resize(note.changes);
        if (note.changes) std::memcpy(open.data(), &content[at + sizeof note], note.changes * sizeof(Change));
        at = end;
    }
    // Cuts off the incomplete note. Otherwise the next appended note would follow half a note, and
    // later replays would read its bytes as part of that one.
    File journal;
    must(journal.open(journalName(thread), fileWrite), "journal");
    must(journal.resize(at), "journal");
}

// ---- Work -----------------------------------------------------------------------------------------------------------

std::string textOf(std::uint64_t value) { return std::string(value * 7919 % 180, static_cast<char>('a' + value % 26)); }

// One thread's random work on its own rows. The thread number is the first key column, so no other
// worker changes these rows, and the worker can know their exact content without asking the
// database.
class Worker
{
public:
    // The seeds differ between the threads and between successive rounds: seed 7 gives thread 3
    // the value 703, seed 8 gives it 803. `open` is not needed here, since check has settled the
    // last note before another round starts.
    Worker(int thread, unsigned seed)
        : thread(static_cast<std::uint32_t>(thread)), random(seed * 100 + static_cast<unsigned>(thread))
    {
        std::vector<Change> open;
        replay(thread, rows, open);
        must(journal.open(journalName(thread), fileWrite | fileCreate | fileAppend), "journal");
    }
    void run()
    {
        for (;;) transaction();
    }

private:
    void transaction();
    bool lockSomething(TmTxnDesc* txn);
    bool change(TbHandle& table, std::uint32_t number, Rows& state, std::vector<Change>& changes); // false: no room

    const std::uint32_t thread;
    std::mt19937 random;
    // What the database holds for this thread after its last commit. A transaction works on a
    // copy, so an abort needs no undoing here.
    Rows rows;
    File journal;
};

// Makes one random change and records it in `state` and `changes` once the database has accepted
// it. When it returns false, the first of two updates may already be done, so the caller has to
// roll back or give up the transaction.
bool Worker::change(TbHandle& table, std::uint32_t number, Rows& state, std::vector<Change>& changes)
{
    const bool appends = random() % 2 == 0 && !state.empty();
    // Half of the changes go right behind the last key in `state`, so that rows also arrive in
    // ascending order. After key 41 comes 42, and after 2999 it starts again at 0. The last key is
    // that of the highest table number present, which need not be this table.
    const std::uint32_t key = appends ? (state.rbegin()->first.second + 1) % keysOfThread : random() % keysOfThread;
    // Starts at 1, because 0 stands for a missing row in the journal.
    const std::uint64_t value = random() % 1'000'000 + 1;
    // The text follows from the value: 1 gives 179 times the letter b. As the two columns are
    // updated by separate calls, readTables can tell from a mismatch that just one of them
    // survived.
    const std::string text = textOf(value);
    const TbColValue row[] = {thread, key, value, text};
    const auto keyColumns = TbColumns(row).first(2);
    const bool exists = state.contains({number, key}), leaves = exists && random() % 3 == 0;
    if (leaves) {
        must(tbDelete(table, keyColumns), "delete");
    } else if (exists) {
        if (!fits(tbUpdate(table, keyColumns, 2, value), "update of the value")) return false;
        if (!fits(tbUpdate(table, keyColumns, 3, text), "update of the text")) return false;
    } else if (!fits(tbInsert(table, row), "insert")) {
        return false;
    }
    changes.push_back({number, key, leaves ? 0 : value});
    repeat({changes.back()}, state);
    return true;
}

// All threads take some of the same locks in random order.
bool Worker::lockSomething(TmTxnDesc* txn)
{
    // Takes up to two locks out of twelve names. As the order is random, two threads can wait for
    // each other; any answer but a grant makes the caller abort.
    for (unsigned i = random() % 3; i > 0; i--) {
        const std::string name(1, static_cast<char>('a' + random() % 12));
        const LockMode mode = random() % 2 ? LockMode::shared : LockMode::exclusive;
        if (tmLock(HERE, txn, LockType{4711}, 0, name, mode) != lockGranted) return false;
    }
    return true;
}

void Worker::transaction()
{
    TmTxn txn(HERE);
    if (!txn) fail("begin", 0);
    TbHandle* tables[tableCount];
    for (int i = 0; i < tableCount; i++) must(tbOpen(txn, tableNames[i], tables[i]), "open");
    // Later changes in this transaction must see the earlier ones, for example to update a row it
    // has just inserted, while `rows` stays at the last commit.
    Rows state = rows;
    std::vector<Change> changes;
    for (unsigned i = random() % 20 + 1; i > 0; i--) {
        const std::uint32_t number = random() % tableCount;
        if (random() % 8 == 0) { // part of the work is rolled back
            const DbSavePoint savePoint(*dbParticipate(txn));
            // These changes go to copies that are dropped together with the save point, so neither
            // `state` nor the journal learns of them. Running out of room just ends this part, and
            // the transaction goes on.
            Rows throwAway = state;
            std::vector<Change> forgotten;
            for (int k = 0; k < 3 && change(*tables[number], number, throwAway, forgotten);) k++;
        } else if (!change(*tables[number], number, state, changes)) {
            return;
        }
    }
    if (!lockSomething(txn) || random() % 6 == 0) return; // aborts
    // The order matters. With the first note written before the commit, a kill during the commit
    // leaves its changes open, and check accepts them completely or not at all. With the second
    // written after it, they must be there. An aborted transaction writes no note, so any trace of
    // it counts as an error.
    write(journal, about, changes);
    must(txn.end(), "commit");
    write(journal, answered, {});
    rows = std::move(state);
}

// ---- A full database ------------------------------------------------------------------------------------------------

// A table that fills the database. Its rows have even keys; one thread deletes many of them, and rolls that back.
constexpr const char* ballastName = "Kill.Ballast";
constexpr const char* ballastFile = "ballast"; // holds the number of rows that filled the database
const std::string ballastText(150, 'b');
std::uint32_t firstRow(std::uint32_t rows) { return rows / 8; } // earlier rows are deleted: the workers need room

// Inserts rows until one does not fit, then deletes the first eighth: of 8000 rows, those with the
// keys 0 to 1998 go and 7000 stay. The file gets the count before this deletion, from which the
// other functions derive the rest.
void fill()
{
    std::uint32_t rows = 0;
    for (bool isFull = false; !isFull;) {
        TmTxn txn(HERE);
        TbHandle* table;
        must(tbOpen(txn, ballastName, table), "open");
        for (int i = 0; i < 100 && !isFull; i++) {
            const TbColValue row[] = {2 * rows, ballastText};
            isFull = !fits(tbInsert(*table, row), "ballast");
            // The row that did not fit is not counted; those before it in the same transaction are
            // still committed.
            rows += !isFull;
        }
        must(txn.end(), "commit");
    }
    TmTxn txn(HERE);
    TbHandle* table;
    must(tbOpen(txn, ballastName, table), "open");
    for (std::uint32_t row = 0; row < firstRow(rows); row++) {
        const TbColValue key = 2 * row;
        must(tbDelete(*table, {&key, 1}), "less ballast");
    }
    must(txn.end(), "commit");
    File file;
    must(file.open(ballastFile, fileWrite | fileCreate), "file");
    must(file.write(std::as_bytes(std::span(&rows, 1))), "file");
}

std::uint32_t ballastRows() // 0: the database need not be full
{
    std::string content;
    std::uint32_t rows = 0;
    if (fileReadAll(ballastFile, content) == 0) std::memcpy(&rows, content.data(), sizeof rows);
    return rows;
}

// Each pass leaves its transaction without a commit, so the deletions are undone, in half of the
// passes by the save point first, as it is destroyed before the transaction. A kill can thus come
// during the deletions or during their rollback.
int deleteBallast(std::uint32_t rows, unsigned seed)
{
    for (std::mt19937 random(seed);;) {
        TmTxn txn(HERE);
        TbHandle* table;
        must(tbOpen(txn, ballastName, table), "open");
        std::optional<DbSavePoint> savePoint;
        if (random() % 2) savePoint.emplace(*dbParticipate(txn));
        const auto step = static_cast<std::uint32_t>(random() % 10 + 1);
        // Starts behind the rows that fill deleted, since deleting a missing row would end the
        // process. With 8000 rows it starts between 1000 and 4999 and goes on in steps of 1 to 10.
        for (std::uint32_t row = firstRow(rows) + random() % (rows / 2), i = 0; i < 8000 && row < rows;
             row += step, i++) {
            const TbColValue key = 2 * row;
            must(tbDelete(*table, {&key, 1}), "less ballast");
        }
    }
}

// Works on the odd keys between the ballast rows: a key that is there is deleted, a missing one
// inserted. Unlike deleteBallast it commits, so its rows change leaves while that thread has
// deletions open. A lack of space is ignored.
int fillGaps(std::uint32_t rows, unsigned seed)
{
    for (std::mt19937 random(seed);;) {
        TmTxn txn(HERE);
        TbHandle* table;
        must(tbOpen(txn, ballastName, table), "open");
        for (int i = 0; i < 20; i++) {
            const TbColValue row[] = {static_cast<std::uint32_t>(random() % rows * 2 + 1), ballastText};
            const TbRc rc = tbInsert(*table, row);
            if (rc == tbExists)
                must(tbDelete(*table, TbColumns(row).first(1)), "gap");
            else
                (void)fits(rc, "gap");
        }
        must(txn.end(), "commit");
    }
}

// Counts the rows with even keys and intact text; the odd ones from fillGaps may be there or not.
// In a layout that was not filled, there is no file, and the expected number is 0.
void checkBallast()
{
    TmTxn txn(HERE);
    TbHandle* table;
    must(tbOpen(txn, ballastName, table), "open");
    must(tbSearchBounds(*table, {}), "bounds");
    std::uint32_t found = 0;
    for (TbRow row; tbFetchNext(*table, row) == tbOk;)
        found += row[0].number() % 2 == 0 && row[1].text() == ballastText;
    const std::uint32_t expected = ballastRows() - firstRow(ballastRows());
    if (found != expected) fail("ballast is missing", static_cast<int>(expected - found));
}

// Runs until it is killed. The threads use plain pointers to the workers, which stay valid because
// this function does not return and the vector moves just the owning pointers.
int work(unsigned seed)
{
    must(startEngine(), "start");
    std::vector<std::unique_ptr<Worker>> workers;
    for (int thread = 0; thread < threads; thread++) {
        workers.push_back(std::make_unique<Worker>(thread, seed));
        must(pkCreateThread("worker", [worker = workers.back().get()] { return worker->run(), 0; }), "thread");
    }
    if (const std::uint32_t rows = ballastRows()) {
        must(pkCreateThread("ballast", [=] { return deleteBallast(rows, seed); }), "thread");
        must(pkCreateThread("gaps", [=] { return fillGaps(rows, seed); }), "thread");
    }
    // Tells round that all threads have been created. Output to a pipe is buffered, so without the
    // flush round would wait forever.
    std::puts("working");
    std::fflush(stdout);
    for (;;) pause();
}

// ---- Checks ---------------------------------------------------------------------------------------------------------

std::vector<Rows> readTables()
{
    std::vector<Rows> found(threads);
    TmTxn txn(HERE);
    for (std::uint32_t number = 0; number < tableCount; number++) {
        TbHandle* table;
        must(tbOpen(txn, tableNames[number], table), "open");
        must(tbSearchBounds(*table, {}), "bounds");
        TbRow row;
        TbRc rc;
        while ((rc = tbFetchNext(*table, row)) == tbOk) {
            if (row[3].text() != textOf(row[2].number()))
                fail("a row is mixed of two", static_cast<int>(row[1].number()));
            found[row[0].number()][{number, static_cast<std::uint32_t>(row[1].number())}] = row[2].number();
        }
        // A scan that stops for another reason than the end of the table must not pass for a table
        // with fewer rows.
        if (rc != tbNotFound) fail("scan", rc);
    }
    return found;
}

[[noreturn]] void showDifferences(int thread, const Rows& there, const Rows& expected)
{
    const auto show = [&](const Rows& rows, const Rows& others, const char* what) {
        for (const auto& [key, value] : rows) {
            const auto other = others.find(key);
            if (other != others.end() && other->second == value) continue;
            std::fprintf(stderr, "%s: %s, thread %d, key %u, value %llu\n", what, tableNames[key.first], thread,
                         key.second, static_cast<unsigned long long>(value));
        }
    };
    show(there, expected, "there");
    show(expected, there, "committed");
    fail("rows of a thread are not what was committed", thread);
}

// Restarts the engine on what the kill left and compares each thread's rows with its journal. It
// also settles the open note, so that the next round starts from a known state.
int check()
{
    const std::uint64_t begin = clockMonotonicNs();
    must(startEngine(), "restart");
    const auto milliseconds = (clockMonotonicNs() - begin) / 1'000'000;
    must(dbVerify(nullptr), "verify");
    checkBallast();
    const std::vector<Rows> found = readTables();
    std::size_t total = 0;
    for (int thread = 0; thread < threads; thread++) {
        Rows rows;
        std::vector<Change> open;
        // Has to come before the journal is opened for appending, as it cuts off an incomplete
        // note.
        replay(thread, rows, open);
        File journal;
        must(journal.open(journalName(thread), fileWrite | fileCreate | fileAppend), "journal");
        const Rows& there = found[static_cast<std::size_t>(thread)];
        total += there.size();
        if (there == rows) {
            // The open transaction left nothing behind. If the rows were key 5 with value 7 and it
            // set 5 to 9 and 6 to 3, finding just 5 with 7 means lost, finding both new values
            // means answered, and finding 5 with 9 but no 6 is an error.
            if (!open.empty()) write(journal, lost, {});
            continue;
        }
        repeat(open, rows);
        if (there != rows) showDifferences(thread, there, rows);
        write(journal, answered, {});
    }
    haltEngine();
    std::printf("%zu rows, restarted in %d ms\n", total, static_cast<int>(milliseconds));
    return 0;
}

int create(const Layout& layout)
{
    std::vector<std::string> names[2];
    for (int i = 0; i < layout.logs + layout.databases; i++) {
        const bool isLog = i < layout.logs;
        const std::string name = folderCurrent() + "/volume" + std::to_string(i);
        File file;
        must(file.open(name, fileWrite | fileCreate), "volume");
        must(file.allocate(std::uint64_t(isLog ? layout.logMegabytes : layout.databaseMegabytes) << 20), "volume");
        // Index 0 collects the logs and index 1 the databases, in the order formatEngine gets
        // them.
        names[!isLog].push_back(name);
    }
    must(formatEngine(names[0], names[1]), "format");
    must(startEngine(), "start");
    {
        TmTxn txn(HERE);
        // Four columns, of which the first two, thread and key, form the key. The last number is 0
        // for the first table and 1 for the grouped one.
        for (int i = 0; i < tableCount; i++) must(tbCreate(txn, tableNames[i], {4, 2, i}), "create");
        must(tbCreate(txn, ballastName, {2, 1, 0}), "create");
        must(txn.end(), "commit");
    }
    if (layout.isFull) fill();
    haltEngine();
    return 0;
}

int addMirrors(int logs, int databases)
{
    must(startEngine(), "start");
    for (int i = 0; i < logs + databases; i++) {
        const std::string name = folderCurrent() + "/volume" + std::to_string(i), copy = name + "copy";
        File file;
        must(file.open(copy, fileWrite | fileCreate), "volume");
        // These are the default sizes in Layout, which the mirrored layout uses; giving that
        // layout other sizes means changing them here too.
        must(file.allocate(std::uint64_t{i < logs ? 13U : 21U} << 20), "volume");
        LvmNewCopy result;
        must(lvmAddCopy(i < logs ? lvLog : lvDb, copy, name, false, result), "copy");
        while (result.process && procIsActive(result.process)) pkDelayThread(20);
    }
    haltEngine();
    return 0;
}

// ---- Rounds ---------------------------------------------------------------------------------------------------------

// The engine always runs in a process of its own.
pid_t begin(const std::function<int()>& routine, int output = -1)
{
    // The child inherits unwritten output and would print it a second time when it flushes.
    std::fflush(stdout);
    const pid_t child = fork();
    if (child != 0) return child;
    if (output >= 0) dup2(output, 1);
    pkInitThreads();
    // The child must not return into the caller's code, which would go on with the rounds in two
    // processes.
    std::_Exit(routine());
}

void runToEnd(const std::function<int()>& routine, const char* what)
{
    int status;
    waitpid(begin([&] {
                const int rc = routine();
                // _Exit does not flush, so the line that check prints would be lost.
                std::fflush(stdout);
                return rc;
            }),
            &status, 0);
    // Also catches a routine that ended by a signal. As fail leaves main at once, the folder with
    // the volumes and journals stays.
    if (!WIFEXITED(status) || WEXITSTATUS(status) != 0) fail(what, status);
}

void round(unsigned seed)
{
    int pipes[2];
    must(pipe(pipes), "pipe");
    const pid_t worker = begin([=] { return work(seed); }, pipes[1]);
    // With the parent's copy closed, read returns 0 if the worker ends before its message, instead
    // of blocking.
    close(pipes[1]);
    char word[8];
    if (read(pipes[0], word, sizeof word) <= 0) fail("the worker did not start", static_cast<int>(seed));
    close(pipes[0]);
    // Waits less than 0.4 seconds. The seed fixes the delay and the random choices, but not how
    // the threads interleave.
    usleep(std::mt19937(seed)() % 400'000);
    int status;
    // A result of 0 means that the worker is still running. Anything else means that it failed
    // before the kill.
    if (waitpid(worker, &status, WNOHANG) != 0) fail("the worker ended by itself", status);
    kill(worker, SIGKILL);
    // The killed process must be gone before check starts an engine on the same volumes.
    waitpid(worker, &status, 0);
    std::printf("seed %u: ", seed);
    runToEnd(check, "check");
}
} // namespace

int main(int argc, char** argv)
{
    optSetDefaults();
    // Set before any fork, so every engine process inherits these options.
    options.bufPoolSizeKB = 2048; // so that changed pages are written early
    options.logPoolSizeKB = 256;
    const int rounds = argc > 1 ? std::atoi(argv[1]) : 20;
    const unsigned seed = argc > 2 ? static_cast<unsigned>(std::atoi(argv[2])) : static_cast<unsigned>(getpid());
    (void)outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt");
    for (const Layout& layout : {Layout{"one volume", 1, 1}, Layout{"several volumes", 2, 3},
                                 Layout{"mirrors", 1, 2, true}, Layout{"full", 1, 1, false, true, 65, 5}}) {
        std::printf("%s\n", layout.name);
        char folder[] = "/tmp/korbkillXXXXXX";
        if (!mkdtemp(folder) || chdir(folder) != 0) fail("folder", errno);
        runToEnd([&] { return create(layout); }, "create");
        if (layout.mirrored) runToEnd([&] { return addMirrors(layout.logs, layout.databases); }, "mirrors");
        // The rounds of a layout share one folder, so each goes on with the rows and journals that
        // the last one left.
        for (int i = 0; i < rounds; i++) round(seed + static_cast<unsigned>(i));
        if (chdir("/") != 0 || std::system(("rm -r " + std::string(folder)).c_str()) != 0) fail("folder", errno);
    }
}
