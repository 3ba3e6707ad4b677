#pragma once

// Who signs on at this agent is asked of the server and told to it, and whose session is cancelled.
void smUseServersAccounts(bool isUsed);
