// The order of mutexes for the whole system: a thread that holds a mutex takes only mutexes of a higher rank. The debug
// build ends a thread that breaks this.
//
// A thread that holds a mutex never waits for a transaction's lock.
#pragma once

enum class LockRank : unsigned char {
    unranked,  // not checked
    restores,  // the running no-query restores
    restore,   // one of these restores
    inventory, // the inventory's shared state
    txns,      // the transaction manager with its lock table
    database,  // the engine's shared state
    dbTxn,     // one database transaction
    dbSpace,   // free space in the database, and the directory of its tables
    log,       // the recovery log
    lvm,       // the volume manager
    storage,   // disk volumes and scratch volumes of storage pools
    mounted,   // which volumes are in drives
    mountPoints,
    libraries,
    deviceClasses,
    sessions,
    session,
    availability,
    processes,
    options,
    events,
    streams, // the registry of output streams
    stream,
    threads,
    trace,
    memory,  // lists of memory blocks and pages
    console, // any thread may write a line
};
