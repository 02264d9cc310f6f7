#include "net/mdns/message.h"

#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

namespace mdns {

namespace {

using labels = std::vector<std::string>;

enum record_type : std::uint16_t { A = 1, PTR = 12, TXT = 16, SRV = 33, ANY = 255 };

constexpr std::size_t header_size = 12;

const labels web_service = {"_http", "_tcp", "local"};
const labels all_services = {"_services", "_dns-sd", "_udp", "local"};

labels host_of(const identity &unit) {
    return {unit.host, "local"};
}
labels page_of(const identity &unit) {
    return {unit.title, "_http", "_tcp", "local"};
}

// ---------------------------------------------------------------- reading

// The name at a place, which moves behind it. A name may go on at an earlier place.
std::optional<labels> read_name(std::span<const std::uint8_t> message, std::size_t &at) {
    labels name;
    std::size_t here = at;
    bool has_jumped = false;
    for (int steps = 0; steps < 128 && here < message.size(); ++steps) {
        const std::size_t length = message[here];
        if (length == 0) {
            if (!has_jumped) at = here + 1;
            return name;
        }
        const bool is_elsewhere = length >= 0xc0;
        if (here + 1 + (is_elsewhere ? 0 : length) >= message.size()) return std::nullopt;
        if (!is_elsewhere) {
            name.emplace_back(bytes::as_text(message.subspan(here + 1, length)));
            here += 1 + length;
            continue;
        }
        if (!has_jumped) at = here + 2;
        has_jumped = true;
        here = (length & 0x3f) << 8 | message[here + 1];
    }
    return std::nullopt;
}

bool are_same(const labels &a, const labels &b) {
    return std::ranges::equal(
        a, b, [](const auto &one, const auto &other) { return stricmp(one, other) == 0; });
}

// ---------------------------------------------------------------- writing

class writer {
  public:
    explicit writer(bool is_ordinary) : bytes_(header_size), is_ordinary_(is_ordinary) {
        bytes::store_be16(&bytes_[2], 0x8400); // an answer by whom it belongs to
    }

    // An ordinary answer repeats what was asked.
    void repeat(std::span<const std::uint8_t> question, std::size_t end) {
        std::copy_n(question.begin(), 2, bytes_.begin());
        bytes::store_be16(&bytes_[4], 1);
        bytes_.insert(bytes_.end(), question.begin() + header_size,
                      question.begin() + static_cast<std::ptrdiff_t>(end));
    }

    void host(const identity &unit) {
        record(host_of(unit), A, true, {unit.address.begin(), unit.address.end()});
    }
    void pointer(const labels &from, const labels &to) { record(from, PTR, false, encoded(to)); }
    void page(const identity &unit) {
        std::vector<std::uint8_t> place(6); // priority, weight, port
        bytes::store_be16(&place[4], unit.web_port);
        const std::vector<std::uint8_t> target = encoded(host_of(unit));
        place.insert(place.end(), target.begin(), target.end());
        record(page_of(unit), SRV, true, place);
        record(page_of(unit), TXT, true, {0});
    }

    std::vector<std::uint8_t> result() {
        if (records_ == 0) return {};
        bytes::store_be16(&bytes_[6], records_);
        return bytes_;
    }

  private:
    static std::vector<std::uint8_t> encoded(const labels &name) {
        std::vector<std::uint8_t> result;
        for (const std::string &label : name) {
            const std::string_view kept = utf8_cut(label, 63);
            result.push_back(static_cast<std::uint8_t>(kept.size()));
            result.insert(result.end(), kept.begin(), kept.end());
        }
        result.push_back(0);
        return result;
    }

    // `is_only`: nobody else has such a record, so that what others remember of it is over.
    void record(const labels &name, record_type type, bool is_only,
                const std::vector<std::uint8_t> &data) {
        if (!told_.emplace(name, type).second) return;
        constexpr std::uint16_t internet = 1;
        constexpr std::uint16_t replaces = 0x8000;
        const std::vector<std::uint8_t> owner = encoded(name);
        bytes_.insert(bytes_.end(), owner.begin(), owner.end());
        const std::size_t at = bytes_.size();
        bytes_.resize(at + 10);
        bytes::store_be16(&bytes_[at], type);
        bytes::store_be16(&bytes_[at + 2],
                          is_only && !is_ordinary_ ? internet | replaces : internet);
        bytes::store_be32(&bytes_[at + 4], is_ordinary_ ? 10 : 120); // seconds to remember it
        bytes::store_be16(&bytes_[at + 8], static_cast<std::uint16_t>(data.size()));
        bytes_.insert(bytes_.end(), data.begin(), data.end());
        ++records_;
    }

    std::vector<std::uint8_t> bytes_;
    bool is_ordinary_;
    std::uint16_t records_ = 0;
    std::set<std::pair<labels, record_type>> told_; // once, however often it is asked for
};

} // namespace

std::vector<std::uint8_t> answer(std::span<const std::uint8_t> question, const identity &unit,
                                 bool is_ordinary) {
    constexpr std::uint8_t is_answer = 0x80;
    if (question.size() < header_size || (question[2] & is_answer) != 0) return {};
    writer reply(is_ordinary);
    std::size_t at = header_size;
    for (int left = bytes::load_be16(&question[4]); left > 0; --left) {
        const auto name = read_name(question, at);
        if (!name || at + 4 > question.size()) break;
        const std::uint16_t type = bytes::load_be16(&question[at]);
        at += 4;
        if (is_ordinary) reply.repeat(question, at);
        const auto asks_for = [&](const labels &what, std::initializer_list<std::uint16_t> types) {
            return are_same(*name, what) &&
                   (type == ANY || std::ranges::find(types, type) != types.end());
        };
        if (asks_for(all_services, {PTR})) reply.pointer(all_services, web_service);
        if (asks_for(web_service, {PTR})) reply.pointer(web_service, page_of(unit));
        if (asks_for(web_service, {PTR}) || asks_for(page_of(unit), {SRV, TXT})) {
            reply.page(unit);
            reply.host(unit);
        }
        if (asks_for(host_of(unit), {A})) reply.host(unit);
        if (is_ordinary) break; // such a resolver asks one thing at a time
    }
    return reply.result();
}

std::vector<std::uint8_t> announcement(const identity &unit) {
    writer told(false);
    told.pointer(web_service, page_of(unit));
    told.page(unit);
    told.host(unit);
    return told.result();
}

} // namespace mdns
