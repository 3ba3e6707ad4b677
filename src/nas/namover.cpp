// Data movers, and the lock and the results that they share with paths.
#include "accounts/admin.h"
#include "accounts/settings.h"
#include "db/tbanswer.h"
#include "db/tm.h"
#include "kernel/serverstate.h"
#include "nas/nacatalogue.h"

// Keeps data movers as rows of a table and as shared objects in moverDirectory. naLoadMovers fills
// the directory and starts to follow the table; from then on a changed row is read again by
// refresh at commit, so the functions that change movers write only to the table. Lookups use the
// directory, except on a storage agent, which reads the row. A change first takes the catalogue
// lock, as naLockMover does, and then writes in the same transaction. Passwords are enciphered
// with a seed made from the mover's name, so a new name needs a new cipher text.
const Table<DataMover> dataMovers{"NA.DataMover",
                                  1,
                                  {&DataMover::name, &DataMover::type, &DataMover::highAddress, &DataMover::port,
                                   &DataMover::user, &DataMover::clearPassword, nullptr, nullptr, &DataMover::format,
                                   &DataMover::isOnline, &DataMover::id, &DataMover::changedBy, &DataMover::changed,
                                   &DataMover::password}};
// The initialiser is what calls hide. It must stay below dataMovers, because objects in one source
// file are initialised in the order of their definitions.
static const bool isHidden = dataMovers.hide(&DataMover::clearPassword, &DataMover::password);

Directory<DataMover> moverDirectory;

// ---- The catalogue -------------------------------------------------------------------------------------------------

NaRc naLockCatalogue(TmTxnDesc* txn)
{
    // This mode conflicts with itself, so two transactions that change movers or paths cannot hold
    // the lock together. Any result but lockGranted counts as a conflict.
    return tmLock(HERE, txn, LockType::paths, 0, {}, LockMode::sharedIntentExclusive) != lockGranted ? naLockConflict
                                                                                                     : naOk;
}

NaRc naTableRc(SourceLine place, TbRc rc)
{
    return tbAnswer<NaRc>({naNoMemory, naNoDbSpace, naNoLogSpace, naInternal}, place, rc);
}

// ---- Passwords -----------------------------------------------------------------------------------------------------

enum MoverCipher : std::uint8_t { byDes = 1, byAes = 2 }; // the row does not tell which cipher was used

// mover.name must be final before this call, because it goes into the seed. Only the bytes of the
// result are kept, not the cipher, which is why naReadDmPassword has to try both. The clear
// password is emptied only after the encryption has worked.
NaRc naPutPassword(DataMover& mover, const std::string& password)
{
    StoredPassword stored;
    if (admEncryptPassword(password, admNameSum(mover.name), stored, true) != admOk) return naInternal;
    mover.password = stored.bytes;
    mover.clearPassword.clear();
    return naOk;
}

// Tries AES first and DES second, with the same seed. naInternal means that neither cipher could
// read the bytes.
NaRc naReadDmPassword(const DataMover& mover, std::string& password)
{
    const std::uint32_t seed = admNameSum(mover.name);
    const bool isRead = admDecryptPassword({mover.password, byAes}, seed, password) == admOk ||
                        admDecryptPassword({mover.password, byDes}, seed, password) == admOk;
    return isRead ? naOk : naInternal;
}

// ---- Memory --------------------------------------------------------------------------------------------------------

static std::atomic<std::uint32_t> lastId;

// Reads the row again and prepares its publication. A missing row is no error here: it publishes a
// null pointer, which naObtainDmAttr then answers with naNoMover.
static TbRc refresh(TmTxnDesc* txn, const std::string& name, AdmPublish& publish)
{
    const auto row = std::make_shared<DataMover>();
    row->name = name;
    const TbRc rc = dataMovers.fetch(txn, *row);
    const MoverPointer mover = rc ? nullptr : row;
    publish = [name, mover](AdmOwnView* own) { moverDirectory.publish(name, mover, own); };
    return rc == tbNotFound ? tbOk : rc;
}

// Following starts before the scan, so the rows that are replaced below are refreshed at commit as
// well. The transaction must be one that can write.
TbRc naLoadMovers(TmTxnDesc* txn)
{
    tbFollow(dataMovers.name,
             [](TmTxnDesc* in, TbColumns key, int) { admRefreshAtCommit(in, refresh, key[0].text()); });
    moverDirectory.clear();
    // Collected first and replaced after the loop, so that the table is not changed while it is
    // being scanned.
    std::vector<DataMover> old; // data movers whose passwords are not enciphered yet
    TbRc rc;
    for (const DataMover& row : dataMovers.scan(txn, rc)) {
        if (!row.clearPassword.empty()) old.push_back(row);
        moverDirectory.publish(row.name, std::make_shared<DataMover>(row));
        // Raises the counter to the highest stored id; with ids 3 and 7 the next mover gets 8.
        // Reading and storing are two steps, so loading has to be over before new ids are drawn.
        lastId = std::max(lastId.load(), row.id);
    }
    for (DataMover& row : old) {
        if (!rc && naPutPassword(row, row.clearPassword) != naOk) rc = tbNotAvailable;
        if (!rc) rc = dataMovers.replace(txn, row);
    }
    return rc;
}

// Use the mover only if the result is naOk: on a storage agent the pointer is also set when the
// row was not found, and then holds little more than the name.
NaRc naObtainDmAttr(const std::string& name, MoverPointer& mover)
{
    if (!isStorageAgent()) {
        mover = moverDirectory.find(name);
        return mover ? naOk : naNoMover;
    }
    const auto row = std::make_shared<DataMover>();
    row->name = name;
    TmTxn txn(HERE);
    const TbRc rc = dataMovers.fetch(txn, *row);
    mover = row;
    return rc == tbNotFound ? naNoMover : naTableRc(HERE, rc);
}

// ---- Changes -------------------------------------------------------------------------------------------------------

NaRc naLockMover(TmTxnDesc* txn, const std::string& name, DataMover& mover)
{
    // The lock comes before the fetch, so the row that the caller gets cannot be changed by
    // another holder of this lock before the caller writes it back.
    if (const NaRc rc = naLockCatalogue(txn)) return rc;
    mover.name = name;
    const TbRc rc = dataMovers.fetch(txn, mover);
    return rc == tbNotFound ? naNoMover : naTableRc(HERE, rc);
}

// Checks that the node exists, and locks it.
static NaRc checkNode(TmTxnDesc* txn, const std::string& name)
{
    Node node;
    const AdmAnswer answer = admLockNode(txn, name, node);
    if (answer == admNoNode) return naNoNode;
    if (answer) return answer == admLockConflict ? naLockConflict : naInternal;
    return node.type == NodeType::nas ? naOk : naNoNasNode;
}

// The node is locked before the catalogue. Here naNoMover is the good answer of naLockMover; naOk
// means that the name is taken. An id that was drawn is not given back if the insert fails.
NaRc naDefineDataMover(TmTxnDesc* txn, const std::string& administrator, DataMover mover)
{
    DataMover old;
    if (const NaRc rc = checkNode(txn, mover.name)) return rc;
    const NaRc rc = naLockMover(txn, mover.name, old);
    if (rc != naNoMover) return rc ? rc : naMoverExists;
    mover.id = ++lastId;
    admSign(mover, administrator);
    return naTableRc(HERE, dataMovers.insert(txn, mover));
}

NaRc naReplace(TmTxnDesc* txn, const std::string& administrator, DataMover mover)
{
    admSign(mover, administrator);
    return naTableRc(HERE, dataMovers.replace(txn, mover));
}

// Refuses while at least one path starts at the mover, so that no path is left without its source.
// The caller should hold the catalogue lock, or a path could be added after the test.
NaRc naDeleteDataMover(TmTxnDesc* txn, const DataMover& mover)
{
    NaPath path;
    const TbRc rc = naPaths.first(txn, path, mover.name, PathSource::dataMover);
    if (rc != tbNotFound) return rc ? naTableRc(HERE, rc) : naPathExists;
    return naTableRc(HERE, dataMovers.remove(txn, mover));
}

// ---- The node of a data mover --------------------------------------------------------------------------------------

// Inserts the data mover under its new name. The password is enciphered anew, since the key depends on the name.
static NaRc rename(TmTxnDesc* txn, DataMover mover, const std::string& newName)
{
    // Must be read while mover.name is still the old name, since the seed comes from it.
    AdmSecret password;
    if (const NaRc rc = naReadDmPassword(mover, password.text)) return rc;
    mover.name = newName;
    if (const NaRc rc = naPutPassword(mover, password.text)) return rc;
    return naTableRc(HERE, dataMovers.insert(txn, mover));
}

// Carries a new node name over to the mover and its paths. An empty newName deletes them all.
NaRc naFollowNode(TmTxnDesc* txn, const std::string& name, const std::string& newName)
{
    DataMover mover{name};
    // Most errors are ignored here because naLockMover fetches the row again and reports them. A
    // node without a mover needs no lock.
    if (dataMovers.fetch(txn, mover) == tbNotFound) return naOk;
    if (const NaRc rc = naLockMover(txn, name, mover)) return rc;
    std::vector<NaPath> paths;
    TbRc rc = naPaths.list(txn, paths, name, PathSource::dataMover);
    for (NaPath& path : paths) {
        // The source is part of the path's key, so the row is removed under the old name before
        // the new one is inserted. After a failure the rest of the loop changes nothing.
        if (!rc) rc = naPaths.remove(txn, path);
        path.source = newName;
        if (!rc && !newName.empty()) rc = naPaths.insert(txn, path);
    }
    if (rc) return naTableRc(HERE, rc);
    if (const TbRc failed = dataMovers.remove(txn, mover)) return naTableRc(HERE, failed);
    return newName.empty() ? naOk : rename(txn, mover, newName);
}
