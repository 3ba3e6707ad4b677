// Requests from outside to end: Ctrl-C, SIGTERM and the end of the login session. They are taken by one thread, so
// that what they start may do everything that a thread may.
#pragma once

#include <functional>

void signalsHold(); // before the first thread starts: from now on the requests wait
void signalsServe(
    const std::function<void()>& onRequest); // runs until signalsRelease; onRequest is called once a request
void signalsRelease();

void signalsOnHangup(void (*work)()); // from now on SIGHUP asks for this, not for the end
