// The start mode that tells a storage agent which server it works for. It needs the instance's files and nothing else.
#include "start/storageserver.h"

#include "admin/serversconfig.h"
#include "kernel/optionfile.h"
#include "kernel/strings.h"
#include "start/instance.h"
#include "start/steps.h"

int runSetStorageServer(StartRequest& request)
{
    if (!takeInstance(request)) return 1;
    std::string parameters;
    for (std::size_t i = 1; i < request.words.size(); i++) parameters += request.words[i] + " ";
    const int rc = optReadFile(optFileName()) ? 1 : admSetStorageServerCmd(parameters);
    leaveInstance();
    return rc;
}
