// Sessions of other servers and storage agents. Their routines return when the session is over.
#pragma once

#include "session/signon/smkind.h"

void peerLibraryServerSession(SmSession& sess, SignOn&);
void peerEventLogSession(SmSession& sess, SignOn&);
void peerDatabaseServerSession(SmSession& sess, SignOn&); // a storage agent works with this server's tables
void peerAgentSession(SmSession& sess, SignOn& signOn);   // a storage agent passes on the session of a client

bool peerHasAgentPath(const std::string& server); // whether the server is a storage agent
