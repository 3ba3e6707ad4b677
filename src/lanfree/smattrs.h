#pragma once

#include "lanfree/dbsession.h"
#include "session/agentattr.h"

// Asks the server what no table answers. The question has its own fields already. None: refused or lost, which is told.
[[nodiscard]] Verb smStgAgentGetAttrs(DbExchange& exchange, AgentQuestion kind, VerbBuilder& question);

void smUseServersNotes(bool isUsed); // on cancelled sessions
