// Waits for a process that is in a command's way, and tells whether a command has failed.
#pragma once

class OutStreamDesc;

// For a command that cannot begin because of another process. With WAIT=YES, waits for a second. True: try again.
[[nodiscard]] bool admAwaitTurn(const OutStreamDesc* out, bool waits);

// Whether a command has failed: it has reported an error since the last call, or its return code is neither RC_OK nor
// RC_NOTFOUND.
bool admHasFailed(OutStreamDesc* out, int returnCode);
