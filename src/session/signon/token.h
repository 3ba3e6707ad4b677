// Sign-on tokens, which stand for an administrator's password. A token contains the time at which it was made, and is
// valid only on the server that it was made for.
#pragma once

#include <string>
#include <string_view>

#include "kernel/date.h"

// Makes a token for `server`, in hexadecimal digits. Empty when the crypto library refuses.
[[nodiscard]] std::string secMakeToken(std::string_view name, Date date, std::string_view password,
                                       const std::string& server);

// Whether this is a token of that name and password for this server; `date` gets the time at which it was made. Guesses
// of tokens are slowed down like guesses of passwords.
[[nodiscard]] bool secCheckToken(std::string_view token, std::string_view name, std::string_view password, Date& date);
