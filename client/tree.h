// What a folder has now.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <vector>

#include "client/attributes.h"

class Tree
{
public:
    // Leaves out what is `unseen`, and what a pattern goes with: "*.iso" with names, "/home/*/.cache" with paths.
    // `tell` gets a path, and what is wrong there; `stayAwake` is called for each file.
    using Tell = std::function<void(const std::string& path, const std::string& why)>;
    Tree(const std::string& path, std::set<std::string> unseen, const std::vector<std::string>& excluded, Tell tell,
         std::function<void()> stayAwake);

    bool isSeen(std::string path) const;
    bool isRestored(std::string path) const; // now: a restore works there, or has not brought all, and is named
    void miss(const std::string& path, const std::string& why); // tells that it is not stored, and leaves it out

    const Tell tell;
    std::set<std::string> unseen;            // nothing at or below these paths counts as deleted; "": nothing at all
    std::set<std::string> unsent;            // files that could not be read or stored
    std::map<std::string, Attributes> files; // by path; folders, too. Only what the server may have has a checksum
    std::set<std::string> disks;             // folders in which other disks are mounted

private:
    void look(const std::string& folder);
    bool take(const std::string& path); // false: there is nothing

    const std::vector<std::string>& excluded;
    const std::function<void()> stayAwake;
    dev_t device = 0;
};

dev_t deviceOf(const std::string& path);  // on which it lies; 0: there is nothing
std::string mountPoint(std::string path); // of the disk on which it lies
