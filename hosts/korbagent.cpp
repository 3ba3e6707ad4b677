// The storage agent as a program of its own.
#include "start/korbmain.h"

int main(int count, char** words) { return enterKorbMain(InstanceKind::storageAgent, {words, words + count}); }
