/*
 * Turns a folder tree into a stream of records and builds a tree from such a stream again. The
 * dump walks depth first: a folder's record with the names in it comes before the records of its
 * contents, and a closing record follows the last one. Each entry goes to `tell` with its place in
 * the image before its bytes go to `put`, and a false answer from either ends the walk. Restoring
 * reads one record per call, in the same order, and lets `place` choose the target.
 */
#include "support/filerimage.h"

#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <thread>

#include "nas/xdr.h"

namespace fs = std::filesystem;

enum Kind : std::uint32_t { ofFolder = 1, ofFile = 2, ofEnd = 3 };

// Seconds and the rest become one number that can be compared: 2 s and 5 ns give 2'000'000'005.
static std::int64_t nanoseconds(const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

// Takes the time of the last status change, which also moves when a file is renamed or gets an
// older modification time. A path that lstat cannot read gives 0, which is before every positive
// base.
static std::int64_t changeOf(const fs::path& path)
{
    struct stat status {
    };
    return lstat(path.c_str(), &status) ? 0 : nanoseconds(status.st_ctim);
}

// The pause is longer than such a tick, so files written before the call have a time below the
// result. It can then serve as the base of a later dump.
std::int64_t filerNow() // files get their times from a clock with ticks of some milliseconds
{
    std::this_thread::sleep_for(std::chrono::milliseconds(15));
    timespec now{};
    clock_gettime(CLOCK_REALTIME_COARSE, &now);
    return nanoseconds(now);
}

// ---- Writing -------------------------------------------------------------------------------------------------------

namespace
{
struct Dump {
    const std::int64_t base;
    const std::function<bool(const FilerEntry&)>& tell;
    const std::function<bool(std::span<const std::byte>)>& put;
    std::uint64_t position = 0;

    // Writes 4 bytes of kind, 8 of length and the body. The position moves on by all of them, so
    // between two calls it is the start of the next record: a body of 100 bytes moves it by 112.
    bool add(Kind kind, const XdrWriter& body)
    {
        XdrWriter head;
        head.number(kind).number64(body.bytes.size());
        position += head.bytes.size() + body.bytes.size();
        return put(head.bytes) && (body.bytes.empty() || put(body.bytes));
    }
    bool addFile(const fs::path& file, FilerEntry entry)
    {
        // An unchanged file is left out without ending the walk. Its name is still in the record
        // of its folder, so a differential restore does not remove it.
        if (changeOf(file) < base) return true;
        std::ostringstream text;
        text << std::ifstream(file, std::ios::binary).rdbuf();
        entry.size = text.str().size();
        // This must precede add(), which moves the position past the record.
        entry.position = position;
        return tell(entry) && add(ofFile, XdrWriter().text(entry.path).number64(entry.node).text(text.str()));
    }
    bool addFolder(const fs::path& folder, const FilerEntry& entry)
    {
        std::set<fs::path> inside;
        // The set sorts the names, so the image does not depend on the order in which the file
        // system lists them. It also gives the count that has to precede them.
        for (const auto& one : fs::directory_iterator(folder)) inside.insert(one.path());
        XdrWriter body;
        body.text(entry.path).number64(entry.node).number(static_cast<std::uint32_t>(inside.size()));
        for (const fs::path& one : inside) body.text(one.filename().native());
        FilerEntry told = entry;
        told.position = position;
        if (!tell(told) || !add(ofFolder, body)) return false;
        for (const fs::path& one : inside) {
            // Paths are relative to the dumped folder: "a" in the root, then "a/b" below it.
            const std::string path = entry.path.empty() ? one.filename() : fs::path(entry.path) / one.filename();
            struct stat status {
            };
            lstat(one.c_str(), &status);
            const FilerEntry next{path,
                                  fs::is_directory(one),
                                  status.st_mtim.tv_sec,
                                  0,
                                  0,
                                  static_cast<std::uint64_t>(status.st_ino),
                                  entry.node};
            if (!(next.isFolder ? addFolder(one, next) : addFile(one, next))) return false;
        }
        return true;
    }
};
} // namespace

bool filerDump(const std::string& folder, std::int64_t base, const std::function<bool(const FilerEntry&)>& tell,
               const std::function<bool(std::span<const std::byte>)>& put)
{
    struct stat status {
    };
    if (lstat(folder.c_str(), &status)) return false;
    const auto root = static_cast<std::uint64_t>(status.st_ino);
    Dump dump{base, tell, put};
    // The root has no parent in the image and names itself as such. The end record is written only
    // if nothing stopped the walk.
    return dump.addFolder(folder, {"", true, status.st_mtim.tv_sec, 0, 0, root, root}) && dump.add(ofEnd, {});
}

// ---- Restoring -----------------------------------------------------------------------------------------------------

FilerRestore::Result FilerRestore::next()
{
    // The size of the head that Dump::add() writes: 4 bytes of kind and 8 of length.
    std::vector<std::byte> head(12);
    if (!get(head)) return failed;
    XdrReader reader(head);
    const std::uint32_t kind = reader.number();
    std::vector<std::byte> bytes(reader.number64());
    // The end record has no body, so nothing more is read.
    if (kind == ofEnd) return end;
    if ((kind != ofFolder && kind != ofFile) || !get(bytes)) return failed;
    XdrReader body(bytes);
    const std::string path(body.text());
    // The fields must be read in the order of writing: path, node, then data or names.
    const std::string target = place(path, body.number64());
    // The body has been read by now, so the next call finds the head of the following record.
    if (target.empty()) return one;
    if (kind == ofFile) {
        // The folder can be absent, for instance when `place` left out its record or sends the
        // file elsewhere.
        fs::create_directories(fs::path(target).parent_path());
        const std::string_view text = body.text();
        std::ofstream(target, std::ios::binary).write(text.data(), static_cast<std::streamsize>(text.size()));
        return one;
    }
    fs::create_directories(target);
    std::set<std::string> inside;
    for (std::uint32_t count = body.number(); count; count--) inside.emplace(body.text());
    if (!isDifferential) return one;
    // Names are collected first, because removing entries during the iteration could disturb it.
    // If the record lists a and b and the target has a, b and c, only c goes, with all that is in
    // it.
    std::vector<fs::path> gone;
    for (const auto& entry : fs::directory_iterator(target))
        if (!inside.contains(entry.path().filename())) gone.push_back(entry.path());
    for (const fs::path& old : gone) fs::remove_all(old);
    return one;
}
