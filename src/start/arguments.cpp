/*
 * Copies the arguments before it masks passwords in place, so that the program keeps their values;
 * the whole word is overwritten, and MYPA=abc becomes eight asterisks.
 */
#include "start/arguments.h"

#include "kernel/strings.h"

std::vector<std::string> takeArguments(int count, char** words)
{
    std::vector<std::string> taken(words, words + count);
    for (int i = 0; i < count; i++) {
        const std::string word = strUpper(words[i]);
        const bool isSecret = word.starts_with("MYPA") || word.starts_with("SERVERPA");
        if (isSecret && word.find('=') != word.npos) std::fill_n(words[i], word.size(), '*');
    }
    return taken;
}
