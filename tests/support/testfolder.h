// An empty folder, which is deleted at the end of the test.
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
