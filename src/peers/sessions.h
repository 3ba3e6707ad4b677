// Sessions of other servers and storage agents. Their routines return when the session is over.
#pragma once

#include "session/signon/smkind.h"

void smLibraryServerSession(SmSession& sess, SignOn&);
void smEventLogSession(SmSession& sess, SignOn&);
void smDatabaseServerSession(SmSession& sess, SignOn&); // a storage agent works with this server's tables
void smAgentSession(SmSession& sess, SignOn& signOn);   // a storage agent passes on the session of a client

bool smHasAgentPath(const std::string& server); // whether the server is a storage agent
