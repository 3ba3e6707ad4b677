// Sessions of other servers and storage agents. Their routines return when the session is over.
#pragma once

#include "session/signon/smkind.h"

void smLibraryServerSession(SESSDESC& sess, SignOn&);
void smEventLogSession(SESSDESC& sess, SignOn&);
void smDatabaseServerSession(SESSDESC& sess, SignOn&); // a storage agent works with this server's tables
void smAgentSession(SESSDESC& sess, SignOn& signOn);   // a storage agent passes on the session of a client

bool smHasAgentPath(const std::string& server); // whether the server is a storage agent
