// Mainframe clients have stored names in EBCDIC in some of their filespaces. These names are to be converted once.
#pragma once

class tmTxnDesc;

// Whether there are such names still; also when that cannot be found out, which is told.
[[nodiscard]] bool imZpxConversionNeeded(tmTxnDesc* txn);
