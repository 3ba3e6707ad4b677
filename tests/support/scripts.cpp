#include "support/scripts.h"

#include <dirent.h>

#include <fstream>
#include <regex>
#include <sstream>

#include "accounts/accounts.h"
#include "accounts/serverdate.h"
#include "buildfolder.h"
#include "inventory/imfs.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "platform/clock.h"
#include "platform/filefaults.h"
#include "policy/policy.h"
#include "session/signon/smkind.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"

static const std::string ending = ".korb";

static std::vector<std::string> filesIn(const std::string& folder, const std::string& suffix)
{
    std::vector<std::string> names;
    DIR* const open = opendir(folder.c_str());
    while (const dirent* const entry = open ? readdir(open) : nullptr)
        if (std::string(entry->d_name).ends_with(suffix)) names.emplace_back(entry->d_name);
    if (open) closedir(open);
    std::sort(names.begin(), names.end());
    return names;
}

std::vector<std::string> listScripts(const std::string& folder)
{
    std::vector<std::string> names = filesIn(folder, ending);
    for (std::string& name : names) name.resize(name.size() - ending.size());
    return names;
}

// ---- Expected answers ----------------------------------------------------------------------------------------------

static std::vector<std::string> wordsOf(const std::string& text)
{
    std::istringstream in(text);
    return {std::istream_iterator<std::string>(in), {}};
}

static std::vector<std::string> cellsOf(const std::string& line) // splits "| a | b |"
{
    std::vector<std::string> cells;
    std::string_view rest(line), cell;
    rest.remove_prefix(1);
    while (strTokenize(rest, "|", cell)) cells.emplace_back(strTrim(cell));
    return cells;
}

static const std::map<std::string, std::string>& messageNumbers() // by name
{
    static const std::map<std::string, std::string> numbers = [] {
        const std::string folder = KORB_BUILD_FOLDER "/generated/include/messages/";
        const std::regex constant("> (\\w+)\\{(\\d+)\\};");
        std::map<std::string, std::string> found;
        for (const std::string& name : filesIn(folder, ".h")) {
            std::ifstream file(folder + name);
            std::smatch match;
            for (std::string line; std::getline(file, line);)
                if (std::regex_search(line, match, constant)) found[match[1]] = match[2];
        }
        return found;
    }();
    return numbers;
}

static std::string numberOf(const std::string& name)
{
    const auto at = messageNumbers().find(name);
    return at == messageNumbers().end() ? "no such message" : at->second;
}

// ---- Actual answers ------------------------------------------------------------------------------------------------

static bool isMessage(const std::string& line, std::smatch& match)
{
    static const std::regex message("^KVQ(\\d+)[A-Z] .*");
    return std::regex_match(line, match, message);
}

static std::vector<std::string> messagesOf(const AdminReply& reply) // other lines continue the message before them
{
    std::vector<std::string> messages;
    std::istringstream lines(reply.text + (reply.question.empty() ? "" : "\n" + reply.question));
    std::smatch match;
    for (std::string line; std::getline(lines, line);) {
        if (line.empty()) continue;
        if (isMessage(line, match) || messages.empty())
            messages.push_back(line);
        else
            messages.back() += " " + line;
    }
    return messages;
}

static std::string shown(const AdminReply& reply)
{
    std::string text = "it answered:\n";
    for (const std::string& message : messagesOf(reply)) text += "    " + message + "\n";
    for (const auto& row : reply.rows) {
        text += "    ";
        for (const std::string& cell : row) text += "| " + cell + " ";
        text += "|\n";
    }
    return text + "    = " + std::to_string(reply.rc);
}

static bool fits(const std::string& message, const std::vector<std::string>& expected)
{
    std::smatch match;
    const bool isText = expected[0] == ":";
    if (isMessage(message, match) == isText) return false;
    if (!isText && std::stoi(match[1]) != std::atoi(numberOf(expected[0]).c_str())) return false;
    return std::all_of(expected.begin() + 1, expected.end(),
                       [&message](const std::string& word) { return message.find(word) != std::string::npos; });
}

static bool fitsRow(const std::vector<std::string>& row, const std::vector<std::string>& expected)
{
    for (std::size_t i = 0; i < expected.size(); i++) {
        if (expected[i] == "...") return true;
        if (i >= row.size() || (expected[i] != "*" && expected[i] != row[i])) return false;
    }
    return row.size() == expected.size();
}

// ---- Running -------------------------------------------------------------------------------------------------------

namespace
{
struct Step {
    int line = 0;
    std::string text{};
    std::vector<std::string> expected{};
};

class Script
{
public:
    explicit Script(const std::string& file);
    void run();

private:
    void direct(const std::vector<std::string>& words);
    void command(const Step& step);
    void repeat(const Step& step);
    void restart();
    void kill();
    void leave(const std::string& node);
    static void addFilespace(const std::string& node, const std::string& name, bool isUnicode);
    static void addObjects(const std::vector<std::string>& words);
    AdminClient& session();

    std::vector<Step> steps;
    TestServer server;
    std::string admin = "ADMIN", password = "admin";
    std::map<std::string, std::unique_ptr<AdminClient>> admins{};
    std::map<std::string, std::unique_ptr<TestClient>> clients{};
};
} // namespace

static void stay(SmSession& sess, SignOn&) // until the client leaves
{
    while (smRecvVerb(sess)) continue;
}

Script::Script(const std::string& file)
{
    std::ifstream lines(file);
    int number = 0;
    for (std::string line; std::getline(lines, line);) {
        number++;
        const std::string text(strTrim(line));
        if (text.empty() || text[0] == '#') continue;
        if (line[0] != ' ')
            steps.push_back({number, text, {}});
        else if (!steps.empty())
            steps.back().expected.push_back(text);
    }
    EXPECT_FALSE(steps.empty()) << file;
    smSessionRoutines[SessionKind::node] = stay;
    server.addSystemAdmin("ADMIN", "admin");
}

void Script::run()
{
    for (const Step& step : steps) {
        SCOPED_TRACE("line " + std::to_string(step.line) + ": " + step.text);
        if (step.text.starts_with("@until "))
            repeat(step);
        else if (step.text[0] == '@')
            direct(wordsOf(step.text.substr(1)));
        else
            command(step);
    }
}

AdminClient& Script::session()
{
    auto& open = admins[admin];
    if (!open) open = std::make_unique<AdminClient>(server.connect(), asAdmin(admin), password);
    return *open;
}

void Script::direct(const std::vector<std::string>& words)
{
    const std::string& verb = words[0];
    if (verb == "restart") return restart();
    if (verb == "kill") return kill();
    if (words.size() > 1 && verb == "leave") return leave(words[1]);
    if (words.size() > 4 &&
        (verb == "backup" || verb == "expired" || verb == "archive" || verb == "retained" || verb == "migrate"))
        return addObjects(words);
    constexpr std::int64_t day = 24 * 3600;
    if (words.size() > 1 && verb == "clock") return clockJump(std::stoll(words[1]) * day);
    if (words.size() > 1 && verb == "days") {
        clockPass(std::stoll(words[1]) * day);
        return admWatchServerDate(); // as the server does regularly
    }
    if (words.size() != 3) {
        ADD_FAILURE() << "no such directive";
    } else if (verb == "as") {
        admin = words[1];
        password = words[2];
    } else if (verb == "client") {
        auto& client = clients[words[1]] = std::make_unique<TestClient>(server.connect());
        EXPECT_TRUE(client->enter({.name = words[1]}, words[2])) << words[1] << " was refused";
    } else if (verb == "refused" || verb == "refused-admin") {
        TestClient client(server.connect());
        EXPECT_FALSE(client.enter(verb == "refused" ? TestSignOn{.name = words[1]} : asAdmin(words[1]), words[2]))
            << words[1] << " got in";
    } else if (verb == "filespace" || verb == "unicode-filespace") {
        addFilespace(words[1], words[2], verb != "filespace");
    } else {
        ADD_FAILURE() << "no such directive";
    }
}

void Script::addFilespace(const std::string& node, const std::string& name, bool isUnicode)
{
    Filespace fs{admGetNodeId(node).value_or(0)};
    fs.name = name;
    fs.type = "EXT4";
    fs.capacity = 4 << 20;
    fs.occupancy = 1 << 20;
    if (isUnicode) {
        EXPECT_EQ(psConvertStr(name, TextForm::local, TextForm::unicode, fs.name), 0);
        fs.nameCode = imUnicodeFs;
    }
    TmTxn txn(HERE);
    EXPECT_EQ(imAddFs(txn, fs), imOk);
    EXPECT_EQ(txn.end(), tmOk);
}

static std::string repeated(const std::string& word) // "x*3" is "xxx"
{
    const std::size_t at = word.find('*');
    std::string text = word.substr(0, at);
    for (int i = at == std::string::npos ? 0 : std::stoi(word.substr(at + 1)) - 1; i > 0; i--)
        text += word.substr(0, at);
    return text;
}

void Script::addObjects(const std::vector<std::string>& words)
{
    std::uint32_t fs = 0;
    const std::uint32_t node = admGetNodeId(words[1]).value_or(0);
    {
        TmTxn txn(HERE);
        std::string name = words[2];
        const bool isUnicode = imGetFsId(txn, node, name, fs) == imNoFs;
        EXPECT_EQ(isUnicode ? psConvertStr(name, TextForm::local, TextForm::unicode, name) : 0, 0);
        EXPECT_EQ(imGetFsId(txn, node, name, fs), imOk);
    }
    const std::uint64_t bytes = words.size() > 5 ? std::stoull(words[5]) << 10 : 0;
    std::vector<std::uint64_t> ids;
    std::string_view rest(words[4]), item;
    while (strTokenize(rest, ",", item)) {
        const ImState state = item[0] == '-' ? ImState::inactive : ImState::active;
        if (state == ImState::inactive) item.remove_prefix(1);
        const std::string high = repeated(words[3]), low = repeated(std::string(item));
        if (words[0] == "backup") {
            ids.push_back(store(BackupObject{node, fs, state, ImObject::file, high, low}, bytes));
        } else if (words[0] == "expired") {
            BackupObject old{node, fs, ImState::inactive, ImObject::file, high, low, 1, 0, {}, noDate};
            old.managementClass = pmDefaultClass;
            ids.push_back(store(old, bytes));
        } else if (words[0] == "archive" || words[0] == "retained") {
            ArchiveObject archive{node, fs, ImObject::file, high, low};
            if (words[0] == "retained") archive.retention = localDate();
            archive.managementClass = pmDefaultClass;
            ids.push_back(store(archive, bytes));
        } else {
            SpaceManagedObject migrated{node, fs};
            EXPECT_TRUE(strFromHex(high, migrated.externalId));
            migrated.name = low;
            ids.push_back(store(migrated, bytes));
        }
    }
    if (bytes) storeData(ids, bytes);
}

void Script::leave(const std::string& name)
{
    clients.erase(name);
    admins.erase(name);
    EXPECT_TRUE(untilTrue([&name] { return nodeDirectory.usesOf(name) + adminDirectory.usesOf(name) == 0; }));
}

void Script::restart()
{
    admins.clear();
    clients.clear();
    server.halt();
    server.start();
}

void Script::kill()
{
    const std::string journal = server.folder / "unsynced";
    filesKeepUnsynced(journal);
    filesCutPower();
    admins.clear();
    clients.clear();
    server.halt();
    filesLoseUnsynced(journal);
    server.start();
}

// Returns the difference from the expected answer; empty: none.
static std::string faultOf(const Step& step, const AdminReply& reply)
{
    std::string rc = step.text.find('?') < 2 ? "1" : "RC_OK"; // 1: RC_CONFIRM
    std::size_t message = 0, row = 0;
    const std::vector<std::string> messages = messagesOf(reply);
    bool isRight = true, restOfRows = false;
    for (const std::string& line : step.expected) {
        if (line[0] == '=') {
            rc = std::string(strTrim(line.substr(1)));
        } else if (line[0] == '|') {
            const std::vector<std::string> cells = cellsOf(line);
            restOfRows = cells.size() == 1 && cells[0] == "...";
            isRight = isRight && (restOfRows || (row < reply.rows.size() && fitsRow(reply.rows[row++], cells)));
        } else if (line[0] == '[') {
            const std::size_t end = line.find(']');
            const auto at = std::find(reply.headings.begin(), reply.headings.end(), line.substr(1, end - 1));
            const auto column = static_cast<std::size_t>(at - reply.headings.begin());
            isRight = isRight && at != reply.headings.end() && !reply.rows.empty() &&
                      reply.rows[0][column] == strTrim(line.substr(end + 1));
            restOfRows = true;
        } else if (line[0] == '"') {
            const std::string text = line.substr(1, line.size() - 2);
            isRight = isRight && message < messages.size() && messages[message++].find(text) != std::string::npos;
        } else {
            isRight = isRight && message < messages.size() && fits(messages[message++], wordsOf(line));
        }
        if (!isRight) return "expected \"" + line + "\", but " + shown(reply);
    }
    if (!admConditionMatches(rc, reply.rc)) return "expected = " + rc + ", but " + shown(reply);
    if (message != messages.size()) return "more messages than expected; " + shown(reply);
    if (!restOfRows && row != reply.rows.size()) return "more rows than expected; " + shown(reply);
    return {};
}

void Script::command(const Step& step)
{
    const bool staysOpen = step.text[0] == '+', confirms = step.text[staysOpen] == '?';
    const std::string text = step.text.substr(staysOpen + confirms);
    const std::string fault = faultOf(step, session().run(text, {.impliedCommit = !staysOpen, .confirms = confirms}));
    if (!fault.empty()) ADD_FAILURE() << fault;
}

void Script::repeat(const Step& step)
{
    std::string fault;
    const std::string text = step.text.substr(step.text.find(' ') + 1);
    EXPECT_TRUE(untilTrue([&] { return (fault = faultOf(step, session().run(text))).empty(); })) << fault;
}

void runScript(const std::string& file) { Script(file).run(); }
