#include "net/netboot/netboot.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "net/hosts/hosts.h"
#include "net/netboot/session.h"
#include "runtime/commands/commands.h"
#include "runtime/inifile/inifile.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <span>

using namespace netboot;

namespace {

const std::string local_drive = "/" + std::string(network_boot_drive);
constexpr const char *application_drive = "/appdrive";
const std::string updates = "/SAFE_UPD"; // shows files without what updates need beside them

os_mutex loading("netboot_load");
os_mutex saving("netboot_save");
os_guarded<server> chosen("netboot"); // taken last
std::atomic<bool> has_everything{false};
os_guarded<std::map<std::string, std::string>> taken_along("netboot_files"); // their texts

// To the log and to whoever runs the command.
void report(const std::string &text) {
    log_printf(LOG_DEBUG, "NETBOOT: %s\n", text.c_str());
    std::fprintf(OS_THREAD_STDOUT_GET(), "%s\r\n", text.c_str());
}

std::unique_ptr<session> connect() {
    const server wanted = *chosen.lock();
    if (!wanted.host.empty()) return session::open(wanted);
    report("No FTP server specified");
    return nullptr;
}

// ---------------------------------------------------------------- who the server is

struct setting {
    std::string_view word;
    std::string server::*field; // null: nobody needs it
    const char *text;           // what is said of it
};
constexpr std::array ftp_settings{
    setting{"server", &server::host, "FTP server specified [%s]"},
    setting{"drive", &server::drive, "remote server drive specified [%s]"},
    setting{"path", &server::path, "remote server path specified [%s]"},
    setting{"username", &server::user, "username specified [%s]"},
    setting{"password", &server::password, "password specified"},
};
constexpr std::array tftp_settings{setting{"server", nullptr, "TFTP server specified [%s]"}};

void read_line(std::string_view line, std::span<const setting> settings_of_section, server &found) {
    const std::size_t equals = std::min(line.find('='), line.size());
    const std::string_view value = str_trim(line.substr(std::min(equals + 1, line.size())));
    const auto known = std::ranges::find_if(settings_of_section, [&](const setting &each) {
        return stristr(line.substr(0, equals), each.word) != nullptr;
    });
    if (known == settings_of_section.end() || value.empty()) return;
    if (known->field != nullptr) found.*known->field = value;
    report(str_printf(known->text, std::string(value).c_str()));
}

// ---------------------------------------------------------------- from the server

bool fetch_file(session &from, const std::string &file) {
    const auto text = from.fetch(file);
    if (!text) {
        log_printf(LOG_ERROR, "NETBOOT: error downloading %s\n", file.c_str());
        return false;
    }
    // A file that a unit had kept for updates brings its trailer along: it is stored as it is.
    const std::string path = local_drive + "/" + file;
    const std::string arrived = local_drive + "/arrived"; // outside the folders that are fetched
    build_tree_for_file(path.c_str());
    if (fs_store_text(arrived, *text) == 0) {
        posix::unlink((updates + path).c_str());
        if (posix::rename(arrived.c_str(), path.c_str()) == 0) return true;
    }
    log_printf(LOG_ERROR, "NETBOOT: failed to open %s for writing\n", path.c_str());
    posix::unlink(arrived.c_str());
    return false;
}

// The other files are fetched when one fails.
bool fetch_folder(session &from, const std::string &folder) {
    if (folder.size() >= fs_path_size) return false;
    report("Download " + folder);
    const auto entries = from.list(folder);
    if (!entries) return false;
    return std::ranges::count_if(*entries, [&](const entry &each) {
               const std::string path = folder + "/" + each.name;
               return !(each.is_folder ? fetch_folder(from, path) : fetch_file(from, path));
           }) == 0;
}

bool fetch_start_script(session &from, const std::string &folder) {
    const auto scripts = from.list(folder);
    return scripts && std::ranges::all_of(*scripts, [&](const entry &each) {
               return stricmp(each.name, "default.c") != 0 ||
                      fetch_file(from, folder + "/" + each.name);
           });
}

// What the server doesn't have isn't missing: a new unit has nothing there yet.
bool fetch_everything(session &from) {
    const auto folders = from.list("");
    if (!folders) return false;
    bool is_complete = true;
    for (const auto &[name, is_folder] : *folders) {
        if (stricmp(name, "etc") == 0 || stricmp(name, "frm_data") == 0)
            is_complete = fetch_folder(from, name) && is_complete;
        if (stricmp(name, "qnc") == 0) is_complete = fetch_start_script(from, name) && is_complete;
    }
    return is_complete;
}

// ---------------------------------------------------------------- to the server

struct upload_count {
    long files = 0;
    long failures = 0;
};

bool store_text(session &to, const std::string &name, const std::optional<std::string> &text,
                upload_count &count) {
    const bool is_stored = text && to.store(name, *text);
    report((is_stored ? "Uploaded " : "Error uploading ") + name);
    ++(is_stored ? count.files : count.failures);
    return is_stored;
}

// On the server the path is the same without the drive.
void store_file(session &to, const std::string &path, upload_count &count) {
    const std::string name = path.substr(path.find('/', 1) + 1);
    const auto text = fs_read_file((updates + path).c_str());
    if (text && text->empty()) {
        const bool is_removed = posix::unlink((updates + path).c_str()) == 0;
        log_printf(LOG_DEBUG, "NETBOOT: %s 0 length %s\n",
                   is_removed ? "Removed" : "Failed to remove", path.c_str());
        return;
    }
    if (!text) log_printf(LOG_ERROR, "NETBOOT: failed to open local copy of %s\n", path.c_str());
    store_text(to, name, text, count);
}

void store_folder(session &to, const std::string &path, upload_count &count) {
    report("Upload directory " + path);
    std::vector<std::string> names; // before files are removed
    posix::open_directory folder(updates + path);
    while (const posix::dir_entry *const each = folder ? folder.next() : nullptr)
        names.emplace_back(each->name);
    for (const std::string &name : names) {
        if (name == "." || name == "..") continue;
        const std::string inner = path + "/" + name;
        posix::stat_record found; // the listing has only names
        const bool is_folder =
            posix::stat(inner.c_str(), &found) == 0 && (found.mode & posix::MODE_DIR) != 0;
        is_folder ? store_folder(to, inner, count) : store_file(to, inner, count);
    }
}

void report_count(const upload_count &count) {
    report(str_printf("Uploaded %ld files, %ld failures", count.files, count.failures));
}

template <typename Store> int save(Store store) {
    const os_mutex_guard hold(saving);
    if (!has_everything) {
        report("Nothing is uploaded before the server's files are here: LOAD_NETBOOT_CONFIG or "
               "restart");
        return -1;
    }
    const auto to = connect();
    if (!to) return -1;
    upload_count all;
    store(*to, all);
    return all.failures == 0 ? 0 : -1;
}

// ---------------------------------------------------------------- the console's commands

// The typed path with a drive in front; empty without one, or when it would lead elsewhere.
std::string typed_path(const tn_session *console, const std::string &drive) {
    std::array<char, fs_path_size> typed{};
    std::sscanf(console->line, "%*s %255s", typed.data());
    const std::string path = path_fix_slashes(typed.data());
    const std::string_view name = str_strip_chars(path, "/");
    if (name.empty() || ("/" + path + "/").find("/../") != std::string::npos) return {};
    return drive + "/" + std::string(name);
}

int save_config(tn_session *console) {
    const std::string typed = typed_path(console, "");
    const std::string drive = typed.empty() ? local_drive : typed;
    save([&](session &to, upload_count &all) {
        for (const char *name : {"/etc", "/frm_data", "/qnc"}) {
            upload_count count;
            store_folder(to, drive + name, count);
            report_count(count);
            all.failures += count.failures;
        }
        report("Uploaded config directories from " + drive);
    });
    return 0;
}

int save_directory(tn_session *console) {
    const std::string path = typed_path(console, application_drive);
    if (path.empty())
        std::fputs("Usage: save_netboot_dir path\r\n", OS_THREAD_STDOUT_GET());
    else
        netboot_save_folder(path.c_str());
    return 0;
}

int save_file(tn_session *console) {
    const std::string path = typed_path(console, application_drive);
    if (path.empty())
        std::fputs("Usage: save_netboot_file path/file.ext\r\n", OS_THREAD_STDOUT_GET());
    else
        save([&](session &to, upload_count &count) { store_file(to, path, count); });
    return 0;
}

} // namespace

void netboot_init() {
    const auto parse = [](tn_session *) {
        netboot_parse();
        return 0;
    };
    const auto load = [](tn_session *) {
        netboot_load_config();
        return 0;
    };
    tn_cmd_add("PARSE_NETBOOT", parse, "Parse /nvd0/etc/servers.ini file\r\n");
    tn_cmd_add("LOAD_NETBOOT_CONFIG", load,
               "Load the config files from the server to the RAMdisk\r\n");
    tn_cmd_add("SAVE_NETBOOT_CONFIG", save_config,
               "<drive> Save the config files from the specified disk to the network server\r\n");
    tn_cmd_add("SAVE_NETBOOT_DIR", save_directory,
               "[path] Save the specified directory from the app_drive to the network server\r\n");
    tn_cmd_add(
        "SAVE_NETBOOT_FILE", save_file,
        "[path/file.ext] Save the specified file from the app_drive to the network server\r\n");
}

std::string netboot_servers_path() {
    return path_join(eeprom_boot.nvrdrive, "/etc/servers.ini");
}

int netboot_parse() {
    const std::string path = netboot_servers_path();
    const auto text = fs_read_text(path.c_str());
    if (!text) {
        report("Failed to find " + path + " for network boot details");
        return -1;
    }
    log_printf(LOG_DEBUG, "NETBOOT: parsing network servers from %s\n", path.c_str());
    const std::string serial(str_trim_right(eeprom_cal.machine_serial));
    server found;
    found.folder = serial;
    for (const ini_section &section : ini_sections(*text)) {
        const bool is_ftp = stricmp(section.name, "ftp") == 0;
        if (!is_ftp && stricmp(section.name, "tftp") != 0) {
            log_printf(LOG_DEBUG, "NETBOOT: section [%s] not recognised\n", section.name.c_str());
            continue;
        }
        const std::span<const setting> known = is_ftp ? std::span<const setting>(ftp_settings)
                                                      : std::span<const setting>(tftp_settings);
        for (const std::string &line : section.lines) read_line(line, known, found);
    }
    if (found.user.empty()) report("username not specified, use serial number");
    if (found.password.empty()) report("password not specified");
    if (found.user.empty()) found.user = serial;
    if (found.password.empty()) found.password = serial;
    *chosen.lock() = found;
    return 0;
}

void netboot_wait_for_name() {
    constexpr std::int64_t pause = 10 * os_ticks_per_second();
    for (;;) {
        const std::string host = chosen.lock()->host;
        if (host.empty() || net_look_up("NETBOOT", host)) return;
        OS_SLEEP(pause);
    }
}

int netboot_load_config() {
    const os_mutex_guard hold(loading);
    const auto from = connect();
    if (!from || !fetch_everything(*from)) {
        report("Not all config directories could be downloaded");
        return -1;
    }
    report("Downloaded config directories");
    // Whoever runs with settings of his own by now would still save those.
    if (hw_config.network_boot && system_up_state() == SYSTEM_UP)
        report("They hold from the next start on");
    else
        has_everything = true;
    return 0;
}

std::string netboot_identity_path(const char *name) {
    const std::string file = "/etc/" + std::string(name);
    const std::string path = updates + "/" + eeprom_boot.appdrive + file;
    if (!hw_config.network_boot || !fs_is_missing(path.c_str())) return path;
    return updates + "/" + eeprom_boot.nvrdrive + file;
}

int netboot_save_folder(const char *folder) {
    return save([&](session &to, upload_count &count) {
        store_folder(to, folder, count);
        report_count(count);
    });
}

void netboot_take_along(const char *file, const std::string &text) {
    if (!hw_config.network_boot) return;
    taken_along.lock()->insert_or_assign(file, text);
    sv_upload_soon();
}

int netboot_save_taken_along() {
    const std::map<std::string, std::string> files = *taken_along.lock();
    if (files.empty()) return 0;
    return save([&files](session &to, upload_count &count) {
        for (const auto &[name, text] : files) {
            if (!store_text(to, name, text, count)) continue;
            const auto waiting = taken_along.lock();
            if (waiting->contains(name) && waiting->at(name) == text) waiting->erase(name);
        }
    });
}
