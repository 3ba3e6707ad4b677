// The refresh of profiles: on request, when the configuration manager calls, and periodically.
#pragma once

#include <string>
#include <vector>

int ccStartRefresh(); // start step
void ccHaltRefresh();
void ccDoRefresh(); // starts a refresh, or has the running one repeated

// Held by commands that delete objects which a refresh would fetch again. Meanwhile no refresh begins.
class CcRefreshPause
{
public:
    CcRefreshPause();
    ~CcRefreshPause();
    CcRefreshPause(const CcRefreshPause&) = delete;
    CcRefreshPause& operator=(const CcRefreshPause&) = delete;
};
bool ccWasRefreshPaused(); // whether there was a pause since the running refresh began

void CcDoNotify(const std::vector<std::string>& servers);
