// Commands that nobody watches, of a schedule, a script or a file: when their turn comes, and what came of them.
#pragma once

class outStreamDesc;

// When another process does the same work: rests a second, and says whether to try the begin again. Commands with
// WAIT=YES do, until their session is cancelled or the server halts.
[[nodiscard]] bool admAwaitTurn(const outStreamDesc* out, bool waits);

// Right after a command, for each one that writes to the stream. A query that has found nothing has done its work;
// whatever has told an error has not, though both can end with RC_NOTFOUND.
bool admHasFailed(outStreamDesc* out, int returnCode);
