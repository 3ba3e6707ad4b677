// File data, and exports to other servers.
#include "export/xisessions.h"
#include "pending/pending.h"

// PENDING defines a whole function, so these three link like finished ones; the last argument is
// what callers get.
PENDING(XiRc, XiExportFileData, (XiExport&), xiInternal)
PENDING(std::unique_ptr<XiOutput>, XiConnectTarget, (XiParms&), nullptr)
PENDING(AdmRc, XiRestartOperation, (admCmdDesc&, tmTxn&, const ExportSession&), RC_NOTAVAILABLE)

static PENDING(XiRc, readFileData, (XiImport&), xiInternal)

    static constexpr unsigned ofNodes = xiIn(XiKind::server, XiKind::node);
// The rows share one reader, so a record of these types reaches readFileData() and ends with
// xiInternal.
static constexpr XiRecordRow rows[] = {
    {XiType::filespace, "File System", ofNodes, readFileData, true},
    {XiType::accessRule, "FS Auth", ofNodes, readFileData, true},
    {XiType::archive, "Archive File", ofNodes, readFileData, true},
    {XiType::backup, "Backup File", ofNodes, readFileData, true},
    {XiType::spaceManaged, "SM File", ofNodes, readFileData, true},
};
// The comma yields true after the call, which lets a static initializer do the registration.
static const bool areRegistered = (xiRegisterRecords(rows), true);
