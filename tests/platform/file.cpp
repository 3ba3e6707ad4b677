/*
 * Exercises files on a real folder: replacing them whole, ownership of private files, short
 * transfers, full disks, syncs and power failures. Most tests inject faults by file name or
 * journal unsynced changes, then compare what is left on disk with what had been promised. The
 * power failure tests follow a fixed order: start the journal, change files, stop the process or
 * cut the power, then roll back what was not synced.
 */
#include "platform/file.h"

#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <map>
#include <random>

#include "platform/filefaults.h"
#include "platform/filesystem.h"
#include "support/testfolder.h"

// The result only points into `text`. A temporary string is fine as an argument, since it lives
// until the call has returned, but the span must not be kept longer.
static std::span<const std::byte> bytesOf(std::string_view text) { return std::as_bytes(std::span(text)); }

static std::string contentOf(const std::string& path)
{
    std::string content;
    EXPECT_EQ(fileReadAll(path, content), 0) << path;
    return content;
}

struct Files : testing::Test {
    // Runs before the folder is removed and also after a failed ASSERT, so no fault leaks into the
    // clean-up or the next test.
    ~Files() override { filesForgetFaults(); }
    const TestFolder folder;
    const std::string path = folder / "file";
};

TEST_F(Files, areReplacedWholeWithTheirPermissions)
{
    ASSERT_EQ(fileReplace(path, "secret"), 0);
    ASSERT_EQ(symlink(path.c_str(), (folder / "link").c_str()), 0);
    // The write breaks off after "new", and the old content must survive that.
    fileFail({.operation = FileOperation::write, .name = path, .error = EIO, .bytesBefore = 3});
    EXPECT_EQ(fileReplace(path, "newest"), EIO);
    EXPECT_EQ(contentOf(path), "secret");
    // Replacing through the link must change the file it points to. Otherwise `path` would still
    // hold "secret".
    EXPECT_EQ(fileReplace(folder / "link", "newest"), 0);
    EXPECT_EQ(contentOf(path), "newest");
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    // Only the first name has the form of an unfinished file of `path`: its name, a number and
    // "new". The others must still be there to be removed below.
    for (const char* const left : {"file.123.new", "file.new", "file.x.new", "files.123.new"})
        ASSERT_EQ(fileReplace(folder / left, ""), 0);
    fileRemoveUnfinished(path);
    for (const char* const others : {"file.new", "file.x.new", "files.123.new"})
        EXPECT_EQ(fileRemove(folder / others), 0) << others;
    EXPECT_EQ(fileReplace("/dev/null", "text"), 0);
    EXPECT_EQ(fileErrorText(fileReplace("/dev/full", "text")), fileErrorText(ENOSPC)) << "the device, not a new file";
    std::vector<std::string> names;
    EXPECT_EQ(folderList(folder.path(), names), 0);
    EXPECT_EQ(names, (std::vector<std::string>{"file", "link"})) << "nothing is left behind";
    EXPECT_GT(contentOf("/proc/self/maps").size(), 100u) << "a file that does not tell its size";
}

TEST_F(Files, withSecretsAreNotThoseOfWhoMadeThemFirst)
{
    if (geteuid() != 0) GTEST_SKIP() << "only the system's administrator can make files of others";
    constexpr uid_t other = 65534;
    struct stat status;
    ASSERT_EQ(fileReplace(path, ""), 0);
    ASSERT_EQ(chown(path.c_str(), other, other), 0);
    // The file belongs to another account while the folder does not, so a secret must not be
    // written into it.
    EXPECT_EQ(File().open(path, fileWrite | fileCreate | filePrivate), EPERM);
    EXPECT_EQ(fileReplace(path, "list"), 0);
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, other) << "what is no secret stays his";
    ASSERT_EQ(chmod(path.c_str(), 0644), 0);
    EXPECT_TRUE(fileIsOpenToOthers(path));
    // A private replacement keeps neither the owner nor the mode 0644 of the old file.
    EXPECT_EQ(fileReplace(path, "secret", filePrivate), 0);
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, 0u);
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    // Now the folder has the same owner as the file. The same two calls are allowed, and the owner
    // is kept.
    for (const std::string& one : {folder.path(), path}) ASSERT_EQ(chown(one.c_str(), other, other), 0);
    EXPECT_EQ(File().open(path, fileWrite | fileCreate | filePrivate), 0);
    EXPECT_EQ(fileReplace(path, "secret", filePrivate), 0);
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, other) << "who has the folder may be the server's own user";
}

TEST_F(Files, withSecretsAreNoPipes)
{
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    // A plain open for writing would block until somebody reads, and the test would hang here.
    EXPECT_EQ(File().open(path, fileWrite | fileCreate | filePrivate), ENXIO) << "nobody is waited for";
    File reader;
    // Opening both ends at once does not wait for a partner. With a reader present the next open
    // can succeed, so the refusal has to come from the kind of file.
    ASSERT_EQ(reader.open(path, fileRead | fileWrite), 0);
    EXPECT_EQ(File().open(path, fileWrite | fileCreate | filePrivate), EPERM);
    EXPECT_EQ(fileReplace(path, "secret", filePrivate), EPERM);
}

TEST_F(Files, getTheirNamesWhenTheyAreWhole)
{
    // In the first round the name is free, in the second the file of the first round has it.
    for (const int expected : {0, EEXIST}) {
        File file;
        ASSERT_EQ(file.open(path, fileWrite | fileCreate | fileExclusive | fileUnnamed), 0);
        ASSERT_EQ(file.write(bytesOf(expected ? "second" : "first")), 0);
        EXPECT_EQ(fileExists(path), expected != 0);
        // The sync gives the file its name. A file that comes second gets EEXIST and must not
        // replace the first.
        EXPECT_EQ(file.sync(), expected);
        EXPECT_EQ(file.hasName(), expected == 0);
    }
    EXPECT_EQ(contentOf(path), "first");
}

TEST_F(Files, moveManyBuffersWholeThroughShortCalls)
{
    File file;
    ASSERT_EQ(file.open(path, fileRead | fileWrite | fileCreate), 0);
    std::string text(3000, ' ');
    for (std::size_t i = 0; i < text.size(); i++) text[i] = static_cast<char>('a' + i % 23);
    std::vector<std::span<const std::byte>> pieces; // more than one call can write
    // Makes 1500 pieces of two bytes, each followed by an empty one, which must neither stop the
    // transfer nor count as its end.
    for (std::size_t i = 0; i < 3000; i += 2) pieces.push_back(bytesOf(text).subspan(i, 2)), pieces.emplace_back();
    // With error 0 a fault cuts a call short instead of failing it. One byte ends in the middle of
    // a two-byte piece, so the next call has to resume inside it.
    for (const FileOperation operation : {FileOperation::write, FileOperation::read})
        for (const std::size_t bytes : {1u, 2u, 777u})
            fileFail({.operation = operation, .name = path, .error = 0, .bytesBefore = bytes});
    ASSERT_EQ(file.writeAt(5, pieces), 0);

    // Together the buffers have room for 5001 bytes, more than the file holds. Reaching its end is
    // no error: 1001 bytes fill the first buffer and 1999 go into the second.
    std::string begin(1001, ' '), end(4000, ' ');
    const std::span<std::byte> buffers[] = {std::as_writable_bytes(std::span(begin)),
                                            std::as_writable_bytes(std::span(end))};
    std::size_t got = 0;
    ASSERT_EQ(file.readAt(5, buffers, got), 0);
    EXPECT_EQ(got, 3000u) << "the file ends there";
    EXPECT_EQ(begin + end.substr(0, got - begin.size()), text);
}

TEST_F(Files, whichAreRemovedInPiecesStayWholeForAllWhoHaveThem)
{
    static constexpr std::uint64_t size = 40 << 20, end = size - 4;
    std::byte read[4];
    std::size_t got = 0;
    for (const bool isOpen : {true, false}) { // either the file is still open, or it has another name
        File file;
        ASSERT_EQ(file.open(path, fileRead | fileWrite | fileCreate), 0);
        // Writing just the last four bytes gives the file its full 40 MiB without filling them.
        // Any shortening of the file would lose these bytes first.
        ASSERT_EQ(file.writeAt(end, bytesOf("tail")), 0);
        const std::string other = folder / "other";
        if (!isOpen) {
            ASSERT_EQ(link(path.c_str(), other.c_str()), 0);
            // Closes the file, so that the second name alone must protect the content.
            file = {};
        }
        EXPECT_EQ(fileRemoveInPieces(path), 0);
        EXPECT_FALSE(fileExists(path));
        if (!isOpen) {
            ASSERT_EQ(file.open(other, fileRead), 0);
        }
        EXPECT_EQ(file.readAt(end, read, got), 0);
        EXPECT_EQ(got, sizeof read);
    }
    EXPECT_EQ(fileRemoveInPieces(path), ENOENT);
}

TEST_F(Files, tellWhenTheDiskIsFull)
{
    File file;
    ASSERT_EQ(file.open(path, fileWrite | fileCreate), 0);
    filesSetSpace(10'000);
    // The refused request must not use up space, or the 8'000 bytes below would not fit.
    EXPECT_EQ(file.allocate(20'000), ENOSPC);
    EXPECT_EQ(file.allocate(8'000), 0);
    EXPECT_EQ(file.write(bytesOf(std::string(8'000, 'x'))), 0) << "into the space that it has";
    // The 8'000 bytes went into allocated space, so 2'000 of the 10'000 are left, too few for this
    // write. After it nothing is free.
    EXPECT_EQ(file.write(bytesOf(std::string(3'000, 'x'))), ENOSPC);
    std::uint64_t bytes = 0;
    EXPECT_EQ(folderFreeBytes(folder.path(), bytes), 0);
    EXPECT_EQ(bytes, 0u);
}

TEST_F(Files, neverTrustASyncAfterAFailedOne)
{
    File file;
    ASSERT_EQ(file.open(path, fileWrite | fileCreate), 0);
    fileFail({.operation = FileOperation::sync, .name = path, .error = EIO});
    EXPECT_EQ(file.sync(), EIO);
    // One fault was set, so this second error comes from the file's own memory of the first.
    // Closing and opening again clears it.
    EXPECT_EQ(file.sync(), EIO);
    EXPECT_EQ(file.close(), 0);
    ASSERT_EQ(file.open(path, fileWrite), 0);
    EXPECT_EQ(file.sync(), 0);
    fileFail({.operation = FileOperation::sync, .name = path, .error = EIO});
    // The fault may strike during this call already. The following sync must report it all the
    // same.
    file.beginSync(1);
    EXPECT_EQ(file.sync(), EIO) << "the system tells each error once";
}

// Makes random changes to three files. After a power failure they must match what was last synced.
class PowerFailure
{
public:
    // Keeps a reference, so the folder must outlive this object.
    PowerFailure(const TestFolder& folder, unsigned seed) : folder(folder), random(seed) {}

    void work(int steps)
    {
        for (int i = 0; i < steps; i++) step(folder / std::string(1, static_cast<char>('a' + random() % 3)));
    }
    void compare() const
    {
        for (const char* name : {"a", "b", "c"}) {
            // A file that was created but never synced has no entry and must be gone.
            const auto synced = lasting.find(folder / name);
            ASSERT_EQ(fileExists(folder / name), synced != lasting.end()) << name;
            if (synced == lasting.end()) continue;
            ASSERT_EQ(contentOf(folder / name), synced->second) << name;
        }
    }

private:
    // Makes one random change out of 16 kinds: 0 empties the file and then writes, 1 resizes, 2 to
    // 11 write, 12 to 14 sync, and 15 renames. Each step opens with fileCreate, so even a step
    // that changes nothing else may create a file.
    void step(const std::string& path)
    {
        const unsigned kind = random() % 16;
        File file;
        ASSERT_EQ(file.open(path, fileRead | fileWrite | fileCreate | (kind == 0 ? fileTruncate : 0u)), 0);
        const std::uint64_t offset = random() % 9000;
        if (kind == 1) {
            ASSERT_EQ(file.resize(offset), 0);
        } else if (kind < 12) {
            ASSERT_EQ(
                file.writeAt(offset, bytesOf(std::string(random() % 5000, static_cast<char>('a' + random() % 26)))), 0);
        } else if (kind < 15) {
            ASSERT_EQ(file.sync(), 0);
            // A sync covers all changes so far, so the whole current content becomes the expected
            // one.
            lasting[path] = contentOf(path);
        } else if (lasting.contains(path)) {
            // Renames only a file that was synced before, and syncs it again first. The model then
            // counts the new name as lasting at once.
            ASSERT_EQ(file.sync(), 0);
            const std::string other = folder / "a";
            ASSERT_EQ(fileRename(path, other), 0);
            const std::string content = contentOf(other);
            // Erase first, then insert: if `path` is "a" itself, the other order would delete the
            // new entry.
            lasting.erase(path);
            lasting[other] = content;
        }
    }
    const TestFolder& folder;
    std::mt19937 random;
    std::map<std::string, std::string> lasting;
};

TEST_F(Files, loseInAPowerFailureWhatWasNotSynced)
{
    const unsigned seed = std::random_device()();
    // Shows the seed with a failure, so that the same run can be repeated.
    SCOPED_TRACE(seed);
    PowerFailure failure(folder, seed);
    for (int round = 0; round < 20; round++) {
        filesKeepUnsynced(folder / "journal");
        failure.work(100);
        filesCutPower();
        File file; // this process continues after the failure
        // Changes after the cut, synced or not, must leave no trace in the comparison.
        ASSERT_EQ(file.open(folder / "a", fileWrite | fileCreate | fileTruncate), 0);
        ASSERT_EQ(file.sync(), 0);
        ASSERT_EQ(fileRemove(folder / "b"), 0);
        filesLoseUnsynced(folder / "journal");
        // An ASSERT inside compare leaves just that function. This one ends the test as well.
        ASSERT_NO_FATAL_FAILURE(failure.compare());
    }
}

TEST_F(Files, loseUnsyncedPagesOfAKilledProcess)
{
    // Ten pages of old content, one synced page and ten fresh ones. The fresh pages start at the
    // second page, so the file grows to eleven.
    const std::string old(40'960, 'o'), synced(4'096, 's'), fresh(40'960, 'f');
    for (const unsigned seed : {0u, 1u}) {
        ASSERT_EQ(fileReplace(path, old), 0);
        const pid_t child = fork();
        if (child == 0) {
            File file;
            filesKeepUnsynced(folder / "journal");
            if (file.open(path, fileWrite) || file.writeAt(0, bytesOf(synced)) || file.sync()) _exit(1);
            if (file.writeAt(4'096, bytesOf(fresh))) _exit(1);
            // Dies without any clean-up, leaving the journal as it is. The parent tells this from
            // an _exit(1) by the signal.
            kill(getpid(), SIGKILL);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        ASSERT_TRUE(WIFSIGNALED(status));
        // Killing a process does not lose what the system has already taken over, so everything is
        // still readable until the rollback.
        EXPECT_EQ(contentOf(path), synced + fresh);
        filesLoseUnsynced(folder / "journal", seed);
        const std::string left = contentOf(path);
        // The growth by one page was not synced, so the old size returns with either seed.
        EXPECT_EQ(left.size(), old.size());
        EXPECT_EQ(left.substr(0, 4'096), synced);
        EXPECT_NE(left.find('o'), left.npos);
        EXPECT_EQ(left.find('f') != left.npos, seed != 0) << "with a seed some pages have been written already";
    }
}
