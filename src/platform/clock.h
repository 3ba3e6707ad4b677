// The clocks. Everything that asks for the time asks here, so that a test can jump a month ahead.
#pragma once

#include <atomic>
#include <cstdint>

std::int64_t clockSeconds();          // wall clock, seconds since 1970
std::int64_t clockMilliseconds();     // wall clock
std::uint64_t clockMonotonicNs();     // never goes back; for intervals
std::int64_t clockPassedSeconds();    // since the machine was started, its sleep included, whatever the wall clock says
void clockJump(std::int64_t seconds); // for tests: moves the wall clock of this process, added up over calls

// The machine's clock can be wrong for a while. When it leaps by more than an hour, the wall clock of the process goes
// on as before, and follows when the new time has lasted for an hour, or at once when it is the one from before such an
// hour. In its first hour the process also follows at once when the new time is nearer to the one at which it ran
// before: a machine can start with a wrong clock, and then ask for the time.
class WallClock
{
public:
    explicit WallClock(std::int64_t startedMs) : startedMs(startedMs) {}
    std::int64_t read(std::int64_t machineMs, std::int64_t passedMs); // by the machine's clock and what has passed
    void hasRunUntil(std::int64_t ms) { ranUntilMs = ms; }            // before this process began
    void follow();               // somebody knows that the machine's clock is right
    std::int64_t leapMs() const; // how far the machine's clock is ahead of this one while it is not followed

private:
    static constexpr std::int64_t unknown = INT64_MIN;
    static bool isNear(std::int64_t begin, std::int64_t other);
    bool wasWrongAtStart(std::int64_t machineMs, std::int64_t passedMs) const;

    // A clock's begin is what it shows less what has passed. It changes only when somebody sets the clock. Threads that
    // see a leap at the same time note the same.
    std::atomic<std::int64_t> beginMs{unknown}, formerBeginMs{unknown}; // before it followed a leap
    std::atomic<std::int64_t> leaptBeginMs{unknown}, leaptAtMs{}, ranUntilMs{unknown};
    const std::int64_t startedMs;
};
WallClock& clockOfProcess();
