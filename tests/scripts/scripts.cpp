// Each script in this folder is a test.
#include "support/scripts.h"

// The last slash of this source's path is kept, so that a script's name can be appended directly
// to find it.
static const std::string folder = std::string(__FILE__).substr(0, std::string(__FILE__).rfind('/') + 1);

class Scripts : public testing::TestWithParam<std::string>
{
};

TEST_P(Scripts, Run) { runScript(folder + GetParam() + ".korb"); }

INSTANTIATE_TEST_SUITE_P(All, Scripts, testing::ValuesIn(listScripts(folder)),
                         [](const auto& script) { return script.param; });
