// The control connection with a file server: requests and their answers, and notices that it sends by itself.
//
//     NdmpReply reply;
//     if (NdmpRc rc = connection.call(NdmpMessage::tapeMtio, XdrWriter().number(rewind).number(1), reply)) return rc;
//     const std::uint32_t left = reply.body.number();
#pragma once

#include <functional>

#include "nas/ndmp/ndmp.h"
#include "nas/xdr.h"
#include "platform/socket.h"

enum class NdmpMessage : std::uint32_t { // fixed: sent
    configGetHostInfo = 0x100,
    configGetAuthAttr = 0x103,
    configGetButypeInfo = 0x104,
    configGetFsInfo = 0x105,
    configGetTapeInfo = 0x106,
    configGetScsiInfo = 0x107,
    configGetServerInfo = 0x108,
    scsiOpen = 0x200,
    scsiClose = 0x201,
    scsiGetState = 0x202,
    scsiExecuteCdb = 0x206,
    tapeOpen = 0x300,
    tapeClose = 0x301,
    tapeGetState = 0x302,
    tapeMtio = 0x303,
    tapeWrite = 0x304,
    tapeRead = 0x305,
    tapeExecuteCdb = 0x307,
    dataGetState = 0x400,
    dataStartBackup = 0x401,
    dataStartRecover = 0x402,
    dataAbort = 0x403,
    dataGetEnv = 0x404,
    dataStop = 0x407,
    dataListen = 0x409,
    dataConnect = 0x40A,
    notifyDataHalted = 0x501,
    notifyConnectionStatus = 0x502,
    notifyMoverHalted = 0x503,
    notifyMoverPaused = 0x504,
    notifyDataRead = 0x505,
    logFile = 0x602,
    logMessage = 0x603,
    historyFile = 0x703,
    historyFolder = 0x704,
    historyNode = 0x705,
    connectOpen = 0x900,
    connectClientAuth = 0x901,
    connectClose = 0x902,
    moverGetState = 0xA00,
    moverListen = 0xA01,
    moverContinue = 0xA02,
    moverAbort = 0xA03,
    moverStop = 0xA04,
    moverSetWindow = 0xA05,
    moverRead = 0xA06,
    moverClose = 0xA07,
    moverSetRecordSize = 0xA08,
    moverConnect = 0xA09,
};

enum class NdmpError : std::uint32_t { // fixed: sent
    none = 0,
    notSupported = 1,
    deviceBusy = 2,
    deviceOpened = 3,
    notAuthorized = 4,
    permission = 5,
    deviceNotOpen = 6,
    inputOutput = 7,
    timeout = 8,
    illegalArguments = 9,
    noTapeLoaded = 10,
    writeProtected = 11,
    endOfFile = 12,
    endOfMedium = 13,
    fileNotFound = 14,
    noDevice = 16,
    noBus = 17,
    illegalState = 19,
    noMemory = 22,
    classNotSupported = 27,
    versionNotSupported = 28,
};

inline constexpr std::uint64_t ndmpUnknown = ~std::uint64_t{0}; // for an unknown number, or a length up to the end

struct NdmpReply {
    XdrReader body{};
    NdmpError error = NdmpError::none;
    std::vector<std::byte> bytes{};
};

class NdmpConnection
{
public:
    // Connects, and agrees on a version of NDMP.
    [[nodiscard]] NdmpRc open(const std::string& address, std::uint32_t port);
    void close();
    bool isOpen() const { return socket.isOpen(); }
    int version() const { return itsVersion; }
    std::string ownAddress() const { return socketOwnAddress(socket); }

    // Sends a request and waits for its answer. Notices that come before it go to `hear`. `seconds`: the time limit for
    // the answer; 0: the usual limit for the message.
    [[nodiscard]] NdmpRc call(NdmpMessage message, const XdrWriter& arguments, NdmpReply& reply,
                              std::uint32_t seconds = 0);
    [[nodiscard]] NdmpRc call(NdmpMessage message, const XdrWriter& arguments = {});

    // Waits a short time until the file server sends a notice, which goes to `hear`, or until one of `others` is ready.
    [[nodiscard]] NdmpRc await(std::span<SocketEvent> others = {});
    // Receives notices about transfers. A result other than ndmpOk ends the wait, and becomes its result.
    std::function<NdmpRc(NdmpMessage message, XdrReader& body)> hear;
    std::function<bool()> goesOn; // asked during a wait; false ends it: ndmpCancelled

private:
    struct Heard {
        std::uint32_t answers = 0; // the number of the request; 0: a notice
        NdmpMessage message{};
        NdmpReply reply{};
    };
    [[nodiscard]] bool send(NdmpMessage message, std::span<const std::byte> arguments);
    [[nodiscard]] NdmpRc receive(Heard& heard);
    [[nodiscard]] NdmpRc takeNotice(Heard& heard);
    [[nodiscard]] NdmpRc negotiate();
    [[nodiscard]] NdmpRc lose(const char* why);

    Socket socket;
    std::string name;
    int itsVersion = 0;
    std::uint32_t sequence = 0;
    std::uint32_t greetingReason = 0;
    int greetingVersion = 0; // the highest version of the file server
};
