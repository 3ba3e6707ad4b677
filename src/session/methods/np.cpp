/*
 * Carries sessions over named pipes, which here are local socket files. npInit finds the file and
 * who may use it, listens, and starts an Acceptor; startSession then wraps each accepted socket in
 * a PipeConnection and runs the session on a thread of its own. With secure pipes, the account of
 * the peer's process decides who it is, in place of a password. npHalt undoes npInit, also when
 * only half of it succeeded.
 */
#include "session/methods/np.h"

#include <cerrno>

#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "platform/account.h"
#include "platform/eventlog.h"
#include "platform/file.h"
#include "session/methods/acceptor.h"
#include "session/methods/socketconnection.h"

// ---- The connection ------------------------------------------------------------------------------------------------

namespace
{
class PipeConnection : public SocketConnection
{
public:
    PipeConnection(Socket socket, bool isSecure)
        : SocketConnection(std::move(socket),
                           {TraceClass::NPINFO, TraceClass::NPERROR, instrPipeSend, instrPipeReceive}),
          isSecure(isSecure)
    {
    }
    const char* methodName() const override { return "Named Pipe"; }
    std::optional<bool> authorize(std::string_view id, std::string_view owner) override;

private:
    const bool isSecure;
};
} // namespace

std::optional<bool> PipeConnection::authorize(std::string_view id, std::string_view)
{
    // No verdict, so the peer needs a password.
    if (!isSecure) return {};
    std::uint32_t number = 0;
    // If the account cannot be found, the name stays empty and the peer is refused; it does not
    // fall back to a password.
    const std::string account = socketPeerAccount(socket, number) == 0 ? accountName(number) : "";
    // Only the account is put into upper case, so `id` must already be: the account anna matches
    // ANNA, but not anna.
    const bool isSame = !account.empty() && strUpper(account) == id;
    if (isSame && platformOptions.pipeAuditSuccess)
        eventReportInformation(outGetMsgText(NP_ACCOUNT_ACCEPTED, sessNum, id));
    // Names the account by its number if it has no known name.
    if (!isSame && platformOptions.pipeAuditFailure)
        eventReportError(
            outGetMsgText(NP_ACCOUNT_REFUSED, sessNum, id, account.empty() ? std::to_string(number) : account));
    return isSame;
}

Connection npOpen(const std::string& file)
{
    Socket socket;
    const int error = socketConnectLocal(file, commTimeoutMilliseconds(), socket);
    // Not secure: on an outbound connection authorize gives no verdict about the other side.
    if (!error) return std::make_shared<PipeConnection>(std::move(socket), false);
    outMsgf(NP_OUT_OPEN_ERROR, file, fileErrorText(error));
    return nullptr;
}

// ---- The server's side ---------------------------------------------------------------------------------------------

static std::unique_ptr<Acceptor> acceptor; // used only by the thread that starts and halts the server
// Set only after this server listens on the file, so that npHalt does not remove a file that
// belongs to another.
static std::string openedFile;

std::string npOpenedFile() { return openedFile; }

// The pipe's socket file, without the prefix that names of pipes have on other systems.
static std::string fileOfOptions()
{
    const std::string name = platformOptions.pipeName.get();
    // Keeps what follows the last backslash: \\.\pipe\Server1 becomes Server1. Without a
    // backslash, rfind gives npos, which plus 1 wraps to 0, and the whole name stays.
    return pkIsAbsolutePath(name) ? name : psGetInstancePath() + name.substr(name.rfind('\\') + 1);
}

// Without secure pipes `access` keeps its defaults. False, after a message, if the group is
// unknown; npInit then opens no pipe at all, rather than one with other rights.
static bool findAccess(LocalAccess& access)
{
    if (!platformOptions.securePipes) return true;
    const std::string group = platformOptions.pipeGroupName.get();
    const std::optional<std::uint32_t> number = groupNumber(group);
    if (!number) outMsgf(NP_FAILED_TO_LOOKUP_ACCOUNT_NAME, group);
    // The owner and the members of the group can read and write; others cannot connect.
    if (number) access = {0660, *number};
    return number.has_value();
}

static bool startSession(Socket connected, bool isSecure, int (*runSession)(const Connection&))
{
    (void)connected.setBufferSizes(static_cast<int>(platformOptions.pipeBufferSizeKB * 1024));
    const auto connection = std::make_shared<PipeConnection>(std::move(connected), isSecure);
    // The thread's function shares ownership of the connection, which thus lasts until the session
    // has ended.
    return startSessionThread([connection, runSession] {
        const int rc = runSession(connection);
        connection->close();
        return rc;
    });
}

static void reportUnusable(const std::string& file, int error)
{
    // With secure pipes, EPERM is taken to mean that the file could not be given to the group, so
    // the message names the group.
    if (error == EPERM && platformOptions.securePipes)
        outMsgf(NP_INITIALIZE_SECURITY_ERROR, file, platformOptions.pipeGroupName.get());
    else
        outMsgf(NP_OPEN_ERROR_EX, file, fileErrorText(error));
}

void npInit(int (*runSession)(const Connection&))
{
    const std::string file = fileOfOptions();
    // Read once, so that all connections of this pipe follow the rule that its file was opened
    // with.
    const bool isSecure = platformOptions.securePipes;
    LocalAccess access;
    Socket socket;
    if (!findAccess(access)) return;
    if (const int error = socket.listenLocal(file, access)) return reportUnusable(file, error);
    openedFile = file;
    acceptor = Acceptor::start(
        std::move(socket),
        {"npAcceptorThread",
         [isSecure, runSession](Socket connected) { return startSession(std::move(connected), isSecure, runSession); },
         [file](int error) { outMsgf(NP_CONN_ERROR, file, fileErrorText(error)); }, NP_TERM_NOMEM, NP_THREAD_CREATION});
    // The socket file already exists here, and npHalt removes it.
    if (!acceptor) return npHalt();
    outMsgf(NP_DRIVER_READY, file);
}

void npHalt()
{
    if (!openedFile.empty()) (void)fileRemove(openedFile); // first, since later the file can be another server's
    openedFile.clear();
    acceptor.reset();
}
