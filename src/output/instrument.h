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
    instrFileRead,
    instrFileWrite,
    instrFileFlush,
    instrDiskRead,
    instrDiskWrite,
    instrTapePosition,
    instrTapeFlush,
    instrTapeRead,
    instrTapeUnload,
    instrTapeWrite,
    instrNetworkReceive,
    instrNetworkSend,
    instrSharedMemoryRead,
    instrSharedMemoryWrite,
    instrPipeReceive,
    instrPipeSend,
    instrSslReceive,
    instrSslSend,
    instrCrc,
    instrBufferWait,
    instrThreadWait,
    instrCategoryCount,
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
