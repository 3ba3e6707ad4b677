#include "support/testfolder.h"

#include <cstdlib>
#include <filesystem>

TestFolder::TestFolder()
{
    char pattern[] = "/tmp/korb-test-XXXXXX";
    itsPath = mkdtemp(pattern);
}

TestFolder::~TestFolder() { std::filesystem::remove_all(itsPath); }
