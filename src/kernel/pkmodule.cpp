/*
 * Opens the module into a local object, so a failed load leaves the caller's Module untouched, and
 * issues whichever message has a number.
 */
#include "kernel/pkmodule.h"

#include <utility>

#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/module.h"

int pkLoadModule(const std::string& fileName, std::span<const char* const> names, std::span<void*> routines,
                 Message<Text> failure, Message<Text> success, Module* module)
{
    Module loaded;
    if (const std::string fault = loaded.open(fileName, names, routines); !fault.empty()) {
        TRACE(STARTUP, "Could not load module %s: %s", fileName.c_str(), fault.c_str());
        if (failure.number) outMsgf(failure, fileName);
        return -1;
    }
    if (success.number) outMsgf(success, fileName);
    // `loaded` ends with this function, so the module is handed over or kept before that.
    if (module)
        *module = std::move(loaded);
    else
        loaded.keep();
    return 0;
}
