// Escapes texts, converts URLs, and reads forms.
#include "web/html.h"

#include <algorithm>

#include "command/command.h"
#include "command/mask.h"
#include "output/outmsg.h"

Html& Html::put(std::string_view markup)
{
    waiting += markup;
    return *this;
}

void Html::flush()
{
    if (!waiting.empty()) send(waiting);
    waiting.clear();
}

Html& Html::operator<<(std::string_view text)
{
    static constexpr std::pair<char, std::string_view> signs[] = {
        {'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}, {'"', "&quot;"}, {'\'', "&#39;"}};
    std::string written;
    for (const char character : text) {
        std::string_view meant(&character, 1);
        for (const auto& [sign, name] : signs)
            if (character == sign) meant = name;
        written += meant;
    }
    return put(written);
}

Html& Html::operator<<(Message<> word) { return *this << outGetMsgText(word); }

// ---- URLs ----------------------------------------------------------------------------------------------------------

std::string htConvertToURLFormat(std::string_view text)
{
    static constexpr char digits[] = "0123456789ABCDEF";
    std::string written;
    for (const char character : text) {
        const auto byte = static_cast<unsigned char>(character);
        const bool isPlain = (byte | 32) >= 'a' && (byte | 32) <= 'z';
        if (isPlain || (byte >= '0' && byte <= '9') || byte == '_' || byte == '-' || byte == '.')
            written += character;
        else
            written.append({'%', digits[byte >> 4], digits[byte & 15]});
    }
    return written;
}

static int hexValue(char digit)
{
    if (digit >= '0' && digit <= '9') return digit - '0';
    const char letter = static_cast<char>(digit | 32);
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

// Replaces codes such as %20 by their characters. Invalid codes and %00 stay.
std::string htRemoveURLFormat(std::string_view text)
{
    std::string plain;
    for (std::size_t i = 0; i < text.size(); i++) {
        const int high = text[i] == '%' && i + 2 < text.size() ? hexValue(text[i + 1]) : -1;
        const int low = high < 0 ? -1 : hexValue(text[i + 2]);
        const bool isCode = low >= 0 && high + low > 0;
        plain += isCode ? static_cast<char>(high << 4 | low) : text[i];
        if (isCode) i += 2;
    }
    return plain;
}

// ---- Forms ---------------------------------------------------------------------------------------------------------

HtForm::HtForm(std::string_view sent)
{
    const auto plain = [](std::string_view text) {
        std::string spaced(text);
        for (char& character : spaced)
            if (character == '+') character = ' ';
        return htRemoveURLFormat(spaced);
    };
    constexpr std::ptrdiff_t most = 1000;
    if (std::count(sent.begin(), sent.end(), '&') >= most) return;
    while (!sent.empty()) {
        const std::string_view field = sent.substr(0, sent.find('&'));
        sent.remove_prefix(std::min(field.size() + 1, sent.size()));
        const std::size_t name = std::min(field.find('='), field.size());
        if (name > 0)
            all.push_back({plain(field.substr(0, name)), plain(field.substr(std::min(name + 1, field.size())))});
    }
}

std::string_view HtForm::get(std::string_view name) const
{
    for (const HtField& field : all)
        if (field.name == name) return field.value;
    return {};
}

std::string HtForm::getAll(std::string_view name) const
{
    std::string values;
    for (const HtField& field : all)
        if (field.name == name) values += (values.empty() ? "" : ",") + field.value;
    return values;
}

std::string HtForm::kept() const
{
    constexpr std::size_t longest = 10'000; // the sign-on form takes no larger text
    std::string sent;
    if (get("$FORM").empty()) return {};
    for (const HtField& field : all) {
        const bool isSecret = std::any_of(all.begin(), all.end(), [&field](const HtField& other) {
            return other.name == "$SECRET" && other.value == field.name;
        });
        const bool hasSecret = admMaskPasswords(field.value).find(admPasswordMark) != std::string::npos;
        if (!isSecret && !hasSecret && field.name != "$KEY")
            sent +=
                (sent.empty() ? "" : "&") + htConvertToURLFormat(field.name) + "=" + htConvertToURLFormat(field.value);
    }
    return sent.size() > longest ? "" : sent;
}
