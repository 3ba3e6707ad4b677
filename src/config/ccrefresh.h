// The refresh of profiles. A managed server's thread fetches new versions: on request, when the configuration manager
// calls, and periodically. A configuration manager's thread calls the managed servers for NOTIFY SUBSCRIBERS.
#pragma once

#include <string>
#include <vector>

int ccStartRefresh(); // start step; 0, or an error that has been reported
void ccHaltRefresh();
void ccDoRefresh(); // starts a refresh, or has the running one repeated

// Held by commands that delete objects which a refresh would fetch again. Meanwhile no refresh begins; one that runs
// takes no more objects and is repeated afterwards.
class CcRefreshPause
{
public:
    CcRefreshPause();
    ~CcRefreshPause();
    CcRefreshPause(const CcRefreshPause&) = delete;
    CcRefreshPause& operator=(const CcRefreshPause&) = delete;
};
bool ccWasRefreshPaused(); // whether there was such a pause since the running refresh began

void CcDoNotify(const std::vector<std::string>& servers); // asks these managed servers to refresh
