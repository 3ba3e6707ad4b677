// Stores a table of contents, record by record, from its collected entries.
#include <algorithm>

#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imids.h"
#include "inventory/imtoc.h"
#include "inventory/imtocsets.h"
#include "kernel/atend.h"
#include "messages/nas.h"
#include "movement/toc/toc_private.h"
#include "movement/toc/tocformat.h"
#include "policy/policy.h"
#include "session/verbs/verbs.h"
#include "storage/ss.h"
#include "storage/ssformat.h"

// ---- Destination ---------------------------------------------------------------------------------------------------

static bool canHoldContents(const std::string& name) // the pool must take clients' files
{
    StoragePool pool;
    pool.name = name;
    const TmTxn txn(HERE);
    return ssFindPool(txn, pool) == ssOk && ssIsNative(pool);
}

TocPolicy tocFindDestination(std::uint32_t node, const std::string& className, TocDestination& destination)
{
    const PolicyPointer policy = pmOpenDomain(node);
    if (!policy || !policy->isActivated()) return TocPolicy::noPolicy;
    const PolicyClass* const itsClass =
        className.empty() ? policy->findClass(pmDefaultClass) : policy->findClass(className);
    // Filled in step by step, so that after a failure the caller can still name what was found. An
    // unknown class keeps the name that was asked for; a found one gets its own name, also when
    // the default was meant. Without an active policy nothing is written.
    destination = {policy->name, policy->activatedSet, className};
    if (!itsClass) return TocPolicy::noClass;
    destination.className = itsClass->name;
    destination.managementClass = itsClass->id;
    if (!itsClass->backup) return TocPolicy::noCopyGroup;
    destination.copyGroup = itsClass->backup->id;
    destination.pool = itsClass->backup->tocPool;
    return canHoldContents(destination.pool) ? TocPolicy::found : TocPolicy::noPool;
}

// ---- Entries -------------------------------------------------------------------------------------------------------

static constexpr std::size_t pieceSize = 1800;
static constexpr std::uint32_t placePiece = INT32_MAX; // the piece with the entry's place; it comes behind all others

// The table is created with the first row, so without entries there is none. The first failure is
// kept and later rows are dropped; callers need not check, because finish() returns it.
void TocEntries::put(std::uint64_t number, std::uint32_t piece, std::string_view bytes)
{
    if (!table && !failure && tbCreateTempTable({3, 2, 0}, table) != tbOk) failure = tocNoDbSpace;
    if (failure) return;
    const TbColValue row[] = {number, piece, bytes};
    if (const TbRc rc = tbInsert(*table, row)) failure = rc == tbNoDbSpace ? tocNoDbSpace : tocInternal;
}

// Call this before add() for an object: add() ties its record number to the last place in the
// queue.
BfSetPlace& TocEntries::placeOfNext()
{
    putPlaces();
    return awaited.emplace_back().place; // stays valid until the place has been filled in
}

void TocEntries::putPlaces()
{
    // Stops at the first place whose position is still unknown, even if later ones are known. A
    // place without a number belongs to no entry and is dropped without a row.
    for (; !awaited.empty() && !awaited.front().place.at.position.empty(); awaited.pop_front())
        if (const Awaited& one = awaited.front(); one.number) {
            // The row starts with the byte count in big-endian form, followed by the packed place;
            // next() takes it apart in the same way.
            std::string before(sizeof one.place.bytesBefore, '\0');
            putBe64(before.data(), one.place.bytesBefore);
            const std::string place = bfPutSetPlace(one.place);
            put(one.number, placePiece, before + place);
            // Must match what tocAddPlace() later appends to the record, because the size of the
            // stored object is announced from this sum.
            allBytes += tocPlaceSize + place.size();
        }
}

void TocEntries::add(const Verb& entry)
{
    static constexpr std::uint8_t filespaceRecord = 8;
    std::string_view rest = bytesAsText(entry.bytes());
    records++;
    // Counts the record in its stored form, as next() will deliver it, and not the size of the
    // verb.
    allBytes += tocRecordOf(entry).size();
    // A verb of 4000 bytes becomes pieces 0 and 1 with 1800 bytes each and piece 2 with 400.
    for (std::uint32_t piece = 0; !rest.empty(); rest.remove_prefix(std::min(rest.size(), pieceSize)))
        put(records, piece++, rest.substr(0, pieceSize));
    // Filespace records have no place in the storage, so they neither count as objects nor touch
    // the queue.
    if (entry[vb::ObjectInsNorm::objType] == filespaceRecord) return;
    objects++;
    awaited.back().number = records;
}

// Holds an object's verb back until the end of its data has come, since only then is it known
// whether the object was cut short. Filespace records have no data and are added at once.
void TocEntries::take(const Verb& verb, const BfSetPlace& place)
{
    namespace V = vb::ObjectInsNorm;
    static constexpr std::uint8_t filespaceRecord = 8;
    if (verb.code() == VB_ObjectInsNorm) {
        object.clear();
        if (verb[V::objType] == filespaceRecord) return add(verb);
        object.assign(verb.bytes().begin(), verb.bytes().end());
        itsPlace = place;
    }
    if (verb.code() != VB_EndFramedData || object.empty()) return;
    if (verb[vb::EndFramedData::status] != bfSetObjectCut) {
        // The place must be queued first, since add() writes the number into the last one.
        placeOfNext() = itsPlace;
        add(Verb(object));
    }
    object.clear();
}

TocRc TocEntries::finish()
{
    putPlaces();
    if (!failure && table && tbSearchBounds(*table, {}) != tbOk) failure = tocInternal;
    // Reads one row ahead: next() expects `row` to hold the first row of the entry it is to
    // return. With no entries at all this is no failure, and next() reports the end at once.
    hasRow = !failure && table && tbFetchNext(*table, row) == tbOk;
    return failure;
}

TocRc TocEntries::next(Entry& entry)
{
    if (!hasRow) return tocNotFound;
    entry = {row[0].number()};
    TbRc rc = tbOk;
    // Collects rows until the number changes. The row that ended the loop belongs to the following
    // entry and stays in `row` for the next call.
    for (; !rc && row[0].number() == entry.number; rc = tbFetchNext(*table, row)) {
        const std::string_view piece = row[2].text();
        const std::span<const std::byte> bytes = std::as_bytes(std::span(piece));
        if (row[1].number() == placePiece) {
            // This replaces the whole place, so the byte count must be set after it.
            entry.place = bfTakeSetPlace(piece.substr(sizeof entry.place.bytesBefore));
            entry.place.bytesBefore = be64(bytes.data());
        } else {
            entry.verb.insert(entry.verb.end(), bytes.begin(), bytes.end());
        }
    }
    hasRow = rc == tbOk;
    // Reaching the end of the table completes this entry and is no error; the next call then
    // returns tocNotFound.
    return rc && rc != tbNotFound ? tocInternal : tocOk;
}

TocRc TocEntries::next(std::vector<std::byte>& record)
{
    Entry entry;
    if (const TocRc rc = next(entry)) return rc;
    record = tocRecordOf(Verb(entry.verb));
    const BfSetPlace& place = entry.place;
    if (!place.at.position.empty()) tocAddPlace(record, entry.number, place.at.volume, bfPutSetPlace(place));
    return tocOk;
}

// ---- The stored table ----------------------------------------------------------------------------------------------

namespace
{
// Feeds the storage with the beginning, then record after record, then the end mark. `record`
// holds the part being sent and `read` how much of it is gone, so a part can spread over several
// buffers: 300 bytes go into buffers of 256 as 256 and 44.
class Bytes
{
public:
    Bytes(std::vector<std::byte> begin, TocSource& entries) : entries(entries), record(std::move(begin)) {}

    int operator()(std::span<std::byte> buffer, std::size_t& received)
    {
        received = 0;
        while (received < buffer.size()) {
            if (read == record.size()) {
                if (isAtEnd) return 0;
                read = 0;
                const TocRc rc = entries.next(record);
                if (rc && rc != tocNotFound) return rc;
                // The end mark is sent like another record. Once it is used up, the call returns
                // with a buffer that is partly filled or empty.
                isAtEnd = rc == tocNotFound;
                if (isAtEnd) record = tocEnd();
            }
            const std::size_t part = std::min(record.size() - read, buffer.size() - received);
            std::copy_n(&record[read], part, &buffer[received]);
            read += part;
            bytes += part;
            received += part;
        }
        return 0;
    }

    // What was really handed over; the inventory gets this as the size, not the sum announced
    // before.
    std::uint64_t bytes = 0;

private:
    TocSource& entries;
    std::vector<std::byte> record;
    std::size_t read = 0;
    bool isAtEnd = false;
};
} // namespace

static TocRc tellStorage(const TocReporter& teller, const std::string& pool, BfRc rc)
{
    static constexpr TocFailure failures[] = {{bfWriteFailed, tocWriteFailed, TOC_WRITE_FAILED_OUTPUT_ERROR},
                                              {bfCancelled, tocCancelled, TOC_WRITE_FAILED_CANCELLED},
                                              {bfNoMountPoint, tocWriteFailed, TOC_WRITE_FAILED_MP_NOT_AVAILABLE},
                                              {bfUnavailable, tocWriteFailed, TOC_WRITE_FAILED_MEDIA},
                                              {bfNoDrive, tocWriteFailed, TOC_WRITE_FAILED_MP_NOT_AVAILABLE},
                                              {bfSourceFailed, tocWriteFailed, TOC_WRITE_FAILED_SEE_PREV},
                                              {bfCopyFailed, tocWriteFailed, TOC_WRITE_FAILED_SEE_PREV},
                                              {bfNoMemory, tocNoMemory, TOC_WRITE_FAILED_NO_MEMORY},
                                              {bfNoThread, tocNoMemory, TOC_WRITE_FAILED_NO_THREAD},
                                              {bfNoLogSpace, tocNoLogSpace, TOC_WRITE_FAILED_NO_LOG_SPACE},
                                              {bfNoDbSpace, tocNoDbSpace, TOC_WRITE_FAILED_NO_DB_SPACE},
                                              {bfAborted, tocAborted, TOC_WRITE_FAILED_TXN_ABORTED}};
    // These codes are handled apart from the table because their messages name the pool.
    if (rc == bfTooLarge) {
        teller.tell(TOC_WRITE_FAILED_EXCLUDED, Text(pool));
        return tocWriteFailed;
    }
    if (rc == bfNoSpace || rc == bfNotWritable || rc == bfNoPool) {
        teller.tell(TOC_WRITE_FAILED_NO_STORAGE, Text(pool));
        return tocNoSpace;
    }
    return teller.tell(failures, rc, TOC_WRITE_FAILED_INTERNAL_ERROR);
}

static TocRc tellInventory(const TocReporter& teller, ImRc rc)
{
    static constexpr TocFailure failures[] = {{imNoMemory, tocNoMemory, TOC_WRITE_FAILED_NO_MEMORY},
                                              {imNoLogSpace, tocNoLogSpace, TOC_WRITE_FAILED_NO_LOG_SPACE},
                                              {imNoDbSpace, tocNoDbSpace, TOC_WRITE_FAILED_NO_DB_SPACE},
                                              {imNotFound, tocNotFound, TOC_WRITE_FAILED_SEE_PREV},
                                              {imAborted, tocAborted, TOC_WRITE_FAILED_TXN_ABORTED}};
    return teller.tell(failures, rc, TOC_WRITE_FAILED_INTERNAL_ERROR);
}

// Only a set can have an older table here, and having none is fine. For an image nothing is
// removed.
static ImRc removeOld(TmTxnDesc* txn, const TocOf& of)
{
    std::uint64_t old;
    std::uint32_t deleted;
    const ImRc rc = of.fs == imObjectSetFs ? imGetSetContents(txn, of.node, of.object, old) : imNotFound;
    return rc == imNotFound ? imOk : rc ? rc : imDeleteObject(txn, {.id = old, .isForced = true}, deleted);
}

static ImRc insert(TmTxnDesc* txn, const TocOf& of, std::uint64_t id, std::uint64_t bytes, TocBegin begin,
                   std::uint64_t entries)
{
    const bool isOfSet = of.fs == imObjectSetFs;
    // The table of set 42 is named TOC.42, which keeps the tables of different sets apart; an
    // image's table is just TOC and is tied to its image by the group leader below.
    const std::string name = isOfSet ? "TOC." + std::to_string(of.object) : "TOC";
    ImBackupInsert contents{{of.node, of.fs, ImObject::tableOfContents, "/KVS/", name, of.destination.copyGroup}};
    contents.id = id;
    contents.size = bytes;
    contents.info = std::move(begin.info);
    contents.managementClass = of.destination.managementClass;
    contents.headerSize = begin.headerSize;
    contents.group.leader = of.object;
    if (const ImRc rc = imInsertBackupToc(txn, {.node = of.node, .date = latestDate()}, std::move(contents), entries))
        return rc;
    return isOfSet ? imSetHasContents(txn, of.object, true) : imOk;
}

// Works inside the caller's transaction and does not end it, so the removal of the old table, the
// new data and the inventory rows stand or fall together.
TocRc tocStoreWith(TmTxnDesc* txn, BfSession& storage, const TocOf& of, TocSource& entries, OutStreamDesc* out)
{
    const TocReporter teller{out, of.nodeName, of.filespace};
    const auto session = std::make_shared<TocSession>(); // shows the table in the list of sessions, while it is stored
    session->type = TocType::build;
    session->request = {.node = of.node, .nodeName = of.nodeName, .objects = {of.object}};
    session->totalEntries = entries.count();
    tocEnter(session);
    // Takes the session off the list on every way out, including the early returns below.
    const AtEnd leave([&session] { tocLeave(*session); });
    // Must come before the sizes are asked for, since TocEntries writes its remaining places here
    // and they add to its bytes.
    if (const TocRc failed = entries.finish())
        return tellInventory(teller, failed == tocNoDbSpace ? imNoDbSpace : imInternal);
    std::uint64_t id = 0;
    ImRc rc = imAssignObjId(id);
    if (!rc) rc = removeOld(txn, of);
    if (rc) return tellInventory(teller, rc);
    TocBegin begin = tocBegin(of, entries.count(), entries.bytes());
    const std::uint64_t size = begin.bytes.size() + entries.bytes() + tocEndSize;
    static constexpr std::uint32_t noFilespace = 0;
    const std::uint32_t fs = of.fs == imObjectSetFs ? noFilespace : of.fs;
    const BfNewObject object{id, size, of.node, fs, of.destination.pool};
    // Gets a copy of the beginning, because `begin` itself is moved into insert() later.
    Bytes bytes(begin.bytes, entries);
    // Passed by reference so that the count of bytes is kept in this object, where insert() reads
    // it afterwards.
    BfRc failed = bfCreate(storage, txn, object, std::ref(bytes));
    if (!failed) failed = bfEndObject(storage, txn);
    if (failed) return tellStorage(teller, of.destination.pool, failed);
    rc = insert(txn, of, id, bytes.bytes, std::move(begin), entries.count());
    return rc ? tellInventory(teller, rc) : tocOk;
}

TocRc tocStore(BfSession& storage, const TocOf& of, TocSource& entries, OutStreamDesc* out)
{
    const TocReporter teller{out, of.nodeName, of.filespace};
    TmTxn txn(HERE);
    if (const TocRc rc = tocStoreWith(txn, storage, of, entries, out)) return rc;
    // Nothing is final before this succeeds, so a failed end is reported as an aborted transaction
    // although every step before it went well.
    return txn.end() == tmOk ? tocOk : tellInventory(teller, imAborted);
}
