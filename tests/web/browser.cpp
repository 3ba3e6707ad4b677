// Administration with a browser, over real connections.
#include <sys/statvfs.h>

#include "accounts/actsummary.h"
#include "accounts/admin.h"
#include "accounts/serverdate.h"
#include "bitfile/bftables.h"
#include "inventory/imfs.h"
#include "messages/command.h"
#include "messages/session.h"
#include "messages/web.h"
#include "output/events.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/filecalls.h"
#include "platform/pointcontrol.h"
#include "platform/socket.h"
#include "session/smview.h"
#include "storage/sequential/as_private.h"
#include "storage/ss.h"
#include "support/adminclient.h"
#include "support/server.h"
#include "web/htauth.h"
#include "web/html.h"
#include "web/id.h"

namespace
{
// Plays the browser against a server of its own for each test. Every request opens a new
// connection and reads until the server closes it, so what lasts between requests is the cookie
// and the key, both set by signOn. The cookie goes with each get and post, while the key must be
// among the fields of a form, where give puts it. With isEnciphered set, the same requests go to
// the secure port over TLS.
class Browser : public testing::Test
{
protected:
    Browser()
    {
        server.addSystemAdmin("JOE", "joes");
        // Requests before this message could find nobody at the port.
        EXPECT_TRUE(server.says(HTTP_DRIVER_READY));
    }
    std::string sendEnciphered(const std::string& request) const
    {
        const Connection connection = tlsOpen("localhost", std::to_string(securePort), server.folder / "home/cert.arm");
        EXPECT_TRUE(connection && connection->send(std::as_bytes(std::span(request))) && connection->flush());
        std::string answer, piece(65536, 0);
        // No bytes mean the end of the connection, which is also the end of the answer.
        while (const std::size_t got = connection->receiveSome(std::as_writable_bytes(std::span(piece))))
            answer.append(piece, 0, got);
        return answer;
    }
    std::string send(const std::string& request) const
    {
        return isEnciphered ? sendEnciphered(request) : sendPlainly(port, request);
    }
    // Takes the port as an argument, so that a test can also send plain text to the secure port.
    static std::string sendPlainly(int to, const std::string& request)
    {
        Socket socket;
        EXPECT_EQ(socketConnect("localhost", std::to_string(to), 10'000, socket), 0);
        EXPECT_EQ(socket.send(std::as_bytes(std::span(request))), 0);
        std::string answer, piece(65536, 0);
        // Starts at 1 to enter the loop. A closed connection sets it to 0, and an error ends the
        // loop by the return code.
        std::size_t got = 1;
        while (got && socket.receive(std::as_writable_bytes(std::span(piece)), {}, got) == 0)
            answer.append(piece, 0, got);
        return answer;
    }
    std::string get(const std::string& url) const
    {
        return send("GET " + url + " HTTP/1.1\r\nCookie: " + cookie + "\r\n\r\n");
    }
    // The fields must already be in URL format. More is for whole header lines, each with its line
    // end, since Content-Length follows directly.
    std::string post(const std::string& url, const std::string& fields, const std::string& more = {}) const
    {
        return send("POST " + url + " HTTP/1.1\r\nHost: here\r\nCookie: " + cookie + "\r\n" + more +
                    "Content-Length: " + std::to_string(fields.size()) + "\r\n\r\n" + fields);
    }
    // The text after the first begin, up to the next end. It is empty if begin is missing, and
    // reaches to the end of the text if only end is missing.
    static std::string between(const std::string& text, const std::string& begin, const std::string& end)
    {
        const std::size_t at = text.find(begin);
        if (at == std::string::npos) return {};
        const std::size_t from = at + begin.size();
        return text.substr(from, text.find(end, from) - from);
    }
    // Signs on and keeps the cookie and the key for later requests. The cookie must be set before
    // /COMMAND is read, since that page, which holds the key, is asked for with it. After a
    // refused sign-on the cookie is empty. The answer is that of the sign-on itself, which leads
    // to /class/NODE.
    std::string signOn(const std::string& name, const std::string& password)
    {
        const std::string answer =
            post("/SignOnPost", "USERID=" + name + "&PASSWORD=" + password + "&$RETURN=%2Fclass%2FNODE");
        cookie = between(answer, "Set-Cookie: ", ";");
        key = between(get("/COMMAND"), "name=\"$KEY\" value=\"", "\"");
        return answer;
    }
    // Needs a former signOn for the key. Fields named $PP1, $PP2 and so on are the words of the
    // command in their order, and other names such as CONTACT are its operands.
    std::string give(const std::string& fields) const { return post("/COMMANDPOST", "$KEY=" + key + "&" + fields); }

    // Declared before the server, because its options are made from both numbers and members are
    // initialized in the order of their declaration.
    const int port = freePort(), securePort = freePort();
    TestServer server{"WEBINTERFACE YES\nCOMMMETHOD HTTP\nCOMMMETHOD HTTPS\nHTTPPORT " + std::to_string(port) +
                      "\nHTTPSPORT " + std::to_string(securePort) + "\n"};
    bool isEnciphered = false;
    std::string cookie, key;
};
} // namespace

TEST_F(Browser, SignsOnAndLeadsFromTheTreeToAnObjectAndItsCommands)
{
    // Without a cookie the page asks for the password instead of showing nodes.
    EXPECT_NE(get("/class/NODE").find("name=\"PASSWORD\""), std::string::npos);
    const std::string signedOn = signOn("joe", "joes");
    // The administrator was registered as JOE, so the sign-on with joe also shows that the case of
    // the name does not matter. Status 303 makes the browser fetch the page in $RETURN with a GET.
    EXPECT_TRUE(signedOn.starts_with("HTTP/1.0 303 ")) << signedOn;
    EXPECT_EQ(between(signedOn, "Location: ", "\r"), "/class/NODE");
    EXPECT_TRUE(server.says(SESS_STARTED_ADMIN_ADDR));

    EXPECT_NE(get("/").find("href=\"/group/CLIENTS/class/NODE\">" + outGetMsgText(ID_NODES)), std::string::npos);
    const std::string form = get("/class/NODE/operation/REGISTER");
    EXPECT_NE(form.find("<option value=\"STANDARD\">"), std::string::npos) << form;
    EXPECT_NE(form.find("type=\"hidden\" name=\"$PP1\" value=\"REGISTER\""), std::string::npos);
    EXPECT_NE(form.find("type=\"hidden\" name=\"USERID\" value=\"NONE\""), std::string::npos);

    // The contact is sent as The "boss" <b>, with quotes and a tag, to see below that the object's
    // page shows them as text.
    const std::string done =
        give("$PP1=REGISTER&$PP2=NODE&$PP3=ANN&$PP4=secret&DOMAIN=STANDARD&CONTACT=The+%22boss%22+%3Cb%3E");
    EXPECT_NE(done.find("ANN"), std::string::npos);
    EXPECT_EQ(done.find("class=\"failed\""), std::string::npos) << done;
    // With $FORM the command is not yet carried out but answered by a question. The same command
    // without $FORM, further down, removes the node at once.
    const std::string asked = post("/COMMANDFRAME", "$KEY=" + key + "&$FORM=%2FCOMMAND&$PP1=remove+node+ann");
    EXPECT_NE(asked.find(outGetMsgText(HT_CONFIRM_ACTION)), std::string::npos) << asked; // the node is still there
    EXPECT_NE(get("/class/NODE").find("href=\"/class/NODE/object/ANN\""), std::string::npos);
    const std::string object = get("/class/NODE/object/ANN");
    EXPECT_NE(object.find("The &quot;boss&quot; &lt;b&gt;"), std::string::npos) << object;
    EXPECT_NE(object.find("/class/NODE/object/ANN/operation/LOCK"), std::string::npos);
    // An object that does not exist and a class that does not exist are both answered with 404,
    // which is also how the test sees that ANN is gone.
    EXPECT_TRUE(get("/class/NODE/object/BOB").starts_with("HTTP/1.0 404 "));
    EXPECT_TRUE(get("/class/NOTHING").starts_with("HTTP/1.0 404 "));
    post("/COMMANDFRAME", "$KEY=" + key + "&$PP1=remove+node+ann"); // as the button to confirm does, and scripts
    EXPECT_TRUE(get("/class/NODE/object/ANN").starts_with("HTTP/1.0 404 "));
}

TEST_F(Browser, OffersFormsToWhoeverMayGiveTheirCommands)
{
    // The first column is the name of an administrator, who except for ONEPOOL has the class of
    // authority of the same name. ONEPOOL has storage authority for BACKUPPOOL alone.
    static constexpr struct {
        const char *classOfRights, *form;
        bool isOffered;
    } cases[] = {{"STORAGE", "/class/DEVCLASS/operation/DEFINE", true},
                 {"STORAGE", "/class/STGPOOL/operation/DEFINE", false},
                 {"ONEPOOL", "/class/DEVCLASS/operation/DEFINE", false},
                 {"ONEPOOL", "/class/SCRIPT/operation/DEFINE", true}, // one of three kinds of authority is enough
                 {"OPERATOR", "/class/SCRIPT/operation/DEFINE", true},
                 {"ANALYST", "/class/SCRIPT/operation/DEFINE", false},
                 {"POLICY", "/class/ADMINSCHEDULE/operation/DEFINE", false}};
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    for (const std::string name : {"STORAGE", "OPERATOR", "ANALYST", "POLICY"}) {
        joe.run("REGISTER ADMIN " + name + " itsword");
        joe.run("GRANT AUTHORITY " + name + " CLASSES=" + name);
    }
    joe.run("REGISTER ADMIN ONEPOOL itsword");
    joe.run("GRANT AUTHORITY ONEPOOL CLASSES=STORAGE STGPOOLS=BACKUPPOOL");
    for (const auto& one : cases) {
        signOn(one.classOfRights, "itsword");
        // The link to the form is looked for on the page of its class:
        // "/class/DEVCLASS/operation/DEFINE" is cut to "/class/DEVCLASS".
        const std::string form = one.form, page = get(form.substr(0, form.find("/operation")));
        EXPECT_EQ(page.find("href=\"" + form + "\"") != std::string::npos, one.isOffered)
            << one.classOfRights << " " << form;
    }
}

TEST_F(Browser, LeadsToAnotherServerWithoutASecondSignOnWhereNobodyListens)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    joe.run("DEFINE SERVER FAR SERVERPASSWORD=secretword HLADDRESS=127.0.0.1 LLADDRESS=1 URL=https://far.example/");
    // The first pass uses a plain connection and the second an enciphered one. The plain list
    // links straight to the other server, and the link made for FAR admits nobody. Over TLS the
    // direct link is gone, and the one from /SERVERLINK carries a token that signs JOE on.
    for (const bool isSecret : {false, true}) {
        isEnciphered = isSecret;
        signOn("joe", "joes");
        const std::string list = get("/class/SERVERS");
        EXPECT_EQ(list.find("href=\"https://far.example/\"") == std::string::npos, isSecret) << list;
        EXPECT_EQ(list.find("/ADMIN/"), std::string::npos);
        const std::string answer = post("/SERVERLINK", "$KEY=" + key + "&SERVER=FAR");
        std::string pass = between(answer, "Location: https://far.example", "\r");
        // A copy for the first attempt, so that pass is still whole for the second.
        std::string stolen = pass;
        EXPECT_EQ(HtVisitor().admitToken(stolen), htSignedOff); // the token of FAR is not valid for other servers
        const std::string here = admGetServerName();
        // With the name FAR this server can play the receiving one, for which the token was made.
        joe.run("SET SERVERNAME FAR");
        HtVisitor visitor; // as on the other server
        EXPECT_EQ(visitor.admitToken(pass), isSecret ? htOk : htSignedOff) << answer;
        EXPECT_EQ(visitor.administrator(), isSecret ? "JOE" : "");
        EXPECT_EQ(between(post("/SERVERLINK", "$KEY=" + key + "&SERVER=FAR"), "Location: ", "\r"),
                  isSecret ? "https://far.example" : ""); // FAR is this server's name now
        // The second pass needs the old name again, as FAR must be another server when its link is
        // made.
        joe.run("SET SERVERNAME " + here);
        EXPECT_EQ(between(post("/SERVERLINK", "SERVER=FAR"), "Location: ", "\r"), ""); // without the session's key
    }
}

TEST_F(Browser, AFieldIsOneWordAndSeveralCommandsAreOneChange)
{
    signOn("joe", "joes");
    // The contact is x ARCHDELETE=NO '" after decoding. If it were put into the command without
    // quoting, ARCHDELETE would become an operand, and the row below would not show YES.
    give("$PP1=REGISTER&$PP2=NODE&$PP3=ANN&$PP4=secret&CONTACT=x+ARCHDELETE%3DNO+%27%22");
    give("$PP1=REGISTER&$PP2=NODE&$PP3=BOB+secret+ARCHDELETE%3DNO&$PP4=secret"); // refused, as names have no blanks
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // Names before DB include ANN and BOB, so a BOB registered by mistake would show up as a
    // second row.
    const AdminReply reply = joe.run("SELECT NODE_NAME, ARCHDELETE, CONTACT FROM NODES WHERE NODE_NAME<'DB'");
    EXPECT_EQ(reply.rows, (std::vector<std::vector<std::string>>{{"ANN", "YES", "x ARCHDELETE=NO '\""}}));

    // $COMMAND0 separates two commands, while the numbers of $PP go on: LOCK NODE ANN, then LOCK
    // NODE NOBODY. The second one fails, so the lock of ANN is taken back too.
    const std::string failed = give("$PP1=LOCK&$PP2=NODE&$PP3=ANN&$COMMAND0=&$PP4=LOCK&$PP5=NODE&$PP6=NOBODY");
    EXPECT_NE(failed.find(outGetMsgText(HT_STEPS_UNDONE)), std::string::npos) << failed;
    EXPECT_EQ(joe.run("SELECT NODE_NAME FROM NODES WHERE LOCKED=YES").rc, RC_NOTFOUND);
    const std::string one = give("$PP1=RUN&$PP2=NOTHING"); // what a script has done before it fails stays
    EXPECT_NE(one.find("<p class=\"failed\">" + outGetMsgText(HT_STEP_FAILED_MSG) + "</p>"), std::string::npos) << one;
    // Here both commands succeed, and the select finds the lock and the contact together.
    give("$PP1=LOCK&$PP2=NODE&$PP3=ANN&$COMMAND0=&$PP4=UPDATE&$PP5=NODE&$PP6=ANN&CONTACT=you");
    EXPECT_EQ(joe.run("SELECT NODE_NAME FROM NODES WHERE LOCKED=YES AND CONTACT='you'").rc, RC_OK);
    // With COMMANDCANCEL the command is not carried out, so ANN is still locked.
    give("$PP1=UNLOCK&$PP2=NODE&$PP3=ANN&COMMANDCANCEL=1");
    EXPECT_EQ(joe.run("SELECT NODE_NAME FROM NODES WHERE LOCKED=YES").rc, RC_OK);
}

TEST_F(Browser, FormsShowWhatIsSetAndChangeWhatDiffers)
{
    signOn("joe", "joes");
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    EXPECT_EQ(joe.run("DAUDIT").rc, RC_OK); // finds no error in the definitions of this release
    joe.run("REGISTER NODE ANN secret CONTACT=\"room 7\" BACKDELETE=YES PASSEXP=77 USERID=NONE");
    const std::string form = get("/class/NODE/object/ANN/operation/UPDATE");
    // A field named $WAS. and the operand holds the value at the time the form was made. The
    // server compares it with what is sent.
    EXPECT_NE(form.find("name=\"$WAS.CONTACT\" value=\"room 7\""), std::string::npos) << form;
    EXPECT_NE(between(form, "name=\"BACKDELETE\"", "</select>").find("value=\"YES\" selected"), std::string::npos);
    EXPECT_NE(form.find("href=\"/HELP/UPDATE/NODE\""), std::string::npos);
    // The contact goes from "room 7" to nothing and is cleared, while PASSEXP is 77 both times and
    // URL empty both times. BACKDELETE is not sent at all and keeps its YES.
    give("$PP1=UPDATE&$PP2=NODE&$PP3=ANN&$WAS.CONTACT=room+7&CONTACT=&$WAS.PASSEXP=77&PASSEXP=77&$WAS.URL=&URL=");
    EXPECT_EQ(joe.run("SELECT PASSEXP, BACKDELETE FROM NODES WHERE CONTACT IS NULL AND NODE_NAME='ANN'").rows,
              (std::vector<std::vector<std::string>>{{"77", "YES"}}));

    // The form for a new policy set has the domain of the page selected.
    joe.run("DEFINE DOMAIN FIRST");
    // Takes the first selection list of the form, which is the one of domains.
    const auto domains = [this](const char* place) {
        return between(get(place + std::string("/class/POLICYSET/operation/DEFINE")), "<select", "</select>");
    };
    EXPECT_NE(domains("/class/DOMAIN/object/STANDARD").find("value=\"STANDARD\" selected"), std::string::npos);
    // Without a domain in the URL there is an empty choice.
    EXPECT_NE(domains("").find("<option value=\"\">"), std::string::npos);

    // Only the direct parents of a class identify its objects.
    const std::string far = get("/class/NODE/object/ANN/class/DOMAIN/object/STANDARD/class/POLICYSET/object/STANDARD/"
                                "operation/UPDATE");
    // The third word of the command is the domain. If the node further up in the URL counted as
    // well, ANN would be among the words.
    EXPECT_NE(far.find("name=\"$PP3\" value=\"STANDARD\""), std::string::npos) << far;
}

TEST_F(Browser, AFormThatFailsOrComesTooLateIsNotLost)
{
    signOn("joe", "joes");
    // DOMAIN=NOWHERE makes the command fail. $SECRET names the field $PP4, whose value must not
    // come back in the page.
    const std::string form = "$FORM=%2Fclass%2FNODE%2Foperation%2FREGISTER&$PP1=REGISTER&$PP2=NODE&$PP3=ANN"
                             "&$SECRET=$PP4&$PP4=hushhush&DOMAIN=NOWHERE&CONTACT=room+7";
    const std::string failed = give(form);
    EXPECT_NE(failed.find("value=\"room 7\""), std::string::npos) << failed;
    EXPECT_EQ(failed.find("hushhush"), std::string::npos);

    const std::string former = key;
    signOn("joe", "joes"); // in another window
    // Sends the form with the key of the former sign-on but the cookie of the new one, as a window
    // left open would. The new key is kept in own and put back afterwards.
    const std::string own = std::exchange(key, former), open = give(form);
    key = own;
    EXPECT_NE(open.find(outGetMsgText(HT_SEND_AGAIN)), std::string::npos) << open;
    EXPECT_NE(open.find("value=\"room 7\""), std::string::npos);

    // 601 seconds are longer than a sign-on lasts without use.
    clockJump(601);
    get("/EVENTFRAME"); // the page itself sends this request, after the sign-on has timed out
    // Both requests are sent before the loop starts, so both come while the sign-on is timed out,
    // although the first pass signs on again.
    for (const std::string& late : {give(form), post("/COMMANDFRAME", "$KEY=x&$FORM=%2FCOMMAND&$PP1=see+room+7")}) {
        std::string waiting = between(late, "name=\"$SENT\" value=\"", "\"");
        // Undoes the escaping of the ampersand, as a browser does when it reads a value. In
        // "a&amp;b" i moves past the ampersand, and the four characters after it are erased, which
        // leaves "a&b".
        for (std::size_t i = 0; (i = waiting.find("&amp;", i)) != std::string::npos;) waiting.erase(++i, 4);
        EXPECT_NE(late.find(outGetMsgText(HT_TIMED_OUT)), std::string::npos) << late;
        EXPECT_EQ(waiting.find("hushhush"), std::string::npos);
        // The waiting fields are in URL format already. As they are now the value of one field,
        // they are converted once more, or their ampersands would separate fields of the sign-on.
        const std::string again =
            post("/SignOnPost", "USERID=joe&PASSWORD=joes&$SENT=" + htConvertToURLFormat(waiting));
        EXPECT_NE(again.find("Set-Cookie: "), std::string::npos);
        EXPECT_NE(again.find("room 7\""), std::string::npos) << again;
    }
    // Takes back the jump, so that the shifted clock does not outlast the test.
    clockJump(-601);
}

TEST_F(Browser, DeletesTheFilespaceOfThePageWhateverItsNameIs)
{
    signOn("joe", "joes");
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    joe.run("REGISTER NODE ANN secretword USERID=NONE");
    // The filespaces are added by a direct call, without a client that would back up folders with
    // such names.
    TmTxn txn(HERE);
    for (const char* const name : {"/data*", "/data1", "/data,1"}) {
        Filespace fs{.node = admGetNodeId("ANN").value_or(0), .name = name};
        EXPECT_EQ(imAddFs(txn, fs), imOk);
    }
    EXPECT_EQ(txn.end(), tmOk);
    const auto left = [&joe] { return joe.run("SELECT FILESPACE_NAME FROM FILESPACES").rows; };
    // Decoded, these are /data* and /data\,1, where the backslash marks the comma as part of the
    // name. The first must not be taken as a pattern, or /data1 would go as well.
    for (const char* const name : {"%2Fdata%2A", "%2Fdata%5C%2C1"}) {
        const std::size_t before = left().size();
        std::string form =
                        get(std::string("/class/NODE/object/ANN/class/FILESPACE/object/") + name + "/operation/DELETE"),
                    fields = "WAIT=YES";
        // Collects the hidden fields of the form as a browser would send them. Cutting the text
        // just behind each find makes the next search go on from there. $KEY is left out because
        // give adds it.
        for (std::size_t at; (at = form.find("type=\"hidden\" name=\"")) != std::string::npos;) {
            form.erase(0, at + 1);
            const std::string field = between(form, "name=\"", "\"");
            if (field != "$KEY") fields += "&" + field + "=" + htConvertToURLFormat(between(form, "value=\"", "\""));
        }
        give(fields);
        EXPECT_EQ(left().size(), before - 1) << fields;
    }
    EXPECT_EQ(left(), (std::vector<std::vector<std::string>>{{"/data1"}}));
}

TEST_F(Browser, DefinitionsAreRenewedUntilSomebodyChangesThem)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // Stores a foreign title for the class NODE, runs the initialization that a start runs, and
    // returns the title found afterwards. The first transaction must end before idInit, which has
    // to see its change.
    const auto titleAfterStart = [] {
        TmTxn txn(HERE);
        IdClass ofNodes{.name = "NODE", .title = ID_POOLS.number}; // as left by another release of the server
        EXPECT_EQ(idClasses.update(txn, ofNodes, &IdClass::title), 0);
        EXPECT_EQ(txn.end(), tmOk);
        EXPECT_EQ(idInit(), 0);
        TmTxn after(HERE);
        EXPECT_EQ(idClassQuery(after, "NODE", ofNodes), 0);
        return ofNodes.title;
    };
    EXPECT_EQ(titleAfterStart(), ID_NODES.number);
    // Defining a group is enough: from then on the title of the class stays as it was stored,
    // though it was not what the command changed.
    joe.run("DDEFINE GROUP MINE TITLE=21005");
    EXPECT_EQ(titleAfterStart(), ID_POOLS.number);
}

TEST_F(Browser, FindsAndOrdersWhatListsShow)
{
    signOn("joe", "joes");
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    for (const char* const name : {"ANN", "BOB"}) joe.run(std::string("REGISTER NODE ") + name + " secret USERID=NONE");
    // The quotation mark after the name keeps ANN from matching a longer name that begins with it.
    const auto at = [](const std::string& page, const char* node) {
        return page.find(std::string("/object/") + node + "\"");
    };
    // The search is "standard b?b" after decoding. Case does not matter, the question mark stands
    // for one character, and both words must be found, so BOB of the domain STANDARD is listed and
    // ANN is not.
    const std::string down = get("/class/NODE?order=-1"), found = get("/class/NODE?find=standard+b%3Fb");
    EXPECT_LT(at(down, "BOB"), at(down, "ANN"));
    EXPECT_NE(at(found, "BOB"), std::string::npos) << found;
    EXPECT_EQ(at(found, "ANN"), std::string::npos);
    EXPECT_NE(at(get("/"), "ANN"), std::string::npos); // listed, as it has no backup
    // The words are searched one by one, since "register bob" is not a connected part of REGISTER
    // NODE BOB.
    const std::string log = get("/class/ACTIVITYLOG?find=register+bob");
    EXPECT_NE(log.find("REGISTER NODE BOB"), std::string::npos) << log;
    EXPECT_EQ(log.find("REGISTER NODE ANN"), std::string::npos);
    // A day without entries, so the registrations must be missing.
    EXPECT_EQ(get("/class/ACTIVITYLOG?day=2001-01-01").find("REGISTER NODE"), std::string::npos);
}

TEST_F(Browser, ShowsWhatBelongsTogether)
{
    signOn("joe", "joes");
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // Two schedules named NIGHTLY in different domains let the search for "sales" prove that it
    // tells them apart. The operation and the task have help texts, whose files the pages must
    // link.
    for (const char* const command :
         {"REGISTER NODE ZOE secret", "REGISTER NODE ANN secret", "DEFINE NODEGROUP STAFF",
          "DEFINE NODEGROUPMEMBER STAFF ZOE,ANN", "DEFINE DOMAIN SALES", "DEFINE SCHEDULE STANDARD NIGHTLY",
          "DEFINE SCHEDULE SALES NIGHTLY", "DDEFINE OPERATION SCHEDULE HURRY TITLE=21037 HELP=hurry",
          "DDEFINE TASK SHIFT TITLE=21037 CLASS=SCHEDULE HELP=shift", "DDEFINE TASKMEMBER SHIFT MEMBER=DELETE"})
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
    const std::string schedule = "/class/DOMAIN/object/SALES/class/SCHEDULE/object/NIGHTLY";
    // The URL of a page and a text that it must contain. The members of STAFF are expected in
    // alphabetical order, although ZOE was registered and named first.
    const std::pair<std::string, std::string> parts[] = {
        {"/class/NODEGROUP/object/STAFF", "ANN\nZOE\n"},
        {"/task/SHIFT?find=sales", "href=\"" + schedule + "/task/SHIFT\""},
        {"/task/SHIFT", "/file/shift.html"},
        {schedule + "/task/SHIFT", "/file/shift.html"},
        {schedule + "/operation/HURRY", "/file/hurry.html"},
    };
    for (const auto& [url, part] : parts) EXPECT_NE(get(url).find(part), std::string::npos) << url << get(url);
    EXPECT_EQ(get("/task/SHIFT?find=sales").find("STANDARD"), std::string::npos);
}

TEST_F(Browser, HelpLeadsToTheCommandsThatItLists)
{
    signOn("joe", "joes");
    // The blank in the name of a command is %20 in the link but stays a blank in the text shown.
    EXPECT_NE(get("/HELP").find("<a href=\"/HELP/BACKUP%20DB\">BACKUP DB</a> "), std::string::npos);
    EXPECT_NE(get("/HELP/BACKUP%20DB").find("DEVCLASS="), std::string::npos);
    EXPECT_NE(get("/HELP/COMMANDS").find("<a href=\"/HELP/2.1\">2.1</a> "), std::string::npos);
}

TEST_F(Browser, TheFirstPageFollowsWhatItTells)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    signOn("joe", "joes");
    const auto tellsOfAnn = [this] { return get("/").find("href=\"/class/NODE/object/ANN\"") != std::string::npos; };
    EXPECT_FALSE(tellsOfAnn());
    joe.run("REGISTER NODE ANN secretword"); // listed, as it has no backup
    // The page can lag behind the database, so the test waits for the change in both directions.
    EXPECT_TRUE(untilTrue(tellsOfAnn, 30'000));
    joe.run("REMOVE NODE ANN");
    EXPECT_TRUE(untilTrue([&] { return !tellsOfAnn(); }, 30'000));
}

TEST_F(Browser, TheFirstPageNamesFullAndMissingDirectoriesThoughAnotherDoesNotAnswer)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    joe.run("DEFINE DEVCLASS SHARE DEVTYPE=FILE DIRECTORY=/usr");
    const std::string gone = server.folder / "gone";
    mkdir(gone.c_str(), 0700);
    joe.run("DEFINE DEVCLASS DISKS DEVTYPE=FILE DIRECTORY=/tmp," + gone);
    joe.run("DEFINE DEVCLASS GROWN DEVTYPE=FILE DIRECTORY=/tmp,/var,/etc"); // only /var has room
    const std::string here = server.folder / "here";
    mkdir(here.c_str(), 0700);
    // WEEKLY and LOST have their volumes in the directory that disappears later, BACK in one that
    // stays. The volumes of WEEKLY and BACK are all offsite, and of LOST just the first. The page
    // must then name LOST and BACK but not WEEKLY, whose missing files are elsewhere on purpose.
    for (const std::string name : {"WEEKLY", "BACK", "LOST"}) {
        const std::string& directory = name == "BACK" ? here : gone;
        joe.run("DEFINE DEVCLASS " + name + " DEVTYPE=FILE DIRECTORY=" + directory);
        joe.run("DEFINE STGPOOL " + name + "POOL " + name + " POOLTYPE=COPY MAXSCRATCH=9");
        for (const std::string volume : {"1", "2"})
            joe.run("DEFINE VOLUME " + name + "POOL " + directory + "/" + name + volume + " FORMATSIZE=1 WAIT=YES");
        if (name != "LOST") joe.run("UPDATE VOLUME * ACCESS=OFFSITE WHERESTGPOOL=" + name + "POOL");
    }
    joe.run("UPDATE VOLUME " + gone + "/LOST1 ACCESS=OFFSITE");
    TmTxn txn(HERE);
    TbRc rc;
    // Makes the volumes full, so that they offer no room of their own.
    for (SequentialVolume volume : sequentialVolumes.scan(txn, rc)) {
        volume.occupancy = volume.capacity;
        EXPECT_EQ(sequentialVolumes.update(txn, volume, &SequentialVolume::occupancy), tbOk);
    }
    EXPECT_EQ(txn.end(), tmOk);
    // The directory disappears only now, because the volumes above had to be created in it.
    EXPECT_EQ(rename(gone.c_str(), (gone + " home").c_str()), 0);
    signOn("joe", "joes");
    // Static, so that the function below reaches it without a capture and a thread of the server
    // can still use it after the test has gone on.
    static std::atomic<bool> hangs;
    static FileCalls calls = systemFileCalls;
    calls.space = [](const char* path, struct statvfs* space) {
        while (hangs && std::string_view(path) == "/usr") pkDelayThread(1);
        const int error = systemFileCalls.space(path, space);
        // Pretends that /var is empty and other file systems are full. GROWN has /var among its
        // directories and so must not be named.
        space->f_bavail = std::string_view(path) == "/var" ? space->f_blocks : 0;
        return error;
    };
    hangs = true;
    const FileCalls* const before = fileCallsInUse.exchange(&calls);
    const std::string page = get("/");
    // The system's calls come back first, and then the thread that waits for /usr is released.
    fileCallsInUse = before;
    hangs = false;
    EXPECT_NE(page.find("100 %<meter"), std::string::npos) << page;
    EXPECT_NE(page.find(outGetMsgText(HT_NO_ANSWER) + "</td><td class=\"text\">/usr</td>"), std::string::npos) << page;
    EXPECT_NE(page.find("OFFLINE</td><td class=\"text\">" + gone + "</td>"), std::string::npos) << page;
    for (const std::string name : {">LOST</a>", ">BACK</a>"}) EXPECT_NE(page.find(name), std::string::npos) << page;
    for (const std::string name : {">GROWN<", ">WEEKLY<", ">WEEKLYPOOL<"})
        EXPECT_EQ(page.find(name), std::string::npos) << page;
}

TEST_F(Browser, LeadsToTheProcessThatACommandHasBegun)
{
    signOn("joe", "joes");
    // Holds the process at its beginning, so that it cannot be over before the answer to the
    // command is made.
    pointHold("proc.begins");
    const std::string begun = give("$PP1=EXPIRE&$PP2=INVENTORY");
    pointsForget();
    EXPECT_NE(begun.find("href=\"/class/PROCESS\""), std::string::npos) << begun;
    EXPECT_TRUE(get("/class/PROCESS").starts_with("HTTP/1.0 200 "));
}

TEST_F(Browser, PagesOfWhatChangesRenewThemselvesAndLeaveTheLogAlone)
{
    signOn("joe", "joes");
    // Taken after the sign-on, so that the count below covers just the pages and their renewals.
    const unsigned before = server.count(ADM_CMD_ECHO);
    for (const char* const url : {"/class/SESSION", "/class/MOUNT", "/EVENTFRAME"}) {
        const std::string page = get(url);
        EXPECT_NE(page.find("<div id=\"live\">"), std::string::npos) << page;
        // The page has a hidden frame, and the address in it gives the renewal. That answer may
        // run scripts, while the page itself contains none.
        const std::string renewal = get(between(page, "<iframe hidden src=\"", "\""));
        EXPECT_NE(renewal.find("script-src 'unsafe-inline'"), std::string::npos) << renewal;
        EXPECT_EQ(page.find("<script"), std::string::npos); // pages that show users' texts have no scripts
    }
    // Neither the pages nor the renewals have written a command to the log, which would otherwise
    // fill up while a browser stays open.
    EXPECT_EQ(server.count(ADM_CMD_ECHO), before);
}

TEST_F(Browser, ThePolicyThatIsActiveIsOnlyCopied)
{
    signOn("joe", "joes");
    const std::string active = get("/class/DOMAIN/object/STANDARD/class/POLICYSET/object/ACTIVE");
    EXPECT_NE(active.find("/operation/COPY"), std::string::npos) << active;
    EXPECT_EQ(active.find("/operation/DELETE"), std::string::npos);
    const std::string set = "/class/DOMAIN/object/STANDARD/class/POLICYSET/object/STANDARD";
    // The command changes a management class two levels below the domain, and the page to return
    // to is that of the class. The answer must still offer to activate the policy set above it.
    const std::string changed =
        give("$RETURN=" + htConvertToURLFormat(set + "/class/MGMTCLASS/object/STANDARD") +
             "&$PP1=UPDATE&$PP2=MGMTCLASS&$PP3=STANDARD&$PP4=STANDARD&$PP5=STANDARD&DESCRIPTION=x");
    EXPECT_NE(changed.find("href=\"" + set + "/operation/ACTIVATE\""), std::string::npos) << changed;
}

TEST_F(Browser, OffersWhatTheStateOfAnObjectAllows)
{
    signOn("joe", "joes");
    give("$PP1=REGISTER&$PP2=NODE&$PP3=ANN&$PP4=secret");
    // The first pass expects LOCK for a node that is not locked and then locks it, which is the
    // state that the second pass needs.
    for (const std::string verb : {"LOCK", "UNLOCK"}) {
        const std::string node = get("/class/NODE/object/ANN");
        EXPECT_NE(node.find("/operation/" + verb + "\""), std::string::npos) << node;
        // The slash before the verb matters, as UNLOCK contains LOCK.
        EXPECT_EQ(node.find(verb == "LOCK" ? "/operation/UNLOCK\"" : "/operation/LOCK\""), std::string::npos);
        give("$PP1=" + verb + "&$PP2=NODE&$PP3=ANN");
    }
}

TEST_F(Browser, NamesInUrlsStayNamesInSelects)
{
    signOn("joe", "joes");
    give("$PP1=REGISTER&$PP2=NODE&$PP3=ANN&$PP4=secret");
    // Decoded, the name is X' OR '1'='1. As part of a select it would be true for every node, so
    // the 404 shows that it was compared as a name.
    EXPECT_TRUE(get("/class/NODE/object/X'%20OR%20'1'%3D'1").starts_with("HTTP/1.0 404 "));
    // The same for a class whose objects have numbers: "1 OR 1=1" is no process.
    EXPECT_TRUE(get("/class/PROCESS/object/1%20OR%201%3D1").starts_with("HTTP/1.0 404 "));
    EXPECT_TRUE(get("/class/NODE/object/X'%20OR%20NODE_NAME='ANN/operation/UPDATE").starts_with("HTTP/1.0 404 "));
}

TEST_F(Browser, OnlyItsOwnFormsAndSignOnsCount)
{
    EXPECT_EQ(between(signOn("joe", "wrong"), "Set-Cookie: ", ";"), "");
    EXPECT_TRUE(server.says(SESS_REFU_BADPASSW_WEB));
    // The name of the server's console cannot sign on here with an empty password.
    EXPECT_EQ(between(signOn("SERVER_CONSOLE", ""), "Set-Cookie: ", ";"), "");
    signOn("joe", "joes");
    const std::string command = "$PP1=REGISTER&$PP2=NODE&$PP3=ANN&$PP4=secret";
    // The cookie alone is not enough; a command also needs the key of the session. In the next
    // request the key is right, but the Origin header names another place than Host. Both are
    // refused, and ANN is not registered.
    EXPECT_TRUE(post("/COMMANDPOST", command).starts_with("HTTP/1.0 403 "));
    EXPECT_TRUE(post("/COMMANDPOST", "$KEY=" + key + "&" + command, "Origin: http://elsewhere\r\n")
                    .starts_with("HTTP/1.0 403 "));
    EXPECT_TRUE(get("/class/NODE/object/ANN").starts_with("HTTP/1.0 404 "));
    // The page to return to is //elsewhere, which a browser takes as another host. The server
    // leads to its own first page instead.
    const std::string away = post("/SignOnPost", "USERID=JOE&PASSWORD=joes&$RETURN=%2F%2Felsewhere");
    EXPECT_EQ(between(away, "Location: ", "\r"), "/");

    server.add(AdminRegistration{.name = "TIM", .password = "tims"});
    // JOE's sign-on goes on while sessions of administrators are disabled, so he can enable them
    // again. TIM, who comes new, is turned away for the time being.
    give("$PP1=DISABLE+SESSIONS+ADMIN");
    EXPECT_NE(post("/SignOnPost", "USERID=TIM&PASSWORD=tims").find(outGetMsgText(HT_NOT_NOW)), std::string::npos);
    give("$PP1=ENABLE+SESSIONS+ADMIN");

    // After a log-off or a new password the old cookie is invalid.
    const std::string old = cookie;
    get("/LOGOFF");
    // The test still sends its old cookie, so the question for a password means that the server
    // has dropped the sign-on.
    EXPECT_NE(get("/").find("name=\"PASSWORD\""), std::string::npos);
    signOn("joe", "joes");
    EXPECT_NE(cookie, old);
    const std::string changed = post("/NEWPASSWORD", "$KEY=" + key + "&NEWPW=newone&NEWPW1=newone");
    EXPECT_NE(changed.find(outGetMsgText(HT_PASSWORD_CHG_SUCCESS)), std::string::npos) << changed;
    // Changing the password has ended this session too, and the new one works in the next sign-on.
    EXPECT_NE(get("/").find("name=\"PASSWORD\""), std::string::npos);
    EXPECT_NE(between(signOn("joe", "newone"), "Set-Cookie: ", ";"), "");
}

TEST_F(Browser, SignOnsEndAfterTheirTime)
{
    signOn("joe", "joes");
    // No question for a password: the sign-on is still valid before the jump.
    EXPECT_EQ(get("/").find("name=\"PASSWORD\""), std::string::npos);
    clockJump(601);
    EXPECT_NE(get("/").find(outGetMsgText(HT_TIMED_OUT)), std::string::npos);
    clockJump(-601);
}

TEST_F(Browser, ShowsFirstWhatHasFailedAfterDays)
{
    ActivitySummary backup;
    // Three days old, so the page must look back further than the present day.
    backup.start = addDays(localDate(), -3);
    backup.activity = "FULL_DBBACKUP";
    backup.hasFailed = true;
    admInsertActivitySummary(backup);
    backup.activity = "EXPORT";
    admInsertActivitySummary(backup);
    backup.activity = "BACKUP";
    backup.entity = "ANN";
    backup.failed = 3;
    // This backup as a whole did not fail, but three of its files did, and that is shown too.
    backup.hasFailed = false;
    admInsertActivitySummary(backup);
    signOn("joe", "joes");
    for (const std::string part : {"FULL_DBBACKUP", "find=EXPORT", "BACKUP of 3 files"}) // cached for a while
        EXPECT_TRUE(untilTrue([&] { return get("/").find(part) != std::string::npos; })) << part;
}

TEST_F(Browser, ShowsFirstTheWeeklyCommandUntilItsNextTurn)
{
    constexpr int days = 24 * 3600;
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // The schedules are named after their period units. Their command fails, because there is no
    // node NOBODY.
    for (const std::string unit : {"WEEKS", "ONETIME"})
        joe.run("DEFINE SCHEDULE " + unit +
                " TYPE=ADMINISTRATIVE CMD='UPDATE NODE NOBODY CONTACT=X' ACTIVE=YES PERUNITS=" + unit);
    const std::string failed = "SELECT SCHEDULE_NAME FROM EVENTS WHERE STATUS='Failed'";
    // Both must have run and failed before the clock is moved.
    EXPECT_TRUE(untilTrue([&] { return joe.run(failed).rows.size() == 2; }, 60'000));
    // After three days the weekly schedule has not had its next turn, so its failure still counts.
    // The one that runs once has no next turn, and its failure is no longer shown.
    clockJump(3 * days);
    signOn("joe", "joes");
    const std::string page = get("/");
    EXPECT_NE(page.find(">WEEKS</a>"), std::string::npos) << page;
    EXPECT_EQ(page.find(">ONETIME</a>"), std::string::npos) << page;
    clockJump(-3 * days);
}

TEST_F(Browser, ShowsFirstOneRowForEachNodeThatFailed)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    for (const std::string name : {"ZOE", "ANN", "MIA"}) joe.run("REGISTER NODE " + name + " secretword USERID=NONE");
    // An hourly schedule with a window of five minutes. Nobody connects for ZOE, so her windows
    // pass unused.
    joe.run("DEFINE SCHEDULE STANDARD LATE PERIOD=1 PERUNITS=HOURS DURATION=5 DURUNITS=MINUTES");
    joe.run("DEFINE ASSOCIATION STANDARD LATE ZOE");
    ActivitySummary row{.start = localDate(), .end = localDate(), .activity = "BACKUP", .hasFailed = true};
    // MIA comes three times with four rows each, which makes "12 times" in one line, and ANN once
    // with four.
    for (const std::string name : {"MIA", "ANN", "MIA", "MIA"}) {
        row.entity = name;
        for (int run = 0; run < 4; run++) admInsertActivitySummary(row);
    }
    // Three hours and ten minutes, enough for a whole window to pass and count as missed.
    clockJump(3 * 3600 + 600);
    signOn("joe", "joes");
    std::string failed;
    EXPECT_TRUE(untilTrue([&] {
        failed = between(get("/"), "<h2>" + outGetMsgText(ID_FAILED), "</section>");
        return failed.find("BACKUP, 12 times") != std::string::npos;
    }));
    // The 3 is the number of nodes, not of the failures.
    for (const std::string part : {">3</span>", ">ZOE</a></td><td class=\"text failed\">Missed<", "BACKUP, 4 times"})
        EXPECT_NE(failed.find(part), std::string::npos) << failed;
    clockJump(-3 * 3600 - 600);
}

TEST_F(Browser, LeavesOutFailuresThatLaterBackupsMadeGood)
{
    // The present time is taken once, so the distances between the rows are exact.
    const auto hoursAgo = [now = localDate()](int hours) { return addSeconds(now, -3600 * hours); };
    const auto add = [&](const char* activity, const char* entity, int hours, bool hasFailed) {
        ActivitySummary row;
        row.start = row.end = hoursAgo(hours);
        row.activity = activity;
        row.entity = entity;
        row.hasFailed = hasFailed;
        admInsertActivitySummary(row);
    };
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    for (const std::string name : {"MIA", "ANN", "ZOE", "EVA", "IDA"}) {
        joe.run("REGISTER NODE " + name + " secretword USERID=NONE");
        add("BACKUP", name.c_str(), 5, true);
    }
    // Hours are counted back from now. The backups above failed 5 hours ago, so a begin 3 hours
    // ago is later than the failure and one 9 hours ago is earlier.
    static constexpr struct {
        const char *node, *name;
        int hours;
        bool hasEnded;
    } begun[] = {{"MIA", "/b", 3, false}, {"MIA", "/a", 9, false}, {"ANN", "/b", 5, false}, {"ANN", "/a", 3, false},
                 {"EVA", "/b", 5, true},  {"EVA", "/a", 3, false}, {"IDA", "/b", 5, true}};
    // MIA has backed up the same folder again, ANN another one, and ZOE none. EVA's was complete when the session
    // broke, and so was IDA's, whose next one has not begun.
    TmTxn txn(HERE);
    for (const auto& [node, name, hours, hasEnded] : begun) {
        Filespace fs{.node = admGetNodeId(node).value_or(0), .name = name, .backupStart = hoursAgo(hours)};
        if (hasEnded) fs.backupEnd = fs.backupStart;
        EXPECT_EQ(imAddFs(txn, fs), imOk);
    }
    EXPECT_EQ(txn.end(), tmOk);
    // The copy of TAPES failed 4 hours ago and succeeded 2 hours ago, while that of DISKS has no
    // success after it. The database backup is made good like TAPES.
    add("STGPOOL BACKUP", "TAPES -> VAULT", 4, true);
    add("STGPOOL BACKUP", "DISKS -> VAULT", 4, true);
    add("STGPOOL BACKUP", "TAPES -> VAULT", 2, false);
    add("FULL_DBBACKUP", "", 4, true);
    add("FULL_DBBACKUP", "", 2, false);
    signOn("joe", "joes");
    std::string failed;
    EXPECT_TRUE(untilTrue([&] {
        failed = between(get("/"), "<h2>" + outGetMsgText(ID_FAILED), "</section>");
        // DISKS has to stay, so its presence shows that the page already knows the new rows. What
        // must be missing is then checked in this same text.
        return failed.find("DISKS") != std::string::npos;
    }));
    for (const char* const stays : {"ANN", "ZOE", "IDA"}) EXPECT_NE(failed.find(stays), std::string::npos) << failed;
    for (const char* const goes : {"MIA", "EVA", "TAPES", "Database"})
        EXPECT_EQ(failed.find(goes), std::string::npos) << failed;
}

TEST_F(Browser, ShowsFirstWhatARestoreWouldLack)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    joe.run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=5 WAIT=YES");
    joe.run("VARY OFFLINE " + (server.folder / "home/disk"));
    // The folder does not exist, so the file cannot be written.
    joe.run("BACKUP DEVCONFIG FILENAMES=/nowhere/config");
    signOn("joe", "joes");
    joe.run("DEFINE LIBRARY HAND LIBTYPE=MANUAL");
    joe.run("DEFINE DRIVE HAND D1 ONLINE=NO");
    // In turn: the volume that is offline, the drive that is not online, the device configuration
    // that was not written, and the database, whose empty cell means that it has no backup yet.
    for (const std::string part : {"home/disk</a></td><td class=\"text failed\">OFFLINE</td>", "D1</a>",
                                   "/nowhere/config", "Database</a></td><td class=\"text\"></td>"})
        EXPECT_TRUE(untilTrue([&] { return get("/").find(part) != std::string::npos; })) << part;
}

TEST_F(Browser, ShowsFirstTheFilespaceThatIsLeftOut)
{
    constexpr int never = -1;
    // A folder is covered by a backup of a folder above it. /homes merely begins like /home and is
    // not inside it, and the underscore in /a_b must not match the c of /acb/late. /home/disk has
    // another type than /home and so must have its own backup.
    static constexpr struct {
        const char *node, *name, *type;
        int begun, ended; // days ago
        bool isShown;
    } cases[] = {{"ANN", "/home/new", "FOLDER", 2, 2, false}, // /home has it
                 {"ANN", "/home/disk", "DISK", 2, 2, true},
                 {"ANN", "/home", "FOLDER", 0, 0, false},
                 {"ANN", "/homes", "FOLDER", 2, 2, true},
                 {"ANN", "/a_b", "FOLDER", 0, 0, false},
                 {"ANN", "/acb/late", "FOLDER", 2, 2, true},
                 {"ANN", "/unfinished", "FOLDER", 0, never, true},
                 {"ANN", "/gone", "FOLDER", 40, 40, false},
                 {"ANN", "/archives", "FOLDER", never, never, false},
                 {"BOB", "/var", "FOLDER", 2, 2, false},
                 {"BOB", "/", "FOLDER", 0, 0, false},
                 {"EVE", "/disk", "XFS", 2, 2, true}, // a file system of its own
                 {"EVE", "/", "XFS", 0, 0, false}};
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    for (const std::string name : {"EVE", "ANN", "BOB"}) joe.run("REGISTER NODE " + name + " secretword USERID=NONE");
    // Turns never into a missing date, so /unfinished has a begin but no end and /archives has
    // neither.
    const auto ago = [](int days) { return days == never ? std::nullopt : std::optional(addDays(localDate(), -days)); };
    TmTxn txn(HERE);
    for (const auto& one : cases) {
        Filespace fs{.node = admGetNodeId(one.node).value_or(0), .name = one.name, .type = one.type};
        fs.backupStart = ago(one.begun);
        fs.backupEnd = ago(one.ended);
        EXPECT_EQ(imAddFs(txn, fs), imOk);
    }
    EXPECT_EQ(txn.end(), tmOk);
    signOn("joe", "joes");
    std::string page;
    // Waits for a filespace that must be shown, then judges the others by the same page.
    EXPECT_TRUE(untilTrue([&] { return (page = get("/")).find(">/homes</td>") != std::string::npos; })) << page;
    for (const auto& one : cases)
        EXPECT_EQ(page.find(">" + std::string(one.name) + "</td>") != std::string::npos, one.isShown) << one.name;
}

TEST_F(Browser, ShowsFirstThePoolThatIsLeftOut)
{
    constexpr int never = -1;
    // How long ago a pool was defined and last copied decides. Three days without a copy is shown,
    // 40 days is not, as for GIVEN_UP. A pool that has no copy at all is shown if it is 3 days
    // old, but not on its first day or after 90 days.
    static constexpr struct {
        const char* name;
        int defined, copied; // days ago
        bool isShown;
        const char* node = "ANN";
    } cases[] = {{"NEWSPOOL", 90, 0, false},        {"LOST", 90, 3, true},       {"GIVEN_UP", 90, 40, false},
                 {"NEW_POOL", 3, never, true},      {"TODAYS", 0, never, false}, {"TEMPORARY", 90, never, false},
                 {"GUESTS", 3, never, false, "FAR"}}; // volumes of another server
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    joe.run("REGISTER NODE ANN secretword USERID=NONE");
    joe.run("REGISTER NODE FAR secretword TYPE=SERVER");
    joe.run("DEFINE DEVCLASS FILES DEVTYPE=FILE");
    joe.run("DEFINE STGPOOL EMPTY FILES MAXSCRATCH=9");
    for (const auto& one : cases) joe.run("DEFINE STGPOOL " + std::string(one.name) + " FILES MAXSCRATCH=9");
    TmTxn txn(HERE);
    for (const auto& one : cases) {
        StoragePool pool{one.name};
        EXPECT_EQ(ssFindPool(txn, pool), ssOk);
        // The pools have just been defined, so their date is set back to give them the age of the
        // case.
        pool.changed = addDays(localDate(), -one.defined);
        EXPECT_EQ(storagePools.update(txn, pool, &StoragePool::changed), tbOk);
        // Gives the pool data of the node. EMPTY gets none and must not be shown, although it was
        // copied three days ago.
        const SequentialCluster files{pool.id, admGetNodeId(one.node).value_or(0), imGroupOf(ImCopy::backup, 1), 95};
        EXPECT_EQ(sequentialClusters.insert(txn, files), tbOk);
    }
    for (const char* const node : {"ANN", "FAR"}) {
        Filespace fs{.node = admGetNodeId(node).value_or(0), .name = "/home"};
        EXPECT_EQ(imAddFs(txn, fs), imOk);
    }
    EXPECT_EQ(txn.end(), tmOk);
    const auto copy = [](const std::string& pool, int daysAgo) {
        const Date date = addDays(localDate(), -daysAgo);
        admInsertActivitySummary(
            {.start = date, .end = date, .activity = "STGPOOL BACKUP", .entity = pool + " -> VAULT"});
    };
    signOn("joe", "joes");
    std::string page;
    // With this old copy NEWSPOOL is shown at first. The copy of today, added in the loop below,
    // must make it disappear.
    copy("NEWSPOOL", 9); // and nothing since
    EXPECT_TRUE(untilTrue([&] { return (page = get("/")).find(">NEWSPOOL</a>") != std::string::npos; })) << page;
    copy("EMPTY", 3);
    for (const auto& one : cases)
        if (one.copied != never) copy(one.name, one.copied);
    // LOST gets its copy after NEWSPOOL and EMPTY, so a page that names it was made with theirs in
    // the database.
    EXPECT_TRUE(untilTrue([&] { return (page = get("/")).find(">LOST</a>") != std::string::npos; })) << page;
    EXPECT_EQ(page.find("EMPTY"), std::string::npos) << page;
    for (const auto& one : cases)
        EXPECT_EQ(page.find(">" + std::string(one.name) + "</a>") != std::string::npos, one.isShown) << one.name;
}

TEST_F(Browser, ShowsFirstThatTheDateIsInDoubt)
{
    constexpr std::int64_t seconds = 40 * 86400;
    // A jump of 40 days makes the server doubt the date. The page must then offer ACCEPT DATE and
    // show both the clock's date and the one that the server has counted.
    clockJump(seconds);
    signOn("joe", "joes");
    const std::string page = get("/");
    for (const std::string& part :
         {std::string("ACCEPT DATE"), fmtDateStr(localDate()), fmtDateStr(admGetCountedDate())})
        EXPECT_NE(page.find(part), std::string::npos) << part;
    clockJump(-seconds);
}

TEST_F(Browser, AnswersWhateverIsARequest)
{
    const std::string head = send("HEAD / HTTP/1.0\r\n\r\n");
    // The answer to HEAD ends with the empty line after the headers and has no page behind it.
    EXPECT_TRUE(head.starts_with("HTTP/1.0 200 ") && head.ends_with("\r\n\r\n")) << head;
    // A full address in the request line is as good as a path.
    EXPECT_TRUE(send("GET http://here/ HTTP/1.0\r\n\r\n").starts_with("HTTP/1.0 200 "));
    EXPECT_TRUE(send("OPTIONS / HTTP/1.0\r\n\r\n").starts_with("HTTP/1.0 405 "));
    EXPECT_TRUE(send("GET nothing\r\n\r\n").starts_with("HTTP/1.0 400 "));
    // The length of a POST must be given in advance, so a body in chunks is refused with 411.
    EXPECT_TRUE(send("POST / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n").starts_with("HTTP/1.0 411 "));
    EXPECT_TRUE(send("hello\r\n\r\n").starts_with("HTTP/1.0 400 "));
    EXPECT_TRUE(send("GET /" + std::string(9000, 'x') + " HTTP/1.0\r\n\r\n").starts_with("HTTP/1.0 414 "));
    // No body is sent, so the server must refuse by the announced length alone. The header's name
    // is in small letters here and has to be recognized all the same.
    EXPECT_TRUE(send("POST / HTTP/1.0\r\ncontent-length: 2048001\r\n\r\n").starts_with("HTTP/1.0 413 "));
    EXPECT_TRUE(send("POST / HTTP/1.0\r\ncontent-length: -1\r\n\r\n").starts_with("HTTP/1.0 400 "));
    // Lines may end with a line feed alone, and two dots do not lead out of the folder of files.
    EXPECT_TRUE(send("GET /file/../registry HTTP/1.0\n\n").starts_with("HTTP/1.0 404 "));
    // Plain text at the secure port is answered with the https address, built from the Host header
    // with its port.
    const std::string led = sendPlainly(securePort, "GET / HTTP/1.1\r\nHost: here:1543\r\nAccept: */*\r\n\r\n");
    EXPECT_EQ(between(led, "Location: ", "\r"), "https://here:1543/") << led;
}

TEST_F(Browser, AProxyGetsPagesAsTheOutputOfACommand)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    joe.run("SET SERVERHLADDRESS here.example");
    // The HTML command returns a page as text. With PROXYURL its links and forms point to the
    // proxy and name this server in SERVER, so that the proxy knows where to pass the request.
    const std::string first = joe.run("HTML / PROXYURL=http://proxy").text;
    const std::string here = "here.example:" + std::to_string(server.port);
    EXPECT_NE(first.find("action=\"http://proxy\""), std::string::npos) << first;
    EXPECT_NE(first.find("value=\"" + here + "\""), std::string::npos) << first;
    EXPECT_NE(first.find("href=\"http://proxy?SERVER=" + here + "&"), std::string::npos) << first;
    const std::string main = joe.run("HTML /SignOnPost POST=\"USERID=joe&PASSWORD=joes\"").text;
    // There are no cookies in this way, so the sign-on is identified by a part of the URL after
    // the name of the administrator.
    const std::string place = between(main, "href=\"/ADMIN/JOE/", "/");
    ASSERT_FALSE(place.empty()) << main;
    EXPECT_NE(joe.run("HTML /ADMIN/JOE/" + place + "/class/NODE").text.find("REGISTER"), std::string::npos);
    // Changes the last character, to 1 if it was 0 and to 0 otherwise, so the result surely
    // differs from the valid one.
    const std::string forged = place.substr(0, place.size() - 1) + (place.back() == '0' ? '1' : '0');
    EXPECT_EQ(joe.run("HTML /ADMIN/JOE/" + forged + "/class/NODE").text.find("REGISTER"), std::string::npos);
}

TEST_F(Browser, ConsoleProgramsGetWhatTheServerSays)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    const std::string main = joe.run("HTML /SignOnPost POST=\"USERID=joe&PASSWORD=joes\"").text;
    const std::string url = "/ADMIN/JOE/" + between(main, "href=\"/ADMIN/JOE/", "/");
    // Builds the verb by hand: a zero byte, the length including the header, the type and the mark
    // of a verb, then the text. The length has one byte, so header and text together must stay
    // below 256.
    const auto open = [](TestClient& console, const std::string& text) {
        const auto size = static_cast<char>(shortVerbHeader + text.size());
        const std::string verb = std::string{0, size, VB_WebConsoleOpen, static_cast<char>(verbMagic)} + text;
        EXPECT_TRUE(console.sendBytes(std::as_bytes(std::span(verb))));
    };
    // Returns what has come when the end is found or the connection gives nothing more. An empty
    // result therefore means that the server closed without a word.
    const auto readUntil = [](TestClient& console, const std::string& end) {
        std::string all, piece(4096, 0);
        while (all.find(end) == std::string::npos)
            if (const std::size_t got = console.sess.connection->receiveSome(std::as_writable_bytes(std::span(piece))))
                all.append(piece, 0, got);
            else
                break;
        return all;
    };
    TestClient console(server.connect()), stranger(server.connect());
    open(console, url);
    EXPECT_TRUE(readUntil(console, "ASCII~").starts_with("WebConsole:Server for "));
    EXPECT_TRUE(server.says(SESS_STARTED_ADMIN_ADDR, 2));
    // The kind of a session can change in another thread, so it is read under the session's lock.
    const auto listens = [](const Session& sess) {
        const Locked locked(sess->mutex);
        return sess->kind == SessionKind::remoteConsole;
    };
    // The command below must not be given before the console listens, or its message could be
    // missed.
    ASSERT_TRUE(untilTrue([&] {
        const auto sessions = smSessions();
        return std::any_of(sessions.begin(), sessions.end(), listens);
    }));
    outElEnableVector(receiverConsole, EventVector().set(ADM_CMD_ECHO.number));
    joe.run("QUERY STATUS");
    EXPECT_NE(readUntil(console, "QUERY STATUS~").find("JOE issued: QUERY STATUS~"), std::string::npos);
    // The longer URL belongs to no sign-on, and the stranger gets no answer.
    open(stranger, url + "0");
    EXPECT_EQ(readUntil(stranger, "~"), "");
}

TEST(Html, ShowsTextAsItIs)
{
    std::string page;
    {
        // The braces end the life of html before the page is compared.
        Html html([&page](std::string_view text) { page += text; });
        // A literal is written as markup, whereas a std::string is text and is escaped.
        html << "<p>" << std::string("<a href='x'>&\"") << "</p>";
    }
    EXPECT_EQ(page, "<p>&lt;a href=&#39;x&#39;&gt;&amp;&quot;</p>");
    // %41 becomes A, and %25 a percent sign that is not decoded again with the 41 behind it. %zz,
    // %00 and a percent sign at the end stay as they are.
    EXPECT_EQ(htRemoveURLFormat("%41%2541%zz%00%"), "A%41%zz%00%");
    EXPECT_EQ(htRemoveURLFormat(htConvertToURLFormat("/a b,\\'%")), "/a b,\\'%");
}
