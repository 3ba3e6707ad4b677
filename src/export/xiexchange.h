// Programs that export and import have administrative sessions of their own kind, and verbs besides the commands.
#pragma once

#include <functional>
#include <memory>
#include <string>

struct SESSDESC;
struct SignOn;
class Verb;

class SmExchange // serves the session of such a program
{
public:
    using Run = std::function<bool(const std::string& command)>; // sends the output to the program
    virtual ~SmExchange() = default;
    virtual bool answer(const Verb& verb, const Run& run) = 0; // both false: the session has ended
};
std::unique_ptr<SmExchange> smMakeExchange(SESSDESC& sess); // as long as the session

void smXiImportSession(SESSDESC& sess, SignOn&); // another server exports to this one
