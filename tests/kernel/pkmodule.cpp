/*
 * Loads routines of a shared library by name and checks that one unknown name makes the whole call
 * fail, with even the slot of the known name null.
 */
#include "kernel/pkmodule.h"

#include "platform/module.h"

TEST(PkModule, findsAllRoutinesOrNone)
{
    const char* const names[] = {"cos", "sin"};
    void* routines[2] = {};
    Module module;
    ASSERT_EQ(pkLoadModule("libm.so.6", names, routines, {}, {}, &module), 0);
    EXPECT_EQ(reinterpret_cast<double (*)(double)>(routines[0])(0), 1);

    const char* const wrong[] = {"cos", "korbHasNoSuchRoutine"};
    EXPECT_EQ(pkLoadModule("libm.so.6", wrong, routines), -1);
    EXPECT_EQ(routines[0], nullptr);
    EXPECT_EQ(pkLoadModule("korbHasNoSuchModule.so", names, routines), -1);
}
