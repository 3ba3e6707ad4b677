// The order in which mutexes may be taken, once for the whole system: a thread that holds a mutex takes only
// mutexes of a higher rank. The debug build ends a thread that breaks this.
#pragma once

enum class LockRank : unsigned char {
    unranked, // not checked: mutexes of single objects that are never held around another component's calls
    txns,     // the transaction manager with its lock table
    database, // the engine's shared state, under which transactions, objects and space maps are found
    dbTxn,    // one database transaction
    dbSpace,  // which pages of the database are free
    log,      // the recovery log
    lvm,      // the volume manager
    storage,  // which volumes of storage pools are online
    sessions, // the table of sessions
    session,  // who one session is
    availability,
    processes, // the process table
    options,
    events,  // event receivers and their rules
    streams, // the registry of output streams
    stream,  // one output stream
    threads, // the thread table
    trace,
    memory,  // the list of checked blocks
    console, // the last one: everybody may write a line
};
