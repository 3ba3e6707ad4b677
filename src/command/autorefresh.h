#pragma once

inline thread_local bool admIsAutoRefresh = false; // the thread runs a command that a web page repeats by itself
