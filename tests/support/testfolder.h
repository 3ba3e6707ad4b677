// An empty folder. It goes when the test has ended, with all that the test has started.
#pragma once

#include <string>

class TestFolder
{
public:
    TestFolder();
    ~TestFolder();
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    std::string operator/(const std::string& name) const { return itsPath + "/" + name; }
    const std::string& path() const { return itsPath; }

private:
    std::string itsPath;
};
