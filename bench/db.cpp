// The database compared with three embedded transactional stores, with the same work in one run:
//
//     bench-db FOLDER [rows] [store]
//
// A table with a key of two numbers and 100 bytes of data is filled in transactions of 100 rows, each synced before its
// answer: first in the order of the keys, then at 100 places of the range in turn, as many clients would write. Then
// every row is read by its key, and the whole table in a scan. All this is done with one thread and with eight. The
// time to the first read after a kill during the load is measured, too.
//
// [store] can also be "undo" or "scattered". Both measure only this database: "undo" its start after a kill, which must
// roll back a transaction with all rows; "scattered" a scan of pages that are spread over the volume.
#include <db.h>
#include <lmdb.h>
#include <sqlite3.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <sys/mman.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "bench.h"
#include "db/buf.h"
#include "db/tb.h"
#include "kernel/bytes.h"
#include "kernel/optiontable.h"
#include "kernel/pkthread.h"
#include "platform/file.h"
#include "start/engine.h"

// With spread keys a transaction of 100 rows touches 100 different first key numbers, and ten
// transactions in a row go once through all 1000 parts.
static constexpr unsigned rowsOfTxn = 100, parts = 1000;
static constexpr std::size_t dataSize = 100;
using Data = std::array<char, dataSize>;

// Ends the process with _Exit, so neither destructors nor exit handlers run. A forked child
// therefore cannot print text again that it inherited in the buffer of stdout.
[[noreturn]] static void fail(const std::string& what)
{
    std::fprintf(stderr, "%s\n", what.c_str());
    std::_Exit(1);
}
// The condition usually contains the work itself, so this must not become an assertion that a
// build can leave out.
static void must(bool ok, const char* what)
{
    if (!ok) fail(what);
}

// put() and get() belong between begin() and commit(). scan() is called without begin(), since it
// handles its own transaction if the store needs one.
struct Session { // of one thread
    virtual ~Session() = default;
    virtual void begin(bool writes) = 0;
    virtual void put(std::uint32_t a, std::uint64_t b, const Data& data) = 0;
    virtual bool get(std::uint32_t a, std::uint64_t b) = 0;
    virtual void commit() = 0;
    virtual std::uint64_t scan() = 0;
};
// The order is create() once in an empty folder, then open(), sessions, and close(). Sessions can
// refer to their store and must be gone before close(). After a kill, open() is called again
// without create(), so it must also recover.
struct Store {
    explicit Store(const char* name) : name(name) {}
    virtual ~Store() = default;
    virtual void create() {} // in the current folder, which is empty
    virtual void open() = 0;
    virtual std::unique_ptr<Session> session() = 0;
    virtual void close() = 0;
    // With false, main() leaves the store out of the runs with eight threads.
    virtual bool takesThreads() const { return true; }
    const char* const name;
};

// Big-endian numbers make the order of the bytes the order of the numbers. In little-endian form
// 256 would begin with 00 and 1 with 01, so 256 would come first, and "ordered" keys would not be
// inserted in order. The 12 bytes have no padding.
struct Key { // for stores that compare keys with memcmp
    Key(std::uint32_t a, std::uint64_t b)
    {
        putBe32(bytes, a);
        putBe64(bytes + 4, b);
    }
    unsigned char bytes[12];
};

// ---- Korb -----------------------------------------------------------------------------------------------------------

struct KorbSession final : Session {
    void begin(bool) override
    {
        // A TmTxn serves for one transaction, so it is made here and destroyed in commit(). The
        // table is opened anew in each transaction, hence `table` is to be used only between the
        // two.
        txn.emplace(HERE);
        must(*txn && tbOpen(*txn, "Bench", table) == tbOk, "korb: begin");
    }
    void put(std::uint32_t a, std::uint64_t b, const Data& data) override
    {
        // The order of the columns is that of the table: the two numbers of the key, then the
        // data. get() and scan() find the data at index 2 for this reason.
        const TbColValue columns[] = {a, b, std::string_view(data.data(), data.size())};
        must(tbInsert(*table, columns) == tbOk, "korb: insert");
    }
    bool get(std::uint32_t a, std::uint64_t b) override
    {
        const TbColValue key[] = {a, b};
        return tbFetch(*table, key, row) == tbOk && row[2].text().size() == dataSize;
    }
    void commit() override
    {
        // The result of end() tells whether the commit has succeeded, so it is checked before the
        // object is destroyed.
        must(txn->end() == tmOk, "korb: commit");
        txn.reset();
    }
    std::uint64_t scan() override
    {
        // Callers of scan() have no transaction open. Empty bounds then select the whole table.
        // The loop ends at any result but tbOk, and the callers notice an early end since they
        // compare the count with the rows they expect.
        begin(false);
        must(tbSearchBounds(*table, {}) == tbOk, "korb: bounds");
        std::uint64_t rows = 0;
        while (tbFetchNext(*table, row) == tbOk) rows += row[2].text().size() == dataSize;
        commit();
        return rows;
    }
    std::optional<TmTxn> txn;
    TbHandle* table = nullptr;
    TbRow row;
};
struct Korb final : Store {
    Korb() : Store("korb") {}
    // Makes a file of full size in the current folder; the shift turns megabytes into bytes. The
    // path returned includes the folder.
    static std::string volume(const char* name, std::uint64_t megabytes)
    {
        File file;
        const std::string path = folderCurrent() + "/" + name;
        must(file.open(path, fileWrite | fileCreate) == 0 && file.allocate(megabytes << 20) == 0, "korb: volume");
        return path;
    }
    void create() override
    {
        must(formatEngine({volume("log", logMB)}, {volume("db", databaseMB)}) == 0, "korb: format");
        // A table can only be created in a running engine. It is halted again below, so that the
        // open() of the caller is a start of its own.
        open();
        KorbSession session;
        TmTxn txn(HERE);
        must(tbCreate(txn, "Bench", {3, 2, 0}) == tbOk && txn.end() == tmOk, "korb: create");
        close();
    }
    void open() override { must(startEngine() == 0, "korb: start"); }
    std::unique_ptr<Session> session() override { return std::make_unique<KorbSession>(); }
    void close() override { haltEngine(); }
    // main() must set databaseMB before create(), since 0 is no useful size. The log keeps its
    // default except for "undo".
    static inline std::uint64_t databaseMB = 0, logMB = 1025;
};

// ---- SQLite: a table that is the b-tree of its key; write-ahead log, synced at each commit --------------------------

struct SqliteSession final : Session {
    // Each thread has its own connection and its own prepared statements, so sessions share
    // nothing in memory that they would have to lock themselves.
    SqliteSession()
    {
        must(sqlite3_open("t.db", &db) == SQLITE_OK, "sqlite: open");
        sqlite3_busy_timeout(db, 60'000);
        run("pragma journal_mode=wal");
        // In the mode with a write-ahead log, "normal" would not sync at each commit, and the
        // comparison would be unfair.
        run("pragma synchronous=full");
        // A negative number means KiB: 262144 KiB are 256 MiB, for each connection.
        run("pragma cache_size=-262144");
        // Every session runs this, and all but the first find the table there. The statements
        // below can be prepared only when it exists.
        run("create table if not exists t(a int,b int,d blob,primary key(a,b)) without rowid");
        sqlite3_prepare_v2(db, "insert into t values(?,?,?)", -1, &insert, nullptr);
        sqlite3_prepare_v2(db, "select d from t where a=? and b=?", -1, &select, nullptr);
        sqlite3_prepare_v2(db, "select a,b,d from t order by a,b", -1, &all, nullptr);
    }
    ~SqliteSession() override
    {
        // Statements must be finalized before the connection is closed, or sqlite3_close() refuses
        // with SQLITE_BUSY and leaves it open.
        for (sqlite3_stmt* const statement : {insert, select, all}) sqlite3_finalize(statement);
        sqlite3_close(db);
    }
    void run(const char* sql) { must(sqlite3_exec(db, sql, nullptr, nullptr, nullptr) == SQLITE_OK, sql); }
    // "immediate" takes the write lock now, so a session waits for other writers here and not in
    // the middle of its inserts.
    void begin(bool writes) override { run(writes ? "begin immediate" : "begin"); }
    void put(std::uint32_t a, std::uint64_t b, const Data& data) override
    {
        sqlite3_bind_int64(insert, 1, a);
        // SQLite has only signed 64-bit integers. The second numbers of the keys are below the
        // number of rows, so they keep their order in the cast.
        sqlite3_bind_int64(insert, 2, static_cast<std::int64_t>(b));
        // SQLITE_STATIC avoids a copy: the data must stay unchanged until sqlite3_step() has run.
        // That holds, as the step follows in this call and the next put() binds anew.
        sqlite3_bind_blob(insert, 3, data.data(), dataSize, SQLITE_STATIC);
        must(sqlite3_step(insert) == SQLITE_DONE, "sqlite: insert");
        // A statement must be reset before new values can be bound to it.
        sqlite3_reset(insert);
    }
    bool get(std::uint32_t a, std::uint64_t b) override
    {
        sqlite3_bind_int64(select, 1, a);
        sqlite3_bind_int64(select, 2, static_cast<std::int64_t>(b));
        // The size is read before the reset, which ends the access to the current row.
        const bool found = sqlite3_step(select) == SQLITE_ROW && sqlite3_column_bytes(select, 0) == int(dataSize);
        sqlite3_reset(select);
        return found;
    }
    void commit() override { run("commit"); }
    std::uint64_t scan() override
    {
        // Without "begin" the select is a read transaction of its own, which lasts until the
        // statement is reset.
        std::uint64_t rows = 0;
        while (sqlite3_step(all) == SQLITE_ROW) rows += sqlite3_column_bytes(all, 2) == int(dataSize);
        sqlite3_reset(all);
        return rows;
    }
    sqlite3* db = nullptr;
    sqlite3_stmt *insert = nullptr, *select = nullptr, *all = nullptr;
};
struct Sqlite final : Store {
    Sqlite() : Store("sqlite") {}
    // Opens a connection and closes it at once. This makes the file and the table before the
    // threads start; after a kill it recovers the write-ahead log, so that the restart time
    // includes this work.
    void open() override { SqliteSession(); }
    std::unique_ptr<Session> session() override { return std::make_unique<SqliteSession>(); }
    // Nothing is left to close, since each session closes its connection when it is destroyed.
    void close() override {}
};

// ---- LMDB, synced at each commit ------------------------------------------------------------------------------------

struct Lmdb final : Store {
    Lmdb() : Store("lmdb") {}
    struct Mine final : Session {
        explicit Mine(const Lmdb& store) : store(store) {}
        void begin(bool writes) override
        {
            // A writer waits here until the one before it has ended, as LMDB has one write
            // transaction at a time. Readers do not wait for writers.
            must(!mdb_txn_begin(store.env, nullptr, writes ? 0 : MDB_RDONLY, &txn), "lmdb: begin");
        }
        void put(std::uint32_t a, std::uint64_t b, const Data& data) override
        {
            Key bytes(a, b);
            // The cast is needed because MDB_val has no const pointer; mdb_put() only reads the
            // data. A key that exists already is an error due to MDB_NOOVERWRITE, so a fault in
            // the numbering of rows would show.
            MDB_val key{sizeof bytes, &bytes}, value{dataSize, const_cast<char*>(data.data())};
            must(!mdb_put(txn, store.table, &key, &value, MDB_NOOVERWRITE), "lmdb: put");
        }
        bool get(std::uint32_t a, std::uint64_t b) override
        {
            Key bytes(a, b);
            MDB_val key{sizeof bytes, &bytes}, value;
            // The value points into the memory map and is valid only until the transaction ends.
            // Only its size is used.
            return !mdb_get(txn, store.table, &key, &value) && value.mv_size == dataSize;
        }
        void commit() override { must(!mdb_txn_commit(txn), "lmdb: commit"); }
        std::uint64_t scan() override
        {
            begin(false);
            MDB_cursor* cursor;
            must(!mdb_cursor_open(txn, store.table, &cursor), "lmdb: cursor");
            MDB_val key, value;
            std::uint64_t rows = 0;
            while (!mdb_cursor_get(cursor, &key, &value, MDB_NEXT)) rows += value.mv_size == dataSize;
            mdb_cursor_close(cursor);
            // The transaction has only read, so an abort loses nothing and just gives up its
            // snapshot.
            mdb_txn_abort(txn);
            return rows;
        }
        const Lmdb& store;
        MDB_txn* txn = nullptr;
    };
    void open() override
    {
        // The map size is the limit of the database, not space that is used at once: 16 GiB. The
        // type matters, since 16 << 30 overflows an int. The path "." relies on emptyFolder(),
        // which makes the store's folder the current one.
        must(!mdb_env_create(&env) && !mdb_env_set_mapsize(env, std::size_t{16} << 30) &&
                 !mdb_env_open(env, ".", 0, 0600),
             "lmdb: open");
        MDB_txn* txn;
        // A null name means the main table, which needs no creation. Other transactions can use
        // the handle only after this one is committed, so this happens before any session begins.
        must(!mdb_txn_begin(env, nullptr, 0, &txn) && !mdb_dbi_open(txn, nullptr, 0, &table) && !mdb_txn_commit(txn),
             "lmdb: table");
    }
    std::unique_ptr<Session> session() override { return std::make_unique<Mine>(*this); }
    void close() override { mdb_env_close(env); }
    MDB_env* env = nullptr;
    MDB_dbi table = 0;
};

// ---- Berkeley DB: transactional b-tree, log synced at each commit ---------------------------------------------------

struct Berkeley final : Store {
    Berkeley() : Store("berkeley") {}
    bool takesThreads() const override { return false; } // several threads would need its deadlock detector
    struct Mine final : Session {
        explicit Mine(Berkeley& store) : store(store) {}
        void begin(bool writes) override
        {
            // commit() takes a null pointer as "nothing to commit". The pointer of an earlier
            // transaction is invalid after its commit and must not remain here. Reads run without
            // a transaction.
            txn = nullptr;
            if (writes) must(!store.env->txn_begin(store.env, nullptr, &txn, 0), "berkeley: begin");
        }
        void put(std::uint32_t a, std::uint64_t b, const Data& data) override
        {
            Key bytes(a, b);
            // Berkeley DB requires that unused fields of a DBT are zero, hence the braces.
            DBT key{}, value{};
            key.data = &bytes;
            key.size = sizeof bytes;
            value.data = const_cast<char*>(data.data());
            value.size = dataSize;
            must(!store.table->put(store.table, txn, &key, &value, DB_NOOVERWRITE), "berkeley: put");
        }
        bool get(std::uint32_t a, std::uint64_t b) override
        {
            Key bytes(a, b);
            char buffer[dataSize];
            DBT key{}, value{};
            key.data = &bytes;
            key.size = sizeof bytes;
            // With DB_THREAD, get() needs to be told where the value goes. It is copied to this
            // buffer; a value of more than 100 bytes would be an error, and the result false.
            value.data = buffer;
            value.ulen = dataSize;
            value.flags = DB_DBT_USERMEM;
            return !store.table->get(store.table, nullptr, &key, &value, 0) && value.size == dataSize;
        }
        void commit() override
        {
            if (!txn) return;
            must(!txn->commit(txn, 0), "berkeley: commit");
            // Limits the log that a recovery must read. The counter belongs to the store, and its
            // atomic increment gives each number to one session only, so one checkpoint follows
            // every 1000 commits, or 100,000 rows. Its time counts as part of the insertion.
            if (++store.commits % 1000 == 0) store.env->txn_checkpoint(store.env, 0, 0, 0);
        }
        std::uint64_t scan() override
        {
            DBC* cursor;
            must(!store.table->cursor(store.table, nullptr, &cursor, 0), "berkeley: cursor");
            // No flags are needed here as in get(), because a cursor has its own memory for what
            // it returns. Its first DB_NEXT goes to the first row.
            DBT key{}, value{};
            std::uint64_t rows = 0;
            while (!cursor->get(cursor, &key, &value, DB_NEXT)) rows += value.size == dataSize;
            cursor->close(cursor);
            return rows;
        }
        Berkeley& store;
        DB_TXN* txn = nullptr;
    };
    void open() override
    {
        must(!db_env_create(&env, 0), "berkeley: environment");
        // The cache has 0 GB and 256 MB, in one piece. These sizes must be set before the
        // environment is opened.
        env->set_cachesize(env, 0, 256 << 20, 1);
        env->set_lg_bsize(env, 8 << 20);
        env->set_lg_max(env, 100 << 20);
        // DB_RECOVER repairs the environment from the log as part of the open, so a restart after
        // a kill is measured with its recovery.
        must(!env->open(env, ".",
                        DB_CREATE | DB_INIT_MPOOL | DB_INIT_TXN | DB_INIT_LOCK | DB_INIT_LOG | DB_RECOVER | DB_THREAD,
                        0600),
             "berkeley: open");
        // DB_AUTO_COMMIT makes the table transactional; without it, put() could not use a
        // transaction.
        must(!db_create(&table, env, 0) && !table->set_pagesize(table, 4096) &&
                 !table->open(table, nullptr, "t.db", nullptr, DB_BTREE, DB_CREATE | DB_AUTO_COMMIT | DB_THREAD, 0600),
             "berkeley: table");
    }
    std::unique_ptr<Session> session() override { return std::make_unique<Mine>(*this); }
    void close() override
    {
        // The table belongs to the environment and must be closed first.
        table->close(table, 0);
        env->close(env, 0);
    }
    DB_ENV* env = nullptr;
    DB* table = nullptr;
    std::atomic<unsigned> commits{0};
};

// ---- Work -----------------------------------------------------------------------------------------------------------

struct Work {
    // With 1,000,000 rows, row 2005 has the key (5, 2) if spread, and (2, 5) if not. Both ways
    // give each row a key of its own.
    bool spread;
    std::uint64_t rows;
    // Returns the key of row number i.
    std::pair<std::uint32_t, std::uint64_t> key(std::uint64_t i) const
    {
        if (spread) return {static_cast<std::uint32_t>(i % parts), i / parts};
        // The minimum of 1 prevents a division by zero with fewer than 1000 rows. If the rows
        // cannot be divided evenly, the first number just goes beyond 999: with 2500 rows `each`
        // is 2, and row 2499 has the key (1249, 1).
        const std::uint64_t each = std::max<std::uint64_t>(rows / parts, 1);
        return {static_cast<std::uint32_t>(i / each), i % each};
    }
};

// Each thread gets a part of the rows, and uses whole transactions.
static double perSecond(Store& store, int threads, std::uint64_t rows,
                        const std::function<void(Session&, std::uint64_t, std::uint64_t)>& routine)
{
    // The share is rounded down to whole transactions, and the last thread takes the rest. With
    // 1,001,000 rows and eight threads, 125,125 becomes 125,100, and the last thread has 125,300.
    // The clock starts before the threads, so the opening of sessions counts, too.
    const std::uint64_t begin = clockMonotonicNs(),
                        each = rows / static_cast<unsigned>(threads) / rowsOfTxn * rowsOfTxn;
    std::vector<std::thread> running;
    for (int i = 0; i < threads; i++) {
        const std::uint64_t from = static_cast<unsigned>(i) * each, to = i == threads - 1 ? rows : from + each;
        // `from` and `to` are copied since they end with this turn of the loop. All else outlives
        // the threads, which are joined below. The session is made and destroyed in its own
        // thread.
        running.emplace_back([&, from, to] {
            const std::unique_ptr<Session> session = store.session();
            routine(*session, from, to);
        });
    }
    for (std::thread& thread : running) thread.join();
    return static_cast<double>(rows) / (static_cast<double>(clockMonotonicNs() - begin) / 1e9);
}

static void fill(Session& session, const Work& work, std::uint64_t from, std::uint64_t to,
                 volatile std::uint64_t* done = nullptr)
{
    Data data;
    for (std::size_t i = 0; i < dataSize; i++) data[i] = static_cast<char>(i * 37);
    // The inner loop advances `i`, so the last transaction is shorter if the rows are no multiple
    // of 100.
    for (std::uint64_t i = from; i < to;) {
        session.begin(true);
        for (unsigned k = 0; k < rowsOfTxn && i < to; k++, i++) {
            const auto [a, b] = work.key(i);
            // The row number replaces the first 8 bytes, so that no two rows have the same data.
            std::memcpy(data.data(), &i, 8);
            session.put(a, b, data);
        }
        session.commit();
        // Written only after the commit: whoever reads the number can rely on all rows before it,
        // if the load began at 0.
        if (done) *done = i;
    }
}

static void fetchAll(Session& session, const Work& work, std::uint64_t from, std::uint64_t to)
{
    std::uint64_t at = from;
    for (std::uint64_t i = from; i < to;) {
        session.begin(false);
        for (unsigned k = 0; k < rowsOfTxn && i < to; k++, i++) {
            // The steps go through the whole table; `from` and `to` only give the start and the
            // number of reads. With 1,000,000 rows one thread begins with 611957, 223914 and
            // 835871, and meets each row once, since the step and the number of rows have no
            // common factor.
            at = (at + 611957) % work.rows;
            const auto [a, b] = work.key(at);
            must(session.get(a, b), "a row is missing");
        }
        session.commit();
    }
}

// measure() places this in shared memory that is filled with zeros, so it must hold plain values
// and no pointers. restartMs stays 0 in runs with several threads.
struct Figures {
    double insert = 0, fetch = 0, scan = 0, restartMs = 0;
};

// Runs `task` in a process, and kills it after this many rows. Returns how many it has handled.
static std::uint64_t killAt(std::uint64_t rows, Store& store,
                            const std::function<void(Session&, volatile std::uint64_t* done)>& task)
{
    // The mapping is shared, so the parent sees what the child writes. It starts as 0.
    auto* const done = static_cast<volatile std::uint64_t*>(
        mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    // The fork comes before open(), so that the store runs only in the process that is killed.
    const pid_t child = fork();
    if (child == 0) {
        store.open();
        task(*store.session(), done);
        // A task that has ended waits for the kill here, so the store is never closed in order.
        for (;;) pause();
    }
    while (*done < rows && waitpid(child, nullptr, WNOHANG) == 0) usleep(200);
    // The loop above also ends when the child does; the count shows which it was.
    must(*done >= rows, "the process to be killed has ended by itself");
    kill(child, SIGKILL);
    // Waits until the process is really gone, with its files and locks, before the caller opens
    // the store again.
    waitpid(child, nullptr, 0);
    // Read after the end of the child, so it includes commits made between the last look and the
    // kill.
    return *done;
}

static double undoAfterKill(Korb& korb, const Work& work)
{
    korb.create();
    killAt(work.rows, korb, [&](Session& session, auto* done) {
        // All rows go into this one transaction, which is not committed.
        session.begin(true);
        for (std::uint64_t i = 0; i < work.rows; i++) {
            const auto [a, b] = work.key(i);
            session.put(a, b, {});
        }
        *done = work.rows;
    });
    const std::uint64_t begin = clockMonotonicNs();
    // The start has to roll back the transaction, so its time is the result. The scan below proves
    // that no row is left, but is not measured.
    korb.open();
    const double seconds = static_cast<double>(clockMonotonicNs() - begin) / 1e9;
    must(korb.session()->scan() == 0, "rows are left that were never committed");
    korb.close();
    return seconds;
}

static double restartAfterKill(Store& store, const Work& work)
{
    const std::uint64_t done =
        killAt(work.rows / 2, store, [&](Session& session, auto* rows) { fill(session, work, 0, work.rows, rows); });
    // The last row whose commit was reported. If the kill comes after 500,100 rows, row 500,099
    // must be found.
    const auto [a, b] = work.key(done - 1);
    const std::uint64_t begin = clockMonotonicNs();
    store.open();
    {
        const std::unique_ptr<Session> session = store.session();
        session->begin(false);
        must(session->get(a, b), "a committed row is lost");
        session->commit();
    }
    const double ms = static_cast<double>(clockMonotonicNs() - begin) / 1e6;
    store.close();
    return ms;
}

static void emptyFolder(const std::string& folder)
{
    // Leaves the folder before it is deleted, and ends in the new one, where the stores use
    // relative paths. The path must be absolute, as the commands run from the root. The sync keeps
    // earlier writes from slowing the next measurement.
    must(chdir("/") == 0 &&
             std::system(("rm -rf '" + folder + "' && mkdir -p '" + folder + "' && sync").c_str()) == 0 &&
             chdir(folder.c_str()) == 0,
         folder.c_str());
}

static double randomReads(const std::string& volume, std::uint64_t pages, unsigned threads) // per second
{
    std::vector<std::thread> running;
    const std::uint64_t begin = clockMonotonicNs();
    for (unsigned i = 0; i < threads; i++)
        running.emplace_back([&, i] {
            File file;
            must(file.open(volume, fileRead | fileDirect) == 0, "disk: open");
            // Direct access bypasses the cache of the system, and needs an aligned buffer,
            // position and size.
            alignas(4096) std::byte page[4096];
            // The number of the thread is the seed: threads read different places, but the same
            // ones in each run.
            std::mt19937_64 random(i);
            std::size_t got;
            for (std::uint64_t read = 0; read < pages / threads; read++)
                must(file.readAt(random() % pages * sizeof page, page, got) == 0, "disk: read");
        });
    for (std::thread& thread : running) thread.join();
    return static_cast<double>(pages) / (static_cast<double>(clockMonotonicNs() - begin) / 1e9);
}

static void scanScattered(Korb& korb, const Work& work, const std::string& folder)
{
    emptyFolder(folder);
    korb.create();
    korb.open();
    perSecond(korb, 8, work.rows, [&](Session& s, auto from, auto to) { fill(s, work, from, to); });
    korb.close();
    // The new start empties the buffer pool, so the scan must get its pages from the disk.
    korb.open();
    const std::uint64_t begin = clockMonotonicNs(), before = bufGetStats().reads;
    must(korb.session()->scan() == work.rows, "the scan is short");
    const double seconds = static_cast<double>(clockMonotonicNs() - begin) / 1e9;
    const std::uint64_t pages = bufGetStats().reads - before;
    // The engine is halted before the disk is measured with as many reads in the same volume.
    korb.close();
    std::printf("%llu pages; a scan reads %.0f a second, the disk gives %.0f to one reader, %.0f to 16\n",
                static_cast<unsigned long long>(pages), static_cast<double>(pages) / seconds,
                randomReads("db", pages, 1), randomReads("db", pages, 16));
}

// Measures in another process, so that the stores do not affect each other.
static Figures measure(Store& store, const Work& work, int threads, const std::string& folder)
{
    auto* const figures =
        static_cast<Figures*>(mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const pid_t child = fork();
    if (child == 0) {
        emptyFolder(folder);
        store.create();
        store.open();
        // The order matters: the reads and the scan use the rows that are inserted here.
        figures->insert =
            perSecond(store, threads, work.rows, [&](Session& s, auto from, auto to) { fill(s, work, from, to); });
        figures->fetch =
            perSecond(store, threads, work.rows, [&](Session& s, auto from, auto to) { fetchAll(s, work, from, to); });
        // One thread scans the whole table in every run, so its part of the rows is ignored.
        figures->scan = perSecond(store, 1, work.rows,
                                  [&](Session& s, auto, auto) { must(s.scan() == work.rows, "the scan is short"); });
        store.close();
        if (threads == 1) {
            emptyFolder(folder);
            store.create();
            figures->restartMs = restartAfterKill(store, work);
        }
        std::_Exit(0);
    }
    int status;
    waitpid(child, &status, 0);
    // Not 0 if the child failed in must() or was ended by a signal. Then the whole benchmark ends
    // with the name of the store.
    must(status == 0, store.name);
    return *figures;
}

int main(int argc, char** argv)
{
    must(argc > 1, "bench-db FOLDER [rows] [store]");
    optSetDefaults();
    // The stores get a subfolder because it is deleted again and again; other files in the given
    // folder remain.
    const std::string folder = std::string(argv[1]) + "/store";
    const std::uint64_t rows = argc > 2 ? std::strtoull(argv[2], nullptr, 10) : 1'000'000;
    // 300 bytes for each row and 100 MB more: 1,000,000 rows give 400 MB.
    Korb::databaseMB = rows * 300 / 1'000'000 + 100;
    Korb korb;
    if (argc > 3 && std::strcmp(argv[3], "undo") == 0) {
        // The log grows with the rows, since one transaction writes them all: 1101 MB for
        // 1,000,000 rows.
        Korb::logMB = rows * 1000 / 1'000'000 + 101;
        for (const bool spread : {false, true}) {
            emptyFolder(folder);
            std::printf("%s keys: %.1f s\n", spread ? "spread" : "ordered", undoAfterKill(korb, {spread, rows}));
        }
        return 0;
    }
    if (argc > 3 && std::strcmp(argv[3], "scattered") == 0) {
        scanScattered(korb, {true, rows}, folder);
        return 0;
    }
    Sqlite sqlite;
    Lmdb lmdb;
    Berkeley berkeley;
    // korb must be first, as the others are compared with the figures it leaves in `ours`.
    Store* const stores[] = {&korb, &sqlite, &berkeley, &lmdb};
    std::printf("%llu rows, transactions of %u rows; rows a second, and korb's part of each\n",
                static_cast<unsigned long long>(rows), rowsOfTxn);
    for (const int threads : {1, 8}) {
        for (const bool spread : {false, true}) {
            std::printf("%s keys, %d thread(s)\n", spread ? "spread" : "ordered", threads);
            Figures ours;
            for (Store* const store : stores) {
                if ((argc > 3 && std::strcmp(argv[3], store->name) != 0) || (threads > 1 && !store->takesThreads()))
                    continue;
                const Figures figures = measure(*store, {spread, rows}, threads, folder);
                if (store == &korb) ours = figures;
                std::printf("  %-9s insert %9.0f (%4.2f)  fetch %9.0f (%4.2f)  scan %9.0f (%4.2f)  restart %6.0f ms\n",
                            store->name, figures.insert, ours.insert / figures.insert, figures.fetch,
                            ours.fetch / figures.fetch, figures.scan, ours.scan / figures.scan, figures.restartMs);
                // Shows the line at once, and leaves the buffer empty for the next fork.
                std::fflush(stdout);
            }
        }
    }
    emptyFolder(folder);
}
