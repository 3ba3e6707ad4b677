// Whether a command has reported an error on its stream.
#pragma once

class OutStreamDesc;

void outNoteError(OutStreamDesc& stream);
bool outTakeError(OutStreamDesc& stream); // whether there was an error since the last call
