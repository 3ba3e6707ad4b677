// The volume history as text files, with one line per entry.
#include <algorithm>
#include <cstdio>
#include <set>

#include "db/db_private.h"
#include "db/icvolhist.h"
#include "kernel/listfile.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "messages/log.h"
#include "messages/storage.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/file.h"

// ---- Writing -------------------------------------------------------------------------------------------------------

static constexpr std::size_t lineWidth = 105;

static std::string heading(const Message<> (&words)[7])
{
    // These widths match the format in icHistoryLine: in both, the type starts after 22 characters
    // and the device class after 58. The last column, the name, has no fixed width and ends the
    // line.
    static constexpr std::size_t widths[] = {20, 14, 6, 6, 6, 30, 0};
    std::string line = "*";
    for (std::size_t i = 0; i < std::size(widths); i++)
        line += padString(outGetMsgText(words[i]), widths[i], i < 5 ? Pad::centre : Pad::left) + (i < 6 ? " " : "\n");
    return line;
}

static std::string centred(const std::string& text)
{
    // The size check keeps the unsigned difference from wrapping when the text is wider than the
    // line. A text of 25 characters gets 40 blanks.
    return "*" + std::string(text.size() < lineWidth ? (lineWidth - text.size()) / 2 : 0, ' ') + text + "\n";
}

static std::string makeHead()
{
    // Lines of the head start with an asterisk because the reader skips such lines, and isHistory
    // knows the file by this first one.
    const std::string stars = std::string(lineWidth, '*') + "\n";
    return stars + "* \n" + centred(outGetMsgText(VOLHIST_TITLE)) +
           centred(" " + outGetMsgText(VOLHIST_WRITTEN) + " " + dateTimeStr(localDate())) + "* \n" +
           heading({VOLHIST_DATE_1, VOLHIST_TYPE_1, VOLHIST_SERIES_1, VOLHIST_OPER_1, VOLHIST_SEQ_1, VOLHIST_CLASS_1,
                    VOLHIST_NAME_1}) +
           heading({VOLHIST_DATE_2, VOLHIST_TYPE_2, VOLHIST_SERIES_2, VOLHIST_OPER_2, VOLHIST_SEQ_2, VOLHIST_CLASS_2,
                    VOLHIST_NAME_2}) +
           stars;
}

static std::string comment(std::string text)
{
    // A line break inside the text would start a line without an asterisk, which the reader would
    // take for an entry.
    std::replace(text.begin(), text.end(), '\n', ' ');
    return "* " + text.substr(0, 1500) + "\n";
}

static constexpr std::size_t classWidth = 30; // of the column with the device class

std::string icHistoryLine(const VolHistRow& entry)
{
    std::string text;
    if (entry.command) text += comment(*entry.command);
    if (entry.location) text += comment("Location for volume " + entry.volume + " is: '" + *entry.location + "'");
    const Date date = timeToDate(entry.time);
    const bool isSet = entry.type == VolHistType::backupSet; // `series` and `number` then hold an object's number
    char line[120];
    std::snprintf(line, sizeof line, " %04d/%02d/%02d %02d:%02d:%02d  %-14s %6u %6u %6u ", date.fullYear(), date.month,
                  date.day, date.hour, date.minute, date.second, icVolHistTypeName(entry.type),
                  isSet ? 0 : entry.series, isSet ? 0 : entry.number, entry.sequence);
    // Quotes keep a name with blanks together as one token when the file is read.
    const bool isQuoted = entry.volume.find(' ') != std::string::npos;
    return text + line + padString(entry.deviceClass, classWidth, Pad::left) + " " +
           (isQuoted ? psQuoteString(entry.volume) : entry.volume) + "\n";
}

TbRc icMakeHistory(TmTxnDesc* txn, std::string& text)
{
    text = makeHead();
    TbRc rc;
    for (const VolHistRow& entry : volumeHistory.scan(txn, rc))
        if (entry.volume != icNewerVolumes) text += icHistoryLine(entry); // they are newer than this database alone
    return rc;
}

static bool readLine(std::string_view line, VolHistRow& entry);

static bool isHistory(std::string_view start)
{
    VolHistRow entry; // if people have removed the header, the file begins with an entry
    return start.starts_with("***") || readLine(strTrim(start.substr(0, start.find('\n'))), entry);
}

// Files are written by one thread at a time, so that the last write has the latest state.
static PkMutex writing("volume history files");

bool icWriteHistoryFile(TmTxnDesc* txn, const std::string& file)
{
    static std::set<std::string> failing; // files with an error that was reported
    // Taken before the table is read: a thread that waited here reads a state at least as new as
    // the one just written. It also guards the set of failing files.
    const Locked lock(writing);
    std::string text;
    const TbRc rc = icMakeHistory(txn, text);
    if (rc) tbTell(HERE, rc);
    // If the table could not be read, the file is not touched and keeps its last contents.
    const int error = rc ? EIO : psWriteList(psInInstance(file), text, isHistory);
    // Success forgets the file, so that a new error is reported again. While an error lasts,
    // insert() finds the name already there and the message is left out.
    if (!error)
        failing.erase(file);
    else if (failing.insert(file).second)
        outMsgf(error == EEXIST ? FMT_FILE_EXISTS : IC_VOLHIST_FLUSH_ERROR, file);
    return !error;
}

bool icWriteHistoryFiles(TmTxnDesc* txn)
{
    bool areWritten = true;
    // The operator &= still writes the remaining files after one has failed.
    for (const std::string& file : options.volumeHistoryFiles.get()) areWritten &= icWriteHistoryFile(txn, file);
    return areWritten;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

static bool readNumber(std::string_view& line, std::uint32_t& number)
{
    const std::string_view word = strNextWord(line);
    number = static_cast<std::uint32_t>(aToInt64(word));
    return strIsNumeric(word);
}

static bool readDate(std::string_view& line, std::uint64_t& time)
{
    std::string text(strNextWord(line));
    text.append(" ").append(strNextWord(line));
    int part[6] = {}, end = 0;
    // Both lengths have to be 19, so a date such as 2024/1/02 with a short month is refused, and
    // so is anything after the seconds.
    if (std::sscanf(text.c_str(), "%4d/%2d/%2d %2d:%2d:%2d%n", &part[0], &part[1], &part[2], &part[3], &part[4],
                    &part[5], &end) != 6 ||
        end != 19 || text.size() != 19)
        return false;
    const auto byte = [](int value) { return static_cast<std::uint8_t>(value); };
    const Date date{byte(part[0] - 1900), byte(part[1]), byte(part[2]), byte(part[3]), byte(part[4]), byte(part[5])};
    time = static_cast<std::uint32_t>(dateToTime(date));
    return isValidDate(date);
}

static bool readType(std::string_view& line, VolHistType& type)
{
    const std::string word = strUpper(strNextWord(line));
    // The result itself runs through the stored numbers, so it is past remote when no name
    // matches.
    for (type = VolHistType::dbDump; type <= VolHistType::remote;
         type = VolHistType(static_cast<std::uint16_t>(type) + 1))
        if (word == icVolHistTypeName(type)) return true;
    return false;
}

static bool readLine(std::string_view line, VolHistRow& entry)
{
    // Each call takes its words off the front of the line, so the order of the calls is that of
    // the columns.
    if (!readDate(line, entry.time) || !readType(line, entry.type) || !readNumber(line, entry.series) ||
        !readNumber(line, entry.number) || !readNumber(line, entry.sequence))
        return false;
    entry.stream = 1;
    // A blank class leaves the column's 30 blanks and the separator before the name, at least 31,
    // so the first other character lies beyond classWidth. The next word is then the volume's name
    // and not a class.
    if (line.find_first_not_of(' ') <= classWidth) entry.deviceClass = strUpper(strNextWord(line)); // can be blank
    entry.volume = strNextToken(line);
    return !entry.volume.empty();
}

bool icReadHistoryFile(const std::string& file, std::vector<VolHistRow>& entries)
{
    std::string text;
    outMsgf(IC_RESTORE_READING_VOLHIST_FILE, file);
    if (fileReadAll(psInInstance(file), text)) {
        outMsgf(IC_VOLHIST_OPEN_FAILED, file);
        return false;
    }
    int number = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = std::min(text.find('\n', at), text.size());
        const std::string_view line = strTrim(std::string_view(text).substr(at, end - at));
        at = end + 1;
        // Comments and blank lines count too, so that the message gives the line's place in the
        // file.
        number++;
        if (line.empty() || line.front() == '*') continue;
        // The entry is added before it is read, so a bad line leaves a partly filled one behind.
        // After a failure the entries are not to be used.
        if (readLine(line, entries.emplace_back())) continue;
        outMsgf(IC_VOLHIST_READ_INV_FORMAT, file, number);
        return false;
    }
    return true;
}

bool icReadHistoryFiles(std::vector<VolHistRow>& entries)
{
    const std::vector<std::string> files = options.volumeHistoryFiles.get();
    for (const std::string& file : files) {
        // Drops what a file read only in part has left, so that entries of two files do not mix.
        entries.clear();
        if (icReadHistoryFile(file, entries)) return true;
    }
    files.empty() ? outMsgf(IC_VOLHIST_READ_NOFILES) : outMsgf(IC_VOLHIST_READ_ERROR_ALL);
    return false;
}

// When a storage pool releases a volume, an entry stgDelete is added. After other uses, the volume's entry is deleted.
// A pool's last entry counts, since older ones can be of earlier uses.
std::map<std::string, VolHistRow> icUsedVolumes(const std::vector<VolHistRow>& entries)
{
    std::map<std::string, VolHistRow> used;
    for (const VolHistRow& entry : entries) {
        const auto at = used.emplace(entry.volume, entry).first;
        // Pool entries do not displace an entry with data. BACKUPFULL then STGNEW keeps the
        // backup; STGNEW then BACKUPFULL takes the backup; STGNEW then STGDELETE leaves nothing.
        // The entries have to come from oldest to newest.
        if (!icHoldsData(entry.type) && icHoldsData(at->second.type)) continue;
        at->second = entry;
        if (entry.type == VolHistType::stgDelete) used.erase(at);
    }
    return used;
}

// ---- Updating the files --------------------------------------------------------------------------------------------

static PkMutex mutex("&ICV->refreshMutex");
static PkCondition wanted;
static bool isWanted GUARDED_BY(mutex) = false, ends GUARDED_BY(mutex) = false;
static ThreadIndex thread = -1; // used only by the thread that starts and ends the database

static void refresh()
{
    const Locked lock(mutex);
    isWanted = true;
    wanted.signal();
}

namespace
{
// Writes the files at the transaction's end, also after an abort.
struct HistoryChange final : DbOpen {
    void close(bool) override { refresh(); }
    const DbObjDesc* object() const override { return nullptr; }
};
} // namespace

void icNoteHistoryChange(TmTxnDesc* txn)
{
    if (DbTxnDesc* const participant = DBV ? dbParticipate(txn) : nullptr)
        dbKeepOpen(*participant, std::make_unique<HistoryChange>());
}

static bool writeAll()
{
    TmTxn txn(HERE);
    return icWriteHistoryFiles(txn);
}

static int refreshThread()
{
    static constexpr std::uint64_t secondNs = 1'000'000'000;
    const Locked lock(mutex);
    for (;;) {
        while (!isWanted && !ends) wanted.wait(mutex);
        // When the database ends, a pending request is still carried out before the thread stops.
        if (!isWanted) return 0;
        // Cleared before writing, so that a change made during the writing sets it again and
        // causes another round.
        isWanted = false;
        bool isWritten;
        {
            // Transactions that end meanwhile call refresh(), which would otherwise wait for the
            // whole file output.
            const Unlocked unlocked(mutex);
            isWritten = writeAll();
        }
        // A failed write is tried again after 60 seconds, but not at the end, where the retries
        // would keep the thread from stopping.
        if (!isWritten && !ends) isWanted = true;
        const std::uint64_t next = clockMonotonicNs() + (isWritten ? 1 : 60) * secondNs;
        while (!ends && wanted.waitUntil(mutex, next)) continue; // collects several changes
    }
}

void icStartHistoryFiles()
{
    {
        const Locked lock(mutex);
        // An earlier end has left its flag set, which would stop the new thread at once.
        isWanted = ends = false;
    }
    if (thread < 0) (void)pkCreateThread("IcRefreshHistoryThread", refreshThread, &thread);
}

void icEndHistoryFiles()
{
    if (thread < 0) return;
    {
        const Locked lock(mutex);
        ends = true;
        wanted.broadcast();
    }
    // Waits for the last write, which still reads the table, and resets the index so that a later
    // start makes a new thread.
    pkJoinThread(std::exchange(thread, -1));
}
