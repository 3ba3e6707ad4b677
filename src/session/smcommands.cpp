// The commands about sessions.
#include "session/smaffinity.h"
#include "session/smcancel.h"
#include "session/smquery.h"
#include "session/smshow.h"

void smRegisterSessionCommands()
{
    static constexpr AdmCommandRow commands[] = {
        {"QUERY", 1, "SESSION", 2, smQuerySession},
        {"CANCEL", 3, "SESSION", 2, smCancelSessionCmd},
        {"SHOW", 2, "SESSIONS", 4, SmShowSessions},
        {"SHOW", 2, "AFFINITYCLUSTER", 4, SmShowAffinityClusters},
    };
    admRegisterCommands(commands);
}
