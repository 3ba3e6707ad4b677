// The storage behind device classes of the type CENTERA: it keeps what it gets as clips, under names of its own choice.
// It is reached through a module that does not come with the server. Every call returns 0, or not after a message.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "device/centera/centeramodule.h"
#include "device/pvrclass.h"
#include "kernel/pkthread.h"
#include "platform/mutex.h"

class outStreamDesc;

enum SpiRc : int {
    spiOk = 0,
    spiFailed = 4,
    spiTooShort = 5, // what is read has fewer bytes
};

int spiInit(); // loads the module if there is one; 0
void spiHalt();
bool spiHasCentera();
void spiCenteraShow(outStreamDesc* out);

class CenteraExchange // one buffer at a time, on its way between the server and the module
{
public:
    // By the server. False: the other side has ended.
    bool give(std::span<std::byte> buffer, std::size_t& moved); // until it is empty, or full
    void leave();                                               // nothing more comes, or is wanted
    // By the module, which runs on another thread.
    int await();
    int next(char** buffer, std::uint32_t* length);
    int settle(std::uint32_t count);
    void end(); // its call has returned

private:
    pkMutex mutex{"Centera transfer"};
    pkCondition changed;
    std::span<std::byte> buffer GUARDED_BY(mutex);
    std::size_t moved GUARDED_BY(mutex) = 0;
    bool isGiven GUARDED_BY(mutex) = false, isLeft GUARDED_BY(mutex) = false, isEnded GUARDED_BY(mutex) = false;
};

class CenteraClip // that is being written, or read
{
public:
    ~CenteraClip() { closeAll(); }
    [[nodiscard]] SpiRc create(const DevClass& devClass, int keptDays);
    [[nodiscard]] SpiRc write(std::span<std::byte> data);
    [[nodiscard]] SpiRc finish(std::string& name); // it is there, and safe, from now on

    [[nodiscard]] SpiRc open(const DevClass& devClass, const std::string& name, std::uint64_t offset);
    [[nodiscard]] SpiRc read(std::span<std::byte> data); // all of it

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
