// The deletion of what its retention no longer keeps.
#pragma once

// Expires every so many hours, as its option says. It ends when that is 0, and says so in the inventory's state in the
// same step, under the mutex.
int ImExpirationThread();
