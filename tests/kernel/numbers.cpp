#include "kernel/numbers.h"

TEST(Numbers, RandomRowIsTheStandardOne)
{
    std::int32_t seed = 1;
    for (int i = 0; i < 10000; i++) randInt(seed);
    EXPECT_EQ(seed, 1043618065); // published for this generator
}
