// The text of a mail: head lines, the HTML between the installer's header and footer, and a
// picture.
#include "transfer/mail/internal.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "fs/tree/tree.h"
#include "net/interfaces/interfaces.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "web/server/pagetext.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace mail {

namespace {

constexpr const char *boundary = "----Xx-ZRK-smtp-boundary-string-xX";
constexpr std::size_t longest_line = 998; // that servers take
constexpr std::size_t longest_header = 700;

bool is_plain(unsigned char each) {
    return each >= ' ' && each < 127;
}

// A line end in a name or subject would begin another head line. What isn't ASCII is spelled so
// that every server passes it on.
std::string header_text(std::string_view text) {
    std::string line(utf8_cut(text, longest_header));
    std::ranges::replace_if(
        line, [](unsigned char each) { return each < ' ' || each == 127; }, ' ');
    if (std::ranges::all_of(line, is_plain)) return line;
    constexpr std::size_t word_size = 45;
    std::string words;
    for (std::string_view rest = line; !rest.empty();) {
        const std::string_view word = utf8_cut(rest, word_size + 1);
        if (word.empty()) break;
        if (!words.empty()) words += "\r\n ";
        words += "=?utf-8?B?" + web_base64_encode(word) + "?=";
        rest.remove_prefix(word.size());
    }
    return words;
}

// "ann@example.com (Ann)"
std::string with_name(const std::string &address, std::string_view name) {
    std::string plain(name);
    std::erase_if(plain, [](char each) { return each == '(' || each == ')' || each == '\\'; });
    return plain.empty() ? address : address + " (" + header_text(plain) + ")";
}

std::string with_line_ends(std::string_view text) {
    std::string lines;
    for (const char each : text) {
        if (each == '\r') continue;
        if (each == '\n') lines += '\r';
        lines += each;
    }
    return lines;
}

bool needs_encoding(std::string_view text) {
    std::size_t length = 0;
    return std::ranges::any_of(text, [&](unsigned char each) {
        length = each == '\n' ? 0 : length + 1;
        return length > longest_line ||
               (!is_plain(each) && each != '\r' && each != '\n' && each != '\t');
    });
}

std::string quoted_printable(std::string_view text) {
    constexpr std::size_t columns = 73; // and "=" with two digits
    std::string encoded;
    std::size_t column = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto each = static_cast<unsigned char>(text[i]);
        if (text.substr(i, 2) == "\r\n") {
            encoded += "\r\n";
            column = 0;
            ++i;
            continue;
        }
        if (column >= columns) {
            encoded += "=\r\n";
            column = 0;
        }
        const bool ends_line = text.substr(i + 1, 2) == "\r\n";
        const std::string piece = is_plain(each) && each != '=' && !(each == ' ' && ends_line)
                                      ? std::string(1, text[i])
                                      : str_printf("=%02X", each);
        encoded += piece;
        column += piece.size();
    }
    return encoded;
}

std::string template_text(const char *name) {
    const auto text =
        fs_read_text(("/" + std::string(eeprom_boot.appdrive) + "/mail/" + name).c_str());
    return text ? web_page_text(*text) : "";
}

std::string picture_tag(const sendmail_request &request) {
    int width = 0;
    int height = 0;
    compress_res_size(request.resolution, &width, &height);
    if (request.aspect) height = width * 3 / 4;
    return str_printf("<p><img SRC=\"cid:part1.%s\" height=%d width=%d>\r\n",
                      request.attachment.c_str(), height, width);
}

std::string html_of(const sendmail_request &request) {
    std::string text = "<!doctype html public \"-//w3c//dtd html 4.0 transitional//en\">\r\n"
                       "<html>\r\n" +
                       template_text("header.html") + "\r\n" + request.body + "\r\n";
    if (!request.attachment.empty() && !request.attach_as_file) text += picture_tag(request);
    return with_line_ends(text + template_text("footer.html") + "\r\n</html>");
}

std::string html_part(const sendmail_request &request) {
    const std::string text = html_of(request);
    const bool is_encoded = needs_encoding(text);
    return std::string("Content-Type: text/html; charset=") +
           (hw_config.utf8 ? "utf-8" : "us-ascii") +
           ";\r\nContent-Transfer-Encoding: " + (is_encoded ? "quoted-printable" : "7bit") +
           "\r\n\r\n" + (is_encoded ? quoted_printable(text) : text) + "\r\n";
}

std::string attachment_part(const sendmail_request &request) {
    constexpr std::size_t bytes_a_line = 57;
    const char *const name = request.attachment.c_str();
    std::string part = str_printf("\r\n--%s\r\nContent-Type: image/jpeg\r\nContent-ID: <part1.%s>"
                                  "\r\nContent-Transfer-Encoding: base64\r\n"
                                  "Content-Disposition: inline; filename=\"%s\"\r\n\r\n",
                                  boundary, name, name);
    const auto picture = request.picture ? request.picture : fs_read_file(name);
    if (!picture) log_printf(LOG_DEBUG, "SENDMAIL: failed to open %s for attaching\n", name);
    const std::string_view bytes = picture ? std::string_view(*picture) : "";
    for (std::size_t at = 0; at < bytes.size(); at += bytes_a_line)
        part += web_base64_encode(bytes.substr(at, bytes_a_line)) + "\r\n";
    return part + "\r\n--" + boundary + "--\r\n";
}

} // namespace

sender_names own_names() {
    std::array<char, 64> text{};
    std::size_t size = text.size();
    net_system_name_get(text.data(), &size);
    sender_names own{text.data(), ""};
    net_hostname_get(text.data(), text.size());
    own.host = text.data();
    if (own.system.empty()) own.system = "unit";
    return own;
}

std::string address_of(std::string_view text) {
    text = str_trim(text);
    if (text.empty() || !std::ranges::all_of(text, [](unsigned char each) {
            return each > ' ' && each != 127 && each != '<' && each != '>' && each != ',';
        }))
        return "";
    return std::string(text);
}

std::string sender_of(const sendmail_request &request, const sender_names &own) {
    std::string sender = address_of(request.sender);
    if (sender.empty()) sender = own.system;
    return sender + (sender.find('@') == sender.npos ? "@" + own.host : "");
}

message compose(const sendmail_request &request, const std::string &recipient,
                const std::string &name, const sender_names &own) {
    const std::int32_t offset = sys_utc_offset();
    message made;
    std::string &text = made.text;
    const auto line = [&](const char *what, const std::string &value) {
        text += std::string(what) + ": " + value + "\r\n";
    };
    line("Date", time_text(local_time_now(offset), "%a, %d %b %Y %H:%M:%S") + " " +
                     utc_offset_text(offset));
    line("X-Mailer", "ZRK SendMail V1.0");
    line("MIME-Version", "1.0");
    if (!request.message_id.empty()) line("Message-ID", header_text(request.message_id));
    line("To", with_name(recipient, name));
    line("From", with_name(sender_of(request, own), request.sender_name));
    if (const std::string address = address_of(request.reply_to); !address.empty())
        line("Reply-To", with_name(address, request.reply_to_name));
    line("Subject", header_text(request.subject));
    if (request.attachment.empty()) {
        text += html_part(request);
        return made;
    }
    line("Content-Type", str_printf("multipart/%s;\r\n\t boundary=\"%s\"",
                                    request.attach_as_file ? "mixed" : "related", boundary));
    text += str_printf("\r\n--%s\r\n", boundary) + html_part(request);
    made.attachment = attachment_part(request);
    return made;
}

} // namespace mail
