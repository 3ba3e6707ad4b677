// One thread keeps what a managed server has got up to date: when somebody asks for it, when the configuration manager
// calls, and every so many minutes. On a configuration manager it calls the managed servers. Who does not answer is
// tried again.
#pragma once

#include <string>
#include <vector>

int ccStartRefresh(); // start step; 0, or not after a message
void ccHaltRefresh();
void ccDoRefresh(); // now, or once more when one runs

// Somebody gives up what a refresh would bring back. While this lasts none begins, and one that runs takes nothing more
// and is repeated afterwards.
class CcRefreshPause
{
public:
    CcRefreshPause();
    ~CcRefreshPause();
    CcRefreshPause(const CcRefreshPause&) = delete;
    CcRefreshPause& operator=(const CcRefreshPause&) = delete;
};
bool ccIsRefreshOvertaken(); // there was such a pause since it began

void CcDoNotify(const std::vector<std::string>& servers); // that they shall do so
