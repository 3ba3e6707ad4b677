// The storage agent as a program of its own.
#include "start/arguments.h"
#include "start/korbmain.h"

int main(int count, char** words) { return enterKorbMain(InstanceKind::storageAgent, takeArguments(count, words)); }
