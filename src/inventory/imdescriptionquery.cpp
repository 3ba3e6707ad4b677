// Queries on descriptions. A description is returned if the reader may see at least one archive with it.
#include "inventory/imdescriptionquery.h"

#include <algorithm>

#include "inventory/imdescription.h"
#include "inventory/imfs.h"
#include "inventory/imlongname.h"
#include "inventory/imscan.h"
#include "kernel/pattern.h"

// Walks the node's description rows and, for each one that matches the patterns and dates, looks
// for an archive with it that passes look(). The scan, the current description and the last
// filespace stay here between calls of next(), which locks the node only while it runs. lastFs
// selects the step: when it is null, nextDescription() fetches a row; otherwise find() searches
// the filespaces behind it. The first call of next() starts the scan.
struct ImDescriptionQuery::State {
    TmTxnDesc* const txn;
    const ImDescriptionWanted wanted;
    ImArchiveView view;
    ImScan<ArchiveDescription> scan{txn, archiveDescriptions};
    ArchiveDescription current{};
    std::optional<std::uint32_t> lastFs{}; // null: the description is finished
    bool haveNames = false, hasBegun = false;

    ImRc begin();
    ImRc nextDescription();
    template <typename Entry> ImRc find(const Table<Entry>& table, ArchiveObject& archive);
    ImRc look(std::uint64_t id, ArchiveObject& archive);
};

ImDescriptionQuery::ImDescriptionQuery(TmTxnDesc* txn, const ImReader& reader, const ImDescriptionWanted& wanted)
    : state(new State{txn, wanted, ImArchiveView(txn, reader, wanted.node)})
{
}
ImDescriptionQuery::~ImDescriptionQuery() = default;

ImRc ImDescriptionQuery::State::begin()
{
    static constexpr std::size_t longestText = 255;
    hasBegun = true;
    std::string low, high;
    std::vector<TbColValue> from{wanted.node}, to{wanted.node};
    // A fixed beginning of the pattern narrows the scan. matchPattern() still tests each row,
    // since other texts can lie in the same range.
    if (patternPrefix(wanted.text, longestText, low, high) != PATTERN_ANY) {
        from.emplace_back(low);
        to.emplace_back(high);
    }
    scan.begin({from, to});
    return imHaveEntriesNames(txn, wanted.node, haveNames);
}

ImRc ImDescriptionQuery::State::nextDescription()
{
    for (;;) {
        if (const ImRc rc = scan.next(current)) return rc;
        const Date first = current.first.value_or(noDate);
        if (!matchPattern(current.text, wanted.text) || !matchPattern(current.owner, wanted.owner)) continue;
        if (first < wanted.from || wanted.to < first) continue;
        lastFs = 0;
        return imOk;
    }
}

// Reads an archive and tests it. imNotFound: it does not match, or the reader may not see it.
ImRc ImDescriptionQuery::State::look(std::uint64_t id, ArchiveObject& archive)
{
    if (const ImRc rc = imGetArchiveRow(txn, id, archive)) return rc;
    const bool isWanted = wanted.types.empty()
                              ? !imIsObjectSet(archive.type)
                              : std::find(wanted.types.begin(), wanted.types.end(), archive.type) != wanted.types.end();
    // An archive without a value counts as 1 here, so it matches when 1 is wanted and fails when 0
    // is wanted.
    const bool hasData = !wanted.setData || archive.setData.value_or(1) == *wanted.setData;
    if (!isWanted || !hasData || imIsArchiveDateNone(archive) || imIsFsHidden(archive.node, archive.fs))
        return imNotFound;
    if (const ImRc rc = imFetchLongName(txn, archive.node, archive.fs, archive.high, archive.low)) return rc;
    const ImRc rc = view.mayRead(archive);
    // A refusal looks like a mismatch, so that find() goes on to archives that the reader may see.
    return rc == imNotAuthorized ? imNotFound : rc;
}

// Finds the first matching archive in the filespaces after lastFs.
template <typename Entry> ImRc ImDescriptionQuery::State::find(const Table<Entry>& table, ArchiveObject& archive)
{
    const std::uint32_t id = current.id.value_or(0);
    // The start is behind all entries of *lastFs: after a hit in filespace 3, the search goes on
    // with the next higher one.
    const TbColValue from[] = {wanted.node, id, *lastFs}, to[] = {wanted.node, id};
    TbRc rc;
    for (const Entry& entry : table.scanBetween(txn, rc, {from, to, true})) {
        const ImRc failed = look(entry.id, archive);
        if (failed == imNotFound) continue;
        // Finishes the description, also after an error. Only eachFs keeps it open, behind the
        // filespace just found.
        lastFs.reset();
        if (!failed && wanted.eachFs) lastFs = entry.fs;
        return failed;
    }
    lastFs.reset();
    return rc ? imTableRc(HERE, rc) : imNotFound;
}

ImRc ImDescriptionQuery::next(ImFoundDescription& found)
{
    const ImNodeLocked locked(state->txn, state->wanted.node);
    // Nothing has changed yet at this point, so the caller can repeat the call after a conflict.
    if (!locked) return imLockConflict;
    if (!state->hasBegun)
        if (const ImRc rc = state->begin()) return rc;
    for (;;) {
        if (!state->lastFs)
            if (const ImRc rc = state->nextDescription()) return rc;
        const ImRc rc = state->haveNames ? state->find(describedObjects, found.archive)
                                         : state->find(describedArchives, found.archive);
        // find() has reset lastFs, so the loop goes on with the next description.
        if (rc == imNotFound) continue;
        found.description = state->current;
        return rc;
    }
}
