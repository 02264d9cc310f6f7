/*
 * Turns a packet into the text of one datagram and back. The text has four header fields, the
 * length of the whole, the content and a checksum, each part ending with a tab. Both directions
 * share number and sum_of, so they agree on the form.
 */
#include "alarms/status/internal.h"

#include "runtime/text/text.h"

#include <array>
#include <numeric>

namespace status {

namespace {

constexpr std::size_t longest_field = 15;
constexpr std::size_t number_size = 6; // five digits and a tab
constexpr std::size_t header_fields = 4;

unsigned sum_of(std::string_view text) {
    const auto add = [](unsigned sum, char each) { return sum + static_cast<std::uint8_t>(each); };
    return std::accumulate(text.begin(), text.end(), 0U, add) & 0xffff;
}

// The five digits suffice: sums stay below 65,536 and compile's lengths below 588.
std::string number(std::size_t value) {
    return str_printf("%05zu\t", value);
}

} // namespace

std::string compile(const packet &sent) {
    std::string text;
    for (const std::string *field : {&sent.protocol, &sent.version, &sent.time, &sent.type})
        text += field->substr(0, longest_field) + '\t';
    // Cut behind the last tab among the first 511 characters, so that no pair is sent in half.
    // Without such a tab, nothing remains.
    std::string content = sent.content;
    if (content.size() > longest_content)
        content.resize(content.rfind('\t', longest_content - 1) + 1);
    // The length counts itself and the checksum that is still to come.
    text += number(text.size() + number_size + content.size() + number_size) + content;
    return text + number(sum_of(text));
}

const char *parse(std::string_view datagram, packet *received) {
    std::string_view rest = datagram;
    for (std::string *field :
         {&received->protocol, &received->version, &received->time, &received->type}) {
        const std::size_t end = rest.find('\t');
        // A missing tab gives npos, which is caught here as well.
        if (end > longest_field) return "PACKET QUERY ERROR, FIELD TOO LONG";
        *field = rest.substr(0, end);
        rest.remove_prefix(end + 1);
    }
    if (rest.size() < 2 * number_size || rest.substr(0, number_size) != number(datagram.size()))
        return "PACKET QUERY ERROR, PACKET LENGTH INCORRECT";
    const std::string_view sum = rest.substr(rest.size() - number_size);
    if (sum != number(sum_of(datagram.substr(0, datagram.size() - number_size))))
        return "PACKET QUERY ERROR, CHECKSUM INCORRECT";
    rest.remove_prefix(number_size);
    rest.remove_suffix(number_size);
    if (rest.size() > longest_content) return "message content exceeds maximum";
    received->content = rest;
    return nullptr;
}

} // namespace status
