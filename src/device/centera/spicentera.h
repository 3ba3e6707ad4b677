// The storage behind device classes of the type CENTERA. The server reaches it through a module that must be installed
// separately.
#pragma once

#include <span>
#include <string>

#include "device/centera/centeramodule.h"
#include "device/pvrclass.h"
#include "kernel/pkthread.h"
#include "platform/mutex.h"

class OutStreamDesc;

enum SpiRc : int {
    spiOk = 0,
    spiFailed = 4,
    spiTooShort = 5, // fewer bytes were read than wanted
    spiAway = 6,     // the storage does not answer, or its module is missing
};

int spiInit(); // loads the module if there is one; returns 0
void spiHalt();
void spiCenteraShow(OutStreamDesc* out);

class CenteraExchange // passes one buffer at a time between the server and the module
{
public:
    // Called by the server. `give` returns when the module is done with the buffer; false: the transfer has ended.
    bool give(std::span<std::byte> buffer, std::size_t& moved);
    void leave(); // the server sends, or wants, nothing more
    // Called by the module on another thread: these wait for a buffer, get it, and return it with `count` bytes moved.
    int await();
    int next(char** buffer, std::uint32_t* length);
    int settle(std::uint32_t count);
    void end(); // the module's call has returned

private:
    PkMutex mutex{"Centera transfer"};
    PkCondition changed;
    std::span<std::byte> buffer GUARDED_BY(mutex);
    std::size_t moved GUARDED_BY(mutex) = 0;
    bool isGiven GUARDED_BY(mutex) = false, isLeft GUARDED_BY(mutex) = false, isEnded GUARDED_BY(mutex) = false;
};

class CenteraClip // a clip that is being written or read
{
public:
    ~CenteraClip() { closeAll(); }
    [[nodiscard]] SpiRc create(const DevClass& devClass, int keptDays);
    [[nodiscard]] SpiRc write(std::span<std::byte> data);
    [[nodiscard]] SpiRc finish(std::string& name); // stores the clip, and gives its name

    [[nodiscard]] SpiRc open(const DevClass& devClass, const std::string& name, std::uint64_t offset);
    [[nodiscard]] SpiRc read(std::span<std::byte> data); // fills all of `data`

private:
    SpiRc begin(const char* operation);
    SpiRc findTag();
    void endBlob();
    void closeAll();

    CenteraInfo info{};
    CenteraExchange exchange;
    ThreadIndex thread = -1;
    int blobRc = 0;
    bool hasStream = false, hasTag = false, hasTopTag = false, hasClip = false;
};

[[nodiscard]] SpiRc spiCenteraDeleteClip(const DevClass& devClass, const std::string& name);
[[nodiscard]] SpiRc spiCenteraGetUsage(const DevClass& devClass, std::uint64_t& capacity, std::uint64_t& freeSpace);
