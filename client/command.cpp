// The command line: it backs folders up, restores files and folders, and lists what the server keeps.
#include <getopt.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "client/backup.h"
#include "kernel/product.h"
#include "platform/clock.h"
#include "platform/file.h"

// Turns the words of a command line into one of three jobs on a session: a backup, a restore or a
// list. runCommand takes the options first, then checks the number of words left, and opens the
// session only if they fit. backUpAll and restoreFrom make the paths absolute before they pass a
// command on, and tell makes a report and the exit code from the Outcome. A failure in a job
// arrives as an exception in runCommand, which prints it and returns 1.
static constexpr const char* usage =
    R"(korb-backup SERVER[:PORT] NODE FOLDER...                  backs folders up: sends what has changed since the last time
korb-backup SERVER[:PORT] NODE --restore PATH TO [DATE]   restores a file, or what is in a folder, into the folder TO
korb-backup SERVER[:PORT] NODE --restore PATH TO SET      restores it from a backup set, which has a name like MONTHLY.4711
korb-backup SERVER[:PORT] NODE                            lists all versions of files and all backup sets that the server keeps

A backup leaves out what matches --exclude PATTERN, by its name, such as "*.iso", or its path, such as "/home/*/.cache",
unless you name it as a FOLDER. What the server has of it stays as it is, until it is deleted here.
What is in TO already stays as it is, and what differs is named. With --replace it becomes as it was stored last, also
what --exclude leaves out since. Stop programs before that have files there open, such as databases and logs.
With a DATE, 2026-12-24 or "2026-12-24 18:00", files come back as they were at the end of that day or minute, by the
server's clock, if these versions are still in the list. A backup of that folder can end the oldest ones meanwhile.
As root, restore into a folder to which only root can write: in any other, a user's links could lead your files elsewhere.
SERVER is a name or an address, such as [::1]. The node's password is asked for, unless it stands in KORB_PASSWORD.
With the server's certificate, the file cert.arm of its folder, named in KORB_CERTIFICATE, the connection is enciphered;
PORT is the server's SSLTCPPORT then. Without it files travel in clear text.

If TO is new, it gets the rights of the restored folder, too. Owners come back by their numbers, if root restores. Disks
and shares that are mounted in FOLDER are left out, and named until you back them up by themselves; so are the folders of
a Korb server. Hard links come back as files of their own, and sparse files full. Devices and sockets are not kept.
The exit code is 0 when all is well, 2 when some files are not, which are named, and else 1.
)";

static void list(ClientSession& session)
{
    std::printf("%-19s  %-19s  %13s  %s\n", "FROM", "UNTIL", "BYTES", "PATH");
    for (const Folder& folder : keptFolders(session))
        keptVersions(session, folder, folder.name, {.all = true}, [&](const Version& version) {
            // The path of the root folder is a slash already, so it gets no second one.
            std::printf("%s  %s  %13llu  %s%s\n", textOf(version.stored).c_str(), textOf(version.until).c_str(),
                        static_cast<unsigned long long>(Attributes::of(version.attributes).size), version.path.c_str(),
                        version.isFolder && version.path != "/" ? "/" : "");
            // A failed write only sets a flag on stdout, so the flag is looked at after each
            // version. The exception ends the query early, as the rest would be fetched for
            // nothing.
            if (std::ferror(stdout)) throw Failure("Nobody reads the list any more.");
        });
    for (const BackupSet& set : keptSets(session))
        std::printf("%s  backup set %s of %s%s\n", textOf(set.made).c_str(), set.name.c_str(), set.folders.c_str(),
                    set.type == 24 ? ": only what has changed since the set before it" : "");
}

// With /srv as the current folder, "docs" and "docs/" both become /srv/docs/ once normalized, and
// the parent path of that is /srv/docs. This works on the text alone: links stay as they are, and
// ".." takes away the word before it.
static std::string absolute(const std::string& path)
{
    // An empty word would otherwise become "/." below, and so mean the root folder.
    if (path.empty()) throw Failure("An empty word names no folder.");
    return std::filesystem::absolute(path + "/.").lexically_normal().parent_path();
}

static Outcome backUpAll(ClientSession& session, BackupCommand command)
{
    std::vector<std::string> links;
    for (std::string& folder : command.folders) { // what a link leads to is stored by its own name, and then the link
        const std::filesystem::path given = absolute(folder);
        folder = fileResolve(given);
        // Only the folder above is resolved here, so the link keeps its own name. If /data/now
        // leads to /srv/v2, the folder becomes /srv/v2 and the link is noted as /data/now.
        links.push_back(std::filesystem::path(fileResolve(given.parent_path())) / given.filename());
        // Equal paths mean that the last word is no link itself, even if one above it is.
        if (links.back() == folder) links.pop_back();
        // Files are found under the resolved name, so a pattern for the given one must follow it:
        // /data/now/tmp becomes /srv/v2/tmp. The slash in the test keeps /data/now2 out of this.
        for (std::string& pattern : command.excluded)
            if (pattern.starts_with(given.string() + "/")) pattern.replace(0, given.string().size(), folder);
    }
    std::ranges::sort(command.folders); // the outer ones are the places of the inner ones
    // The links come in after the sort, so they stay behind all real folders.
    command.folders.insert(command.folders.end(), links.begin(), links.end());
    return backUp(session, command);
}

static Outcome restoreFrom(ClientSession& session, const std::vector<std::string>& words, bool replaces)
{
    // Needs two or three words, which runCommand has checked. The last word is put into `set` in
    // any case, but it counts only if `at` is empty. With two words `at` is noDate, so the
    // folder's name there does no harm.
    RestoreCommand command{absolute(words[0]), absolute(words[1]), noDate, words.back(), replaces};
    if (words.size() == 2 && dateOf(words[1])) // the word before it was forgotten
        throw Failure("Into which folder? " + words[1] + " is a date; ./" + words[1] + " would be a folder.");
    // A third word like 2026-12-24 sets the time; one like MONTHLY.4711 leaves `at` empty, and
    // `set` holds it already.
    if (words.size() > 2) command.at = dateOf(words[2]); // none: it is a backup set
    return restore(session, command);
}

static int tell(const Outcome& outcome, bool isRestored, double seconds)
{
    const double megabytes = static_cast<double>(outcome.bytes) / 1e6;
    std::string state;
    // The first 16 characters end with the minute, as in "2026-12-24 18:00".
    if (!outcome.lastBackup.isNone()) state = ", from backups until " + textOf(outcome.lastBackup).substr(0, 16);
    if (!state.empty() && !outcome.files) state += "; what was deleted or changed earlier comes back with a DATE";
    std::printf("%s %zu files with %.1f MB in %.2f s: %.0f files/s, %.0f MB/s%s\n",
                isRestored ? "Restored" : "Backed up", outcome.files, megabytes, seconds,
                static_cast<double>(outcome.files) / seconds, megabytes / seconds, state.c_str());
    if (!outcome.troubles) return 0;
    std::fprintf(stderr, "Not %s as they are, and named above: %zu\n", isRestored ? "restored" : "stored",
                 outcome.troubles);
    return 2;
}

int runCommand(int argc, char** argv)
{
    // The letters only tell the long options apart in the loop below. Of the short forms just -h
    // is accepted, as the "h" there says.
    static constexpr option options[] = {{"restore", no_argument, nullptr, 'r'},
                                         {"replace", no_argument, nullptr, 'p'},
                                         {"exclude", required_argument, nullptr, 'x'},
                                         {"help", no_argument, nullptr, 'h'},
                                         {}};
    bool restores = false, replaces = false, wantsHelp = false, isWrong = false;
    std::vector<std::string> excluded;
    for (int found; (found = getopt_long(argc, argv, "h", options, nullptr)) != -1;) {
        restores |= found == 'r';
        replaces |= found == 'p';
        wantsHelp |= found == 'h';
        isWrong |= found == '?';
        // Trailing slashes are cut off: "cache//" keeps its first 5 characters. If there are only
        // slashes, npos + 1 is 0 and the pattern becomes empty. optarg is read only here, because
        // the other options have no argument.
        if (found == 'x') excluded.emplace_back(optarg, std::string_view(optarg).find_last_not_of('/') + 1);
    }
    std::vector<std::string> words(argv + optind, argv + argc);
    // A restore has SERVER, NODE, PATH and TO, and maybe a fifth word. Two words without --restore
    // ask for the list.
    isWrong |= words.size() < 2 || (restores && (words.size() < 4 || words.size() > 5 || !excluded.empty())) ||
               (replaces && !restores);
    // Help wins over mistakes: it goes to stdout with exit code 0, even if words are missing.
    if (wantsHelp || isWrong) {
        std::fprintf(wantsHelp ? stdout : stderr, "korb-backup %d.%d.%d\n\n%s", product.version, product.release,
                     product.level, usage);
        return wantsHelp ? 0 : 1;
    }
    try {
        ClientSession session(words[0], words[1]);
        words.erase(words.begin(), words.begin() + 2);
        if (words.empty()) return session.run([&] { list(session); }), 0;
        // The time starts after the session has been constructed, so that part does not lower the
        // rates in the report.
        const std::uint64_t start = clockMonotonicNs();
        const Outcome outcome =
            restores ? restoreFrom(session, words, replaces) : backUpAll(session, {words, excluded});
        return tell(outcome, restores, static_cast<double>(clockMonotonicNs() - start) / 1e9);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
