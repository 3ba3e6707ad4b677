// Sessions of administrators who watch the server: a remote console shows what the server says, a mount console what it
// asks of operators. Both run until their peer leaves or the session is ended.
#pragma once

struct SESSDESC;

void SmRemoteConsoleSession(SESSDESC& sess);
void SmMountConsoleSession(SESSDESC& sess);
