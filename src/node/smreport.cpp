// Messages about objects that clients got, for the option REPORTRETRIEVE.
#include "inventory/imresolve.h"
#include "kernel/options.h"
#include "messages/session.h"
#include "node/node.h"
#include "output/outmsg.h"

static void reportBackup(const NodeSession& node, const ImObjectNames& names, const ImVersionCounts& counts)
{
    const auto session = static_cast<int>(node.sess.sessNum);
    const auto version = static_cast<int>(counts.notOlder), versions = static_cast<int>(counts.all);
    // A session with a user id gets the variant of the message that names this user as well as the
    // node. The archive messages follow the same pattern.
    if (node.sess.userId.empty())
        outMsgf(SESS_RETR_BACKUP, session, node.sess.id, names.node, names.filespace, names.object, names.kind, version,
                versions);
    else
        outMsgf(SESS_RETR_BACKUP_ADMIN, session, node.sess.userId, node.sess.id, names.node, names.filespace,
                names.object, names.kind, version, versions);
}

static void reportArchive(const NodeSession& node, const ImObjectNames& names)
{
    const auto session = static_cast<int>(node.sess.sessNum);
    if (node.sess.userId.empty())
        outMsgf(SESS_RETR_ARCHIVE, session, node.sess.id, names.node, names.filespace, names.object, names.kind);
    else
        outMsgf(SESS_RETR_ARCHIVE_ADMIN, session, node.sess.userId, node.sess.id, names.node, names.filespace,
                names.object, names.kind);
}

void smReportObjRestored(const NodeSession& node, std::uint64_t id, TmTxnDesc* shown)
{
    // Checked first, so that without the option a restore costs no lookups.
    if (!options.reportRetrieve) return;
    // Objects from a loaded table of contents can be seen only in the transaction given for them;
    // all others are found in that of the session.
    TmTxnDesc* const txn = shown ? shown : static_cast<TmTxnDesc*>(*node.txn);
    ImObjectNames names;
    ImVersionCounts counts;
    // Trouble with the report goes to the diagnostics only. The function returns nothing, so the
    // restore itself goes on unharmed.
    if (const ImRc rc = imResolveObject(txn, id, names))
        return outDiagf(HERE, "Error %d reporting that session %u has restored object %llu.", rc, node.sess.sessNum,
                        static_cast<unsigned long long>(id));
    const ImRc rc = imCountVersionsById(txn, id, counts);
    // The lookup of versions also tells the two kinds apart: an object whose names resolve but
    // which has no versions to count is reported as an archive.
    if (rc == imNotFound) return reportArchive(node, names);
    if (!rc) return reportBackup(node, names, counts);
    outDiagf(HERE, "Error %d counting the versions of object %llu.", rc, static_cast<unsigned long long>(id));
}
