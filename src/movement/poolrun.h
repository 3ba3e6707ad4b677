// Runs: processes that work on a pool together. Only one run at a time migrates or reclaims a pool.
#pragma once

#include <string>

#include "kernel/message.h"
#include "movement/moveprocess.h"
#include "platform/clock.h"
#include "platform/mutex.h"

class OutStreamDesc;

struct PoolWork {
    std::string pool{};
    std::string command{};        // empty: begun automatically
    std::uint32_t minutes = 0;    // limit; 0: none
    OutStreamDesc* out = nullptr; // the command's output, until begin() returns
    bool waits = false;           // begin() returns at the end of the run, and messages also go to `out`
    // The processes that begin() has started; none with `waits`.
    std::shared_ptr<std::vector<ProcessNumber>> begun = std::make_shared<std::vector<ProcessNumber>>();
};

struct PoolActivity {
    bool isMigrating = false, isReclaiming = false, isRestoring = false;
    std::uint64_t migratedBytes = 0; // by the migration that runs, or by the last one
    std::uint32_t migrationSeconds = 0;
};
PoolActivity bfGetPoolActivity(std::int32_t pool);

class PoolRun;
class PoolProcess : public MoveProcess
{
public:
    explicit PoolProcess(std::shared_ptr<PoolRun> run) : run(std::move(run)) {}
    [[nodiscard]] virtual BfRc work() = 0; // the whole work of the process, with the messages at its begin and end

protected:
    friend class PoolRun;
    const std::shared_ptr<PoolRun> run;
};
using PoolProcessPointer = std::shared_ptr<PoolProcess>;

class PoolRun
{
public:
    // `busyRc`: other runs with the same pools return it. `copyPool`: the pool that gets copies; for a restore, `pool`.
    PoolRun(PoolWork work, std::int32_t pool, BfRc busyRc, std::int32_t copyPool = 0)
        : work(std::move(work)), pool(pool), busyRc(busyRc), key(pool, copyPool)
    {
    }
    virtual ~PoolRun() = default;
    PoolRun(const PoolRun&) = delete;
    PoolRun& operator=(const PoolRun&) = delete;

    // Begins a run with this number of processes. An automatic run joins one of the same kind, and only adds the
    // missing processes. With `waits` the result tells why the run failed, after a message.
    [[nodiscard]] static BfRc begin(const std::shared_ptr<PoolRun>& run, std::uint32_t processes);

    bool isAutomatic() const { return work.command.empty(); }
    bool isTimeOver() const;
    OutStreamDesc* listener() const { return work.waits ? work.out : nullptr; }
    std::string minutesText() const;
    virtual Message<> processName() const = 0;

    const PoolWork work;
    const std::int32_t pool;
    const BfRc busyRc;
    const Date started = localDate();

protected:
    virtual bool excludes(const PoolRun& /*next*/) const { return false; } // true: refuses the pool's next run
    virtual PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) = 0;
    virtual void ended(BfRc result) = 0;  // the last process has ended; the pool is still busy
    virtual void gone(BfRc /*result*/) {} // called after ended(), when the pool is free

    MoveFigures figures() const;                                             // of all processes, when they have ended
    void noteTransfer(Transfer what, const std::string& partner = {}) const; // after the end of the last process
    unsigned seconds() const;
    ProcessNumber first = 0; // the first process of the run; guarded by the mutex of all runs until the run ends

private:
    static BfRc join(std::shared_ptr<PoolRun>& run, std::uint32_t& processes);
    ProcRc beginProcess(const std::shared_ptr<PoolRun>& self, ProcessNumber& number, bool isForeground);
    void leave(BfRc rc);

    const std::pair<std::int32_t, std::int32_t> key;
    const std::uint64_t startedNs = clockMonotonicNs();

    friend PoolActivity bfGetPoolActivity(std::int32_t pool);
    void note(PoolActivity& activity) const;

    // Guarded by the mutex of all runs.
    std::uint32_t running = 0;
    std::vector<PoolProcessPointer> members{}; // also processes that have ended
    BfRc result = bfOk;                        // of the first process that failed
    bool hasBad = false;                       // some files could not be read
};
