// Measures the operations of each thread: their number, their time and their data.
//
//     Instrumented timing(instrNetworkSend, bytes.size());
//     ...                                   what is timed, until the end of the scope
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

class OutStreamDesc;

enum InstrCategory : std::uint8_t {
    instrFileRead = 1,
    instrFileWrite = 2,
    instrFileFlush = 3,
    instrDiskRead = 4,
    instrDiskWrite = 5,
    instrTapePosition = 6,
    instrTapeFlush = 7,
    instrTapeRead = 8,
    instrTapeUnload = 9,
    instrTapeWrite = 10,
    instrNetworkReceive = 11,
    instrNetworkSend = 12,
    instrSharedMemoryRead = 14,
    instrSharedMemoryWrite = 15,
    instrPipeReceive = 16,
    instrPipeSend = 17,
    instrSslReceive = 19,
    instrSslSend = 20,
    instrCrc = 21,
    instrBufferWait = 24,
    instrThreadWait = 26,
    instrCategoryCount = 27,
};

extern std::atomic<bool> instrActive;
std::uint64_t instrBegin();
void instrEnd(InstrCategory category, std::uint64_t beginNs, std::uint64_t bytes);

class Instrumented
{
public:
    explicit Instrumented(InstrCategory category, std::uint64_t bytes = 0)
        : bytes(bytes), category(category), beginNs(instrActive.load(std::memory_order_relaxed) ? instrBegin() : 0)
    {
    }
    ~Instrumented()
    {
        if (beginNs) [[unlikely]]
            instrEnd(category, beginNs, bytes);
    }
    Instrumented(const Instrumented&) = delete;
    Instrumented& operator=(const Instrumented&) = delete;

    std::uint64_t bytes; // can be set later

private:
    const InstrCategory category;
    const std::uint64_t beginNs;
};

void instrSetThreadDetail(std::string_view text); // the session or process that the thread works for

inline constexpr unsigned instrFewestThreads = 512, instrMostThreads = 100'000, instrUsualThreads = 4096;

// Starts a new measurement. 0, or -1 after a message to the stream.
int instrStart(OutStreamDesc* out, unsigned maxThreads = instrUsualThreads);
void instrStop();
void instrClear();
void instrReport(OutStreamDesc* out);
int instrReportFile(const std::string& fileName,
                    OutStreamDesc* out); // 0, or -1 after a message
