// The SNMP subagent: a program that gets the events of the receiver SNMP as traps.
#pragma once

#include "output/receivers/record.h"

int smSnmpStart(); // start step; always 0
void smSnmpHalt();
bool snmpTrap(const EventRecord& trap); // false: it could not be sent, or there is no subagent
