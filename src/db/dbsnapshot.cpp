/*
 * Preserves the content that pages had at the moment of the snapshot while the database goes on
 * changing. Before pages are written, keep() has add() copy their old content from the volume to a
 * file, and places remembers the offset of each. A reader calls fetch() after its own read, which
 * replaces newer content by the kept one. One mutex covers the current snapshot, the file and the
 * map.
 */
#include "db/dbsnapshot.h"

#include <atomic>

#include "db/db_private.h"
#include "kernel/paths.h"
#include "kernel/pkmem.h"
#include "output/outmsg.h"

static std::atomic<DbSnapshot*> current{nullptr}; // changes under the mutex
PkMutex DbSnapshot::mutex("database moment");

DbSnapshot::DbSnapshot()
{
    const std::string path = psInInstance("dump.pages");
    const Locked lock(mutex);
    error = file.open(path, fileRead | fileWrite | fileCreate | fileTruncate);
    // The file is used through its open handle only, so its name can go at once.
    if (!error) error = fileRemove(path);
    if (error) outDiagf(HERE, "Error %d making %s, which keeps pages of the database.", error, path.c_str());
    current = this;
}

DbSnapshot::~DbSnapshot()
{
    const Locked lock(mutex);
    current = nullptr;
}

void DbSnapshot::add(std::uint32_t page)
{
    const PagePointer old = pkNewPage();
    LvmPage wanted{page, old.get()};
    // Only the first write after the snapshot matters: by the second, the volume already holds
    // newer content.
    if (error || places.count(page)) return;
    lvmReadAhead(lvDb, {&wanted, 1});
    if (!wanted.buffer && dbWasNeverWritten(page)) return;                     // the snapshot does not use the page
    if (!wanted.buffer && lvmReadPage(lvDb, page, old.get()) != lvmOk) return; // the page was unreadable before, too
    // Pages lie in the order they were kept: the third starts at 2 * lvmPageSize.
    const std::uint64_t place = places.size() * lvmPageSize;
    error = file.writeAt(place, {old.get(), lvmPageSize});
    if (error) return outDiagf(HERE, "Error %d keeping page %u of the database for its dump.", error, page);
    places.emplace(page, place);
}

void DbSnapshot::keep(std::span<const LvmPage> pages)
{
    // This look without the mutex keeps writes cheap when there is no snapshot. It is repeated
    // below, as the snapshot may end in between.
    if (!current) return;
    const Locked lock(mutex);
    if (DbSnapshot* const moment = current)
        for (const LvmPage& one : pages) moment->add(one.page);
}

bool DbSnapshot::fetch(std::uint32_t page, std::byte* buffer)
{
    const Locked lock(mutex);
    const auto at = places.find(page);
    if (at == places.end()) return false;
    std::size_t got = 0;
    const int failed = file.readAt(at->second, {buffer, lvmPageSize}, got);
    if (!failed && got == lvmPageSize) return true;
    error = failed ? failed : EIO;
    outDiagf(HERE, "Error %d reading page %u of the database, kept for its dump.", error, page);
    return false;
}

bool DbSnapshot::isWhole()
{
    const Locked lock(mutex);
    return !error;
}
