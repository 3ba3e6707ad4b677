/*
 * Records which sessions and processes wait for volumes and mount points or use them, and turns
 * this into status texts and log messages. A MediaNote puts an entry into a shared list for as
 * long as it lives, and its constructor and destructor also keep the user's total waiting time.
 * Queries copy the matching entries under the one mutex that guards all tables here, and build
 * their texts after it is released. Volume uses and waiting times outlast the notes, until
 * mediaForget() drops them for a user.
 */
#include "process/media.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "messages/kernel.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"

namespace
{
using User = std::pair<std::uint32_t, std::uint32_t>; // session and 0, or 0 and process
// `now` counts the open waits of one user, sinceNs is when the first of them began, and beforeNs
// sums the finished periods. Overlapping waits count once: from second 0 to 5 and from 3 to 8
// makes 8 seconds, not 10.
struct Waited {
    int now = 0;
    std::uint64_t sinceNs = 0, beforeNs = 0;
};
} // namespace

static PkMutex mutex("waits for media");
static std::list<Media> all GUARDED_BY(mutex);
static std::map<User, Waited> waited GUARDED_BY(mutex);

// The process takes precedence: a thread with session 7 and process 3 becomes {0, 3}.
static User idOf(const ThreadContext& user) { return {user.process ? 0 : user.session, user.process}; }

// The use of a volume is logged once, even when a session uses it again.
using Use = std::pair<std::string, bool>; // volume; whether it is written
// Holds the last user of each volume and direction. The entry stays when the MediaNote ends, which
// is how a repeated use is recognized.
static std::map<Use, User> users GUARDED_BY(mutex);

static void tellUse(const Use& use, const User& user)
{
    const auto& [volume, isOutput] = use;
    const auto [session, process] = user;
    if (process) return outMsgf(isOutput ? PROC_USING_OUTPUT_VOL : PROC_USING_INPUT_VOL, int(process), volume);
    // A thread with neither a process nor a session is not logged.
    if (session) outMsgf(isOutput ? SESS_USING_OUTPUT_VOL : SESS_USING_INPUT_VOL, int(session), volume);
}

static void tellDone(const std::string& volume, const User& user)
{
    const auto [session, process] = user;
    if (process) return outMsgf(PROC_DONE_WITH_VOL, int(process), volume);
    if (session) outMsgf(SESS_DONE_WITH_VOL, int(session), volume);
}

static void noteUse(const Media& what)
{
    const Use use(what.name, what.state == MediaState::outputInUse);
    const User user = idOf(what.user);
    User last;
    {
        const Locked lock(mutex);
        // A new key starts as {0, 0}, for which tellDone() writes nothing. If another user had the
        // volume, its end is logged before the new use, and both messages are written without the
        // lock.
        last = std::exchange(users[use], user);
    }
    if (last == user) return;
    tellDone(use.first, last);
    tellUse(use, user);
}

void mediaForget(const ThreadContext& user)
{
    std::vector<std::string> volumes;
    {
        const Locked lock(mutex);
        // An entry with an open wait must stay, because the destructor of that MediaNote will
        // still count it down.
        if (const auto one = waited.find(idOf(user)); one != waited.end() && !one->second.now) waited.erase(one);
        // The volumes are only collected here; their messages follow once the lock is released. A
        // volume that was both read and written is collected twice.
        std::erase_if(users, [&](const auto& one) {
            if (one.second != idOf(user)) return false;
            volumes.push_back(one.first.first);
            return true;
        });
    }
    for (const std::string& volume : volumes) tellDone(volume, idOf(user));
}

MediaNote::MediaNote(Media what)
{
    // The user is the calling thread, whatever the caller has put into `what`.
    what.user = pkGetThreadContext();
    what.sinceNs = clockMonotonicNs();
    // Must come before the lock below, since noteUse() locks the same mutex.
    if (!what.isWait()) noteUse(what);
    const Locked lock(mutex);
    if (what.isWait())
        if (Waited& one = waited[idOf(what.user)]; one.now++ == 0) one.sinceNs = what.sinceNs;
    // A list iterator stays valid while other entries come and go, so the note can keep it until
    // its destructor.
    entry = all.insert(all.end(), std::move(what));
}

MediaNote::~MediaNote()
{
    const Locked lock(mutex);
    // Only the end of the last open wait closes the period and adds it to the sum.
    if (entry->isWait())
        if (Waited& one = waited[idOf(entry->user)]; --one.now == 0) one.beforeNs += clockMonotonicNs() - one.sinceNs;
    all.erase(entry);
}

void MediaNote::tellHolders(std::vector<ThreadContext> holders)
{
    const Locked lock(mutex);
    entry->holders = std::move(holders);
}

template <typename Is> static std::vector<Media> mediaThat(Is is)
{
    std::vector<Media> found;
    const Locked lock(mutex);
    std::copy_if(all.begin(), all.end(), std::back_inserter(found), is);
    return found;
}

std::vector<Media> mediaOf(const ThreadContext& user)
{
    std::vector<Media> found = mediaThat([id = idOf(user)](const Media& one) { return idOf(one.user) == id; });
    // Entries of equal state keep the order in which they were added.
    std::stable_sort(found.begin(), found.end(), [](const Media& a, const Media& b) { return a.state < b.state; });
    return found;
}

std::vector<Media> mediaWaitersFor(const std::string& volume)
{
    return mediaThat([&](const Media& one) {
        // Waits for a mount are left out, even if they name this volume.
        const bool waits = one.state == MediaState::inputAccessWait || one.state == MediaState::outputAccessWait;
        return waits && one.name == volume;
    });
}

bool mediaIsAwaited(const ThreadContext& user)
{
    const Locked lock(mutex);
    const auto one = waited.find(idOf(user));
    return one != waited.end() && one->second.now;
}

std::uint64_t mediaWaitedMs(const ThreadContext& user)
{
    const Locked lock(mutex);
    const auto found = waited.find(idOf(user));
    if (found == waited.end()) return 0;
    const Waited& one = found->second;
    // A wait that is still open counts up to this moment: 2 s from before and 1.5 s so far give
    // 3500.
    return (one.beforeNs + (one.now ? clockMonotonicNs() - one.sinceNs : 0)) / 1'000'000;
}

static std::string textOf(const Media& what)
{
    const auto seconds = static_cast<std::uint32_t>((clockMonotonicNs() - what.sinceNs) / 1'000'000'000);
    switch (what.state) {
    case MediaState::mountPointWait:
        if (what.other.empty()) return outGetMsgText(PROC_STAT_MP_WAIT, what.name, seconds);
        if (what.other == what.name) return outGetMsgText(PROC_STAT_MP_WAIT_SAME, what.name, seconds);
        return outGetMsgText(PROC_STAT_MP_WAIT_DIFF, what.other, what.name, seconds);
    case MediaState::inputMountWait:
        return outGetMsgText(PROC_STAT_INPUT_MOUNT_WAIT, what.name, seconds);
    case MediaState::outputMountWait:
        if (what.name.empty()) return outGetMsgText(PROC_STAT_SCRATCH_MOUNT_WAIT, seconds);
        return outGetMsgText(PROC_STAT_OUTPUT_MOUNT_WAIT, what.name, seconds);
    case MediaState::inputAccessWait:
        return outGetMsgText(PROC_STAT_INPUT_VOL_WAIT, what.name, seconds);
    case MediaState::outputAccessWait:
        return outGetMsgText(PROC_STAT_OUTPUT_VOL_WAIT, what.name, seconds);
    case MediaState::inputInUse:
        return outGetMsgText(PROC_STAT_INPUT_VOL_CUR, what.name);
    case MediaState::outputInUse:
        return outGetMsgText(PROC_STAT_OUTPUT_VOL_CUR, what.name);
    }
    return {};
}

std::string mediaHoldersText(const Media& what)
{
    // The set merges several threads of one process or session. Processes come first, as their
    // session is 0: "process 3, session 5".
    std::set<User> holders;
    for (const ThreadContext& one : what.holders) holders.insert(idOf(one));
    std::string names;
    for (const auto& [session, process] : holders)
        names += (names.empty() ? "" : ", ") +
                 (process ? "process " + std::to_string(process) : "session " + std::to_string(session));
    return names.empty() ? names : outGetMsgText(PROC_STAT_HELD_BY, names);
}

std::string mediaText(const ThreadContext& user)
{
    std::string text;
    // Works on copies, so an entry may already have ended when its line is built.
    for (const Media& one : mediaOf(user)) {
        text += (text.empty() ? "" : "\n") + textOf(one);
        if (const std::string holders = mediaHoldersText(one); !holders.empty()) text += " " + holders;
    }
    return text;
}
