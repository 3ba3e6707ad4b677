// The start modes FORMAT and EXTEND.

#include <charconv>

#include "db/db.h"
#include "db/tm.h"
#include "kernel/optionfile.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "log/log.h"
#include "messages/admin.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "process/fmtvol.h"
#include "start/engine.h"
#include "start/instance.h"

// Makes the log and the database of an instance, or gives one of them more room. runFormat() reads
// two volume lists, makes the files that have a size and passes the paths to formatEngine(), which
// installs them as volumes and then formats and starts the log, the transactions and the database.
// The first nonzero code skips the remaining steps, but the engine is halted in any case.
// runExtend() starts the volumes, adds one and extends the log or the database. Files made on the
// way are listed in made, so that a failure can remove them and leave those that were there
// before.
int formatEngine(const std::vector<std::string>& logs, const std::vector<std::string>& databases)
{
    int rc = lvmInstall(logs, databases);
    if (!rc) rc = logFormat();
    if (!rc) {
        tmFormat();
        rc = startLog({});
    }
    if (!rc) rc = startTransactions({});
    if (!rc) rc = dbFormat();
    if (!rc) rc = startDatabase({});
    haltEngine();
    return rc;
}

// ---- FORMAT --------------------------------------------------------------------------------------------------------

namespace
{
struct Volume {
    std::string path;
    std::uint32_t megabytes = 0; // 0: the file exists
};
} // namespace

static bool readNumber(const std::string& text, std::uint32_t& number)
{
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size();
}

// Reads a name, or name=megabytes.
static bool readVolume(const std::string& word, Volume& volume)
{
    // The last equals sign separates the size, so a=b=10 is the file a=b with 10 MB.
    const std::size_t equals = word.rfind('=');
    volume.path = psInInstance(word.substr(0, equals));
    const bool isSized = equals != word.npos;
    // The size must be above 0, because 0 stands for a file that exists: log1.vol=65 is a file to
    // make, log1.vol one to find, and log1.vol=0 is refused, as is an empty name before the sign.
    if (equals != 0 && (!isSized || (readNumber(word.substr(equals + 1), volume.megabytes) && volume.megabytes > 0)))
        return true;
    outMsgf(START_BAD_VOLUME, word);
    return false;
}

// Reads a line of a list: a name, in quotes if it has blanks, and perhaps a size.
static bool readLine(std::string_view line, std::vector<Volume>& volumes)
{
    const std::string text(strTrim(line));
    if (text.empty() || text.starts_with("*")) return true;
    const bool isQuoted = text.starts_with("\"");
    const std::size_t end = isQuoted ? text.find('"', 1) : text.find(' ');
    Volume volume;
    // isQuoted counts as 1 here and skips the opening quote. In "my vol" 100 the closing quote is
    // at 7, so the name is the 6 characters from 1, and 100 is left as the size. Without a closing
    // quote or a blank, the rest of the line is the name.
    volume.path = psInInstance(text.substr(isQuoted, end == text.npos ? end : end - isQuoted));
    const std::string size(end == text.npos ? "" : strTrim(std::string_view(text).substr(end + 1)));
    if (!size.empty() && !readNumber(size, volume.megabytes)) return false;
    volumes.push_back(volume);
    return true;
}

static bool readList(const std::string& path, std::vector<Volume>& volumes)
{
    std::string content;
    if (const int error = fileReadAll(psInInstance(path), content)) {
        outMsgf(START_LIST_UNREADABLE, path, fileErrorText(error));
        return false;
    }
    for (std::size_t at = 0; at < content.size();) {
        const std::size_t end = std::min(content.find('\n', at), content.size());
        if (!readLine(std::string_view(content).substr(at, end - at), volumes)) {
            outMsgf(START_BAD_VOLUME, content.substr(at, end - at));
            return false;
        }
        at = end + 1;
    }
    return true;
}

// Reads a number, and then that many volumes.
static bool readVolumes(const std::vector<std::string>& words, std::size_t& next, std::vector<Volume>& volumes)
{
    std::uint32_t count = 0;
    // For a word such as 2x readNumber() fails but has already stored the 2, so the count is set
    // back to 0, which ends in the syntax message.
    if (next < words.size() && !readNumber(words[next], count)) count = 0;
    for (next++; next < words.size() && volumes.size() < count; next++) {
        Volume volume;
        if (strUpper(words[next].substr(0, 5)) == "FILE:") {
            if (!readList(words[next].substr(5), volumes)) return false;
        } else if (readVolume(words[next], volume)) {
            volumes.push_back(volume);
        } else {
            return false;
        }
    }
    // One FILE: word can add several volumes and overshoot: a count of 2 with a list of 3 is
    // refused. On success next is at the first word after the volumes, where the caller reads on.
    if (count > 0 && volumes.size() == count) return true;
    outMsgf(START_FORMAT_SYNTAX);
    return false;
}

static bool provideFile(const Volume& volume, std::vector<std::string>& made)
{
    if (volume.megabytes == 0) {
        if (fileExists(volume.path)) return true;
        outMsgf(START_VOLUME_MISSING, volume.path);
        return false;
    }
    ProcVolumeFormat status(volume.path, volume.megabytes);
    status.tellNewFolder(nullptr);
    const FmtRc rc = procFormatVolumeSerially(status);
    if (rc == FMT_OK)
        made.push_back(volume.path);
    else
        procTellFormatFault(nullptr, volume.path, rc);
    return rc == FMT_OK;
}

static std::vector<std::string> pathsOf(const std::vector<Volume>& volumes)
{
    std::vector<std::string> paths;
    for (const Volume& volume : volumes) paths.push_back(volume.path);
    return paths;
}

static bool makeDatabase(const std::vector<Volume>& logs, const std::vector<Volume>& databases,
                         std::vector<std::string>& made)
{
    const auto provide = [&](const Volume& volume) { return provideFile(volume, made); };
    return std::all_of(logs.begin(), logs.end(), provide) && std::all_of(databases.begin(), databases.end(), provide) &&
           formatEngine(pathsOf(logs), pathsOf(databases)) == 0;
}

// Formats the log and the database. After a failure it removes the files that it has made.
static int format(const std::vector<Volume>& logs, const std::vector<Volume>& databases)
{
    // Checked before any file is made, so that the cleanup below cannot remove the definition
    // files of a database that exists.
    if (hasDatabase()) {
        outMsgf(START_HAS_DATABASE, lvmDefinitionFiles()[0]);
        return 1;
    }
    std::vector<std::string> made;
    if (makeDatabase(logs, databases, made)) {
        outMsgf(START_FORMATTED);
        return 0;
    }
    for (const std::string& file : made) (void)fileRemove(file);
    for (const std::string& file : lvmDefinitionFiles()) (void)fileRemove(file);
    return 1;
}

static int prepare(const StartRequest& request) { return takeInstance(request) ? optReadFile(optFileName()) : 1; }

int runFormat(StartRequest& request)
{
    if (const int rc = prepare(request)) return rc;
    std::vector<Volume> logs, databases;
    std::size_t next = 1;
    int rc = 2;
    if (readVolumes(request.words, next, logs) && readVolumes(request.words, next, databases)) {
        // With FORMAT 1 log1.vol=65 1 db1.vol=129 next goes from 1 to 3 and then to 5, the number
        // of words. A word left over is refused before a file is made.
        if (next == request.words.size())
            rc = format(logs, databases);
        else
            outMsgf(START_BAD_OPERAND, "FORMAT", request.words[next]);
    }
    leaveInstance();
    return rc;
}

// ---- EXTEND --------------------------------------------------------------------------------------------------------

static void tellNoRoom(LvId logical)
{
    logical == lvLog ? outMsgf(ADM_LOGEXTEND_NO_SPACE, "EXTEND LOG") : outMsgf(ADM_DBEXTEND_NO_SPACE, "EXTEND DB");
}

static int extendLog(std::uint32_t megabytes)
{
    int rc = startLog({});
    if (rc == 0 && (rc = logExtendAndWait(megabytes)) != 0)
        rc == logSizeNoRoom ? tellNoRoom(lvLog) : outMsgf(ADM_LOGEXTEND_OUTPUT_ERROR, "EXTEND LOG");
    return rc;
}

static int extendDatabase(std::uint32_t megabytes)
{
    const std::uint32_t before = lvmGetAllocatedPages(lvDb);
    const bool isLoading = dbDumpBegun() != 0; // LOADDB may have stopped because the database was too small
    if (const int rc = isLoading ? startUnfinishedDatabase() : startOnVolumes()) return rc;
    const std::uint32_t after = lvmGetAllocatedPages(lvDb);
    const std::uint32_t taken = after > before ? (after - before) / lvmPagesPerMB : 0; // by the start, to undo
    // What the start took counts towards the request: of 10 MB asked for and 3 taken, dbExtend()
    // adds 7; with 10 or more taken it is not called.
    const DbRc rc = taken < megabytes ? dbExtend(megabytes - taken) : dbOk;
    if (!rc)
        outMsgf(ADM_DB_EXTENDED);
    else if (rc == dbNoVolumeSpace)
        tellNoRoom(lvDb);
    else
        outMsgf(ADM_DBEXTEND_OUTPUT_ERROR, "EXTEND DB");
    return rc;
}

// Whether the space is too small even with the new file.
static bool isTooSmall(LvId logical, const Volume& volume, std::uint32_t megabytes)
{
    const std::uint32_t free = (lvmGetDefinedPages(logical) - lvmGetAllocatedPages(logical)) / lvmPagesPerMB;
    // Only whole partitions count: if a partition had 16 MB, a file of 65 would add 64 and one of
    // 64 only 48. For an existing file megabytes is 0 and the subtraction wraps, so the result
    // matters only behind the test for more than 0 below.
    const std::uint32_t added = (volume.megabytes - 1) / lvmPartitionMB * lvmPartitionMB; // the first is reserved
    return volume.megabytes > 0 && std::uint64_t{free} + added < megabytes;
}

static int addVolume(LvId logical, const Volume& volume, std::uint32_t megabytes)
{
    // The volume may be there from an earlier EXTEND; the command then goes straight on to the
    // extension.
    if (lvmGetVolumeLV(volume.path) == logical) return 0;
    if (isTooSmall(logical, volume, megabytes)) {
        tellNoRoom(logical);
        return 1;
    }
    std::vector<std::string> made;
    if (!provideFile(volume, made)) return 1;
    const LvmRc rc = lvmAddVol(logical, volume.path);
    if (!rc) return 0;
    outMsgf(START_VOLUME_REFUSED, volume.path, rc);
    for (const std::string& file : made) (void)fileRemove(file);
    return 1;
}

static int extend(bool log, const Volume& volume, std::uint32_t megabytes)
{
    if (startVolumes({}) != 0) return 1;
    int rc = addVolume(log ? lvLog : lvDb, volume, megabytes);
    if (rc == 0) rc = log ? extendLog(megabytes) : extendDatabase(megabytes);
    haltEngine();
    // Narrowed to 0 or 1, since a code of the layers below could be taken for the 2 that
    // runExtend() returns for a bad command line.
    return rc == 0 ? 0 : 1;
}

int runExtend(StartRequest& request)
{
    if (const int rc = prepare(request)) return rc;
    const std::vector<std::string>& words = request.words;
    const std::string what = words.size() > 1 ? strUpper(words[1]) : "";
    std::uint32_t megabytes = 0;
    Volume volume;
    int rc = 2;
    if (words.size() != 4 || (what != "LOG" && what != "DB") || !readNumber(words[3], megabytes) || megabytes == 0)
        outMsgf(START_EXTEND_SYNTAX);
    else if (readVolume(words[2], volume))
        rc = extend(what == "LOG", volume, megabytes);
    leaveInstance();
    return rc;
}
