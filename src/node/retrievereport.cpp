// Messages about objects that clients got, for the option REPORTRETRIEVE.
#include "inventory/imresolve.h"
#include "kernel/options.h"
#include "messages/session.h"
#include "node/nodesession.h"
#include "output/outmsg.h"

static void reportBackup(const NodeSession& session, const ImObjectNames& names, const ImVersionCounts& counts)
{
    const auto number = static_cast<int>(session.sess.sessNum);
    const auto version = static_cast<int>(counts.notOlder), versions = static_cast<int>(counts.all);
    if (session.sess.userId.empty())
        outMsgf(SESS_RETR_BACKUP, number, session.sess.id, names.node, names.filespace, names.object, names.kind,
                version, versions);
    else
        outMsgf(SESS_RETR_BACKUP_ADMIN, number, session.sess.userId, session.sess.id, names.node, names.filespace,
                names.object, names.kind, version, versions);
}

static void reportArchive(const NodeSession& session, const ImObjectNames& names)
{
    const auto number = static_cast<int>(session.sess.sessNum);
    if (session.sess.userId.empty())
        outMsgf(SESS_RETR_ARCHIVE, number, session.sess.id, names.node, names.filespace, names.object, names.kind);
    else
        outMsgf(SESS_RETR_ARCHIVE_ADMIN, number, session.sess.userId, session.sess.id, names.node, names.filespace,
                names.object, names.kind);
}

void nodeReportObjRestored(const NodeSession& session, std::uint64_t id, TmTxnDesc* shown)
{
    if (!options.reportRetrieve) return;
    TmTxnDesc* const txn = shown ? shown : static_cast<TmTxnDesc*>(*session.txn);
    ImObjectNames names;
    ImVersionCounts counts;
    if (const ImRc rc = imResolveObject(txn, id, names))
        return outDiagf(HERE, "Error %d reporting that session %u has restored object %llu.", rc, session.sess.sessNum,
                        static_cast<unsigned long long>(id));
    const ImRc rc = imCountVersionsById(txn, id, counts);
    if (rc == imNotFound) return reportArchive(session, names);
    if (!rc) return reportBackup(session, names, counts);
    outDiagf(HERE, "Error %d counting the versions of object %llu.", rc, static_cast<unsigned long long>(id));
}
