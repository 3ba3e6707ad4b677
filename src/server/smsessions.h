// Sessions of administrators, other servers and storage agents. Each routine returns when the session is over.
#pragma once

#include "session/signon/smkind.h"

void SmAdminSession(SESSDESC& sess, SignOn&); // sends commands as text, and gets their output back
void SmLibraryServerSession(SESSDESC& sess, SignOn&);
void SmEventLogSession(SESSDESC& sess, SignOn&);
void SmDatabaseServerSession(SESSDESC& sess, SignOn&); // of an agent, for its tables
void SmAgentSession(SESSDESC& sess, SignOn& signOn);   // of an agent, for one of its clients

bool smHasAgentPath(const std::string& server); // see smIsAgent
