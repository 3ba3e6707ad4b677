// korb-backup, the small client: it backs folders up, restores files and folders, and lists what the server keeps.
#include <getopt.h>
#include <nss.h>
#include <openssl/crypto.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <optional>

#include "client/backup.h"
#include "kernel/pkthread.h"
#include "platform/clock.h"

static constexpr const char* usage =
    R"(korb-backup SERVER[:PORT] NODE FOLDER...                  backs folders up: sends what has changed since the last time
korb-backup SERVER[:PORT] NODE --restore PATH TO [DATE]   restores a file, or what is in a folder, into the folder TO
korb-backup SERVER[:PORT] NODE --restore PATH TO SET      restores it from a backup set, which has a name like MONTHLY.4711
korb-backup SERVER[:PORT] NODE                            lists all versions of files and all backup sets that the server keeps

With a DATE, 2026-12-24 or "2026-12-24 18:00", files come back as they were at the end of that day or minute, by the
server's clock. A file of which the server no longer keeps that version is left out; the list shows what there is. While
you restore the oldest state that is kept, let no backup of that folder run: it can end these versions.
As root, restore into a folder to which only root can write: in any other, a user's links could lead your files elsewhere.
SERVER is a name or an address; [::1] is one of IPv6.
The password of the node is asked for, unless it stands in KORB_PASSWORD.
With the server's certificate, the file cert.arm of its folder, named in KORB_CERTIFICATE, the connection is enciphered;
PORT is the server's SSLTCPPORT then. Without it files travel in clear text.

If TO is new, or the restored folder itself, it gets the rights of that one, too. Disks that are mounted in FOLDER are
left out, and named until you back them up by themselves; so are the folders of a Korb server. Hard links come back as
files of their own, and sparse files full. Devices and sockets are not kept.
The exit code is 0 when all is well, 2 when some files are not, which are named, and else 1.
)";

static std::string passwordOf(const std::string& node)
{
    if (const char* const given = std::getenv("KORB_PASSWORD")) return given;
    const char* const typed = getpass(("Password of node " + node + ": ").c_str());
    if (!typed || !*typed) throw Failure("No password was given.");
    return typed;
}

static std::optional<Date> dateOf(const std::string& text)
{
    std::tm time{};
    time.tm_hour = 23;
    time.tm_min = time.tm_sec = 59;
    const char* rest = strptime(text.c_str(), "%Y-%m-%d", &time);
    if (rest && *rest) {
        time.tm_sec = 59;
        const char* const minutes = strptime(rest, " %H:%M", &time);
        rest = minutes && *minutes ? strptime(minutes, ":%S", &time) : minutes;
    }
    if (!rest || *rest) return {};
    const auto part = [](int value) { return static_cast<std::uint8_t>(value); };
    return Date{part(time.tm_year), part(time.tm_mon + 1), part(time.tm_mday),
                part(time.tm_hour), part(time.tm_min),     part(time.tm_sec)};
}

static void list(ClientSession& session)
{
    std::printf("%-19s  %-19s  %13s  %s\n", "FROM", "UNTIL", "BYTES", "PATH");
    for (const Folder& folder : keptFolders(session))
        keptVersions(session, folder, {.all = true}, [&](const Version& version) {
            std::printf("%s  %s  %13llu  %s%s%s\n", textOf(version.stored).c_str(), textOf(version.until).c_str(),
                        static_cast<unsigned long long>(Attributes::of(version.attributes).size), folder.root().c_str(),
                        version.name.c_str(), version.isFolder && version.name != "/" ? "/" : "");
            if (std::ferror(stdout)) throw Failure("Nobody reads the list any more.");
        });
    for (const BackupSet& set : keptSets(session))
        std::printf("%s  backup set %s of %s%s\n", textOf(set.made).c_str(), set.name.c_str(), set.folders.c_str(),
                    set.type == 24 ? ": only what has changed since the set before it" : "");
}

static std::string absolute(const std::string& path)
{
    if (path.empty()) throw Failure("An empty word names no folder.");
    return std::filesystem::absolute(path + "/.").lexically_normal().parent_path();
}

static int work(const std::vector<std::string>& words, const std::string& password)
{
    const std::size_t colon = words[0].find(':', words[0].rfind(']') + 1);
    const std::string port = colon == std::string::npos ? "1500" : words[0].substr(colon + 1);
    std::string host = words[0].substr(0, colon);
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2); // an IPv6 address
    const std::string path = words.size() > 2 ? absolute(words[2]) : "";
    const bool restores = words.size() > 3;
    struct stat status { // before the session, for which the client may have to wait
    };
    if (words.size() == 3 && stat((path + "/.").c_str(), &status) != 0)
        throw Failure(path + ": " + std::strerror(errno) + ".");
    const std::optional<Date> at = words.size() > 4 ? dateOf(words[4]) : noDate; // none: it is a backup set
    const char* const certificate = std::getenv("KORB_CERTIFICATE");
    std::optional<ClientSession> session;
    int triesLeft = 0; // once a server has answered, the client waits an hour for it
    const auto open = [&] {
        for (;; pkDelayThread(30'000)) {
            try {
                session.emplace(host, port, certificate ? certificate : "");
                triesLeft = 120;
                return session->signOn(words[1], password);
            } catch (const Disconnected& error) {
                if (triesLeft-- <= 0) throw;
                std::printf("%s The next try is in half a minute.\n", error.what());
            }
        }
    };
    open();
    const std::uint64_t start = clockMonotonicNs();
    Outcome outcome;
    if (words.size() == 2)
        list(*session);
    else
        outcome = restores ? restore(*session, path, absolute(words[3]), at, words.back())
                           : backUp(*session, path, status.st_dev, open);
    session->send(VB_SignOff);
    session->flush();
    if (words.size() == 2) return 0;
    const double seconds = static_cast<double>(clockMonotonicNs() - start) / 1e9,
                 megabytes = static_cast<double>(outcome.bytes) / 1e6;
    std::printf("%s %zu files with %.1f MB in %.2f s: %.0f files/s, %.0f MB/s\n", restores ? "Restored" : "Backed up",
                outcome.files, megabytes, seconds, static_cast<double>(outcome.files) / seconds, megabytes / seconds);
    if (!outcome.troubles) return 0;
    std::fprintf(stderr, "Not %s as they are, and named above: %zu\n", restores ? "restored" : "stored",
                 outcome.troubles);
    return 2;
}

static int backUpAll(const std::vector<std::string>& words, const std::string& password) // even if one fails
{
    int worst = 0;
    for (std::size_t i = 2; i < words.size(); i++) {
        int code = 1;
        try {
            code = work({words[0], words[1], words[i]}, password);
        } catch (const std::exception& error) {
            std::fprintf(stderr, "%s\n", error.what());
        }
        if (worst != 1 && code) worst = code;
    }
    return worst;
}

int main(int argc, char** argv)
{
    static constexpr option options[] = {
        {"restore", no_argument, nullptr, 'r'}, {"help", no_argument, nullptr, 'h'}, {}};
    bool restores = false, wantsHelp = false, isWrong = false;
    for (int found; (found = getopt_long(argc, argv, "h", options, nullptr)) != -1;) {
        restores |= found == 'r';
        wantsHelp |= found == 'h';
        isWrong |= found == '?';
    }
    const std::vector<std::string> words(argv + optind, argv + argc);
    isWrong |= words.size() < 2 || (restores && (words.size() < 4 || words.size() > 5));
    if (wantsHelp || isWrong) {
        std::fputs(usage, wantsHelp ? stdout : stderr);
        return wantsHelp ? 0 : 1;
    }
    // Modules of the machine, to find hosts or for OpenSSL, may belong to another C library. They would end this static
    // program, so it loads none.
    __nss_configure_lookup("hosts", "files dns");
    OPENSSL_init_crypto(OPENSSL_INIT_NO_LOAD_CONFIG, nullptr);
    pkInitThreads();
    try {
        const std::string password = passwordOf(words[1]);
        return restores || words.size() == 2 ? work(words, password) : backUpAll(words, password);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
