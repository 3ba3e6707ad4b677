// Processes that work through a pool together. A pool is emptied by one such run at a time, and copied by one into each
// other pool.
#pragma once

#include <string>

#include "kernel/message.h"
#include "movement/moveprocess.h"
#include "platform/clock.h"
#include "platform/mutex.h"

class outStreamDesc;

struct PoolWork { // what somebody wants
    std::string pool{};
    std::string command{};        // his; empty: it begins by itself
    std::uint32_t minutes = 0;    // 0: as long as it takes
    outStreamDesc* out = nullptr; // his, until the begin returns
    bool waits = false;           // which it does at the end; he is told everything
    // The processes that go on when the begin has returned.
    std::shared_ptr<std::vector<ProcessNumber>> begun = std::make_shared<std::vector<ProcessNumber>>();
};

struct PoolActivity { // for the displays
    bool isMigrating = false, isReclaiming = false, isRestoring = false;
    std::uint64_t migratedBytes = 0; // by the migration that runs, or by the last one
    std::uint32_t migrationSeconds = 0;
};
PoolActivity BfGetPoolActivity(std::int32_t pool);

class PoolRun;
class PoolProcess : public MoveProcess
{
public:
    PoolProcess(const BfWork kind, std::shared_ptr<PoolRun> run) : MoveProcess(kind), run(std::move(run)) {}
    [[nodiscard]] virtual BfRc work() = 0; // all of it, with the messages at its begin and end

protected:
    friend class PoolRun;
    const std::shared_ptr<PoolRun> run;
};
using PoolProcessPointer = std::shared_ptr<PoolProcess>;

class PoolRun
{
public:
    // isBusy: what others are answered meanwhile. A run that copies names the pool that gets the copies; for a restore
    // that is the pool itself.
    PoolRun(PoolWork work, std::int32_t pool, BfRc isBusy, std::int32_t copyPool = 0)
        : work(std::move(work)), pool(pool), isBusy(isBusy), key(pool, copyPool)
    {
    }
    virtual ~PoolRun() = default;
    PoolRun(const PoolRun&) = delete;
    PoolRun& operator=(const PoolRun&) = delete;

    // So many processes begin. One that begins by itself joins its like, with those that are missing there. With
    // `waits` the result tells why not all was done, after a message.
    [[nodiscard]] static BfRc begin(const std::shared_ptr<PoolRun>& run, std::uint32_t processes);

    bool isAutomatic() const { return work.command.empty(); }
    bool isTimeOver() const;
    outStreamDesc* listener() const { return work.waits ? work.out : nullptr; }
    std::string minutesText() const;

    const PoolWork work;
    const std::int32_t pool;
    const BfRc isBusy;
    const Date started = LocalDate();

protected:
    virtual bool excludes(const PoolRun& /*next*/) const { return false; } // that has other pools
    virtual PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) = 0;
    virtual Message<> processName() const = 0;
    virtual void ended(BfRc result) = 0;  // the last process has; others are still kept off the pool
    virtual void gone(BfRc /*result*/) {} // and now no more

    MoveFigures figures() const;                                             // of all processes, when they have ended
    void noteTransfer(Transfer what, const std::string& partner = {}) const; // when the last one has ended
    unsigned seconds() const;                                                // since its begin
    ProcessNumber first = 0; // guarded by the mutex of all runs, until the end

private:
    static BfRc join(std::shared_ptr<PoolRun>& run, std::uint32_t& processes);
    ProcRc beginProcess(const std::shared_ptr<PoolRun>& self, ProcessNumber& number, bool isForeground);
    void leave(BfRc rc);

    const std::pair<std::int32_t, std::int32_t> key;
    const std::uint64_t startedNs = clockMonotonicNs();

    friend PoolActivity BfGetPoolActivity(std::int32_t pool);
    void note(PoolActivity& activity) const;

    // Guarded as well.
    std::uint32_t running = 0;
    std::vector<PoolProcessPointer> members{}; // also those that have ended
    BfRc result = bfOk;                        // the first one that was not
    bool hasBad = false;                       // files that could not be read
};
