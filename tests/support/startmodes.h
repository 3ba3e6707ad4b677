// Runs start modes with the database of a halted test server.
#pragma once

#include <gtest/gtest.h>

#include "support/server.h"

class StartModes : public testing::Test
{
protected:
    StartModes();
    static void run(const std::string& command); // on the server
    void addNode(const std::string& name) { server.add(NodeRegistration{.name = name, .password = "secret"}); }
    static bool has(const char* node);

    // Runs the start mode in another process. `end`: a point that kills the process; then the result is -1.
    int start(int (*mode)(StartRequest&), const std::vector<std::string>& words, const char* end = nullptr,
              unsigned pass = 1);
    bool says(const std::string& part) const { return told.find(part) != told.npos; }
    std::string inHome(const std::string& name) const { return server.folder / ("home/" + name); }
    void lose(std::initializer_list<const char*> names) const;
    void formatAnew(const std::string& database = "db=65");
    static void spoil(const std::string& file, std::uint64_t at);

    TestServer server{"DEVCONFIG config\nVOLUMEHISTORY history\n"};
    const std::string volumes = server.folder / "volumes";
    std::string told; // output of the last start mode
};
