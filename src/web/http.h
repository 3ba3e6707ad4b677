// HTTP sessions: each serves one request of a browser and ends.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "session/session.h"

struct SignOn;

struct HttpRequest {
    std::string method, url, body{};
    std::map<std::string, std::string> headers{}; // by their names in small letters
    const char* refusal = nullptr;                // the status that refuses an invalid request; null: none
    std::string header(const std::string& name) const
    {
        const auto found = headers.find(name);
        return found == headers.end() ? std::string() : found->second;
    }
    std::string cookie(const std::string& name) const;
};
// Reads a request. After the headers, `isKnown` tells whether the browser has signed on. If not, only a short request
// is taken. False: the session is over.
[[nodiscard]] bool httpReadRequest(SmSession& sess, HttpRequest& request, const std::function<bool()>& isKnown);

// Runs a call that may wait for the peer. Meanwhile the session is in `state`. False: the call has failed, or the
// session is over.
bool httpTransfer(SmSession& sess, SessState state, const std::function<bool()>& call);

// From now on browsers get pages.
void htServeBrowsers();

void htProxySession(SmSession& sess, SignOn&); // a web proxy, which requests pages for browsers
