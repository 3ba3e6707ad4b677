// Random changes of a folder, with a backup each day: a restore of any day gives the files of that day.
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "client/clientfixture.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"

namespace fs = std::filesystem;

namespace
{
using State = std::map<std::string, std::string>; // by path: the mode, and the contents or what a link leads to

// Links are neither followed nor resolved, so one that leads nowhere is compared like the rest.
// Paths are relative, which makes the states of "docs" and "back" comparable. The mode includes
// the type: a file with mode 0644 that contains "abc" gives "33188 abc", and so differs from a
// folder or link of the same name.
State stateOf(const fs::path& folder)
{
    State state;
    for (const fs::directory_entry& one : fs::recursive_directory_iterator(folder)) {
        std::string text;
        struct stat status = {};
        EXPECT_EQ(lstat(one.path().c_str(), &status), 0);
        if (S_ISLNK(status.st_mode)) text = fs::read_symlink(one.path());
        EXPECT_EQ(S_ISREG(status.st_mode) ? fileReadAll(one.path(), text) : 0, 0);
        state[one.path().lexically_relative(folder)] = std::to_string(status.st_mode) + " " + text;
    }
    return state;
}

class ClientDays : public ClientTest
{
protected:
    std::string anyPath()
    {
        // Names that a shell, a pattern or an option parser could take for something else.
        static constexpr const char* names[] = {"a",    "B",  "c d", "*",  "\303\244", "n\nl",
                                                "\x18", ".h", "-r",  "\\", "a\351"};
        std::vector<std::string> all, folders{"docs"};
        for (const fs::directory_entry& one : fs::recursive_directory_iterator("docs")) {
            all.push_back(one.path());
            if (fs::is_directory(one.symlink_status())) folders.push_back(one.path());
        }
        // Two times in three something that exists is changed, if there is anything. Otherwise a
        // name is put into some folder, and it may be there already.
        if (!all.empty() && random() % 3) return all[random() % all.size()];
        return folders[random() % folders.size()] + "/" + names[random() % std::size(names)];
    }
    // Not a link in the place of a folder: the folder stays until what the link leads to has a backup.
    bool wasFolder(const std::string& path) const
    {
        const auto before = today.find(fs::path(path).lexically_relative("docs"));
        // stoul stops at the space behind the mode: "16877 " gives 16877, which is a folder with
        // 0755. `today` is still the state at the last full backup while the next changes are
        // made.
        return before != today.end() && S_ISDIR(std::stoul(before->second));
    }
    void change()
    {
        const std::string path = anyPath();
        const bool isFolder = fs::is_directory(fs::symlink_status(path));
        // 0 to 2 write a file, 3 makes a folder, 4 makes a link and 5 only deletes. With 6 and 7
        // nothing is removed, so an existing path gets new rights and a missing one stays missing.
        const unsigned what = random() % 8;
        // A folder survives three of four such draws and gets new rights instead; else the tree
        // would hardly grow deep.
        if (what < 6 && !(isFolder && random() % 4)) fs::remove_all(path);
        if (fs::exists(fs::symlink_status(path))) {
            // Setting the rights of a link would reach what it leads to, or fail if that is
            // missing. Both modes leave the owner able to read, as the backup needs.
            if (!fs::is_symlink(path)) fs::permissions(path, static_cast<fs::perms>(random() % 2 ? 0700 : 0755));
        } else if (what < 3) {
            std::ofstream(path) << std::string(random() % 9, static_cast<char>('a' + random() % 26));
        } else if (what == 3) {
            fs::create_directory(path);
        } else if (what == 4 && !wasFolder(path)) {
            fs::create_symlink(random() % 2 ? "nowhere" : "a", path);
        }
    }

    // Declared before `random`, which is initialized from it. The test puts it into the trace of a
    // failure, so that the same changes can be made again.
    const unsigned seed = std::random_device()();
    std::mt19937 random{seed};
    State today;
};
} // namespace

TEST_F(ClientDays, AreRestoredAsTheyWere)
{
    SCOPED_TRACE(seed);
    std::vector<std::pair<std::string, State>> days;
    sh("mkdir docs");
    while (days.size() < 12) {
        // At least five changes, and more while the folder is empty.
        for (int changes = 0; changes < 5 || fs::is_empty("docs"); changes++) change();
        if (random() % 3 == 0 && fs::is_directory(fs::symlink_status("docs/a"))) backUp("docs/a"); // its own place
        // This backup is cut off by the exception; the complete one that follows must make up for
        // whatever it left half done.
        if (random() % 3 == 0) pointDo("client.compared", Killed::now), backUp("docs");
        backUp("docs");
        today = stateOf("docs");
        // The date is taken after the backup and passes the clock on, so it includes this day's
        // versions and none of the next day's.
        days.emplace_back(now(), today);
    }
    for (const auto& [date, state] : days) {
        restore("docs back", date);
        EXPECT_EQ(stateOf("back"), state) << date;
        // Each restore starts without a target, so nothing from another day can hide a missing
        // file or add one.
        fs::remove_all("back");
    }
}
