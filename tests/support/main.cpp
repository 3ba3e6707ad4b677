// All tests run in a process that has the texts of the messages and a thread table, like the server's own.
#include "buildfolder.h"
#include "kernel/pkthread.h"
#include "output/repository.h"
#include "support/agent.h"

// The thread sanitizer does not see the lock that the C library takes when it reads the time zone.
extern "C" const char* __tsan_default_suppressions();
const char* __tsan_default_suppressions() { return "race:tzset_internal\n"; }

// Of a long output many see only the end.
static void repeatFirstFailure()
{
    const testing::UnitTest& all = *testing::UnitTest::GetInstance();
    for (int suite = 0; suite < all.total_test_suite_count(); suite++)
        for (int test = 0; test < all.GetTestSuite(suite)->total_test_count(); test++) {
            const testing::TestResult& result = *all.GetTestSuite(suite)->GetTestInfo(test)->result();
            for (int i = 0; i < result.total_part_count(); i++) {
                const testing::TestPartResult& part = result.GetTestPartResult(i);
                if (!part.failed()) continue;
                const char* const file = part.file_name() ? part.file_name() : "";
                return void(std::printf("The first failure: %s:%d\n%s\n", file, part.line_number(), part.message()));
            }
        }
}

int main(int count, char** words)
{
    testing::InitGoogleTest(&count, words);
    if (const std::string fault = outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"); !fault.empty()) {
        std::fprintf(stderr, "%s\n", fault.c_str());
        return 1;
    }
    pkInitThreads();
    if (TestAgent::isServer(count, words)) return TestAgent::serve(words);
    const int rc = RUN_ALL_TESTS();
    if (rc) repeatFirstFailure();
    return rc;
}
