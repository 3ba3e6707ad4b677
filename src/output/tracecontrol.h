// The TRACE commands. The stream gets their output and errors.
#pragma once

#include <string>
#include <string_view>

class OutStreamDesc;

enum class TraceForm { plain = 0, tagged = 1 }; // tagged: for programs, each record between <trstar> and <trstop>

// Begins a trace; without a file it goes to the console. An existing file is replaced only if it is a trace. 0, or -1:
// no trace was begun.
int trBeginTrace(OutStreamDesc* out, const std::string& file, unsigned maxMegabytes, TraceForm form);
int trFlush(OutStreamDesc* out); // 0: all lines so far are on the disk
void trEndTrace(OutStreamDesc* out);
bool trIsActive();

// Enable and disable a class, a group of classes, or "*" for all.
void trEnableClasses(OutStreamDesc* out, std::string_view name);
void trDisableClasses(OutStreamDesc* out, std::string_view name = "*");
void trListClasses(OutStreamDesc* out);
void trQuery(OutStreamDesc* out);

// With a focus, only threads that work for one of the given nodes, sessions or processes write to the trace.
enum class TraceFocus { node = 1, session = 2, process = 3 };
void trFocusAdd(TraceFocus kind, std::string_view value);
void trFocusEnd(TraceFocus kind, std::string_view value);
void trFocusClear();
