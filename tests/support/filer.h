// A file server with NDMP in the test's process. Its file systems are folders. It makes real images with file history,
// and restores them.
//
//     TestFiler filer({.drives = {library.drive(0)}});
//     filer.write("/vol1", "a/b", "text");
//     ... DEFINE DATAMOVER NAS1 HLADDRESS=127.0.0.1 LLADDRESS=filer.port USERID=root PASSWORD=filer ...
//     filer.clear("/vol1");                                   // a disk has failed
//     EXPECT_EQ(filer.read("/vol1", "a/b"), "text");          // after a restore
#pragma once

#include <list>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "platform/mutex.h"
#include "platform/socket.h"
#include "support/testfolder.h"

class TestFiler
{
public:
    struct Kind {
        int version = 4;
        bool takesDigest = true; // otherwise passwords in clear text
        bool tellsSizes = true;  // of its file systems
        bool tellsPaths = false; // makes "tar" images: paths in the history, and no differential images
        std::string vendor = "Test";
        std::vector<std::string> drives{}, changers{}; // virtual devices, which it names "rst0", "rst1"... and "mc0"...
    };
    explicit TestFiler(Kind kind);
    TestFiler() : TestFiler(Kind{}) {}
    ~TestFiler();

    int port() const { return listening.port(); }
    static constexpr const char *user = "root", *password = "filer";

    void write(const std::string& fileSystem, const std::string& path, const std::string& text) const;
    void remove(const std::string& fileSystem, const std::string& path) const;
    void clear(const std::string& fileSystem) const;
    // Returns the text of each file by its path. Folders have a "/" behind their paths.
    std::map<std::string, std::string> content(const std::string& fileSystem) const;

    const Kind kind;
    const TestFolder disk;
    // Faults. "backup": each backup fails at its end. "tape": the next transfer to or from a tape fails. "file": each
    // restore reports its first file as lost.
    std::string breaks{};

private:
    void serve();

    Socket listening;
    std::thread server;
    PkMutex mutex{"&filer->mutex"};
    struct Session {
        Socket socket;
        std::thread thread;
    };
    std::list<Session> sessions GUARDED_BY(mutex);
};
