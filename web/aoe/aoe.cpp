#include "web/aoe/aoe.h"

#include "drives/aoemon/aoemon.h"
#include "runtime/encodings/encodings.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "web/http/http.h"

#include <algorithm>
#include <charconv>

namespace {

// ---------------------------------------------------------------- texts

// Clients know these.
std::string status_text(int status) {
    if (status >= 0) return "success";
    return "fail - " + (status == -OS_EBADFORMAT ? "invalid device name" : aoe_error_text(status));
}

std::string failure(int status) {
    return std::string("FAILED (") + os_error_text(-status) + ")";
}

// Owners' names and foreign strings come from whoever is on the network.
std::string quoted(std::string text, bool is_script) {
    if (is_script) return script_text(text);
    std::ranges::replace(text, '"', '\'');
    return "\"" + text + "\"";
}

std::string mib(std::uint64_t bytes) {
    return std::to_string(bytes >> 20);
}

// A list as lines, or as a script that makes an object of each.
struct table {
    const char *kind; // "physdev"
    std::vector<const char *> fields;
    std::vector<std::vector<std::string>> rows;

    std::string csv() const {
        std::string text;
        for (const auto &row : rows) text += joined(row) + "\n";
        return text;
    }

    std::string script() const {
        const std::string list = std::string(kind) + "s";
        std::string text = list + " = new " + list + "_array();\nfunction " + kind + "(" +
                           joined({fields.begin(), fields.end()}) + " )\n{\n";
        for (const std::string field : fields) {
            text += "\tthis." + field + " = " + field + ";\n";
            if (field == "status") text += "\tthis.devstatus = status;\n"; // pages ask for either
        }
        text += "\treturn this;\n}\nfunction " + list + "_array()\n{\n\tthis.length = 0;\n";
        for (std::size_t i = 0; i < rows.size(); ++i)
            text +=
                "\tthis[" + std::to_string(i) + "] = new " + kind + "(" + joined(rows[i]) + ");\n";
        return text + "\tthis.length = " + std::to_string(rows.size()) + ";\n\treturn this;\n}\n";
    }

  private:
    static std::string joined(const std::vector<std::string> &parts) {
        std::string text;
        for (const std::string &each : parts) text += (text.empty() ? "" : ", ") + each;
        return text;
    }
};

// ---------------------------------------------------------------- lists

std::string foreign_text(const std::string &text) {
    if (text.empty()) return "FOREIGN   (no config string)";
    std::string shown, bytes;
    for (const char each : text.substr(0, 8)) {
        shown += each >= ' ' && each <= '~' ? each : '.';
        bytes += str_printf("x%2.2X ", static_cast<unsigned char>(each));
    }
    return "FOREIGN   config string = '" + shown + "' (" + bytes + ")";
}

std::vector<std::string> row_of(const aoe_disk &disk, bool is_script) {
    const auto row = [&](const std::string &status, const std::string &capacity,
                         const std::string &unknown) {
        return std::vector{quoted(disk.name, is_script),
                           quoted(status, is_script),
                           capacity,
                           unknown,
                           unknown,
                           unknown};
    };
    if (disk.status < 0) return row(failure(disk.status), "-1", "-1");
    if (!disk.has_medium) return row("NO MEDIA", "0", "0");
    if (!disk.text) return row("CONFIG UNAVAIL", mib(disk.capacity), "-1");
    if (!disk.ownership) return row(foreign_text(*disk.text), mib(disk.capacity), "-1");
    return {quoted(disk.name, is_script),
            quoted("VALID", is_script),
            mib(disk.capacity),
            std::to_string(disk.ownership->partitions()),
            std::to_string(disk.own_partitions()),
            std::to_string(disk.free_partitions())};
}

table list_disks(const http_request &, bool is_script) {
    table list{
        "physdev", {"devname", "status", "capacity", "numparts", "partsmine", "partsfree"}, {}};
    for (const std::string &each : aoe_disk_names())
        list.rows.push_back(row_of(aoe_look_at(each), is_script));
    return list;
}

table list_drives(const http_request &, bool is_script) {
    table list{"logdev", {"devname", "status", "capacity", "physdev", "partnum"}, {}};
    for (const aoe_drive &each : aoe_drives()) {
        const bool is_known = each.status && *each.status == 0;
        list.rows.push_back({quoted(each.name(), is_script), quoted(each.state, is_script),
                             is_known ? mib(each.capacity) : "-1", quoted(each.device, is_script),
                             std::to_string(each.partition + 1)});
    }
    return list;
}

std::string owner_text(const aoe_owner &owner) {
    if (owner.is_free()) return "free";
    if (owner.is_unusable()) return "invalid";
    if (owner.is_this_unit()) return "self";
    std::string text;
    for (const std::uint8_t byte : owner.unit) text += uint_to_hex_str(byte, 2);
    return text;
}

table list_partitions(const http_request &request, bool is_script) {
    table list{"physpart", {"partnum", "owner", "ownername"}, {}};
    const auto ownership = aoe_look_at(request.value("device")).ownership;
    for (int i = 0; ownership && i < ownership->partitions(); ++i) {
        const aoe_owner &owner = ownership->owners.at(static_cast<std::size_t>(i));
        const bool has_name = !owner.is_free() && !owner.is_unusable();
        list.rows.push_back({std::to_string(i + 1), quoted(owner_text(owner), is_script),
                             quoted(has_name ? owner.name : "", is_script)});
    }
    return list;
}

// ---------------------------------------------------------------- "aoe_mgr.cgi"

std::string claim(const http_request &request, bool is_script) {
    const std::string &chosen = request.value("installdevnum");
    int drive = -1;
    std::from_chars(chosen.data(), chosen.data() + chosen.size(), drive);
    const int number =
        aoe_claim(str_upper_copy(request.value("device")), request.number("partnum") - 1,
                  std::max(drive, -1), request.value("force") == "true");
    const std::string status = quoted(status_text(number), is_script);
    const std::string name = quoted(number < 0 ? "" : "DE" + std::to_string(number), is_script);
    return is_script ? "claimstatus = " + status + ";\ndrivename = " + name + ";\n"
                     : status + ", " + name + "\n";
}

std::string release(const http_request &request, bool is_script) {
    const int result =
        aoe_release(aoe_drive_number(request.value("device")), request.value("force") == "true");
    const std::string status = quoted(status_text(result), is_script);
    return is_script ? "releasestatus = " + status + ";\n" : status + "\n";
}

template <table (*list)(const http_request &, bool)>
std::string show(const http_request &request, bool is_script) {
    const table shown = list(request, is_script);
    return is_script ? shown.script() : shown.csv();
}

struct action {
    std::string_view name;
    std::string (*run)(const http_request &request, bool is_script);
};
constexpr action actions[] = {
    {"physdevs", show<list_disks>},
    {"logdevs", show<list_drives>},
    {"physparts", show<list_partitions>},
    {"claim", claim},
    {"release", release},
};

void manager_page(const http_request &request) {
    const std::string &format = request.value("format");
    const std::string wanted = str_lower_copy(request.value("action"));
    const auto *found = std::ranges::find(actions, wanted, &action::name);
    if (found == std::end(actions)) found = actions;
    const std::string text = found->run(request, format != "csv");
    if (format != "html") {
        http_respond(request.socket, http_text_type("text/plain"), text);
        return;
    }
    http_respond(request.socket, http_text_type("text/html"),
                 "<html>\n<head>\n\t<script language=\"Javascript\">\n" + text +
                     "\t</script>\n</head>\n<body onLoad=\"parent.control.ProcessEvents();\">\n"
                     "&nbsp;\n</body>\n</html>\n");
}

constexpr cgi_argument manager_arguments[] = {
    {"action", "physdevs"},    {"device"},         {"partnum", "0"}, {"format", "js"},
    {"installdevnum", "auto"}, {"force", "false"},
};

// ---------------------------------------------------------------- "aoe_super.cgi"

// A drive by its name "DE3", by its path "/edd3" or "edd3", or as a partition of its disk.
int format(std::string device, int partition) {
    if (aoe_is_disk_name(device)) {
        for (const aoe_drive &each : aoe_drives())
            if (each.device == device && each.partition == partition)
                return aoe_format(each.number);
        return -OS_EACCES; // another unit's, or nobody's
    }
    if (device.starts_with('/')) device.erase(0, 1);
    return aoe_format(
        aoe_drive_number(device.starts_with("EDD") ? "DE" + device.substr(3) : device));
}

int run_dangerous(const std::string &action, const std::string &device, int number) {
    if (action == "formatpart") return format(device, number - 1);
    if (action == "initconfig") return aoe_init_config(device);
    if (action == "aoe_fdisk") return aoe_fdisk(device, number);
    return aoe_clear_partition(device, number - 1);
}

void dangerous_page(const http_request &request) {
    constexpr std::string_view known[] = {"formatpart", "initconfig", "aoe_fdisk", "clrpartconfig"};
    const std::string action = str_lower_copy(request.value("action"));
    std::string answer;
    if (request.value("confirm") != "Please")
        answer = "Next time say \"Please\"\n";
    else if (std::ranges::find(known, action) == std::end(known))
        answer = "Invalid request\n";
    else if (!request.value("device").empty())
        answer = quoted(status_text(run_dangerous(action, str_upper_copy(request.value("device")),
                                                  request.number("partnum"))),
                        false) +
                 "\n";
    http_respond(request.socket, http_text_type("text/plain"), answer);
}

constexpr cgi_argument dangerous_arguments[] = {
    {"action"}, {"device"}, {"partnum", "0"}, {"confirm"}};

} // namespace

void aoe_cgi_add() {
    cgi_add("aoe_mgr.cgi", camera_kind::neither, manager_page, manager_arguments);
    cgi_add("aoe_super.cgi", camera_kind::neither, dangerous_page, dangerous_arguments);
}
