// The place in the source that a diagnostic, an assertion or a trace line comes from.
#pragma once

struct SourceLine {
    const char* file; // without its folders
    int line;
};

#define HERE                                                                                                           \
    SourceLine { __FILE_NAME__, __LINE__ }
