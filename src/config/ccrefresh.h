// One thread keeps what a managed server has got up to date: when somebody asks for it, when the configuration manager
// calls, and every so many minutes. On a configuration manager it calls the managed servers. Who does not answer is
// tried again.
#pragma once

#include <string>
#include <vector>

int ccStartRefresh(); // start step; 0, or not after a message
void ccHaltRefresh();
void ccDoRefresh();                                       // now, or once more when one runs
void CcDoNotify(const std::vector<std::string>& servers); // that they shall do so
