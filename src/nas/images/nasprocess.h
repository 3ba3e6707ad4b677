// The base of the processes that back up and restore file systems of file servers. Only one process at a time works on
// a folder.
#pragma once

#include "inventory/im.h"
#include "kernel/message.h"
#include "nas/images/nasimage.h"
#include "nas/ndmp/ndmp.h"

struct NasWords {
    const char* name;
    Message<> description;
    Message<Text, Text, Int> started;
};

class NasProcess : public ProcStatus
{
public:
    NasProcess(const NasWork& work, const NasWords& words, bool restores)
        : words(words), restores(restores), common(work)
    {
        countsBytes = true;
    }
    void cancel() override { storage.cancel(); }
    [[nodiscard]] virtual BfRc run() = 0;

    const NasWords words;
    const bool restores;

    // Other threads read these with the mutex of all processes held.
    ProcessNumber number = 0;
    Date started{};
    BfRc result = bfOk;
    bool hasEnded = false;

    [[nodiscard]] BfRc begin(const NasProcessPointer& self);
    void letGo();                // lets other processes use the node and the file system
    NasRunning describe() const; // called with the mutex of all processes held

protected:
    [[nodiscard]] bool advance(std::uint64_t soFar) // `soFar`: bytes of this image; false: cancelled
    {
        bytes = bytesBefore + soFar;
        return !isCancelled();
    }
    std::uint64_t bytesBefore = 0;
    BfSession storage;
    bool isToldAlready = false; // the reason for the failure has been reported

private:
    const NasWork& common;
    NodeUse use;
    [[nodiscard]] BfRc admit(const NasProcessPointer& self) const;
    bool conflictsWith(const NasProcess& other) const;
    void tellEnd() const;
    void noteResult() const;
    void summarize() const;
    bool work();
    void leave(); // wakes the threads that wait for the end
};

BfRc nasResultOf(ImRc rc);
