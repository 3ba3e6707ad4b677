// What came of a command that nobody watches: of a schedule, of a script, of a file.
#pragma once

class outStreamDesc;

// Right after a command, for each one that writes to the stream. A query that has found nothing has done its work;
// whatever has told an error has not, though both can end with RC_NOTFOUND.
bool admHasFailed(outStreamDesc* out, int returnCode);
