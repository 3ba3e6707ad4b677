// The HTTP side: a session serves one request of a browser and ends. It has no part of the verbs that clients speak.
#pragma once

#include <functional>
#include <map>
#include <string>

struct SESSDESC;
struct SignOn;

struct HttpRequest {
    std::string method, url, body{};
    std::map<std::string, std::string> headers{}; // by their names in small letters
    const char* refusal = nullptr;                // the answer to what is no sound request
    std::string header(const std::string& name) const
    {
        const auto found = headers.find(name);
        return found == headers.end() ? std::string() : found->second;
    }
    std::string cookie(const std::string& name) const; // empty: it has none
};
// False: the sender has gone. Whether he is known, which the head tells, decides how long it may be.
[[nodiscard]] bool HttpReadRequest(SESSDESC& sess, HttpRequest& request, const std::function<bool()>& isKnown);

// Browsers see pages from now on. Until then, and on a storage agent, they are told that there are none.
void smServeBrowsers();

void SmWebProxySession(SESSDESC& sess, SignOn&); // a proxy asks for pages in the place of browsers

// All that the server says, line by line, until the routine answers false or the session ends.
void smWatchServer(SESSDESC& sess, const std::function<bool(const std::string& line)>& take);
