// The transfer of an image by a file server, over the network or with its tape drives.
#pragma once

#include <deque>

#include "nas/ndmp/ndmphistory.h"

struct NdmpRange {
    std::uint64_t offset = 0, length = 0; // a length of ndmpUnknown: up to the end
};

class NdmpData
{
public:
    // `progress` gets the number of bytes so far; if it returns false, the transfer ends. It must outlive this object.
    NdmpData(NdmpSession& session, const std::string& address, const std::function<bool(std::uint64_t)>& progress);
    ~NdmpData() { stop(); }
    NdmpData(const NdmpData&) = delete;
    NdmpData& operator=(const NdmpData&) = delete;

    [[nodiscard]] NdmpRc connect(); // has the file server connect to this server
    using Values = std::vector<std::pair<std::string, std::string>>;
    [[nodiscard]] NdmpRc startBackup(const std::string& type, const Values& values, NdmpHistory* history);
    [[nodiscard]] NdmpRc startRecover(const std::string& type, const Values& values, const std::vector<NdmpName>& names,
                                      const std::string& target);
    void stop();
    [[nodiscard]] NdmpRc awaitEnd();
    [[nodiscard]] NdmpRc getValues(Values& values); // of the backup that has ended

    // Receives some bytes, or none when the data has ended.
    [[nodiscard]] NdmpRc receive(std::span<std::byte> buffer, std::size_t& got);
    [[nodiscard]] NdmpRc send(std::span<const std::byte> piece);
    [[nodiscard]] NdmpRc awaitReadRequest(NdmpRange& wish, bool& hasEnded);
    void endSending() { data = {}; }
    std::uint64_t bytes() const { return moved; }
    std::size_t lostFiles() const { return lost; }

    enum class Pause : std::uint32_t { none = 0, endOfTape = 1, tapeMark = 2, seek = 3, mediumError = 4, window = 5 };
    // Connects the data to this session's open tape. `window`: the part of the image on that tape.
    [[nodiscard]] NdmpRc connectTape(bool isWritten, const NdmpRange& window);
    // For a copy from tape to tape. The writing session listens, and `place` gets its address. The reading session
    // connects to this address.
    [[nodiscard]] NdmpRc listenForTape(const NdmpRange& window, std::vector<std::byte>& place);
    [[nodiscard]] NdmpRc sendTape(const NdmpRange& window, std::span<const std::byte> place);
    [[nodiscard]] NdmpRc pollTape(Pause& pause);                // waits for a short time, and tells if the tape pauses
    [[nodiscard]] NdmpRc continueTape(const NdmpRange& window); // continues on the volume that is mounted now
    // Waits until the tape pauses, or the work has ended (Pause::none). `position`: for Pause::seek, the place in
    // the image that the file server wants to read.
    [[nodiscard]] NdmpRc awaitTape(Pause& pause, std::uint64_t& position);
    [[nodiscard]] NdmpRc endTape();                          // closes the tape's data connection
    [[nodiscard]] NdmpRc countRecords(std::uint64_t& bytes); // bytes that were transferred to or from tapes so far
    bool isOver() const { return hasHalted; }

private:
    NdmpRc hear(NdmpMessage message, XdrReader& body);
    void say(std::string_view text);
    [[nodiscard]] NdmpRc setWindow(const NdmpRange& window);
    [[nodiscard]] NdmpRc openMover(const NdmpRange& window, NdmpMessage message, const XdrWriter& arguments,
                                   NdmpReply& reply);
    NdmpRc await(SocketEvent* event);

    NdmpConnection& peer;
    const std::string address;
    Socket data;
    NdmpHistoryReader history;
    std::deque<NdmpRange> wishes;
    std::size_t said = 0, lost = 0;
    bool isRunning = false, hasBegun = false, hasHalted = false;
    std::uint32_t haltReason = 0;
    bool hasMover = false, hasMoverHalted = false;
    Pause pause = Pause::none;
    std::uint64_t pausedAt = 0;
    std::uint64_t moved = 0, lastNs = 0, toldNs = 0;
};
