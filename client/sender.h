// Sends the files of a folder to the server, many in a transaction.
#pragma once

#include <algorithm>

#include "client/backup.h"
#include "client/tree.h"

class Sender
{
public:
    Sender(ClientSession& session, const Folder& folder, Outcome& outcome)
        : session(session), folder(folder), outcome(outcome)
    {
    }

    void begin(Tree& tree); // in a new session: forgets what the last one had not ended
    void send(const std::string& path);
    // Waits until the server has stored all that was sent. What it has refused together with other files is sent again.
    void settle();

    // The bytes of a transaction, unless it has a single file. The first ones are small, since a laptop may soon be
    // offline; later ones are larger, since a tape drive stops after each.
    std::uint64_t mostBytes() const { return std::clamp<std::uint64_t>(bytesStored, large, 256 << 20); }
    static constexpr std::uint64_t large = 16 << 20;

private:
    enum Vote : std::uint8_t { commits = 1, undoes = 2 };
    struct Transaction {
        std::vector<std::string> paths{};
        std::size_t changes = 0, files = 0; // a file whose checksum follows takes two changes
        std::uint64_t bytes = 0;
    };
    using Take = std::function<void(std::span<const std::byte>)>;

    void stayAwake();
    int open(const std::string& path, Attributes& now);
    bool read(int file, const std::string& path, std::uint64_t size, const Take& take);
    bool isStored(int file, const std::string& path, Attributes& now);
    void insert(const std::string& path, const Attributes& attributes);
    void tellAttributes(const std::string& path, const Attributes& attributes);
    bool sendContents(int file, const std::string& path, Attributes now);
    bool store(const std::string& path);
    void endTxn(Vote vote = commits);
    void awaitAnswer();
    void awaitAll();

    inline static std::vector<std::byte> buffer = std::vector<std::byte>(512 * 1024); // one folder is sent at a time
    ClientSession& session;
    const Folder& folder;
    Outcome& outcome;
    Tree* tree = nullptr;
    Transaction current, awaited; // the open one, and the one before it until the server answers
    std::vector<std::string> again;
    std::uint64_t bytesStored = 0; // by this session
};
