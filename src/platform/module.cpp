/*
 * Loads a shared library and looks up its routines, as one step that succeeds or fails as a whole.
 * A Module owns its library until it is closed, unless it gives up the handle to keep the library
 * loaded.
 */
#include "platform/module.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

Module& Module::operator=(Module&& other) noexcept
{
    // The other object receives the former library and closes it when it is destroyed.
    std::swap(handle, other.handle);
    return *this;
}

void Module::close()
{
    if (void* const loaded = std::exchange(handle, nullptr)) dlclose(loaded);
}

bool moduleIsSafe(const std::string& file)
{
    struct stat found {
    };
    const auto isSafe = [&found] {
        return (found.st_uid == 0 || found.st_uid == geteuid()) && !(found.st_mode & (S_IWGRP | S_IWOTH));
    };
    return stat(file.c_str(), &found) == 0 && S_ISREG(found.st_mode) && isSafe();
}

std::string Module::open(const std::string& file, std::span<const char* const> names, std::span<void*> routines)
{
    close();
    std::fill(routines.begin(), routines.end(), nullptr);
    // RTLD_NOW makes unresolved symbols fail here, not at a later call.
    handle = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) return dlerror();
    std::string missing;
    // `routines` needs at least as many places as `names`.
    for (std::size_t i = 0; i < names.size() && missing.empty(); i++)
        if (!(routines[i] = dlsym(handle, names[i]))) missing = names[i];
    if (missing.empty()) return "";
    std::fill(routines.begin(), routines.end(), nullptr);
    close();
    return "Routine " + missing + " not found in library " + file;
}
