// File history: what a file server tells of the files that it puts into an image. If it tells whole paths, files and
// folders get numbers here.
#pragma once

#include <map>

#include "nas/ndmp/ndmpconnection.h"

class NdmpHistoryReader
{
public:
    void begin(NdmpHistory* to);
    // Takes a message with file history. False: the backup is to end.
    bool take(NdmpMessage message, XdrReader& body);
    bool finish(); // reports folders that were only named in paths

private:
    bool takeEntry(XdrReader& body);
    bool takeNode(XdrReader& body);
    bool takePath(XdrReader& body);
    struct Folder {
        std::uint64_t node = 0;
        bool isDescribed = false;
    };
    bool findFolder(std::string_view path, Folder*& folder);
    bool takeFolder(std::uint64_t parent, std::string_view name, Folder*& folder);

    NdmpHistory* wanted = nullptr;
    std::map<std::pair<std::uint64_t, std::string>, Folder> folders; // by the folder above them and their name
    std::uint64_t lastNode = 0;
};
