// What the processes of backups and restores have in common: no two of them work on the same part of a file system when
// one of them writes there, and each tells its begin and its end.
#pragma once

#include "inventory/im.h"
#include "kernel/message.h"
#include "nas/images/nasimage.h"
#include "nas/ndmp/ndmp.h"

struct NasWords { // of one kind of work
    const char* name;
    Message<> description;
    Message<Text, Text, Int> started;
};

class NasProcess : public procStatus
{
public:
    NasProcess(const NasWork& work, const NasWords& words, bool restores)
        : words(words), restores(restores), common(work)
    {
        countsBytes = true;
    }
    void cancel() override { storage.cancel(); }
    [[nodiscard]] virtual BfRc run() = 0; // all of it, but for the messages

    const NasWords words;
    const bool restores;

    // Guarded by the mutex of all processes, until this one has ended.
    ProcessNumber number = 0;
    Date started{};
    BfRc result = bfOk;
    bool hasEnded = false;

    [[nodiscard]] BfRc begin(const NasProcessPointer& self);
    void letGo();                // of the node and the file system
    NasRunning describe() const; // with the mutex of all

protected:
    [[nodiscard]] bool advance(std::uint64_t soFar) // what the file server has moved; false: it is to end
    {
        bytes = bytesBefore + soFar;
        return !isCancelled();
    }
    std::uint64_t bytesBefore = 0; // of images that are through
    BfSession storage{BfWork::client};
    bool isToldAlready = false; // why it fails

private:
    const NasWork& common;
    NodeUse use;
    [[nodiscard]] BfRc admit(const NasProcessPointer& self) const;
    bool isInTheWayOf(const NasProcess& other) const;
    void tellEnd() const;
    void noteResult() const;
    void summarize() const;
    bool work();
};

BfRc nasResultOf(ImRc rc);
