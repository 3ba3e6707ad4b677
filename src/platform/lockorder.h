// The order of mutexes for the whole system: a thread that holds a mutex takes only mutexes of a higher rank. The debug
// build ends a thread that breaks this.
//
// A thread that holds one of them never waits for a transaction's lock. Those locks have an order, too: for the
// inventory's, see inventory/imlock.h.
#pragma once

enum class LockRank : unsigned char {
    unranked,  // not checked
    restores,  // the running no-query restores
    restore,   // one of these restores, whose work several sessions share
    inventory, // the inventory's shared state
    txns,      // the transaction manager with its lock table
    database,  // the engine's shared state, such as the list of its transactions
    dbTxn,     // one database transaction
    dbSpace,   // free space in the database, and the directory of its tables
    log,       // the recovery log
    lvm,       // the volume manager
    storage,   // disk volumes and scratch volumes of storage pools
    mounted,   // which volumes are in drives, here or for other servers
    mountPoints,
    libraries, // with their drives
    deviceClasses,
    sessions, // the table of sessions
    session,  // the identity of one session
    availability,
    processes, // the process table
    options,
    events,  // event receivers and their rules
    streams, // the registry of output streams
    stream,  // one output stream
    threads, // the thread table
    trace,
    memory,  // lists of memory blocks and pages
    console, // the last rank: any thread may write a line
};
