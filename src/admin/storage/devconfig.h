// The device configuration files, from which a process without its database learns what it must know to begin: who it
// is, and which servers there are. They hold commands, in lines that a person can read and mend.
#pragma once

// Takes the first file of the option DEVCONFIG that is right. 0, or 1 after a message: there is none.
int ssReadDevConfig();
