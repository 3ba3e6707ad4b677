// One thread keeps what a managed server has got up to date: on request, when the configuration manager calls, and
// every so many minutes. On a configuration manager it calls the managed servers. A server that does not answer is
// tried again.
#pragma once

#include <string>
#include <vector>

int ccStartRefresh(); // start step; 0, or not after a message
void ccHaltRefresh();
void ccDoRefresh(); // now, or once more when one runs

// Held by commands that give up what a refresh would bring back. Meanwhile no refresh begins, and one that runs takes
// nothing more and is repeated afterwards.
class CcRefreshPause
{
public:
    CcRefreshPause();
    ~CcRefreshPause();
    CcRefreshPause(const CcRefreshPause&) = delete;
    CcRefreshPause& operator=(const CcRefreshPause&) = delete;
};
bool ccWasRefreshPaused(); // there was such a pause since it began

void CcDoNotify(const std::vector<std::string>& servers); // calls them to refresh
