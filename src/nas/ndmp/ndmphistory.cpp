// Reads the messages with file history.
#include "nas/ndmp/ndmphistory.h"

static constexpr std::size_t longestPath = 4096;

void NdmpHistoryReader::begin(NdmpHistory* to)
{
    // With a null receiver, take() skips the messages, so `folders` stays empty and finish() has
    // nothing to report.
    wanted = to;
    folders.clear();
    lastNode = 0;
}

// Takes the Unix name of a file if it has one, else another name.
static std::string_view takeName(XdrReader& body)
{
    enum : std::uint32_t { unixName = 0, ntName = 1 }; // fixed: sent
    std::string_view name;
    bool isUnix = false;
    // The names are read to the end even after a Unix name was found, because the next fields
    // follow them in the message. The count comes from the file server; isComplete() ends the loop
    // when the body runs out before the count does.
    for (std::uint32_t count = body.number(); count && body.isComplete(); count--) {
        const std::uint32_t kind = body.number();
        const std::string_view text = body.text();
        if (kind == ntName) (void)body.text(); // the short name
        if (isUnix || (!name.empty() && kind != unixName)) continue;
        name = text;
        isUnix = kind == unixName;
    }
    return name;
}

// If there are descriptions for several file systems, the last one wins. The node number and the
// position follow once, after the list.
static NdmpHistory::Node takeDescription(XdrReader& body)
{
    enum : std::uint32_t { noAccess = 1, noChange = 2, isFolder = 0 }; // fixed: sent
    NdmpHistory::Node node;
    for (std::uint32_t count = body.number(); count && body.isComplete(); count--) {
        const std::uint32_t invalid = body.number();
        (void)body.number(); // the kind of file system
        node.isFolder = body.number() == isFolder;
        node.modified = body.number();
        node.accessed = body.number();
        node.changed = body.number();
        if (invalid & noAccess) node.accessed = 0;
        if (invalid & noChange) node.changed = 0;
        for (int i = 0; i < 3; i++) (void)body.number(); // owner, group and rights
        node.size = body.number64();
        (void)body.number(); // links
    }
    node.node = body.number64();
    node.position = body.number64();
    node.hasPosition = node.position != ndmpUnknown;
    return node;
}

bool NdmpHistoryReader::takeEntry(XdrReader& body)
{
    const std::string_view name = takeName(body);
    const std::uint64_t node = body.number64(), parent = body.number64();
    // An entry that is cut off or has no name is skipped with true, since false would end the
    // whole backup.
    return !body.isComplete() || name.empty() || wanted->entry(node, parent, name);
}

bool NdmpHistoryReader::takeNode(XdrReader& body)
{
    const NdmpHistory::Node node = takeDescription(body);
    return !body.isComplete() || wanted->node(node.node, node);
}

// ---- Paths ---------------------------------------------------------------------------------------------------------

static std::string_view trimmed(std::string_view path) // "./a/b/" is "a/b"
{
    // Repeats until nothing more can be cut, as one cut can expose another: "/./a/" becomes
    // "./a/", then "a/", then "a". An empty result stands for the root.
    for (bool hasChanged = true; hasChanged;) {
        hasChanged = true;
        if (path.starts_with('/'))
            path.remove_prefix(1);
        else if (path.starts_with("./"))
            path.remove_prefix(2);
        else if (path.ends_with('/'))
            path.remove_suffix(1);
        else
            hasChanged = false;
    }
    return path == "." ? std::string_view() : path;
}

// Finds a folder by its name. A new folder is added to the history. False: the backup must end.
bool NdmpHistoryReader::takeFolder(std::uint64_t parent, std::string_view name, Folder*& folder)
{
    constexpr std::size_t most = 2'000'000;
    // Pointers to elements of a std::map stay valid while others are inserted, so callers can keep
    // `folder` during further calls.
    const auto [place, isNew] = folders.try_emplace({parent, std::string(name)});
    folder = &place->second;
    if (!isNew) return true;
    folder->node = ++lastNode;
    // The root is looked up with parent 0, which is no folder's number as numbers start at 1. It
    // is reported as its own parent.
    return folders.size() <= most && wanted->entry(folder->node, parent ? parent : folder->node, name);
}

// Finds the folder of a path. New folders in the path are added to the history.
bool NdmpHistoryReader::findFolder(std::string_view path, Folder*& folder)
{
    // For "a/b" with nothing known yet, the root gets number 1, "a" gets 2 and "b" gets 3. A later
    // "a/c" finds 1 and 2 again and adds only "c". Empty names from doubled slashes are skipped.
    if (!takeFolder(0, ".", folder)) return false;
    while (!path.empty()) {
        const std::string_view name = path.substr(0, path.find('/'));
        path.remove_prefix(std::min(name.size() + 1, path.size()));
        if (!name.empty() && !takeFolder(folder->node, name, folder)) return false;
    }
    return true;
}

bool NdmpHistoryReader::takePath(XdrReader& body)
{
    const std::string_view path = trimmed(takeName(body));
    NdmpHistory::Node node = takeDescription(body);
    if (!body.isComplete() || path.size() > longestPath) return true;
    Folder* folder = nullptr;
    if (node.isFolder || path.empty()) {
        // The folder may already have a number from the path of a file inside it. Looking it up
        // keeps that number, and isDescribed stops finish() from reporting it a second time.
        if (!findFolder(path, folder)) return false;
        folder->isDescribed = node.isFolder = true;
        return wanted->node(folder->node, node);
    }
    // Files are not kept in the map, so a file gets a new number whenever it is told. Without a
    // slash, npos + 1 is 0 and the whole path is the name, directly below the root.
    const std::size_t slash = path.rfind('/');
    if (!findFolder(slash == path.npos ? std::string_view() : path.substr(0, slash), folder)) return false;
    const std::uint64_t number = ++lastNode;
    return wanted->entry(number, folder->node, path.substr(slash + 1)) && wanted->node(number, node);
}

bool NdmpHistoryReader::finish()
{
    // Folders that appeared only as part of other paths have an entry but no description yet, so
    // they get one here that says no more than that they are folders.
    for (const auto& [place, folder] : folders)
        if (!folder.isDescribed && !wanted->node(folder.node, {.node = ndmpUnknown, .isFolder = true})) return false;
    folders.clear();
    return true;
}

bool NdmpHistoryReader::take(NdmpMessage message, XdrReader& body)
{
    if (!wanted) return true;
    for (std::uint32_t count = body.number(); count && body.isComplete(); count--) {
        const bool goesOn = message == NdmpMessage::historyFolder ? takeEntry(body)
                            : message == NdmpMessage::historyNode ? takeNode(body)
                                                                  : takePath(body);
        if (!goesOn) return false;
    }
    return true;
}
