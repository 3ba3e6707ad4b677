// The order of mutexes for the whole system: a thread that holds a mutex takes only mutexes of a higher rank. The debug
// build ends a thread that breaks this.
//
// A thread that holds a mutex never waits for a transaction's lock. The inventory's locks have their own order, which
// inventory/imlock.h tells; the locks of restores are taken after them.
#pragma once

enum class LockRank : unsigned char {
    unranked,  // not checked: mutexes of single objects that are never held around another component's calls
    restores,  // the running no-query restores
    restore,   // one of these restores, whose work several sessions share
    inventory, // which ids are free, which filespaces are being deleted
    txns,      // the transaction manager with its lock table
    database,  // the engine's shared state, under which transactions, objects and space maps are found
    dbTxn,     // one database transaction
    dbSpace,   // which pages of the database are free
    log,       // the recovery log
    lvm,       // the volume manager
    storage,   // which volumes of storage pools are online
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
