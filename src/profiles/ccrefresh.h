// The refresh of profiles: on request, when the configuration manager calls, and periodically.
#pragma once

#include <string>
#include <vector>

int ccStartRefresh();
void ccHaltRefresh();
void ccDoRefresh(); // starts a refresh; if one is running, repeats it afterwards

// While this object exists, no refresh begins. Commands hold it while they delete what a refresh would fetch again.
class CcRefreshPause
{
public:
    CcRefreshPause();
    ~CcRefreshPause();
    CcRefreshPause(const CcRefreshPause&) = delete;
    CcRefreshPause& operator=(const CcRefreshPause&) = delete;
};
bool ccWasRefreshPaused(); // whether there was a pause since the running refresh began

// Has these managed servers fetch their profiles soon.
void ccDoNotify(const std::vector<std::string>& servers);
