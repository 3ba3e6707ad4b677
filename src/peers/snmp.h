// The SNMP subagent: a program that gets the events of the receiver SNMP as traps.
#pragma once

int peerSnmpStart(); // start step; always 0
void peerSnmpHalt();
