// The server as a program of its own.
#include "start/arguments.h"
#include "start/korbmain.h"

int main(int count, char** words) { return enterKorbMain(InstanceKind::server, takeArguments(count, words)); }
