#include "web/http/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <limits>

namespace {

// Grows at its end only, so that readers need no lock.
std::array<cgi_entry, 256> cgi_table;
std::atomic<std::size_t> cgi_count{0};

std::span<const cgi_entry> present() {
    return {cgi_table.data(), cgi_count.load(std::memory_order_acquire)};
}

} // namespace

int cgi_add(const char *name, camera_kind shows, cgi_function function,
            std::span<const cgi_argument> arguments) {
    static os_guarded<int> adding("cgi_table");
    const auto alone = adding.lock();
    const std::size_t count = cgi_count;
    if (count == cgi_table.size()) {
        log_printf(LOG_ERROR, "WEBPROC: no room for CGI function <%s>\n", name);
        return -1;
    }
    cgi_table[count] = {name, shows, function, arguments};
    cgi_count.store(count + 1, std::memory_order_release);
    constexpr std::array kinds{"no", "live", "replay"};
    log_printf(LOG_DEBUG, "WEBPROC: CGI function <%s> shows %s cameras\n", name,
               kinds.at(static_cast<std::size_t>(shows)));
    return 0;
}

const cgi_entry *cgi_find(std::string_view name) {
    constexpr std::string_view alias = "zr_";
    const std::string_view plain = name.starts_with(alias) ? name.substr(alias.size()) : name;
    const auto all = present();
    const auto found = std::find_if(all.begin(), all.end(), [&](const cgi_entry &each) {
        return each.name == name || each.name == plain;
    });
    return found == all.end() ? nullptr : &*found;
}

const std::string &http_request::value(std::string_view name) const {
    static const std::string none;
    for (std::size_t i = 0; i < std::min(arguments.size(), values.size()); ++i)
        if (arguments[i].name == name) return values[i];
    return none;
}

int http_request::number(std::string_view name) const {
    constexpr std::numeric_limits<int> range;
    const long long number = std::strtoll(value(name).c_str(), nullptr, 10);
    return static_cast<int>(std::clamp<long long>(number, range.min(), range.max()));
}
