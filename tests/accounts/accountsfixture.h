// A server's administration, over a new database.
#pragma once

#include <gtest/gtest.h>

#include "policy/pmdomain.h"
#include "support/commit.h"
#include "support/engine.h"

class Administration : public testing::Test
{
protected:
    Administration() { start(); }
    ~Administration() override { halt(); }
    void restart()
    {
        halt();
        engine.halt();
        engine.start();
        start();
    }

    TestEngine engine;

private:
    static void start()
    {
        EXPECT_EQ(admInit(), 0);
        EXPECT_EQ(pmInit(), 0); // nodes belong to policy domains
    }
    static void halt()
    {
        pmHalt();
        admHaltSettings();
    }
};
