// Macros for the thread-safety analysis of clang. clang++ -fsyntax-only -Wthread-safety checks them.
#pragma once

#if defined(__clang__)
// With clang a macro becomes an attribute.
#define KORB_THREAD_ANNOTATION(x) __attribute__((x))
#else
// Other compilers see nothing, so the annotated code still builds there, but unchecked.
#define KORB_THREAD_ANNOTATION(x)
#endif

// Marks a class as a lock, so that the macros below can name its objects.
#define CAPABILITY(name) KORB_THREAD_ANNOTATION(capability(name))
#define SCOPED_CAPABILITY KORB_THREAD_ANNOTATION(scoped_lockable)
#define GUARDED_BY(mutex) KORB_THREAD_ANNOTATION(guarded_by(mutex))
// The caller must already hold the lock; with EXCLUDES it must not.
#define REQUIRES(...) KORB_THREAD_ANNOTATION(requires_capability(__VA_ARGS__))
#define EXCLUDES(...) KORB_THREAD_ANNOTATION(locks_excluded(__VA_ARGS__))
#define ACQUIRE(...) KORB_THREAD_ANNOTATION(acquire_capability(__VA_ARGS__))
#define RELEASE(...) KORB_THREAD_ANNOTATION(release_capability(__VA_ARGS__))
#define ACQUIRE_SHARED(...) KORB_THREAD_ANNOTATION(acquire_shared_capability(__VA_ARGS__))
#define RELEASE_SHARED(...) KORB_THREAD_ANNOTATION(release_shared_capability(__VA_ARGS__))
#define TRY_ACQUIRE_SHARED(...) KORB_THREAD_ANNOTATION(try_acquire_shared_capability(__VA_ARGS__))
#define TRY_ACQUIRE(...) KORB_THREAD_ANNOTATION(try_acquire_capability(__VA_ARGS__))
// Turns the check off for one function, whose locking then rests on its author.
#define NO_THREAD_SAFETY_ANALYSIS KORB_THREAD_ANNOTATION(no_thread_safety_analysis)
