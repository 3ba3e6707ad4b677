// How pages are written, and how forms are read. What stands in the code as a literal is markup; everything else is
// shown as it is, whatever characters it has:
//
//     html << "<td><a href=\"" << url << "\">" << node.name << "</a></td>";
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kernel/message.h"

class Html
{
public:
    using Send = std::function<void(std::string_view)>;
    explicit Html(Send send) : send(std::move(send)) {}
    ~Html() { flush(); }
    Html(const Html&) = delete;
    Html& operator=(const Html&) = delete;

    template <std::size_t size> Html& operator<<(const char (&markup)[size]) { return put({markup, size - 1}); }
    Html& operator<<(std::string_view text);
    Html& operator<<(const std::string& text) { return *this << std::string_view(text); }
    Html& operator<<(Message<> word);
    Html& operator<<(int number) { return *this << std::string_view(std::to_string(number)); }
    void flush(); // until then nothing leaves: whoever writes may hold locks

private:
    Html& put(std::string_view markup);

    const Send send;
    std::string waiting;
};

std::string HtConvertToURLFormat(std::string_view text); // so that it is one piece of a URL
std::string HtRemoveURLFormat(std::string_view text);

struct HtField {
    std::string name, value;
};
// The fields of a form in their order, as browsers send them. One name can come several times: lists do that.
class HtForm
{
public:
    explicit HtForm(std::string_view sent);            // one with too many fields has none
    std::string_view get(std::string_view name) const; // its first value; empty: there is none
    std::string getAll(std::string_view name) const;   // with commas between them
    // What is worth keeping for whoever has to sign on before it counts, as it was sent: no passwords.
    std::string kept() const;
    const std::vector<HtField>& fields() const { return all; }

private:
    std::vector<HtField> all;
};
