// Defines a server or storage agent on another server, at its own request. In such a session the other server accepts
// only the commands DEFINE SERVER and UPDATE SERVER.
#include "accounts/aes.h"
#include "accounts/settings.h"
#include "command/operands.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "session/signon/outbound.h"
#include "session/signon/smsignon.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

// ---- Sending the command -------------------------------------------------------------------------------------------

int smSendRegServ(SmServSess& server, std::string_view command)
{
    const SmSession& sess = *server.sess;
    std::string text = server.toTarget(command);
    std::vector<std::byte> enciphered;
    const bool done = smEncrypt(sess.key, std::as_bytes(std::span(text)), enciphered); // the command contains passwords
    // The clear text is wiped before the result is looked at, so this happens whether or not the
    // encryption has worked.
    wipeMemory(std::as_writable_bytes(std::span(text)));
    VerbBuilder verb(VB_AdmCmd);
    verb.set(vb::AdmCmd::command, bytesAsText(enciphered)).set(vb::AdmCmd::impliedCommit, 1);
    if (!done || !server.send(verb)) {
        outTextf(server.request.out, SESS_TXN_FAILED_NO_MEMORY, sess.sessNum, sess.id, sess.platform);
        return admNoMemory;
    }
    const Verb answer = server.receive(VB_AdmCmdResp);
    const std::span<const std::byte> code = answer[vb::AdmCmdResp::output];
    if (code.size() < 2) return admTxnAborted;
    // The first two bytes are the return code of the command, high byte first, as regServ writes
    // them. Bytes 00 03 00 00 give 3; the last two are ignored.
    return be16(code.data());
}

// ---- Running the command -------------------------------------------------------------------------------------------

// A storage agent sends "X:its name:DEFINE SERVER ...".
static bool takeAgentName(std::string& command)
{
    // In "X:AGENT1:DEFINE SERVER S1" the second colon is found at 8, so nine characters go and
    // "DEFINE SERVER S1" is left. Without a second colon the text stays as it is and does not
    // count as an agent's.
    if (!command.starts_with("X:")) return false;
    const std::size_t end = command.find(':', 2);
    if (end == std::string::npos) return false;
    command.erase(0, end + 1);
    return true;
}

// Lets through just the one command that may be registered. It also guarantees a third word, which
// hasPresentPassword and runRegistration read as the server's name without checking the size
// again.
static bool isDefinition(const std::vector<AdmToken>& words)
{
    return words.size() > 2 && !words[0].isKeyword && strAbbrevMatch(strUpper(words[0].text), "DEFINE", 3) &&
           strAbbrevMatch(strUpper(words[1].text), "SERVER", 3);
}

// Whether the command contains the password of the server's present definition.
static bool hasPresentPassword(const std::vector<AdmToken>& words)
{
    const std::string name = strUpper(words[2].text);
    ServerDefinition known;
    if (admLookupServer(name, known) != admOk) return false;
    // The definition can be released at once, because the code below works on the local one in
    // known.
    admReleaseServer(name);
    smForget(known.nodePassword);
    bool isProven = false;
    for (const AdmToken& word : words) {
        if (!word.isKeyword || !admFits(word.text, "SERVERPASSWORD", 7)) continue;
        const AdmSecret given{strUpper(word.value)}; // the last password in the command counts
        // The result is assigned anew for each password, so a right one followed by a wrong one
        // proves nothing. An empty password proves nothing either, even if the definition has
        // none.
        isProven = !given.text.empty() && given.text == known.password;
    }
    smForget(known.password);
    return isProven;
}

// Runs the deciphered command under the name of the session's peer. Text that can't be split into
// words, or that is not a DEFINE SERVER, is refused with RC_NOAUTH before it reaches admCommand.
static int runRegistration(SmSession& sess, std::span<const std::byte> text)
{
    AdmCmdDesc cmd;
    cmd.administrator = sess.id;
    cmd.isRegistration = true;
    cmd.text = bytesAsText(text);
    const bool isAgent = takeAgentName(cmd.text);
    std::vector<AdmToken> words;
    if (pkTokenizeCommand(cmd.text, words) != TokenRc::ok || !isDefinition(words)) return RC_NOAUTH;
    // An agent that is defined already and knows its present password may register again: its
    // DEFINE becomes an UPDATE. Otherwise the command stays a DEFINE.
    if (isAgent && hasPresentPassword(words)) {
        // Leading blanks must go first, since the replacement counts from position 0. For "  DEF
        // SERVER S1" two blanks are removed, then the three characters of DEF make way for UPDATE,
        // which gives "UPDATE SERVER S1".
        cmd.text.erase(0, cmd.text.find_first_not_of(' '));
        cmd.text.replace(0, words[0].text.size(), "UPDATE");
    }
    const int rc = admCommand(cmd);
    if (rc == RC_OK) admNoteAes(AdmParty::server, strUpper(words[2].text)); // this session has used AES
    wipeMemory(std::as_writable_bytes(std::span(cmd.text)));
    return rc;
}

// Serves the counterpart of smSendRegServ: one command in, one return code out. If the command
// can't be deciphered, the peer still gets an answer, with admNoMemory. A lost connection or a
// wrong verb ends as admTxnAborted without one.
int regServ(SmSession& sess)
{
    const Verb verb = smRecvVerb(sess);
    if (!verb) return admTxnAborted;
    if (verb.code() != VB_AdmCmd) {
        smOutOfSequence(sess, verb);
        return admTxnAborted;
    }
    const std::string_view sent = verb[vb::AdmCmd::command];
    std::vector<std::byte> clear;
    int rc = admNoMemory;
    if (smDecrypt(sess.key, std::as_bytes(std::span(sent)), clear)) rc = runRegistration(sess, clear);
    wipeMemory(clear);
    TRACE(SESSION, "registration of %s ended with %d", sess.id.c_str(), rc);

    std::byte code[4] = {};
    putBe16(code, static_cast<std::uint16_t>(rc));
    VerbBuilder answer(VB_AdmCmdResp);
    answer.set(vb::AdmCmdResp::output, code);
    return smSendVerb(sess, answer) ? rc : admTxnAborted;
}
