// What may be read of a command by others.
#include "command/command.h"

TEST(CommandLines, PasswordsAreMasked)
{
    const std::pair<const char*, const char*> cases[] = {
        {"reg n ann secret contact='the boss'", "reg n ann ?***? contact=\"the boss\""},
        {"UPDATE ADMIN joe 'se cret' passexp=9", "UPDATE ADMIN joe ?***? passexp=9"},
        {"set serverpassword secret", "set serverpassword ?***?"},
        {"register userid joe se cret contact=the boss", "register userid joe ?***? ?***? contact=the boss"},
        {"define server x pa=secret SERVERPA=secret hla=1", "define server x pa=?***? SERVERPA=?***? hla=1"},
        {"query node ann f=d", "query node ann f=d"},
        {"select node_name from nodes", "select node_name from nodes"},
        {"reg n ann 'secret", "reg ..."},
        {"def scr all 'register node ann secret' line=3", "def scr all ?***? line=3"},
        {"run all secret verbose=yes", "run all ?***? verbose=yes"},
        {"south:reg n ann secret", "south: reg n ann ?***?"},
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(admMaskPasswords(text), shown);
}
