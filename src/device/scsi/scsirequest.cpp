// Sends SCSI commands. That can take minutes: a device may not be ready yet, or be busy.
#include "device/scsi/scsirequest.h"
#include "db/tmwaits.h"

#include <atomic>
#include <cerrno>

#include "device/mms/mmstables.h"
#include "device/scsi/devicetrace.h"
#include "device/scsi/scsimodels.h"
#include "device/scsi/scsisense.h"
#include "device/virtual/virtuallibrary.h"
#include "kernel/bytes.h"
#include "kernel/convert.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/eventlog.h"
#include "platform/thread.h"

// Compared with the lower four bits of sense byte 2; the upper bits there are flags.
static constexpr unsigned recoveredError = 1, unitAttention = 6; // sense keys

// ---- Opening -------------------------------------------------------------------------------------------------------

// Finds the world-wide name: a number of 8 bytes.
static std::string wwnOf(std::span<const std::byte> page)
{
    enum : unsigned { binary = 1, eui64 = 2, naa = 3 };
    // The page's length does not count its header of 4 bytes. A device may claim more than the
    // buffer holds, so the smaller number limits the search.
    const std::size_t end = std::min<std::size_t>(page.size(), 4U + be16(&page[2]));
    // Each entry has a header of 4 bytes, whose last byte is the length of the rest. An entry with
    // 8 bytes at 4 is followed by one at 16. If fewer than 12 bytes remain, no name of 8 bytes can
    // follow.
    for (std::size_t at = 4; at + 12 <= end; at += 4 + std::to_integer<std::size_t>(page[at + 3])) {
        const unsigned codeSet = std::to_integer<unsigned>(page[at]) & 15;
        // The mask keeps the two bits that say whose name it is. For a port they are not 0: 0x13
        // gives 19 and so differs from `naa`, 3.
        const unsigned kind = std::to_integer<unsigned>(page[at + 1]) & 63; // of the device itself, not of a port
        if (codeSet != binary || (kind != eui64 && kind != naa) || page[at + 3] != std::byte{8}) continue;
        return strFormat("%016llX", static_cast<unsigned long long>(be64(&page[at + 4])));
    }
    return {};
}

ScsiUnit::~ScsiUnit()
{
    // Sent by `attempt`, as a destructor has nobody to report an error to and needs no recovery.
    // It can still take minutes if the device is busy.
    static constexpr std::array<std::byte, 6> release{std::byte{0x17}};
    if (isReserved) (void)attempt({release});
}

// Only a reservation by another system counts as a failure; after other errors the drive is used
// without one. It uses `attempt` because `recover` calls it in the middle of a `send`, and so
// leaves itsError alone.
int ScsiUnit::reserve()
{
    static constexpr std::array<std::byte, 6> reserveAll{std::byte{0x16}};
    const int code = attempt({reserveAll});
    isReserved = code == compOk; // some devices cannot be reserved
    return code == compReserved ? EBUSY : 0;
}

// Both optical types are treated as one, so a caller that asks for either accepts the other.
static bool isOptical(int type) { return type == scsiOptical || type == scsiWriteOnce; }
static bool isDrive(int type) { return type == scsiTape || isOptical(type); }

static std::atomic<ScsiOpenRemote> openRemote{nullptr};

void scsiSetRemote(ScsiOpenRemote open) { openRemote = open; }

// Makes one attempt: connects, identifies the device, checks its type and reserves it if a drive
// was asked for. The link of an earlier attempt is dropped first.
int ScsiUnit::openOnce(int type)
{
    int error = 0;
    link.reset();
    // Copied once, so that a change by another thread cannot come between the test and the call.
    const ScsiOpenRemote remote = openRemote;
    // The remote function is asked first, then the virtual library; each returns true if the
    // device is its own, with the result in `error`. Only a device that neither claims is opened
    // through the system.
    if (!(remote && remote(name, link, error)) && !virtualOpen(name, link, error)) error = scsiOpen(name, link);
    if (error) return error;
    std::array<std::byte, 96> inquiry{}; // some devices refuse to send less
    if (send({0x12, 0, 0, 0, inquiry.size(), 0}, 120, inquiry))
        return itsError.systemError ? itsError.systemError : EIO;
    // The upper three bits of the first byte are not part of the type.
    itsIdentity = {.type = std::to_integer<int>(inquiry[0]) & 31, .model = dd_find_model(inquiry)};
    itsIdentity.can = tapeModelOf(itsIdentity.model);
    // The buffer starts as zeros, so a reply that ends before byte 55 means no loader.
    itsIdentity.hasLoader =
        scsiFamilyOf(itsIdentity.model) == DeviceFamily::ecartridge && (inquiry[55] & std::byte{1}) != std::byte{};
    const bool isIt = itsIdentity.type == type || (isOptical(type) && isOptical(itsIdentity.type));
    if (type >= 0 && !isIt) return ENODEV;
    // Fetches the reports of earlier events, so that no later command fails with them.
    static constexpr std::array<std::byte, 6> testReady{};
    // Each TEST UNIT READY fetches one report, at most four in all. `execute` is used since `send`
    // would start a recovery for them. Other answers, such as a missing medium, are ignored: the
    // device can be opened nevertheless.
    for (int tries = 0; tries < 4 && execute({testReady}) == 0 && (senseByte(2) & 15) == unitAttention;) tries++;
    // It is the requested type that counts: with -1 a drive is not reserved.
    return isDrive(type) ? reserve() : 0;
}

int ScsiUnit::open(const std::string& device, int type, bool waits)
{
    static constexpr std::uint32_t pauseMs = 500;
    name = device;
    // The factor has 64 bits because 5 seconds in nanoseconds already exceed 32 bits.
    const std::uint64_t end = clockMonotonicNs() + options.busyOpenTimeoutSeconds * std::uint64_t{1'000'000'000};
    for (int tries = 1;; tries++) {
        const int error = openOnce(type);
        TRACE(PVRVOL, "Attempted to open device %s, %d time(s), rc = %d.", name.c_str(), tries, error);
        if (!error) break;
        const bool isEnough = type == scsiChanger ? tmCanLeave() : tmIsUnwanted(); // a cancelled move must be completed
        // Only EBUSY is worth waiting for. The time is checked after an attempt, so there is at
        // least one.
        if (error != EBUSY || !waits || clockMonotonicNs() > end || isEnough) return error;
        threadSleep(pauseMs);
    }
    std::array<std::byte, 255> page{};
    // Page 0x80 holds the serial number, with its length in byte 3. A device without this page is
    // opened all the same and has an empty serial number.
    if (send({0x12, 1, 0x80, 0, 255, 0}, 120, page) == 0)
        itsIdentity.serial = scsiText(bytesAsText(page).substr(4, std::to_integer<std::size_t>(page[3])));
    // Cleared so that a short reply is not completed by remains of the serial number.
    page = {};
    if (send({0x12, 1, 0x83, 0, 255, 0}, 120, page) == 0) itsIdentity.wwn = wwnOf(page);
    // The name has told nothing, so the densities the drive supports decide what it can do. If
    // they include known formats to read, it is treated as an LTO drive.
    if (itsIdentity.type == scsiTape && itsIdentity.model < 0) {
        std::vector<TapeDensity> known;
        const bool isTaken = densities(false, known) == compReserved; // another system has the drive
        itsIdentity.can = isTaken ? TapeModel{mmsUnknownDevice} : tapeModelOf(known);
        if (itsIdentity.can.readFormats) itsIdentity.model = scsiAnyLto;
    }
    // The optional requests above may have failed, which must not look like an error of the opened
    // device.
    itsError = {};
    return 0;
}

// Adds to `all` without clearing it. The buffer of 4 + 16 * 52 = 836 bytes is announced as 3 and
// 68 (3 * 256 + 68); rows beyond the sixteenth are dropped.
int ScsiUnit::densities(bool ofMedium, std::vector<TapeDensity>& all)
{
    static constexpr std::size_t header = 4, row = 52;
    std::array<std::byte, header + 16 * row> data{};
    if (const int code = send({0x44, ofMedium, 0, 0, 0, 0, 0, data.size() >> 8, data.size() & 255, 0}, 120, data))
        return code;
    // The length does not count its own two bytes. Two rows give 106, so `end` is 108 and the loop
    // reads at 4 and 56.
    const std::size_t end = std::min<std::size_t>(data.size(), 2U + be16(data.data()));
    for (std::size_t at = header; at + row <= end; at += row)
        all.push_back({std::to_integer<std::uint8_t>(data[at]), std::to_integer<std::uint8_t>(data[at + 1]),
                       (data[at + 2] & std::byte{0x80}) != std::byte{}, be32(&data[at + 12])});
    return compOk;
}

// ---- Sending -------------------------------------------------------------------------------------------------------

unsigned ScsiUnit::senseByte(std::size_t index) const
{
    // Missing bytes read as 0, so callers can test key and codes without looking at the length.
    return index < itsReply.sense.size() ? std::to_integer<unsigned>(itsReply.sense[index]) : 0;
}

// The difference between the requested and the actual length, if the device marks it as valid. It
// is negative for a block longer than requested: 1000 bytes wanted from a block of 1200 give
// 0xFFFFFF38, which is -200.
std::int32_t ScsiUnit::left() const
{
    const bool isTold = senseByte(0) & 0x80 && itsReply.sense.size() >= 7;
    return isTold ? static_cast<std::int32_t>(be32(&itsReply.sense[3])) : 0;
}

static bool waitFor(unsigned seconds) // false: the work was cancelled
{
    // Sleeps one second at a time to notice a cancellation soon.
    for (; seconds > 0 && !tmIsUnwanted(); seconds--) threadSleep(1000);
    return seconds == 0;
}

static std::string hexadecimal(std::span<const std::byte> bytes) { return strToHex(bytesAsText(bytes), " "); }

// Sends the command once and traces it, without judging the reply. The result is the system's
// error; what the device says is in itsReply.
int ScsiUnit::execute(const ScsiCommand& command)
{
    const unsigned flags = deviceTraceFlags(itsIdentity.type, name);
    const auto tell = [&](const std::string& text) {
        deviceTraceAdd(itsIdentity.type, name, text);
        if (flags & deviceTraceSyslog) eventReportInformation(name + ": " + text);
    };
    const std::string operation =
        flags ? hexadecimal(command.cdb.first(flags & deviceTraceFull ? command.cdb.size() : 1)) : "";
    if (flags & deviceTraceCalls) tell("command" + operation + " begins");
    const int error = link->execute(command, itsReply);
    // From here on the sense data have the fixed format, whichever one the device used. Every
    // reader of bytes 2, 12 and 13 relies on it.
    itsReply.sense = scsiFixedSense(std::move(itsReply.sense));
    const std::size_t senseBytes = flags & deviceTraceFull ? itsReply.sense.size() : 0;
    if (flags)
        tell("command" + operation + ": error " + std::to_string(error) + ", status " +
             std::to_string(itsReply.status) + ", sense" +
             hexadecimal(std::array{std::byte(senseByte(2)), std::byte(senseByte(12)), std::byte(senseByte(13))}) +
             (senseBytes ? " in" + hexadecimal(itsReply.sense) : ""));
    return error;
}

// Returns 0 if the command has succeeded, 1 if the reply's sense data tell the result, else the completion code.
int ScsiUnit::attempt(const ScsiCommand& command)
{
    // A device that stays busy is given up after 60 tries with 59 pauses, which is 590 seconds.
    static constexpr unsigned busyTries = 60, busySeconds = 10;
    for (unsigned tries = 1;; tries++) {
        systemError = execute(command);
        if (systemError) return compAdapterFailure;
        // Such a report is about an earlier command and tells of no lasting damage, so the present
        // command is sent again at once. These tries count towards the same limit.
        const bool wasFine = isDeferred() && (senseByte(2) & 15) <= recoveredError;
        if (wasFine && tries < busyTries) continue;
        if (itsReply.status != scsiBusy) break;
        if (tries == busyTries || !waitFor(busySeconds)) return compBusy;
    }
    if (itsReply.status == scsiReservationConflict) return compReserved;
    if (itsReply.status == scsiCheckCondition) return itsReply.sense.empty() ? compNoSense : 1;
    return itsReply.status == scsiGood ? compOk : compUnknown;
}

bool ScsiUnit::isPassing() const
{
    // Tells whether the same command could succeed later; otherwise the error is lasting.
    return itsReply.status == scsiCheckCondition &&
           ((senseByte(2) & 15) == unitAttention || scsiActionFor(itsIdentity.type, itsReply.sense).attempts > 0);
}

// Whether the tape may have moved, or the medium may have changed. If so, the command must not be repeated.
bool ScsiUnit::isMoved() const { return isDrive(itsIdentity.type) && (senseByte(2) & 15) == unitAttention; }

// Performs a recovery action's steps. True: the device has answered the command, with success or a lasting error.
bool ScsiUnit::recover(const ScsiCommand& command, const RecoveryAction& action)
{
    static constexpr std::array<std::byte, 6> testReady{}, start{std::byte{0x1B}, {}, {}, {}, std::byte{1}};
    const auto tryAgain = [&](const ScsiCommand& again, unsigned attempts) {
        for (unsigned tries = 1;; tries++) {
            // A lasting error also ends the tries with true, since the device's answer is final.
            // Results such as compBusy are tried again.
            if (const int code = attempt(again); code == compOk || (code == 1 && !isPassing())) return true;
            if (isMoved()) return false;
            // Pauses lie between the tries: 3 attempts have 2. There is one try even if `attempts`
            // is 0.
            if (tries >= attempts || !waitFor(action.waitSeconds)) return false;
        }
    };
    bool isFine = true;
    // With the steps retry, settle, start, retryLoop, a successful retry ends the recovery at
    // `settle`. If it fails, `settle` forgives that and `start` follows; if `start` fails too,
    // retryLoop is not reached.
    for (const RecoveryStep step : action.steps) {
        if (step == RecoveryStep::end || (step == RecoveryStep::settle && isFine)) break;
        if (step == RecoveryStep::settle) {
            isFine = true; // the next step follows although the last one has failed
            continue;
        }
        if (!isFine) break;
        switch (step) {
        case RecoveryStep::retry:
            isFine = tryAgain(command, 1);
            break;
        case RecoveryStep::retryLoop:
            isFine = tryAgain(command, action.attempts);
            break;
        case RecoveryStep::testReady:
            isFine = tryAgain({testReady}, action.attempts);
            break;
        case RecoveryStep::start:
            isFine = tryAgain({start}, 1);
            break;
        case RecoveryStep::delay:
            isFine = waitFor(2);
            break;
        case RecoveryStep::setModes: {
            // Has to be read before `reserve`, whose reply replaces the sense data. 0x28 says that
            // the medium may have changed.
            const bool isNewMedium = senseByte(12) == 0x28;
            // A reset ends reservations, so it is renewed first. If another system was faster, the
            // drive must not be used any more.
            if (isReserved && reserve()) return false;
            if (whenReset) whenReset(isNewMedium);
            break;
        }
        default:
            isFine = false;
        }
    }
    return isFine;
}

int ScsiUnit::fail(int code)
{
    // Keeps the sense data of the last reply, so itsReply has to be the one that explains the
    // failure.
    itsError = {code, systemError, itsReply.sense};
    return code;
}

int ScsiUnit::send(const ScsiCommand& command)
{
    itsError = {};
    int code = attempt(command);
    if (code != 1) return code == compOk ? code : fail(code);
    // Reached by commands that whenReset sends during a recovery.
    if (isRecovering) return fail(scsiActionFor(itsIdentity.type, itsReply.sense).failed); // no nested recovery
    isRecovering = true;
    // The recovery's own commands overwrite itsReply; if it fails, the first reason is put back
    // and reported.
    ScsiReply told = itsReply;
    bool isRecovered = recover(command, scsiActionFor(itsIdentity.type, told.sense));
    // A reset or change of medium during the recovery is the more important news: it becomes the
    // reason and gets a recovery of its own, but just once, so that this cannot go on for ever.
    if (!isRecovered && isMoved() && itsReply.sense != told.sense) {
        told = itsReply;
        isRecovered = recover(command, scsiActionFor(itsIdentity.type, told.sense));
    }
    isRecovering = false;
    if (!isRecovered) itsReply = told;
    if (itsReply.status == scsiGood) return compOk;
    return fail(scsiActionFor(itsIdentity.type, itsReply.sense).failed);
}

int ScsiUnit::send(std::initializer_list<unsigned> cdb, unsigned seconds, std::span<std::byte> in,
                   std::span<const std::byte> out)
{
    // There is room for 16 bytes, and more must not be passed. Each number keeps its lower 8 bits,
    // so callers split larger values themselves.
    std::array<std::byte, 16> bytes{};
    std::transform(cdb.begin(), cdb.end(), bytes.begin(), [](unsigned one) { return static_cast<std::byte>(one); });
    return send({.cdb = std::span(bytes).first(cdb.size()), .in = in, .out = out, .seconds = seconds});
}

// Works on the link directly, since a ScsiUnit would retry or recover. The reset is sent only if
// the device reports a reservation conflict, as it would disturb a device that is free.
int pvrLunReset(const std::string& device)
{
    static constexpr std::array<std::byte, 6> testReady{};
    std::unique_ptr<ScsiLink> link;
    ScsiReply reply;
    int error = 0;
    if (!virtualOpen(device, link, error)) error = scsiOpen(device, link);
    if (error) return error == EBUSY ? error : 0; // a missing device is not reserved
    error = link->execute({testReady}, reply);
    return error || reply.status != scsiReservationConflict ? error : link->reset();
}
