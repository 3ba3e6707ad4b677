#pragma once

#include "node/node.h"

int SmDoObjRtrv(NodeSession& node, const Verb& verb); // also for other verbs that ask for objects in pools
