// A short pause for a thread that polls a value which is about to change.
#pragma once

inline void relaxThread()
{
#if defined(__x86_64__)
    __builtin_ia32_pause();
#endif
}
