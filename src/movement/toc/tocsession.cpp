// The list of sessions that store or load tables of contents. Users who load the same tables share one session.
#include <algorithm>

#include "accounts/settings.h"
#include "inventory/imgroups.h"
#include "inventory/imtoc.h"
#include "kernel/atend.h"
#include "kernel/pkthread.h"
#include "kernel/unicode.h"
#include "messages/nas.h"
#include "movement/toc/toc_private.h"
#include "output/stream.h"
#include "session/smmonitor.h"

// Runs the loading of tables of contents in threads of their own and answers queries on the loaded
// tables. A load request is resolved to sorted content ids, joins a session that already has the
// same ones or starts a thread, and hands back a handle by which the later calls find the session.
// tocMutex guards the list and the state, users and last use of its sessions; the shared pointers
// let a caller go on reading after the mutex is released, even if the session has left the list
// meanwhile. After tocHalt(), new loads are refused until tocStart() runs.
PkMutex tocMutex("&TOCV->mutex");

static std::vector<TocSessionPointer> sessions GUARDED_BY(tocMutex); // the newest one first
// Zero is never given out, so a caller can pass a zero handle for "no session yet" and the search
// finds nothing.
static std::uint32_t lastHandle GUARDED_BY(tocMutex) = 0;
// Load threads that were announced and have not ended. It is raised before the thread is created,
// so that the halt cannot miss one that is just starting.
static unsigned loading GUARDED_BY(tocMutex) = 0;
// Once set, begin() refuses new loads; otherwise the halt could wait for a count that keeps
// rising.
static bool halts GUARDED_BY(tocMutex) = false;
static PkCondition hasLoaded;

// ---- The list ------------------------------------------------------------------------------------------------------

static void enter(const TocSessionPointer& session) REQUIRES(tocMutex)
{
    // After 4294967295 the counter wraps to 0, which is skipped, so the next handle is 1.
    if (!++lastHandle) lastHandle = 1;
    session->handle = lastHandle;
    sessions.insert(sessions.begin(), session);
}

void tocEnter(const TocSessionPointer& session)
{
    const Locked lock(tocMutex);
    enter(session);
}

void tocLeave(const TocSession& session)
{
    const Locked lock(tocMutex);
    // Compares addresses, not handles. A session that has already been removed from the list is
    // simply not found, which is no error.
    std::erase_if(sessions, [&session](const TocSessionPointer& one) { return one.get() == &session; });
}

// Sees load sessions alone. A table being built is in the same list and has a handle too, but that
// handle cannot be used for queries.
static TocSessionPointer find(std::uint32_t handle) REQUIRES(tocMutex)
{
    const auto found = std::find_if(sessions.begin(), sessions.end(), [handle](const TocSessionPointer& one) {
        return one->handle == handle && one->type == TocType::load;
    });
    return found == sessions.end() ? nullptr : *found;
}
// Treats a session of another node like a missing one, so a node cannot ask for or cancel the
// loads of others through these calls.
static TocSessionPointer findOf(std::uint32_t node, std::uint32_t handle) REQUIRES(tocMutex)
{
    const TocSessionPointer session = find(handle);
    return session && session->request.node == node ? session : nullptr;
}

static void expireSessions()
{
    std::vector<TocSessionPointer> expired; // destroyed after the mutex is released
    // Widened before the multiplication, so that a large number of minutes cannot overflow an int.
    const std::int64_t keptSeconds = std::int64_t{admGetSettings().tocLoadRetentionMinutes} * 60;
    const std::int64_t now = dateToTime(localDate());
    const Locked lock(tocMutex);
    const auto isOld = [&](const TocSessionPointer& session) REQUIRES(tocMutex) {
        // A session without a date goes at once and one dated forever stays. For the others, a
        // retention of 10 minutes gives 600 seconds: a session last used 600 seconds ago stays,
        // one of 601 seconds goes.
        return session->lastUsed.isNone() ||
               (!session->lastUsed.isForever() && now - dateToTime(session->lastUsed) > keptSeconds);
    };
    for (const TocSessionPointer& session : sessions)
        if (isOld(session)) expired.push_back(session);
    // This drops the list's references only; `expired` still holds the sessions, so their tables
    // are not freed under the mutex. A caller that got a session from use() also keeps it alive.
    std::erase_if(sessions, [&](const TocSessionPointer& session) {
        return std::count(expired.begin(), expired.end(), session) != 0;
    });
}
static const bool isWatched = (smAtMonitorPass(expireSessions), true); // too late in tocStart(): the monitor runs then

// ---- Start and halt ------------------------------------------------------------------------------------------------

int tocStart()
{
    const Locked lock(tocMutex);
    halts = false;
    return 0;
}

void tocHalt()
{
    // Declared before the lock and so destroyed after it: the tables are freed when the mutex is
    // free again.
    std::vector<TocSessionPointer> gone;
    const Locked lock(tocMutex);
    halts = true;
    // Cancelling comes before the wait, so that running loads are told to stop instead of being
    // waited for to their normal end. The wait must give up the mutex, since each load takes it to
    // report its end.
    for (const TocSessionPointer& session : sessions) session->storage.cancel();
    while (loading) hasLoaded.wait(tocMutex);
    gone.swap(sessions);
}

// ---- Loading -------------------------------------------------------------------------------------------------------

static int load(const TocSessionPointer& session)
{
    // Counts as a failure until tocLoad() has returned, so leaving early by an exception is not
    // mistaken for a complete load.
    TocRc result = tocInternal;
    const AtEnd end([&] { // the halt waits for this
        // Partly filled tables are dropped without the mutex. Nobody reads them yet, because use()
        // refuses a session until its state is loaded, and that is set further down.
        if (result) session->tables = {};
        const Locked lock(tocMutex);
        // A load that ran to its end although it was being cancelled is reported as cancelled,
        // while a real error keeps its own code.
        session->failure = !result && session->state == TocState::cancelling ? tocCancelled : result;
        // Also done after a failure, so "loaded" alone does not mean success; readers must check
        // `failure` too. A cancelling session keeps its state.
        if (session->state == TocState::loading) session->state = TocState::loaded;
        // The retention time starts at the end of the load, not at the request.
        session->lastUsed = localDate();
        loading--;
        hasLoaded.broadcast();
    });
    return result = tocLoad(*session);
}

static TocRc begin(const TocSessionPointer& session, OutStreamDesc* out)
{
    {
        const Locked lock(tocMutex);
        // The check, the count and the entry share one locked section: a halt either comes first
        // and the load is refused, or it finds the session, cancels it and waits for it.
        if (halts) return tocCancelled;
        session->state = TocState::loading;
        loading++;
        enter(session);
    }
    const TocReporter teller{out, session->request.nodeName, session->request.filespace};
    teller.tell(TOC_LOAD_TOC_SET_STARTING);
    // The thread captures its own copy of the pointer, so the session lives until the load ends,
    // even if it is removed from the list before.
    if (pkCreateThread("TocLoadTocSetThread", [session] { return load(session); }) == 0) return tocOk;
    teller.tell(TOC_LOAD_FAILED_NO_THREAD);
    // Must come before the lock below, since tocLeave() takes the same mutex itself.
    tocLeave(*session);
    const Locked lock(tocMutex);
    // load() never ran and so cannot lower the count. Without this a halt would wait forever.
    loading--;
    hasLoaded.broadcast();
    return tocNoThread;
}

// Finds the table of contents of a set or an image. `object` can also be the table itself.
static ImRc findContents(TmTxnDesc* txn, const TocRequest& request, std::uint64_t object, std::uint64_t& contents)
{
    std::uint64_t set;
    const bool isTable = request.type == ImObject::tableOfContents;
    contents = object;
    // In a set's case, a given table is only checked to describe some set, and the id found is not
    // used; a given set is replaced by the id of its contents. Other types have no table here.
    if (request.fs == imObjectSetFs)
        return isTable                       ? imGetDescribedSet(txn, request.node, object, set)
               : imIsObjectSet(request.type) ? imGetSetContents(txn, request.node, object, contents)
                                             : imNotFound;
    ImAttributePair pair;
    const ImRc rc = imGetObjAttrPair(txn, {request.node, request.fs, object}, ImObject::tableOfContents, pair);
    contents = pair.attribute;
    // The pair names the table itself when the table was asked for. Image 7 with table 9 gives 9
    // and passes; if 9 is given as an image, the ids are equal although no table was announced,
    // and it is refused.
    return !rc && (object == pair.attribute) != isTable ? imNotFound : rc;
}

// Finds the tables of all objects of the request, without duplicates and sorted by their ids.
static TocRc resolve(TmTxnDesc* txn, const TocRequest& request, const TocReporter& teller,
                     std::vector<std::uint64_t>& contents)
{
    for (const std::uint64_t object : request.objects) {
        // Appends a slot and lets findContents() fill it in place. After an error the vector holds
        // unusable values, and the caller must drop it.
        const ImRc rc = findContents(txn, request, object, contents.emplace_back());
        if (rc == imNotFound) {
            teller.tell(TOC_LOAD_INV_OBJECT_TYPE);
            return tocWrongType;
        }
        if (rc) return teller.tellReading(rc);
    }
    // share() compares these vectors as a whole, so the order and repetition in the request must
    // not matter: 9, 7, 9 and 7, 9 both become 7, 9.
    std::sort(contents.begin(), contents.end());
    contents.erase(std::unique(contents.begin(), contents.end()), contents.end());
    return tocOk;
}

// Goes from the table back to the set it describes and stores the names under the set's id, not
// the table's. The entry in `sets` is created only after both lookups have succeeded.
static ImRc findNames(TmTxnDesc* txn, std::uint32_t node, std::uint64_t contents, TocSets& sets)
{
    std::uint64_t id;
    ArchiveObject set;
    ImRc rc = imGetDescribedSet(txn, node, contents, id);
    if (!rc) rc = imGetArchiveRow(txn, id, set);
    return rc ? rc : imGetObjectSetNames(txn, set, sets[id]);
}

static bool share(const TocSession& wanted, std::uint32_t& handle) REQUIRES(tocMutex)
{
    for (const TocSessionPointer& session : sessions) {
        // A session still loading can be joined as well. Excluded are cancelled and failed ones
        // and those without a date, which are only waiting to be removed.
        const bool isSame = session->type == TocType::load && session->state != TocState::cancelling &&
                            !session->failure && !session->lastUsed.isNone() && session->contents == wanted.contents &&
                            session->sets == wanted.sets && session->request.merges == wanted.request.merges;
        if (!isSame) continue;
        session->users++;
        // A session still loading is left alone; load() dates it when it ends.
        if (session->state == TocState::loaded) session->lastUsed = localDate();
        handle = session->handle;
        return true;
    }
    return false;
}

// Ignores unknown handles and stops at zero, so the unsigned count cannot wrap around.
static void giveUp(std::uint32_t node, std::uint32_t handle) REQUIRES(tocMutex)
{
    const TocSessionPointer session = findOf(node, handle);
    if (session && session->users) session->users--;
}

TocRc tocLoadTocSet(const TocRequest& request, OutStreamDesc* out, std::uint32_t& handle)
{
    // `handle` is both input and output: it comes in with the session the caller used before. That
    // one is given up only after the new load has been joined or started, so after an error the
    // caller still has its old handle and its use of it.
    const std::uint32_t before = handle;
    const TocReporter teller{out, request.nodeName, request.filespace};
    const auto session = std::make_shared<TocSession>();
    session->request = request;
    {
        TmTxn txn(HERE);
        if (const TocRc rc = resolve(txn, request, teller, session->contents)) return rc;
        for (const std::uint64_t contents : session->contents) {
            std::uint64_t entries;
            ImRc rc = imGetTocObjectInfo(txn, contents, entries);
            if (!rc && request.fs == imObjectSetFs) rc = findNames(txn, request.node, contents, session->sets);
            if (rc) return teller.tellReading(rc);
            session->totalEntries += entries;
        }
    }
    bool isShared;
    {
        const Locked lock(tocMutex);
        isShared = share(*session, handle);
    }
    if (!isShared) {
        if (const TocRc rc = begin(session, out)) return rc;
        handle = session->handle;
    }
    const Locked lock(tocMutex);
    // If the caller joined the session it already had, share() added one use and this takes one
    // away, so the count stays right.
    giveUp(request.node, before);
    return tocOk;
}

TocRc tocLoadGetStatus(std::uint32_t handle, std::uint32_t node, TocStatus& status)
{
    const Locked lock(tocMutex);
    const TocSessionPointer session = findOf(node, handle);
    if (!session) return tocNoSession;
    const std::uint64_t total = session->totalEntries;
    // With 50 of 200 entries this gives 25. A total of zero gives 0 instead of a division by zero,
    // and the cap holds if more entries are read than were announced.
    status.percent =
        static_cast<std::uint8_t>(total ? std::min<std::uint64_t>(100, session->entries * 100 / total) : 0);
    // The failure is tested first because load() sets the state to loaded after an error too.
    status.load = session->failure == tocCancelled         ? TocStatus::cancelled
                  : session->failure                       ? TocStatus::failed
                  : session->state == TocState::cancelling ? TocStatus::cancelling
                  : session->state == TocState::loaded     ? TocStatus::loaded
                                                           : TocStatus::loading;
    return session->failure;
}

TocRc tocLoadCancel(std::uint32_t handle, std::uint32_t node)
{
    const Locked lock(tocMutex);
    const TocSessionPointer session = findOf(node, handle);
    if (!session) return tocNoSession;
    if (session->state == TocState::cancelling) return tocWrongState;
    giveUp(node, handle);
    // Others still use the session, so the load goes on and only this caller's use has ended.
    if (session->users) return tocOk;
    // No thread will date a loaded session again, so the empty date makes the next expiry remove
    // it. For a running load, load() sets the date when it ends.
    if (session->state == TocState::loaded) session->lastUsed = noDate;
    session->state = TocState::cancelling;
    session->storage.cancel();
    return tocOk;
}

void tocUnloadNodeSets(std::uint32_t node)
{
    {
        const Locked lock(tocMutex);
        for (const TocSessionPointer& session : sessions)
            if (session->type == TocType::load && session->request.merges && session->request.node == node) {
                session->lastUsed = noDate;
                session->storage.cancel();
            }
    }
    // Takes the mutex itself and so must follow the block above. The sessions just marked go now
    // instead of at the next pass of the monitor.
    expireSessions();
}

// ---- Finding files -------------------------------------------------------------------------------------------------

static TocRc use(std::uint32_t handle, const std::uint32_t* node, TocSessionPointer& session)
{
    const Locked lock(tocMutex);
    session = find(handle);
    // A session without a date is treated as gone, although it may still be in the list until the
    // next expiry.
    if (!session || session->lastUsed.isNone()) return tocNoSession;
    if (node && session->request.node != *node) return tocOfOtherNode;
    if (session->state != TocState::loaded || session->failure) return tocWrongState;
    // Each successful query restarts the retention time.
    session->lastUsed = localDate();
    return tocOk;
}

TocRc tocShowSet(std::uint32_t handle, std::uint32_t node, TmTxnDesc* txn)
{
    TocSessionPointer session;
    if (const TocRc rc = use(handle, &node, session)) return rc;
    return imShowTables(txn, session->tables) != imOk ? tocInternal : tocOk;
}

TocRc tocOpenPosQuery(std::uint32_t handle, std::uint32_t node, std::unique_ptr<TbHandle>& positions)
{
    TocSessionPointer session;
    if (const TocRc rc = use(handle, &node, session)) return rc;
    // The caller gets a handle of its own and does not share the session's.
    return tbOpenTempClone(*session->tables.positions, positions) != tbOk ? tocInternal : tocOk;
}

TocRc tocGetBaseObjIds(std::uint32_t handle, std::uint32_t node, TocSets& sets)
{
    TocSessionPointer session;
    if (const TocRc rc = use(handle, &node, session)) return rc;
    sets = session->sets;
    return tocOk;
}

// Opens the tables for this thread, since other threads read them at the same time.
static bool share(const ImTocTables& tables, ImTocTables& own)
{
    return tbOpenTempClone(*tables.backupObjects, own.backupObjects) == tbOk &&
           tbOpenTempClone(*tables.storedObjects, own.storedObjects) == tbOk &&
           tbOpenTempClone(*tables.nameParts, own.nameParts) == tbOk &&
           tbOpenTempClone(*tables.namePartsById, own.namePartsById) == tbOk;
}

TocRc tocGetObjInfo(std::uint32_t handle, std::uint32_t node, ImTocObject& found, TocFile& file)
{
    TocSessionPointer session;
    ImTocTables own;
    StoredNames tokens;
    if (const TocRc rc = use(handle, &node, session)) return rc;
    if (!share(session->tables, own)) return tocInternal;
    if (const ImRc rc = imGetBackupObjectTemp(own, found, tokens)) return rc == imNotFound ? tocNotFound : tocInternal;
    const bool hasTokens = !tokens.low.empty();
    file.isDirectory = found.type == ImObject::directory;
    file.path = hasTokens ? tokens.high : withoutUnicodeTag(found.high);
    file.name = hasTokens ? tokens.low : withoutUnicodeTag(found.low);
    file.number = found.place1;
    file.position = found.place2;
    return tocOk;
}

TocRc tocLoadGetNodeInfo(std::uint32_t handle, TocOwner& node)
{
    TocSessionPointer session;
    // Passes no node, since the owner is what the caller wants to learn; the check for another
    // node is then skipped.
    if (const TocRc rc = use(handle, nullptr, session)) return rc;
    node = {session->request.node, session->request.nodeName};
    return tocOk;
}

// ---- Displays ------------------------------------------------------------------------------------------------------

void tocShowVars(OutStreamDesc* out)
{
    const int minutes = admGetSettings().tocLoadRetentionMinutes;
    std::uint32_t last;
    std::size_t active;
    {
        const Locked lock(tocMutex);
        last = lastHandle;
        active = sessions.size();
    }
    outPrintf(out, "Table of Contents global variables:~");
    outPrintf(out, "  active=%zu,  seqNum=%u~", active, last);
    outPrintf(out, "  retention=%d min~", minutes);
}

static const char* nameOf(TocState state)
{
    // Indexed by the value of the state, so the names must stay in the order of TocState.
    static constexpr const char* names[] = {"TocSessWriting", "TocSessLoading", "TocSessLoadComplete",
                                            "TocSessCancelling"};
    return names[static_cast<std::size_t>(state)];
}

namespace
{
// A copy of the fields that change under the mutex, so that the output can be written without
// holding it.
struct ShownSession {
    TocSessionPointer session;
    TocState state;
    unsigned users;
    Date lastUsed;
};
} // namespace

static void show(OutStreamDesc* out, const ShownSession& shown)
{
    const TocSession& session = *shown.session;
    const Date& used = shown.lastUsed;
    outPrintf(out, "---------------------------------------~");
    outPrintf(out, "  seqNum=%u, type=%s state=%s~", session.handle, session.type == TocType::build ? "build" : "load",
              nameOf(shown.state));
    if (!session.contents.empty()) outPrintf(out, "  tocObjCount=%zu, object ids:~", session.contents.size());
    // An id is shown as its upper and lower 32 bits: 4294967301 appears as 1:5.
    for (const std::uint64_t id : session.contents)
        outPrintf(out, "    %u:%u~", static_cast<unsigned>(id >> 32), static_cast<unsigned>(id));
    outPrintf(out, "  node=%s, users=%u~", session.request.nodeName.c_str(), shown.users);
    outPrintf(out, "  totalEntries=%llu, procEntries=%llu~", static_cast<unsigned long long>(session.totalEntries),
              static_cast<unsigned long long>(session.entries.load()));
    outPrintf(out, "lastUsed=%.2d-%.2d-%.4d %.2d:%.2d:%.2d~", used.month, used.day, used.year + 1900, used.hour,
              used.minute, used.second);
}

void tocShowSets(OutStreamDesc* out, TocChange change, std::uint32_t handle)
{
    std::vector<ShownSession> all;
    {
        const Locked lock(tocMutex);
        // The change is made before the copies are taken, so the list already shows it. An expired
        // session is refused by use() at once, but stays listed until the next expiry.
        if (const TocSessionPointer changed = find(handle); changed && change != TocChange::none)
            changed->lastUsed = change == TocChange::expire ? noDate : localDate();
        for (const TocSessionPointer& session : sessions)
            all.push_back({session, session->state, session->users, session->lastUsed});
    }
    outPrintf(out, all.empty() ? "There are no active toc sets.~" : "Active toc sets:~");
    for (const ShownSession& one : all) show(out, one);
}
