// Streams of bytes that servers send each other outside of verbs.
#pragma once

#include <cstddef>
#include <span>

struct SESSDESC;

// Sends the bytes as they are: callers encipher the secrets in them. 0, or -1: the session has ended. The bytes can be
// held back until the next SmFlushVerb or receive.
[[nodiscard]] int SmSendStream(SESSDESC& sess, std::span<const std::byte> bytes);
[[nodiscard]] int SmRecvStream(SESSDESC& sess, std::span<std::byte> bytes); // fills all of `bytes`
