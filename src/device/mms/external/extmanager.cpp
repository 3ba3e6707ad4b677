/*
 * Runs a library's external manager as a separate program and talks to it in lines of text, one
 * answer line for each request. Requests pass through exchange, which gives a numeric code, and
 * answerOf turns that into messages and an MmsRc. An answer that came too late is remembered in
 * owesAnswer and read before the next request, so that requests and answers stay in step. A
 * manager is handed out only after it has answered INITIALIZE, and the destructor ends the
 * program.
 */
#include "device/mms/external/extmanager.h"
#include "db/tmwaits.h"

#include <algorithm>
#include <cerrno>

#include "device/mms/mms_private.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvr.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/account.h"
#include "platform/clock.h"
#include "platform/file.h"

// ---- Answers -------------------------------------------------------------------------------------------------------

namespace
{
// The codes other than isDone describe failures of the conversation itself. They have no row in
// the table below, so answerOf gives mmsFailed for them.
enum Code : int { // fixed: shown by traces
    isDone = 0,
    isNotSaid = 986,
    isNotAnswered = 987,
    isNoAnswer = 990, // the answer was not understood
};
struct Result {
    std::string_view word;
    int code;
    MmsRc rc;
};
// Searched by word in codeOf and by code in answerOf, so both have to be unique; otherwise the
// first row wins. With mmsTold the trouble concerns this request's volume, while mmsFailed
// concerns the drive, the library or the manager.
constexpr Result results[] = {
    {"SUCCESS", isDone, mmsOk},         {"INTERNAL_ERROR", 6757, mmsFailed}, {"DRIVE_ERROR", 6758, mmsFailed},
    {"LIBRARY_ERROR", 6759, mmsFailed}, {"VOLUME_UNKNOWN", 6760, mmsTold},   {"VOLUME_UNAVAILABLE", 3, mmsTold},
    {"CANCELLED", 6762, mmsCancelled},  {"TIMED_OUT", 6763, mmsTold},        {"NOT_READY", 6764, mmsTold}};
} // namespace

static int codeOf(std::string_view word)
{
    // The word has to match exactly, including its case and anything that follows it in the line.
    for (const Result& one : results)
        if (one.word == word) return one.code;
    return isNoAnswer;
}

MmsRc ExtManager::answerOf(const char* request, int code) const
{
    if (!code) return mmsOk;
    TRACE(MMSLIB, "The manager of library %s ends %s with %d", library.c_str(), request, code);
    // Only these two codes mean that the program could not be reached or stayed silent; for the
    // others it did answer.
    if (code == isNotSaid || code == isNotAnswered) outMsgf(EXT_MANAGER_ENDED, library);
    outMsgf(EXT_REQUEST_FAILED, request);
    for (const Result& one : results)
        if (one.code == code) return one.rc;
    return mmsFailed;
}

// ---- Messages to and from the manager ------------------------------------------------------------------------------

// Waits for the manager's answer: up to `ownMinutes`, and up to `minutes` more if people have to act. A cancel
// shortens this to the time that a robot needs, so that a volume on its way does not stay in the drive.
int ExtManager::await(std::string& answer, std::uint32_t minutes)
{
    static constexpr std::uint32_t lookAgainMs = 500, ownMinutes = 15;
    static constexpr std::uint64_t haltNs = 5 * nsPerSecond, robotNs = 2 * nsPerMinute;
    static constexpr std::size_t longest = 1023;
    // For 60 minutes of mount wait the limit is 75 minutes; for a request with 0 minutes it is 15.
    std::uint64_t end = clockMonotonicNs() + (minutes + ownMinutes) * nsPerMinute;
    int error = 0;
    // Each read gives up after half a second, so that a halt or a cancel is noticed soon. A line,
    // or an error other than the timeout, ends the loop.
    while ((error = program.readLine(answer, longest, lookAgainMs)) == ETIMEDOUT && clockMonotonicNs() < end) {
        // Each round proposes a later time than the one before, so the minimum keeps the first
        // one, and the wait ends 5 seconds after the halt was noticed.
        if (pkIsHalting()) end = std::min(end, clockMonotonicNs() + haltNs);
        // A cancel noticed after 3 minutes ends the wait at about 5. Requests with 0 minutes are
        // not shortened by a cancel.
        if (minutes && tmIsUnwanted()) end = std::min(end, clockMonotonicNs() + robotNs);
    }
    owesAnswer = error != 0;
    return error;
}

// Sends a request and reads its answer. First waits for a late answer to the previous request.
int ExtManager::exchange(const std::string& request, std::string& told, std::uint32_t minutes)
{
    static constexpr std::string_view separator = ", RESULT=";
    std::string answer;
    // The late answer is read and dropped, as it would otherwise be taken for the answer to this
    // request. If it is still missing, the new request is not sent.
    if (owesAnswer && await(answer, 0)) return isNotAnswered;
    TRACE(MMSLIB, "To the manager of library %s: %s", library.c_str(), request.c_str());
    if (program.write(request + "\n")) return isNotSaid;
    if (await(answer, minutes)) return isNotAnswered;
    TRACE(MMSLIB, "The manager of library %s: %s", library.c_str(), answer.c_str());
    const std::string_view line = strTrim(answer);
    const std::size_t at = line.find(separator);
    // From "EJECT LIB VOL001 COMPLETE, RESULT=SUCCESS" the code is 0 and `told` becomes "EJECT LIB
    // VOL001 COMPLETE". Without the separator, `told` is the whole line and the code isNoAnswer.
    const int code = at == line.npos ? int{isNoAnswer} : codeOf(line.substr(at + separator.size()));
    if (code == isNoAnswer)
        outDiagf(HERE, "The external manager of library %s has answered \"%s\".", library.c_str(), answer.c_str());
    told = line.substr(0, at);
    return code;
}

static std::string inQuotes(std::string text)
{
    // A quote would end the text early and a line break would end the request, so both become
    // blanks: "bin's row" is sent as 'bin s row'.
    std::replace_if(
        text.begin(), text.end(), [](unsigned char one) { return one < ' ' || one == '\''; }, ' ');
    return " '" + text + "'";
}

static bool isVolume(const std::string& name)
{
    // The name stands unquoted between blanks in the request, so a blank or control character in
    // it would shift the fields. An empty name passes, which mount relies on for scratch volumes.
    const bool isWord = std::all_of(name.begin(), name.end(), [](unsigned char one) { return one > ' '; });
    if (!isWord) outMsgf(PVR_BAD_VOLUME_NAME, name);
    return isWord;
}

MmsRc ExtManager::order(const char* request, const std::string& subject, const std::string& details)
{
    std::string told;
    int code = exchange(subject + details, told);
    // The manager has to repeat the subject, but not the details. A success that names something
    // else is not believed, since it may belong to another request.
    if (!code && told != subject + " COMPLETE") code = isNoAnswer;
    return answerOf(request, code);
}

MmsRc ExtManager::orderFor(const char* request, const std::string& volume, const std::string& details)
{
    return isVolume(volume) ? order(request, std::string(request) + " " + library + " " + volume, details) : mmsTold;
}

// ---- Starting and ending -------------------------------------------------------------------------------------------

static MmsRc findProgram(const std::string& library, std::string& path)
{
    const MmsPaths* const paths = mmsPaths();
    if (paths && paths->find(library, {}, path) == mmsOk) return mmsOk;
    outMsgf(MMS_ACCESS_LIBPATH_OFFLINE, library);
    return mmsFailed;
}

// There is one flag for all libraries, so a start for one library also waits for that of another.
static PkMutex mutex("&MMSV->extInitMutex");
static PkCondition hasStarted;
static bool isStarting GUARDED_BY(mutex);

namespace
{
class Turn // programs are started one at a time
{
public:
    Turn()
    {
        static constexpr std::uint32_t lookAgainMs = 500;
        const Locked lock(mutex);
        while (isStarting && !tmIsUnwanted()) (void)hasStarted.waitFor(mutex, lookAgainMs);
        // A cancelled waiter leaves the loop while another start is still running, and so gets no
        // turn. Setting the flag below then changes nothing, as it is already set.
        isMine = !isStarting;
        isStarting = true;
    }
    ~Turn()
    {
        const Locked lock(mutex);
        // Without this check, a cancelled waiter would end the turn of the start that is still
        // running.
        if (isMine) isStarting = false;
        hasStarted.broadcast();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    explicit operator bool() const { return isMine; } // false: the work was cancelled

private:
    bool isMine = false;
};
} // namespace

static void tellNoStart(const std::string& path, int error)
{
    if (error == ENOENT) return outMsgf(EXT_MANAGER_NOT_FOUND, path);
    if (error == EACCES) return outMsgf(EXT_MANAGER_NOT_EXECUTABLE, path);
    outMsgf(EXT_MANAGER_NOT_STARTED, path);
}

MmsRc ExtManager::start(const std::string& library, std::unique_ptr<ExtManager>& manager)
{
    std::string path;
    const MmsRc rc = findProgram(library, path);
    return rc ? rc : startFrom(path, library, manager);
}

MmsRc ExtManager::startFrom(const std::string& path, const std::string& library, std::unique_ptr<ExtManager>& manager)
{
    std::unique_ptr<ExtManager> started(new ExtManager(library));
    // Declared after `started` and therefore destroyed first: when a start fails, the next one
    // need not wait while the destructor ends this program.
    const Turn turn;
    if (!turn) return mmsCancelled;
    if (const int error = started->program.start(path)) {
        tellNoStart(path, error);
        return mmsFailed;
    }
    // The turn also covers INITIALIZE, so the next program starts only after this one has answered
    // or failed. On failure `manager` stays unchanged and `started` ends the program.
    if (const MmsRc rc = started->order("INITIALIZE", "INITIALIZE " + library)) return rc;
    manager = std::move(started);
    return mmsOk;
}

ExtManager::~ExtManager()
{
    static constexpr std::uint32_t patienceMs = 1000;
    // No answer to TERMINATE is read. The program gets a second to end by itself, but no time if
    // it is gone or could not be told.
    const bool isThere = program.isRunning() && program.write("TERMINATE " + library + "\n") == 0;
    program.end(isThere ? patienceMs : 0);
}

// ---- Requests ------------------------------------------------------------------------------------------------------

// Reads the volume and the drive's device from an answer such as "MOUNT LIB VOL001 COMPLETE ON /dev/nst0".
static bool readPlace(std::string_view told, std::string_view beginning, std::string& volume, std::string& device)
{
    static constexpr std::string_view between = " COMPLETE ON ";
    const std::size_t at = told.find(between);
    // In "MOUNT LIB VOL001 COMPLETE ON /dev/nst0" the beginning "MOUNT LIB " has 10 characters and
    // `at` is 16, which leaves 6 for the name. The last test excludes an empty name and keeps the
    // subtraction below from wrapping around.
    if (at == told.npos || !told.starts_with(beginning) || at <= beginning.size()) return false;
    const std::string_view name = told.substr(beginning.size(), at - beginning.size());
    // A named volume has to come back unchanged; for a scratch mount the manager's choice is taken
    // over.
    if (!volume.empty() && name != volume) return false;
    volume = name;
    device = told.substr(at + between.size());
    return strIsValidName(volume) && !device.empty();
}

MmsRc ExtManager::mount(const MmsMount& mount, std::string& volume, std::string& device)
{
    static constexpr const char* request = "MOUNT";
    const DevClass& devClass = *mount.devClass;
    const std::string beginning = std::string(request) + " " + library + " ";
    volume = mount.volume;
    if (!isVolume(volume)) return mmsTold;
    const std::string media =
        extMediaTypeList(static_cast<std::uint32_t>(devClass.type), mmsFormatFor(mount), mount.writes);
    const std::string details = (mount.writes ? " READWRITE " : " READONLY ") + media + " " +
                                std::to_string(devClass.mountWaitMinutes) + " " + accountOwnName() + " 1";
    const std::string location = volume.empty() ? "" : mmsLocationOf(volume);
    std::string told;
    // At least 1 minute is passed, because await heeds a cancel only if the minutes are not 0. The
    // request itself carries the class's own value, even 0.
    int code = exchange(beginning + (volume.empty() ? "SCRTCH" : volume) + details +
                            (location.empty() ? "" : inQuotes(location)),
                        told, std::max(devClass.mountWaitMinutes, 1u));
    if (!code && !readPlace(told, beginning, volume, device)) code = isNoAnswer;
    return answerOf(request, code);
}

MmsRc ExtManager::dismount(const std::string& volume) { return orderFor("DISMOUNT", volume); }
MmsRc ExtManager::release(const std::string& volume) { return orderFor("RELEASE", volume); }

MmsRc ExtManager::eject(const std::string& volume, const std::string& location)
{
    // An empty location is still sent, as a pair of quotes, whereas mount leaves it out.
    return orderFor("EJECT", volume, inQuotes(location));
}

MmsRc ExtManager::query(const std::string& volume, bool& isInLibrary)
{
    if (!isVolume(volume)) return mmsTold;
    const std::string subject = "QUERY " + library + " " + volume;
    std::string told;
    int code = exchange(subject, told);
    // This is false after a failure as well, so it says something about the volume only if the
    // result is mmsOk.
    isInLibrary = told == subject + " COMPLETE, STATUS=IN_LIBRARY";
    if (!code && !isInLibrary && told != subject + " COMPLETE, STATUS=NOT_IN_LIBRARY") code = isNoAnswer;
    return answerOf("QUERY", code);
}

// Here the request is its own subject, so the expected answer is "BEGIN BATCH COMPLETE".
MmsRc ExtManager::beginBatch() { return order("BEGIN BATCH", "BEGIN BATCH"); }
MmsRc ExtManager::endBatch() { return order("END BATCH", "END BATCH"); }
