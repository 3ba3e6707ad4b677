// The sessions of administrators.
#pragma once

#include "session/signon/smkind.h"

void smAdminSession(SmSession& sess, SignOn&); // returns when the session is over
