#include "support/testfolder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <utility>
#include <vector>

namespace
{
class Remover : public testing::EmptyTestEventListener
{
public:
    void OnTestEnd(const testing::TestInfo&) override
    {
        for (const std::string& folder : std::exchange(folders, {})) std::filesystem::remove_all(folder);
    }
    std::vector<std::string> folders{};
};
} // namespace

static Remover& remover()
{
    static Remover* const listening = [] {
        auto* const made = new Remover; // deleted by the list of listeners
        testing::UnitTest::GetInstance()->listeners().Append(made);
        return made;
    }();
    return *listening;
}

TestFolder::TestFolder()
{
    char pattern[] = "/tmp/korb-test-XXXXXX";
    itsPath = mkdtemp(pattern);
}

// A test's folder is deleted after the test, since a server can still write into it.
TestFolder::~TestFolder()
{
    if (testing::UnitTest::GetInstance()->current_test_info())
        remover().folders.push_back(itsPath);
    else
        std::filesystem::remove_all(itsPath);
}
