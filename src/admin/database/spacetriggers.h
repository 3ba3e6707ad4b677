// The triggers by which the database and the recovery log grow before they are full.
#pragma once

// At the start, once tables can be read: those that are defined watch from now on. What fails has been reported.
void admStartSpaceTriggers();
