// A drive and its medium. The drive reports a reset only once, in place of its next answer. By then another medium may
// have been inserted.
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
    PkMutex mutex;

    // How often written data may have been lost because the drive had not flushed them to the medium.
    unsigned losses() const REQUIRES(mutex) { return itsLosses; }

protected:
    LoadedMedium(std::string device, const char* mutexName) : device(std::move(device)), mutex(mutexName) {}
    virtual ~LoadedMedium() = default;

    virtual PvrRc verify() REQUIRES(mutex) = 0; // after a reset: checks that the same medium is still there
    virtual PvrRc fail(const char* operation, int code) REQUIRES(mutex) = 0;

    [[nodiscard]] PvrRc openDrive() REQUIRES(mutex)
    {
        if (drive) return pvrOk;
        const int error = Drive::open(device, drive);
        if (error && error != std::exchange(openError, error)) outMsgf(PVR_UNABLE_TO_OPEN_DRIVE, device, error);
        if (!error) openError = 0;
        return error ? pvrUnreachable : pvrOk;
    }

    // Sends a request to the drive, and repeats it after a reset.
    template <typename Request> int ask(Request&& request) REQUIRES(mutex)
    {
        int code = compUnitAttention;
        for (int tries = 0; code == compUnitAttention && tries < mostResets; tries++) code = request();
        return code;
    }

    // Does `work` on the medium. After a reset the work is done again, if the same medium is still there.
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

    std::uint32_t reads GUARDED_BY(mutex) = 0;        // the block that is being read; 0: none
    std::uint64_t readsSinceNs GUARDED_BY(mutex) = 0; // when the read began, after positioning
    std::unique_ptr<Drive> drive GUARDED_BY(mutex);   // null: the drive is not open
    bool isUnforced GUARDED_BY(mutex) = false;
    unsigned itsLosses GUARDED_BY(mutex) = 0;

private:
    static constexpr int mostResets = 4;

    int openError GUARDED_BY(mutex) = 0; // the last error reported
};
