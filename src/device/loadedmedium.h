// A drive that is open, with what is in it. It can be reset at any time, by others who reach it, too; it tells so once,
// in the place of the next answer, and by then another medium can be in it.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "device/blame.h"
#include "device/devicefailure.h"
#include "device/pvr.h"
#include "device/scsi/scsidevice.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"

template <typename Drive> class LoadedMedium
{
public:
    const std::string device;
    pkMutex mutex;

    // Since the medium was loaded: how often something may have been lost that had been written and not forced.
    unsigned losses() const REQUIRES(mutex) { return itsLosses; }

protected:
    LoadedMedium(std::string device, const char* mutexName) : device(std::move(device)), mutex(mutexName) {}
    virtual ~LoadedMedium() = default;

    virtual PvrRc verify() REQUIRES(mutex) = 0; // that the same medium is still there, after a reset
    virtual PvrRc fail(const char* operation, int code) REQUIRES(mutex) = 0; // tells it

    [[nodiscard]] PvrRc openDrive() REQUIRES(mutex) // unless it is open
    {
        if (drive) return pvrOk;
        const int error = Drive::open(device, drive);
        if (error && error != std::exchange(openError, error)) outMsgf(PVR_UNABLE_TO_OPEN_DRIVE, device, error);
        if (!error) openError = 0;
        return error ? pvrUnreachable : pvrOk;
    }

    // The code that a request gives, whatever medium is there.
    template <typename Request> int ask(Request&& request) REQUIRES(mutex)
    {
        int code = compUnitAttention;
        for (int tries = 0; code == compUnitAttention && tries < mostResets; tries++) code = request();
        return code;
    }

    // Work on this medium alone.
    template <typename Work> PvrRc perform(const char* operation, Work&& work) REQUIRES(mutex)
    {
        for (int tries = 0; tries < mostResets; tries++) {
            if (!drive) return pvrUnreachable;
            const int code = work();
            if (!code) return pvrOk;
            if (code != compUnitAttention) return fail(operation, code);
            if (const PvrRc rc = verify()) return rc;
        }
        outMsgf(PVR_MAX_UNIT_ATTNS, device);
        return pvrUnreachable;
    }

    // What cannot be read is tried again at once: faults pass. But a drive that took long has tried often enough
    // itself.
    template <typename Work>
    PvrRc performRead(const std::string& name, std::uint32_t block, Work&& work) REQUIRES(mutex)
    {
        reads = block;
        const PvrRc rc = perform("READ", [&]() REQUIRES(mutex) {
            static constexpr std::uint64_t soonNs = 10'000'000'000;
            readsSinceNs = clockMonotonicNs();
            const int code = work();
            const bool triesAgain = code && clockMonotonicNs() - readsSinceNs < soonNs;
            return triesAgain && pvrMayPass(device, name, "READ", code, drive->error()) ? work() : code;
        });
        reads = 0;
        if (!rc) pvrHasWorked(device, name, PvrWork::read, block);
        return rc;
    }

    std::uint32_t reads GUARDED_BY(mutex) = 0;        // this block, just now; 0: none
    std::uint64_t readsSinceNs GUARDED_BY(mutex) = 0; // without the way to it
    std::unique_ptr<Drive> drive GUARDED_BY(mutex);   // null: it is not open
    bool isUnforced GUARDED_BY(mutex) = false;
    unsigned itsLosses GUARDED_BY(mutex) = 0;

private:
    static constexpr int mostResets = 4; // before the drive is given up

    int openError GUARDED_BY(mutex) = 0; // that was told
};
