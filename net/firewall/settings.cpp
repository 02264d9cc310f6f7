// The settings as variables, and the file in which they are kept.
#include "net/firewall/state.h"

#include "fs/tree/tree.h"
#include "net/netboot/netboot.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

#include <arpa/inet.h>

namespace {

using namespace firewall;

constexpr const char *file_path = "/SAFE_UPD/appdrive/etc/firewall.dat";
constexpr int text_size = 20;

// Becomes true once the file was loaded or written, and stays so. While it is false, an arriving
// drive is asked for its settings first.
std::atomic<bool> are_known{false}; // the settings hold what the file says, or there is none

// What the variables show; used with the variables locked only.
char **address_texts = nullptr;
char **mask_texts = nullptr;

// Ties one variable and one line of the file to one bound of one protocol. `shown` is a separate
// array because the variable needs its numbers side by side, while the rules keep lowest and
// highest in pairs.
struct port_list {
    const char *key;
    protocol_ports rules::*protocol;
    std::uint16_t port_range::*bound;
    std::array<std::uint16_t, most_entries> shown{};
};
// create_variables picks these by index, so the order matters. It also hands out the addresses of
// `shown`, so the lists have to stay where they are.
std::array port_lists{
    port_list{"tcp_min", &rules::tcp, &port_range::lowest},
    port_list{"tcp_max", &rules::tcp, &port_range::highest},
    port_list{"udp_min", &rules::udp, &port_range::lowest},
    port_list{"udp_max", &rules::udp, &port_range::highest},
};

// Only four decimal octets will do; "10.1.2" and "" give null. The number has its first octet in
// the highest byte, as number_of makes it.
std::optional<std::uint32_t> parse_address(const std::string &text) {
    in_addr address{};
    if (inet_pton(AF_INET, text.c_str(), &address) != 1) return std::nullopt;
    return ntohl(address.s_addr);
}

std::string text_of(std::uint32_t address) {
    const in_addr number{htonl(address)};
    std::array<char, INET_ADDRSTRLEN> text{};
    inet_ntop(AF_INET, &number, text.data(), text.size());
    return text.data();
}

// A mistyped text leaves the entry as it was: as "nobody in particular" it would let everybody in.
bool permit(std::size_t place, const char *mask) {
    const auto wanted = parse_subnet(address_texts[place], mask);
    if (wanted) {
        const auto rules = state().lock();
        rules->permitted[place] = *wanted;
        // Starts the minute of grace in firewall_shuts_out anew with each accepted entry.
        rules->changed_at = kernel::now_ms();
    } else {
        log_printf(LOG_ERROR, "FIREWALL: %s / %s is no address\n", address_texts[place], mask);
        // Makes the setting of the variable fail. The caller's show_rules then puts the old text
        // back in place of the mistyped one.
        sv_refuse();
    }
    return wanted.has_value();
}

// Masks that came after the last address of their entry: some clients send them first.
std::array<bool, most_entries> has_new_mask{};

// An address by itself is one host, whatever subnet stood there before.
void on_address(const sv_change &change) {
    // A negative index becomes a huge place and fails the test below.
    const auto place = static_cast<std::size_t>(change.index);
    // The mask is used up only when the address was accepted, so a mistyped address can be
    // corrected without sending the mask again.
    if (place < most_entries && permit(place, has_new_mask[place] ? mask_texts[place] : ""))
        has_new_mask[place] = false;
    show_rules();
}

void on_mask(const sv_change &change) {
    const auto place = static_cast<std::size_t>(change.index);
    // The mask works on the present address at once, and is also kept for an address that may
    // follow it.
    if (place < most_entries && permit(place, mask_texts[place])) has_new_mask[place] = true;
    show_rules();
}

void on_ports(const sv_change &) {
    const auto now = state().lock();
    // Copies all four lists, whichever of them was set. Lowest and highest come one after the
    // other, and in between the half range restricts nothing.
    for (const port_list &list : port_lists)
        for (std::size_t i = 0; i < most_entries; ++i)
            ((*now).*list.protocol).user[i].*list.bound = list.shown[i];
}

// ---------------------------------------------------------------- the file

template <typename Values, typename Text> std::string joined(const Values &values, Text text) {
    std::string line;
    for (const auto &each : values) line += (line.empty() ? "" : ",") + text(each);
    return line;
}

std::string build_file() {
    // One lock for the whole text, so it can't mix rules from before and after a change.
    const auto rules = state().lock();
    std::string text =
        "open_ip=" + joined(rules->permitted, [](const subnet &s) { return s.address_text; }) +
        "\nsubnet=" + joined(rules->permitted, [](const subnet &s) { return s.mask_text; }) + "\n";
    // Unused places are written as 0, which keeps the others in position: a single range 80 to 90
    // gives "tcp_min=80,0,..." and "tcp_max=90,0,...".
    for (const port_list &each : port_lists)
        text += std::string(each.key) + "=" +
                joined(((*rules).*each.protocol).user,
                       [&](const port_range &range) { return std::to_string(range.*each.bound); }) +
                "\n";
    return text + "port_service_quota=" + std::to_string(settings.port_service_quota) +
           "\nping_response=" + std::to_string(settings.ping_response) + "\n";
}

// Setting a variable can't wait for the drive.
void on_save(const sv_change &) {
    const auto save = [] {
        // The copy for network booting is passed on only when the drive has taken the file.
        if (firewall_save() == 0) netboot_take_along("etc/firewall.dat", build_file());
    };
    servant_request({.kind = servant_kind::call, .function = save}, false);
}

// Empty parts between separators are kept, so that masks stay beside their addresses: "80,,90"
// gives "80", "" and "90". A separator at the very end adds no part, and an empty text gives none.
std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find(separator), text.size());
        parts.emplace_back(str_trim(text.substr(0, end)));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return parts;
}

std::uint16_t port_of(const std::string &text) {
    // Text without a number gives 0, and 70000 gives 65535 instead of wrapping to 4464.
    return static_cast<std::uint16_t>(std::clamp(std::atoi(text.c_str()), 0, 65535));
}

void take_permitted(const std::vector<std::string> &addresses,
                    const std::vector<std::string> &masks) {
    const auto rules = state().lock();
    rules->changed_at = kernel::now_ms();
    std::size_t place = 0;
    for (std::size_t i = 0; i < std::min(addresses.size(), most_entries); ++i) {
        // The mask goes by the place in the file, not by the place filled. An unreadable address
        // is left out and later ones move up with their own masks; left as 0 it would end the list
        // there.
        const auto found = parse_subnet(addresses[i], i < masks.size() ? masks[i] : "");
        if (found)
            rules->permitted[place++] = *found;
        else
            log_printf(LOG_ERROR, "FIREWALL: %s is no address\n", addresses[i].c_str());
    }
}

} // namespace

namespace firewall {

// Null means mistyped, while an empty address is a valid empty entry. A prefix after the slash
// wins over `mask`; with neither, the address is a single host.
std::optional<subnet> parse_subnet(const std::string &address, const std::string &mask) {
    const std::size_t slash = address.find('/');
    subnet found;
    if (address.empty()) return found;
    const auto number = parse_address(address.substr(0, slash));
    if (!number) return std::nullopt;
    if (slash != std::string::npos) {
        const std::string prefix = address.substr(slash + 1);
        const int length = std::atoi(prefix.c_str());
        // The test for digits keeps out what atoi would accept, such as "-1" or "24x".
        if (prefix.empty() || !str_is_digits(prefix) || length > 32) return std::nullopt;
        // Shifting 32 bits by 32 is undefined, hence the case for 0. A length of 24 gives ~0U <<
        // 8, or 255.255.255.0.
        found.mask = length == 0 ? 0 : ~0U << (32 - length);
    } else if (!mask.empty()) {
        const auto given = parse_address(mask);
        if (!given) return std::nullopt;
        found.mask = *given;
    }
    found.address = *number & found.mask;
    found.address_text = text_of(found.address);
    found.mask_text = text_of(found.mask);
    return found;
}

void show_rules() {
    // Variables first, then rules: the callbacks of the variables take the rules' lock in this
    // order, and the reverse could deadlock. The text arrays exist only after create_variables.
    const sv_guard texts;
    const auto rules = state().lock();
    for (std::size_t i = 0; i < most_entries; ++i) {
        strncpy_term({address_texts[i], text_size}, rules->permitted[i].address_text);
        strncpy_term({mask_texts[i], text_size}, rules->permitted[i].mask_text);
        for (port_list &list : port_lists)
            list.shown[i] = ((*rules).*list.protocol).user[i].*list.bound;
    }
}

void create_variables() {
    constexpr int count = most_entries;
    address_texts = sv_create_string_array(
        SV_NETWORK, "firewall_open_ip", count, text_size, SV_NO_STORE, on_address, nullptr,
        "Who may reach the unit: addresses, or subnets like 10.0.0.0/8; 0.0.0.0 ends the list");
    mask_texts =
        sv_create_string_array(SV_NETWORK, "firewall_subnet", count, text_size, SV_NO_STORE,
                               on_mask, nullptr, "Masks of the permitted addresses");
    // Nobody reads the value; setting it calls on_save. It is static because the table keeps its
    // address in use after this function returns.
    static std::uint32_t save = 0;
    constexpr int ports = SV_USHORT | SV_INDEXED | SV_NO_STORE;
    constexpr int counter = SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY;
    const sv_definition table[] = {
        {"firewall_ping_response", SV_UNSIGNED | SV_NO_STORE, &settings.ping_response, 4, 1,
         nullptr,
         "Kept for pages; nothing depends on it: Linux answers pings, for the whole machine"},
        {"firewall_tcp_min", ports, port_lists[0].shown.data(), 2, count, on_ports,
         "Lowest port of each open TCP range; without ranges all are open"},
        {"firewall_tcp_max", ports, port_lists[1].shown.data(), 2, count, on_ports,
         "Highest port of each open TCP range"},
        {"firewall_udp_min", ports, port_lists[2].shown.data(), 2, count, on_ports,
         "The same for UDP"},
        {"firewall_udp_max", ports, port_lists[3].shown.data(), 2, count, on_ports,
         "The same for UDP"},
        {"firewall_port_service_quota", SV_USHORT | SV_NO_STORE, &settings.port_service_quota, 2, 1,
         nullptr, "Kept for pages; nothing depends on it"},
        {"firewall_save_settings", SV_UNSIGNED | SV_NO_STORE, &save, 4, 1, on_save,
         "Setting it stores the firewall's settings"},
        {"firewall_stats_port_quota", counter, &settings.quota_refusals, 4, 1, nullptr,
         "Connections refused for the quota"},
        {"firewall_stats_services_tcp", counter, &settings.tcp_service_refusals, 4, 1, nullptr,
         "Connections refused for their group"},
        {"firewall_stats_services_udp", counter, &settings.udp_service_refusals, 4, 1, nullptr,
         "Datagrams refused for their group"},
    };
    sv_register(SV_NETWORK, table);
}

// What was loaded or saved last. Rules that somebody tries out since aren't stored.
os_guarded<std::string> &saved() {
    static os_guarded<std::string> text("firewall_saved");
    return text;
}

bool load_settings() {
    const auto text = fs_read_text(file_path);
    if (!text) {
        log_printf(LOG_DEBUG, "FIREWALL: Failed to find config file\n");
        return false;
    }
    log_printf(LOG_DEBUG, "FIREWALL: Loading current settings\n");
    sv_note_text(file_path, *text);
    // Addresses and masks are combined only after the last line, so either may come first in the
    // file.
    std::vector<std::string> addresses;
    std::vector<std::string> masks;
    for (const std::string &line : split(*text, '\n')) {
        const std::size_t equals = line.find('=');
        if (equals == std::string::npos) {
            log_printf(LOG_DEBUG, "FIREWALL: No line title found (%s)\n", line.c_str());
            continue;
        }
        const std::string key = line.substr(0, equals);
        const std::vector<std::string> values = split(line.substr(equals + 1), ',');
        if (key == "open_ip") addresses = values;
        if (key == "subnet") masks = values;
        if (key == "port_service_quota" && !values.empty())
            settings.port_service_quota = port_of(values[0]);
        if (key == "ping_response" && !values.empty()) settings.ping_response = port_of(values[0]);
        // Taken anew for each line and released at its end, before take_permitted locks the rules
        // itself.
        const auto rules = state().lock();
        for (const port_list &each : port_lists)
            for (std::size_t i = 0; key == each.key && i < std::min(values.size(), most_entries);
                 ++i)
                ((*rules).*each.protocol).user[i].*each.bound = port_of(values[i]);
    }
    // The text remembered next is built from the rules, not copied from the file, so entries that
    // were left out are missing from it.
    take_permitted(addresses, masks);
    *saved().lock() = build_file();
    return true;
}

} // namespace firewall

namespace {

std::atomic<bool> are_unsaved{false}; // since the drive was away, or another unit's

int store_saved() {
    // A copy, so the lock isn't held while the drive writes.
    const std::string text = *saved().lock();
    if (text.empty()) return 0; // the file couldn't be read
    sv_note_text(file_path, text);
    // On a drive that isn't the unit's own nothing is written. That counts as unsaved, like a
    // failed write, and firewall_drive_arrived tries again.
    are_unsaved = !sv_owns_drive() || fs_store_text(file_path, text) != 0;
    if (!are_unsaved) {
        are_known = true;
        return 0;
    }
    log_printf(LOG_ERROR, "FIREWALL: Failed to open config file for write (%d)\n", os_error());
    return -1;
}

void store_where_missing() {
    // A file that is there but can't be read isn't missing, and is left alone.
    if (!fs_is_missing(file_path)) return;
    log_printf(LOG_DEBUG, "FIREWALL: New savefile does not exist, creating\n");
    // Empty means that nothing was loaded or saved yet, so the present rules are taken. The lock
    // ends with the condition, before either function asks for it.
    if (saved().lock()->empty())
        firewall_save();
    else
        store_saved();
}

} // namespace

int firewall_save() {
    log_printf(LOG_DEBUG, "FIREWALL: Saving current settings\n");
    *saved().lock() = build_file();
    // The text is remembered even if this fails, so the next drive to arrive can still get it.
    return store_saved();
}

void firewall_init() {
    // Loading comes before the variables exist, so show_rules has to follow separately. The checks
    // start to refuse only when is_started is set, after the rules are complete.
    are_known = load_settings();
    create_variables();
    show_rules();
    state().lock()->is_started = true;
    factory_restore_hook_add([] {
        posix::unlink(file_path);
        netboot_take_along("etc/firewall.dat", ""); // a server has it, too
    });
    store_where_missing();
}

void firewall_drive_arrived() {
    if (!sv_owns_drive()) return;
    // Loads only while the settings aren't known. If that fails they stay unknown, nothing is
    // written over the file, and the next arrival tries again.
    if (!are_known && load_settings()) {
        are_known = true;
        show_rules();
    }
    // Without its card the unit has begun with defaults. They don't replace what can't be read.
    if (are_known && (are_unsaved || sv_is_older_text(file_path, fs_read_text(file_path))))
        store_saved();
    // Even unknown settings may be written here, as there is no file they could replace.
    store_where_missing();
}
