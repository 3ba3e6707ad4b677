// Whether a stream was told a message of severity E.
#pragma once

class outStreamDesc;

void outNoteError(outStreamDesc& stream);
bool outTakeError(outStreamDesc& stream); // since the last call
