/*
 * Keeps the names under which other servers see the directories of FILE device classes. Each row
 * ties one directory of a class to the source's name for it, and belongs to a class, a server, a
 * library and a drive. Writing replaces all rows of a path; reading fills the path's `directories`
 * and `places`, from which the lookup for a device class is answered without the database.
 */
#include "nas/nadirectories.h"

#include "nas/nacatalogue.h"
#include "storage/sstables.h"

std::vector<DevClassPointer> naClassesOf(const std::string& library)
{
    std::vector<DevClassPointer> classes = pvrAllDevClasses();
    std::erase_if(classes, [&](const DevClassPointer& one) { return one->library != library; });
    return classes;
}

// The id of the server from which the path leads. 0: this server.
static std::uint32_t serverIdOf(const NaPath& path)
{
    const auto server = serverDirectory.find(path.source);
    return server ? server->id : 0;
}

// This server has the id 0 and keeps no such rows, so its paths give success without any.
static TbRc readRows(TmTxnDesc* txn, const NaPath& path, const DevClass& one, std::vector<ClassDirectory>& rows)
{
    const PathTo to = path.to();
    const std::uint32_t server = serverIdOf(path);
    return server ? classDirectories.list(txn, rows, one.id, server, to.library, to.drive) : tbOk;
}

NaRc naRemoveDirectories(TmTxnDesc* txn, const NaPath& path)
{
    std::vector<ClassDirectory> rows;
    for (const DevClassPointer& one : naClassesOf(path.to().library))
        if (const TbRc rc = readRows(txn, path, *one, rows)) return naTableRc(HERE, rc);
    for (const ClassDirectory& row : rows)
        if (const TbRc rc = classDirectories.remove(txn, row)) return naTableRc(HERE, rc);
    return naOk;
}

NaRc naPutDirectories(TmTxnDesc* txn, const NaPath& path, const std::vector<std::string>& directories)
{
    const PathTo to = path.to();
    // The old rows go first, so that none is left over when the new list is shorter.
    if (const NaRc rc = naRemoveDirectories(txn, path)) return rc;
    for (const DevClassPointer& one : naClassesOf(to.library)) {
        ClassDirectory row{one->id, serverIdOf(path), to.library, to.drive};
        row.source = path.source;
        for (const std::string& directory : directories) {
            // Directories are paired by their order: with "/a", "/b" in the class and "/x", "/y"
            // given, "/a" goes with "/x" and "/b" with "/y". Each class needs at least as many
            // directories as are given.
            row.directory = one->directories[row.number++];
            row.sourceDirectory = directory;
            if (const TbRc rc = classDirectories.insert(txn, row)) return naTableRc(HERE, rc);
        }
    }
    return naOk;
}

TbRc naReadDirectories(TmTxnDesc* txn, NaPath& path)
{
    path.directories.clear();
    path.places.clear();
    for (const DevClassPointer& one : naClassesOf(path.to().library)) {
        std::vector<ClassDirectory> rows;
        if (const TbRc rc = readRows(txn, path, *one, rows)) return rc;
        // naPutDirectories() writes the same list for each class, so only the first class with
        // rows fills `directories`; more would repeat the names.
        const bool isFirst = path.directories.empty();
        for (const ClassDirectory& row : rows) {
            if (isFirst) path.directories.push_back(row.sourceDirectory);
            path.places[one->id].emplace(row.directory, row.sourceDirectory);
        }
    }
    if (path.directories.empty() && !path.directory.empty()) path.directories = {path.directory};
    return tbOk;
}

std::map<std::string, std::string> naDirectoriesOf(const NaPath& path, const DevClass& devClass)
{
    if (const auto known = path.places.find(devClass.id); known != path.places.end()) return known->second;
    // Without rows, a pair is certain only if both sides have a single directory. Otherwise the
    // empty result says that the path does not reach the class.
    if (devClass.directories.size() != 1 || path.directory.empty()) return {};
    return {{devClass.directories.front(), path.directory}};
}
