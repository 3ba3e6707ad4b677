// The cost of a trace call while its class is off, compared with the same loop without the call. Then the number of
// lines per second that eight threads write while the class is on, which must be at least 100,000.
#include "output/trace.h"

#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>

#include "bench.h"
#include "output/tracecontrol.h"
#include "platform/file.h"

// Some work as between two trace calls in fast code.
static std::uint64_t step(std::uint64_t value) { return (value ^ value >> 29) * 0x9E3779B97F4A7C15u; }

static constexpr std::uint64_t rounds = 200'000'000;

__attribute__((noinline)) static std::uint64_t plain(std::uint64_t value)
{
    for (std::uint64_t round = 0; round < rounds; round++) value = step(value);
    return value;
}

__attribute__((noinline)) static std::uint64_t traced(std::uint64_t value)
{
    for (std::uint64_t round = 0; round < rounds; round++) {
        value = step(value);
        TRACE(SESSION, "round %llu", static_cast<unsigned long long>(round));
    }
    return value;
}

static double nanoseconds(std::uint64_t (*loop)(std::uint64_t))
{
    volatile std::uint64_t value = 1;
    return medianSeconds(5, [&] { value = loop(value); }) * 1e9 / static_cast<double>(rounds);
}

static void writeLines(int count)
{
    for (int line = 0; line < count; line++)
        TRACE(SESSION, "session %d of node %s has sent %d bytes", line, "SOMENODE", line * 100);
}

int main()
{
    const double without = nanoseconds(plain), with = nanoseconds(traced);
    std::printf("off: %.2f ns a round without the call, %.2f ns with it\n", without, with);

    static constexpr int threadCount = 8, linesPerThread = 100'000;
    const std::string path = "/var/tmp/korb-bench-trace";
    if (trBeginTrace(nullptr, path, 0, TraceForm::plain)) return 1;
    trEnableClasses(nullptr, "SESSION");
    const double seconds = medianSeconds(5, [] {
        std::vector<std::thread> threads;
        for (int i = 0; i < threadCount; i++) threads.emplace_back(writeLines, linesPerThread);
        for (std::thread& thread : threads) thread.join();
    });
    std::printf("on: %.0f lines a second from %d threads\n", threadCount * linesPerThread / seconds, threadCount);
    trEndTrace(nullptr);
    (void)fileRemove(path);
}
