// The SNMP subagent: a program that gets the events of the receiver SNMP as traps.
#pragma once

int smSnmpStart(); // start step; always 0
void smSnmpHalt();
