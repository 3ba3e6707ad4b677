// Signals that ask the process to end: Ctrl-C, SIGTERM and SIGHUP. One thread takes them, so handlers may do anything.
#pragma once

#include <functional>

void signalsHold();                                        // call it before the first thread starts
void signalsServe(const std::function<void()>& onRequest); // calls onRequest for each request, until signalsRelease
void signalsRelease();

void signalsOnHangup(void (*work)()); // SIGHUP starts this work and no longer ends the process
