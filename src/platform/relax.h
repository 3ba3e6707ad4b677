// A moment's rest for a thread that looks again and again at something that is about to change.
#pragma once

inline void relaxThread()
{
#if defined(__x86_64__)
    __builtin_ia32_pause();
#endif
}
