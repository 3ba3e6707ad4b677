// A dump of the process's memory for the debugger, while the process goes on.
#pragma once

// Writes the dump, in which a debugger finds only the calling thread. 0, or the system's error number: ENOTSUP when the
// machine's settings allow no dump.
[[nodiscard]] int coreWrite();
