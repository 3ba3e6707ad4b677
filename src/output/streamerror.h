// Whether a stream has got a message of severity E or S.
#pragma once

class outStreamDesc;

void outNoteError(outStreamDesc& stream);
bool outTakeError(outStreamDesc& stream); // since the last call
