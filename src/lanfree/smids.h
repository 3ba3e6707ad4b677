#pragma once

void smUseServersIds(); // from now on, whoever needs an id gets one of the server's
