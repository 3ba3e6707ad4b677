// Writing pages, and reading forms. Literals in the code are markup; other values are text:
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
    void flush(); // sends the text, which was only collected so far

private:
    Html& put(std::string_view markup);

    const Send send;
    std::string waiting;
};

std::string htConvertToURLFormat(std::string_view text); // as one element of a URL
std::string htRemoveURLFormat(std::string_view text);

struct HtField {
    std::string name, value;
};
// The fields of a form, in the order in which the browser sent them.
class HtForm
{
public:
    explicit HtForm(std::string_view sent);            // empty when there are too many fields
    std::string_view get(std::string_view name) const; // the field's first value
    std::string getAll(std::string_view name) const;   // all values of the field, with commas
    // The form without passwords, to be shown again after a sign-on. Empty: it cannot be shown.
    std::string kept() const;
    const std::vector<HtField>& fields() const { return all; }

private:
    std::vector<HtField> all;
};
