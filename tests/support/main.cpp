// All tests run in a process that has the texts of the messages and a thread table, like the server's own.
#include "buildfolder.h"
#include "kernel/pkthread.h"
#include "output/repository.h"
#include "support/agent.h"

// The thread sanitizer does not see the lock that the C library takes when it reads the time zone.
extern "C" const char* __tsan_default_suppressions();
const char* __tsan_default_suppressions() { return "race:tzset_internal\n"; }

int main(int count, char** words)
{
    testing::InitGoogleTest(&count, words);
    if (const std::string fault = outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"); !fault.empty()) {
        std::fprintf(stderr, "%s\n", fault.c_str());
        return 1;
    }
    pkInitThreads();
    if (TestAgent::isServer(count, words)) return TestAgent::serve(words);
    return RUN_ALL_TESTS();
}
