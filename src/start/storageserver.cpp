#include "start/storageserver.h"

#include "admin/deviceconfig/serversconfig.h"
#include "kernel/optionfile.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "start/instance.h"
#include "start/startmode.h"

int runSetStorageServer(StartRequest& request)
{
    AdmCmdDesc cmd;
    cmd.name = "SETSTORAGESERVER";
    if (request.kind == InstanceKind::server) { // the mode would change the server's device configuration
        outMsgf(START_NOT_ON_SERVER, cmd.name);
        return 2;
    }
    if (readModeCommand(request, cmd) != RC_OK || !takeInstance(request)) return 1;
    const int rc = optReadFile(optFileName()) ? 1 : admSetStorageServerCmd(cmd);
    leaveInstance();
    return rc;
}
