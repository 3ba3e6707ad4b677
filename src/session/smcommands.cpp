#include "session/smaffinity.h"
#include "session/smcancel.h"
#include "session/smquery.h"
#include "session/smshow.h"

void smRegisterSessionCommands()
{
    static constexpr AdmCommandRow commands[] = {
        {"QUERY SESSION", smQuerySession},
        {"CANCEL SESSION", smCancelSessionCmd},
        {"SHOW SESSIONS", smShowSessions},
        {"SHOW AFFINITYCLUSTER", smShowAffinityClusters},
    };
    admRegisterCommands(commands);
}
