// Streams between servers that are no verbs and have a form of their own. Both sides know when one runs.
#pragma once

#include <cstddef>
#include <span>

struct SESSDESC;

// The bytes go as they are: callers encipher the secrets in them. 0, or -1: the session has ended. What was sent has
// left at the latest with SmFlushVerb, or with the next receive.
[[nodiscard]] int SmSendStream(SESSDESC& sess, std::span<const std::byte> bytes);
[[nodiscard]] int SmRecvStream(SESSDESC& sess, std::span<std::byte> bytes); // all of it
