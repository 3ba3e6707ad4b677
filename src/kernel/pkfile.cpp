// Each file has one buffer, for reading or writing. Nothing is written after an error.
#include "kernel/pkfile.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "kernel/bytes.h"
#include "kernel/paths.h"
#include "kernel/report.h"
#include "kernel/strings.h"

// Passes data through one string buffer, which serves a single direction while a file is open.
// Written data gather there until flush sends them on; reads take from `next` onward and call fill
// when nothing is left. An error stops further writing and refilling until close returns it and
// resets the state. Web files use the same class once their names are checked and mapped to a
// folder.
static constexpr std::size_t bufferSize = 64 * 1024;

PkFile::~PkFile()
{
    if (!file.isOpen()) return;
    const std::string path = file.path();
    // A destructor cannot return the error, so callers that must react to it have to call close()
    // themselves.
    if (const int error = close()) pkDiagf(HERE, "File %s: %s.", path.c_str(), fileErrorText(error).c_str());
}

int PkFile::open(const std::string& name, const char* mode)
{
    writes = *mode != 'r';
    // Only the first letter counts, and any letter but "r" and "a" empties an existing file.
    const unsigned flags = *mode == 'r'   ? fileRead
                           : *mode == 'a' ? fileWrite | fileCreate | fileAppend | filePrivate
                                          : fileWrite | fileCreate | fileTruncate;
    return file.open(pkIsAbsolutePath(name) ? name : psGetInstancePath() + name, flags);
}

int PkFile::close()
{
    // Must come before the file is closed, as the last data may still be in the buffer.
    if (writes) flush();
    const int error = file.close();
    buffer.clear();
    next = 0;
    const int first = std::exchange(firstError, 0);
    // An earlier error goes before one of closing, since it tells where the trouble began.
    return first ? first : error;
}

void PkFile::flush()
{
    if (!firstError) firstError = file.write(std::as_bytes(std::span(buffer)));
    // Emptied after an error too, or the buffer would keep growing with data that cannot be
    // written.
    buffer.clear();
}

int PkFile::write(std::span<const std::byte> data)
{
    buffer.append(bytesAsText(data));
    if (buffer.size() >= bufferSize) flush();
    // Small writes return 0 while their data are only buffered; their error can appear at a later
    // write or at close().
    return firstError;
}

// Reads the next part of the file into the buffer. False: the end, or an error.
bool PkFile::fill()
{
    if (firstError) return false;
    std::size_t got = 0;
    buffer.resize(bufferSize);
    firstError = file.read(std::as_writable_bytes(std::span(buffer)), got);
    // Cuts off the unfilled rest, which would otherwise be taken for data of the file.
    buffer.resize(firstError ? 0 : got);
    next = 0;
    return !buffer.empty();
}

std::size_t PkFile::read(std::span<std::byte> to)
{
    std::size_t done = 0;
    while (done < to.size() && (next < buffer.size() || fill())) {
        const std::size_t count = std::min(to.size() - done, buffer.size() - next);
        std::copy_n(reinterpret_cast<const std::byte*>(buffer.data()) + next, count, to.data() + done);
        next += count;
        done += count;
    }
    return done;
}

bool PkFile::gets(std::string& line)
{
    line.clear();
    while (next < buffer.size() || fill()) {
        const std::size_t end = std::min(buffer.find('\n', next), buffer.size());
        const bool isWhole = end < buffer.size();
        line.append(buffer, next, end - next);
        next = end + isWhole;
        // The line goes on in the next part of the file, so the loop adds to it after a refill.
        if (!isWhole) continue;
        if (line.ends_with('\r')) line.pop_back();
        return true;
    }
    // A last line without a line end still counts, but a line cut short by an error does not.
    return !line.empty() && !firstError;
}

static bool leadsOut(std::string_view name)
{
    // With the added slashes, one search finds ".." at the start, in the middle and at the end,
    // while "a..b" passes.
    const std::string path = "/" + std::string(name) + "/";
    return name.empty() || name.find('\0') != name.npos || path.find("/../") != path.npos;
}

int pkFopenWebFile(PkFile& file, std::string_view language, std::string_view name)
{
    if (leadsOut(name) || leadsOut(language)) return ENOENT;
    const std::string folder = psGetDistPath() + "web/", wanted = "/" + std::string(name);
    const std::string extension = strUpper(name.substr(std::min(name.rfind('.'), name.size())));
    if (extension == ".GIF") return file.open(folder + "webimage" + wanted, "r");
    if (extension != ".HTML" && extension != ".JS") return file.open(folder + wanted, "r");
    const int error = file.open(folder + "webhelp/" + std::string(language) + wanted, "r");
    // Only a file missing in the language's folder leads to the common one; other errors are
    // returned.
    return error == ENOENT ? file.open(folder + "webhelp" + wanted, "r") : error;
}
