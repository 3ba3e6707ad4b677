// What the TRACE commands do. Each writes to the stream what happened or what was wrong.
#pragma once

#include <string>
#include <string_view>

class outStreamDesc;

enum class TraceForm { plain = 0, tagged = 1 }; // tagged: for programs, each record between <trstar> and <trstop>

// No file: to the console. With a size the file goes on over its oldest lines when it is full; its first 64 KB stay.
// A file that exists is replaced, but only if it is a trace. 0, or -1: the trace has not begun.
int TrBeginTrace(outStreamDesc* out, const std::string& file, unsigned maxMegabytes, TraceForm form);
int TrFlush(outStreamDesc* out); // 0: all lines so far are on the disk
void TrEndTrace(outStreamDesc* out);
bool TrIsActive();

// A class, a group of classes, or "*" for all. They stay enabled when a trace ends.
void TrEnableClasses(outStreamDesc* out, std::string_view name);
void TrDisableClasses(outStreamDesc* out, std::string_view name = "*");
void TrListClasses(outStreamDesc* out);
void TrQuery(outStreamDesc* out);

// With a focus, only threads that work for one of these write to the trace.
enum class TraceFocus { node = 1, session = 2, process = 3 };
void TrFocusAdd(TraceFocus kind, std::string_view value);
void TrFocusEnd(TraceFocus kind, std::string_view value);
void TrFocusClear();
