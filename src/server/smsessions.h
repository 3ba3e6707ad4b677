// Sessions of administrators, other servers and storage agents. Their routines return when the session is over.
#pragma once

#include "session/signon/smkind.h"

void SmAdminSession(SESSDESC& sess, SignOn&);
void SmLibraryServerSession(SESSDESC& sess, SignOn&);
void SmEventLogSession(SESSDESC& sess, SignOn&);
void SmDatabaseServerSession(SESSDESC& sess, SignOn&); // a storage agent works with this server's tables
void SmAgentSession(SESSDESC& sess, SignOn& signOn);   // a storage agent passes on the session of a client

bool smHasAgentPath(const std::string& server); // whether the server is a storage agent
