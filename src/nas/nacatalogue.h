// The catalogue of paths and data movers, for the commands that change and show it. Each change locks the whole
// catalogue until its transaction ends, so that the entries fit together.
//
//     NaPath path;
//     if (NaRc rc = naLockPath(txn, to, from, path)) return rc;
//     path.isOnline = 0;
//     return naReplace(txn, administrator, path);
#pragma once

#include "accounts/accounts.h"
#include "db/table.h"
#include "nas/na.h"

extern const Table<NaPath> naPaths;
extern const Table<DataMover> dataMovers;
extern Directory<NaPath> pathDirectory; // by the names of the paths
extern Directory<DataMover> moverDirectory;

int naInit(); // start step, after the start steps of nodes and servers; not 0: it failed, which has been reported
void naHalt();
void naServeLibraries(); // from now on libraries reach their devices by the paths in memory
[[nodiscard]] TbRc naLoadPaths(TmTxnDesc* txn);
[[nodiscard]] TbRc naLoadMovers(TmTxnDesc* txn);

// Lock the catalogue, and read the row of a path or data mover.
[[nodiscard]] NaRc naLockPath(TmTxnDesc* txn, const PathTo& to, const PathFrom& from, NaPath& path);
[[nodiscard]] NaRc naLockMover(TmTxnDesc* txn, const std::string& name, DataMover& mover);

// Enter a new path or data mover with the attributes that the caller has set. naNoSource: the path's server or data
// mover does not exist. naNoNasNode: the data mover's node is not of the type NAS.
[[nodiscard]] NaRc naDefinePath(TmTxnDesc* txn, const std::string& administrator, const PathTo& to,
                                const PathFrom& from, NaPath& path);
[[nodiscard]] NaRc naDefineDataMover(TmTxnDesc* txn, const std::string& administrator, DataMover mover);
// Replace or delete a row that naLockPath or naLockMover has read.
[[nodiscard]] NaRc naReplace(TmTxnDesc* txn, const std::string& administrator, NaPath path);
[[nodiscard]] NaRc naReplace(TmTxnDesc* txn, const std::string& administrator, DataMover mover);
[[nodiscard]] NaRc naDeletePath(TmTxnDesc* txn, const NaPath& path);
[[nodiscard]] NaRc naDeleteDataMover(TmTxnDesc* txn, const DataMover& mover); // naPathExists: it has paths
// Renames a node's data mover, and its paths, when the node is renamed. An empty new name deletes them.
[[nodiscard]] NaRc naFollowNode(TmTxnDesc* txn, const std::string& name, const std::string& newName);
[[nodiscard]] NaRc naPutPassword(DataMover& mover, const std::string& password);

NaRc naTableRc(SourceLine place, TbRc rc);

// Checks that this server's path still leads to the drive for which it was defined. If not, the drive is looked for
// under other device names and the path is changed. naNoPath: it was not found.
[[nodiscard]] NaRc naCheckTapeId(const PathTo& to, std::string& device);
void checkAutoId(const PathTo& to, std::string& device); // finds the changer of a library in the same way
void naTakePathOffline(const PathTo& to);                // the path from this server; with a message

// ---- The device configuration --------------------------------------------------------------------------------------

std::string naConfigLines();                                          // commands that define the servers' online paths
void naTakePath(const PathTo& to, const PathFrom& from, NaPath path); // into memory, for a process without database
