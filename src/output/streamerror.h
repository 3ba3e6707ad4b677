// Whether a command has reported an error on its stream.
#pragma once

class outStreamDesc;

void outNoteError(outStreamDesc& stream);
bool outTakeError(outStreamDesc& stream); // whether there was an error since the last call
