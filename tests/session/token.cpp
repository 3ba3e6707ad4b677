/*
 * Makes tokens for names of 1, 5 and 64 characters and checks that secCheckToken accepts them only
 * with the same name, password and server name, and then gives back the date they were made with.
 * Changed, lengthened or malformed tokens must fail.
 */
#include "session/signon/token.h"

#include "accounts/settings.h"

TEST(Token, ProvesNameAndPasswordAndTellsTheTime)
{
    static constexpr Date made{124, 3, 31, 2, 30, 0};
    for (const std::string& name : {std::string("A"), std::string("ADMIN"), std::string(64, 'X')}) {
        const std::string token = secMakeToken(name, made, "SECRET", admGetServerName());
        EXPECT_EQ(token.size(), 2 * name.size() + 14);
        Date date;
        EXPECT_TRUE(secCheckToken(token, name, "SECRET", date));
        EXPECT_EQ(date, made);
        EXPECT_FALSE(secCheckToken(token, name, "CHANGED", date));
        EXPECT_FALSE(secCheckToken(token, name + "X", "SECRET", date));
        EXPECT_FALSE(secCheckToken(token + "0", name, "SECRET", date));
        EXPECT_FALSE(secCheckToken(secMakeToken(name, made, "SECRET", "OTHER"), name, "SECRET", date));
        for (std::size_t i = 0; i < token.size(); i++) {
            std::string forged = token;
            // A '7' becomes '8' and all else becomes '7', so the forged token differs from the
            // true one at exactly this place.
            forged[i] = forged[i] == '7' ? '8' : '7';
            EXPECT_FALSE(secCheckToken(forged, name, "SECRET", date)) << i;
        }
    }
    Date date;
    for (const char* token : {"", "0", "no digits at all"}) EXPECT_FALSE(secCheckToken(token, "ADMIN", "SECRET", date));
}
