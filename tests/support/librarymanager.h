// A server that shares its library of virtual cartridges with the test's server and others:
//
//     TestServer server;
//     TestLibraryManager manager(server.port, {"BRANCH"});      // it calls `server` BRANCH
//     manager.run("query libvolume")
#pragma once

#include <memory>

#include "support/adminclient.h"
#include "support/program.h"
#include "support/virtuallibrary.h"

class TestLibraryManager
{
public:
    // The library has two drives and scratch cartridges: VOL000, VOL001... The password of each server is its name.
    TestLibraryManager(int port, const std::vector<std::string>& others, int volumes = 3);

    AdminReply run(const std::string& command);
    std::string owners();                                 // "VOL000=BRANCH VOL001=MANAGER "
    std::string driveOf(const std::string& volume) const; // "drive0"; empty: it is in no drive
    void stop();
    void start() { program.start(); }

    const TestLibrary library{{.slots = 5, .ports = 1, .drives = {"LTO5", "LTO5"}}};
    TestProgram program;

private:
    std::unique_ptr<AdminClient> joe{};
};
