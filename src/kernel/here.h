// A place in the source, for diagnostics, assertions and trace lines.
#pragma once

struct SourceLine {
    const char* file; // without its folders
    int line;
};

#define HERE                                                                                                           \
    SourceLine { __FILE_NAME__, __LINE__ }
