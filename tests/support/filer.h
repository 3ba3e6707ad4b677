// A file server that speaks NDMP, in the test's process. Its file systems are folders; what it makes of them are real
// images, with file history, and it restores them.
//
//     TestFiler filer({.drives = {library.drive(0)}});
//     filer.write("/vol1", "a/b", "text");
//     ... DEFINE DATAMOVER NAS1 HLADDRESS=127.0.0.1 LLADDRESS=filer.port USERID=root PASSWORD=filer ...
//     filer.clear("/vol1");                                   // a disk has failed
//     EXPECT_EQ(filer.read("/vol1", "a/b"), "text");          // after a restore
#pragma once

#include <list>
#include <map>
#include <memory>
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
        bool takesDigest = true; // else passwords as they are
        bool tellsSizes = true;  // of its file systems
        bool tellsPaths = false; // it makes "tar" images: their history has paths, and there are no differential ones
        std::string vendor = "Test";
        std::vector<std::string> drives{}, changers{}; // virtual ones; it calls them "rst0", "rst1"..., "mc0"...
    };
    explicit TestFiler(Kind kind);
    TestFiler() : TestFiler(Kind{}) {}
    ~TestFiler();

    int port() const { return listening.port(); }
    static constexpr const char *user = "root", *password = "filer";

    void write(const std::string& fileSystem, const std::string& path, const std::string& text) const;
    void remove(const std::string& fileSystem, const std::string& path) const;
    void clear(const std::string& fileSystem) const;
    // All files by their paths, as they are now; folders end in "/".
    std::map<std::string, std::string> content(const std::string& fileSystem) const;

    // For the sessions.
    const Kind kind;
    const TestFolder disk;
    // "backup": each ends in an error after some data. "tape": the next one cannot be written or read. "file": it
    // says of each restore that the first file is lost.
    std::string breaks{};

private:
    void serve();

    Socket listening;
    std::thread server;
    pkMutex mutex{"&filer->mutex"};
    struct Session {
        Socket socket;
        std::thread thread;
    };
    std::list<Session> sessions GUARDED_BY(mutex);
};
