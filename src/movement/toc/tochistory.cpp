/*
 * Collects the names and attributes that a file server reports in two temporary tables, and then
 * delivers them as records. addName() stores the links between numbers and folders; addFile()
 * looks up the names of a number and stores a row with the attributes for each. After finish(),
 * next() walks through these rows and gets the path of each folder by following the parents in the
 * table of names. The calls must come in this order. The first failure is kept in `failure` and
 * drops both tables, and nothing more is accepted until begin().
 */
#include "movement/toc/tochistory.h"

#include "kernel/bytes.h"
#include "kernel/convert.h"
#include "messages/nas.h"
#include "movement/toc/tocformat.h"
#include "output/displayname.h"
#include "output/outmsg.h"

static constexpr std::size_t longestPath = 8191;
static constexpr const char* nameTable = "NDMP.Nodes(TEMP)";
static constexpr const char* contentTable = "NDMP.Image.Contents(TEMP)";

TocHistory::TocHistory(std::string nodeName, std::string filespace, OutStreamDesc* out)
    : nodeName(std::move(nodeName)), filespace(std::move(filespace)), out(out)
{
    begin();
}

// Resets all state before the tables are made, since fail() may set `failure` again here. The
// constructor cannot return an error either, so callers learn of it from isGood() or from the next
// call.
void TocHistory::begin()
{
    isWriting = hasRow = false;
    files = written = 0;
    folder.reset();
    failure = tocOk;
    // Three columns, all in the key, for the names; nine columns for the contents, of which the
    // first three are the key. The rows made in addName() and addFile() must fit this.
    TbRc rc = tbCreateTempTable({3, 3, 0}, names);
    const bool hasNames = !rc;
    if (!rc) rc = tbCreateTempTable({9, 3, 0}, contents);
    if (rc) static_cast<void>(fail(rc, hasNames ? contentTable : nameTable));
}

// Returns false so that callers can return it directly. Both tables are gone afterwards, so the
// other methods must check `failure` before they use them.
bool TocHistory::fail(TocRc why)
{
    failure = why;
    names.reset();
    contents.reset();
    return false;
}

bool TocHistory::fail(TbRc tableRc, const char* table)
{
    const std::string fs = outDisplayName(filespace);
    if (tableRc == tbNoDbSpace)
        outTextLogf(out, TOC_NO_TEMP_DB_SPACE, table, nodeName, fs);
    else {
        outDiagf(HERE, "Error %d in table %s.", tableRc.code, table);
        outTextLogf(out, TOC_WRITE_FAILED_INTERNAL_ERROR, nodeName, fs);
    }
    return fail(tableRc == tbNoDbSpace ? tocNoDbSpace : tocInternal);
}

// ---- Reports of the file server ------------------------------------------------------------------------------------

static bool isItselfOrAbove(std::string_view name) { return name.empty() || name == "." || name == ".."; }

bool TocHistory::addName(std::uint64_t number, std::uint64_t parent, std::string_view name)
{
    if (failure) return false;
    // In folder 7 within folder 2, "." arrives as number 7 with parent 7 and is stored, while ".."
    // arrives as number 2 with parent 7 and is skipped. The root thus has a row even if no folder
    // names it.
    const bool isOfOther = isItselfOrAbove(name) && number != parent;
    if (isOfOther) return true; // "..": the folder above has its own name
    // The conversion from UTF-8 to UTF-8 only tests whether the name is valid. Its result is
    // dropped and the name is stored as it came.
    if (std::string text; psConvertStr(name, TextForm::utf8, TextForm::utf8, text)) {
        outTextLogf(out, TOC_FH_TRANSLATE_ERROR, nodeName, outDisplayName(filespace), strToHex(name),
                    std::to_string(number), std::to_string(parent));
        return fail(tocInternal);
    }
    const TbColValue columns[] = {number, parent, name};
    const TbRc rc = tbInsert(*names, columns);
    return !rc || rc == tbExists ? true : fail(rc, nameTable); // a file server may send a name twice
}

// Stores one row for each name of the number. A file 50 that is "a" in folder 2 and "b" in folder
// 9 gives two rows, and `files` grows by two.
bool TocHistory::addFile(std::uint64_t number, const TocFile& file)
{
    if (failure) return false;
    const TbColValue key[] = {number};
    TbRc rc = tbSearchBounds(*names, {key, key});
    bool hasName = false;
    // `hasName` is set in the step of the loop, so it also becomes true for rows that `continue`
    // skips. The root, with nothing but ".", is accepted this way without a row in the contents.
    for (TbRow found; !rc && !(rc = tbFetchNext(*names, found)); hasName = true) {
        if (isItselfOrAbove(found[2].text())) continue;
        const TbColValue columns[] = {
            found[1].number(), file.number,   found[2].text(), static_cast<std::uint8_t>(file.isDirectory),
            file.size,         file.position, file.modified,   file.changed,
            file.accessed};
        const TbRc failed = tbInsert(*contents, columns);
        // A row that exists already is no failure, but it is not counted, so that `files` remains
        // the number of rows that next() delivers.
        if (failed && failed != tbExists) return fail(failed, contentTable);
        if (!failed) files++;
    }
    // The loop ends normally with tbNotFound, after the last name; other codes are errors of the
    // table.
    if (rc != tbNotFound) return fail(rc, nameTable);
    if (hasName) return true;
    outTextLogf(out, TOC_NO_NDMP_DIR_INFO, nodeName, outDisplayName(filespace), std::to_string(number));
    return fail(tocInternal);
}

// ---- The records ---------------------------------------------------------------------------------------------------

TocRc TocHistory::finish()
{
    // From here on percent() gives a number instead of -1.
    isWriting = true;
    if (!failure && tbSearchBounds(*contents, {}) != tbOk) failure = tocInternal;
    // One row is read ahead. next() uses it and fetches the following one, so finish() must come
    // first. An empty table leaves `hasRow` false.
    hasRow = !failure && tbFetchNext(*contents, row) == tbOk;
    return failure;
}

// Makes the path of a folder. Folders that contain each other give a path that is too long.
TocRc TocHistory::findPath(std::uint64_t wanted)
{
    folder = wanted;
    // Built from the end to the front. For folder "b" in "a" in the root the path grows from "/"
    // to "/b/" and "/a/b/"; the root itself gives "/".
    path = "/";
    for (std::uint64_t number = wanted;;) {
        const TbColValue key[] = {number};
        TbRow found;
        std::optional<std::uint64_t> parent;
        TbRc rc = tbSearchBounds(*names, {key, key});
        // Takes the first row with a parent other than the number itself, which passes over the
        // rows for ".". If there is none, the top is reached.
        while (!rc && !parent && !(rc = tbFetchNext(*names, found)))
            if (found[1].number() != number) parent = found[1].number();
        if (rc && rc != tbNotFound) return tocInternal;
        if (!parent) return tocOk;
        path.insert(0, "/" + std::string(found[2].text()));
        // This also ends the loop when folders contain each other: each round adds at least two
        // characters, so it stops after 4096 rounds at the latest.
        if (path.size() > longestPath) return tocDamaged;
        number = *parent;
    }
}

TocRc TocHistory::next(std::vector<std::byte>& record)
{
    if (!hasRow) return tocNotFound;
    TocFile file;
    const std::uint64_t parent = row[0].number();
    file.number = row[1].number();
    file.name = row[2].text();
    // The rows are sorted by folder, so files of the same folder follow each other and the path is
    // made once for all of them.
    const TocRc missing = folder == parent ? tocOk : findPath(parent);
    if (missing == tocDamaged)
        outTextLogf(out, TOC_PATH_TOO_LONG, nodeName, outDisplayName(filespace), longestPath, outDisplayName(file.name),
                    highOf(file.number), lowOf(file.number), highOf(parent), lowOf(parent));
    if (missing) return missing;
    file.path = path;
    file.isDirectory = row[3].number() != 0;
    file.size = row[4].number();
    file.position = row[5].number();
    file.modified = static_cast<std::uint32_t>(row[6].number());
    file.changed = static_cast<std::uint32_t>(row[7].number());
    file.accessed = static_cast<std::uint32_t>(row[8].number());
    // The record must be complete before the fetch below replaces `row`.
    record = tocRecordOf(file);
    written++;
    const TbRc rc = tbFetchNext(*contents, row);
    hasRow = !rc;
    // The end of the table is not reported with the last record, but as tocNotFound by the next
    // call.
    return rc && rc != tbNotFound ? tocInternal : tocOk;
}
