// Start modes for the database of a test server, which is halted meanwhile. It has a device class FILES.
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

    // In a process of its own, which can end at a point as if the power had failed: then the answer is -1.
    int start(int (*mode)(StartRequest&), const std::vector<std::string>& words, const char* end = nullptr,
              unsigned pass = 1);
    bool says(const std::string& part) const { return told.find(part) != told.npos; }
    std::string inHome(const std::string& name) const { return server.folder / ("home/" + name); }
    void lose(std::initializer_list<const char*> names) const;
    void formatAnew(const std::string& database = "db=65"); // in place of the one that is there
    static void spoil(const std::string& file, std::uint64_t at);

    TestServer server{"DEVCONFIG config\nVOLUMEHISTORY history\n"};
    const std::string volumes = server.folder / "volumes";
    std::string told; // by the last start mode
};
