// Runs the tests in a process with the texts of the messages and a thread table.
#include <ctime>

#include "buildfolder.h"
#include "kernel/paths.h"
#include "kernel/pkthread.h"
#include "output/repository.h"
#include "platform/thread.h"
#include "session/signon/smkind.h"
#include "support/agent.h"

// The thread sanitizer does not see a lock of the C library around the time zone.
extern "C" const char* __tsan_default_suppressions();
const char* __tsan_default_suppressions() { return "race:tzset_internal\n"; }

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

// Many tests count days and would fail at midnight. In the hour before it they run in another time zone.
static void avoidMidnight()
{
    constexpr std::time_t hour = 3600;
    const std::time_t now = std::time(nullptr), later = now + hour;
    const int today = std::localtime(&now)->tm_mday;
    if (std::localtime(&later)->tm_mday == today) return;
    setenv("TZ", ("NOON" + std::to_string(std::gmtime(&now)->tm_hour - 12)).c_str(), 1);
    tzset();
}

struct Restores : testing::EmptyTestEventListener { // restores what a test can have changed
    void OnTestEnd(const testing::TestInfo&) override
    {
        (void)psOpenRegistry("");
        smSessionRoutines = routines;
        smScheduledSessions = scheduled;
    }
    const SessionRoutines routines = smSessionRoutines;
    const ScheduledSessions scheduled = smScheduledSessions;
};

int main(int count, char** words)
{
    avoidMidnight();
    testing::InitGoogleTest(&count, words);
    if (const std::string fault = outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"); !fault.empty()) {
        std::fprintf(stderr, "%s\n", fault.c_str());
        return 1;
    }
    pkInitThreads();
    if (TestAgent::isServer(count, words)) return TestAgent::serve(words);
    testing::UnitTest::GetInstance()->listeners().Append(new Restores);
    const int rc = RUN_ALL_TESTS();
    if (rc) repeatFirstFailure();
    std::fflush(nullptr);
    processLeave(rc); // other threads may still be ending
}
