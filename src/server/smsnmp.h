// The SNMP subagent: a program that gets the events of the receiver SNMP as traps, for monitoring.
#pragma once

#include "output/receivers/record.h"

int smSnmpStart(); // start step; does nothing unless the options name SNMP. Always 0: the server works without it
void smSnmpHalt(); // signs off from the subagent
bool snmpTrap(const EventRecord& trap); // false: it could not be sent, or there is no subagent
