// Administrative sessions: a peer signs on as an administrator, sends commands as text and gets their output back.
#pragma once

void smStartAdminSessions(); // for tests that had others serve them: from now on they are these again
