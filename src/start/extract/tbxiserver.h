// Sends the rows of this server's database to a newer server, which makes its own database from them as they arrive.
#pragma once

#include "db/icstream.h"
#include "session/signon/outbound.h"

class TbxiServer final : public IcOutput
{
public:
    explicit TbxiServer(const char* command);
    ~TbxiServer() override;
    [[nodiscard]] bool open(const std::string& highAddress, const std::string& lowAddress); // false after a message
    bool write(std::span<const std::byte> verbs) override;                                  // false after a message
    [[nodiscard]] bool close(); // false after a message: the newer server may lack some verbs

private:
    [[nodiscard]] bool confirm();
    bool tell() const;

    const char* const command;
    ServerSession server;
    std::vector<std::byte> verb;
    std::uint32_t sent = 0;
};
