// The database as a whole, for commands.
#pragma once

void admEndHolds(); // halt step: whatever halts now may need the database
