// The catalogue of paths and data movers, for the commands that change and show it. Whoever changes something locks the
// whole catalogue until his transaction ends, so that its entries fit together; there are few of them.
//
//     NaPath path;
//     if (NaRc rc = naLockPath(txn, to, from, path)) return rc;
//     path.isOnline = 0;
//     return naReplace(txn, administrator, path);
#pragma once

#include "command/admdirectory.h"
#include "db/table.h"
#include "kernel/message.h"
#include "nas/na.h"

extern const Table<NaPath> naPaths;
extern const Table<DataMover> dataMovers;
extern Directory<NaPath> pathDirectory; // of a server; by the names of the paths
extern Directory<DataMover> moverDirectory;

inline constexpr std::uint32_t naCatalogueLock = 88000; // fixed: the type of its lock

int naInit(); // at a server's start, after nodes and servers; 0, or -1 after a message
void naHalt();
void naServeLibraries();                       // from now on they reach their devices by the paths in memory
[[nodiscard]] int naLoadPaths(tmTxnDesc* txn); // TbRc
[[nodiscard]] int naLoadMovers(tmTxnDesc* txn);

// naNoPath, naNoMover; also for what memory does not show yet.
[[nodiscard]] NaRc naLockPath(tmTxnDesc* txn, const PathTo& to, const PathFrom& from, NaPath& path);
[[nodiscard]] NaRc naLockMover(tmTxnDesc* txn, const std::string& name, DataMover& mover);

// New ones, with all that the caller has set; the others are added. naPathExists, naNoSource; naMoverExists, naNoNode,
// naNoNasNode
[[nodiscard]] NaRc naDefinePath(tmTxnDesc* txn, const std::string& administrator, const PathTo& to,
                                const PathFrom& from, NaPath& path);
[[nodiscard]] NaRc naDefineDataMover(tmTxnDesc* txn, const std::string& administrator, DataMover mover);
// What was locked before, changed.
[[nodiscard]] NaRc naReplace(tmTxnDesc* txn, const std::string& administrator, NaPath path);
[[nodiscard]] NaRc naReplace(tmTxnDesc* txn, const std::string& administrator, DataMover mover);
[[nodiscard]] NaRc naDeletePath(tmTxnDesc* txn, const NaPath& path);
[[nodiscard]] NaRc naDeleteDataMover(tmTxnDesc* txn, const DataMover& mover); // naPathExists
// With a node its data mover gets another name, or without one ends; its paths, too.
[[nodiscard]] NaRc naFollowNode(tmTxnDesc* txn, const std::string& name, const std::string& newName);
[[nodiscard]] NaRc naPutPassword(DataMover& mover, const std::string& password);

NaRc naTableRc(SourceLine place, int tbRc, Message<Here, Int, Text> message, const TableBase& table);

// Whether the device of this server's path is the drive that it was when the path was defined. If not, the drive is
// looked for under other names where SANDISCOVERY allows it, and the path follows it. naNoPath after messages.
[[nodiscard]] NaRc MmsCheckTapeId(const PathTo& to, std::string& device);
void CheckAutoId(const PathTo& to, std::string& device); // the same for the changer of a library
void naTakePathOffline(const PathTo& to);                // that from this server; with a message

// ---- The device configuration --------------------------------------------------------------------------------------

std::string naConfigLines();                                          // that define the servers' paths anew
void naTakePath(const PathTo& to, const PathFrom& from, NaPath path); // into memory only: there is no database yet
