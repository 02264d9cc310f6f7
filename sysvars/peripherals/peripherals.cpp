#include "sysvars/peripherals/peripherals.h"

#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/forms/files.h"
#include "sysvars/registry/internal.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr std::int64_t save_delay = os_ticks_per_second() / 2;
constexpr std::int64_t retry_delay = 4 * os_ticks_per_second();

// Guarded by the registry's lock.
struct peripheral {
    char name[21] = {};
    peripheral_reader reader = nullptr;
    int selected = -1;
};
std::array<peripheral, SV_BUILT_IN_GROUPS> kinds;

// Guards the units' files. Taken before the registry's lock.
os_guarded<char> &files() {
    static os_guarded<char> lock("pfrm_sem");
    return lock;
}

bool is_kind(int group) {
    return group >= 0 && group < SV_BUILT_IN_GROUPS;
}

peripheral kind_of(int group) {
    sv_guard guard;
    return kinds[static_cast<std::size_t>(group)];
}

std::string path_of(const peripheral &kind, const std::string &unit) {
    return std::string(forms::folder) + "/peripheral/" + kind.name + "_" + unit + ".sfm";
}

std::string path_of(const peripheral &kind, int unit) {
    return path_of(kind, std::to_string(unit + 1));
}

std::string default_path_of(const peripheral &kind) {
    return path_of(kind, "def");
}

// The copy that a power cut leaves whole.
std::string safe(const std::string &path) {
    return "/SAFE_UPD" + path;
}

// ---------------------------------------------------------------- writing

std::string build(int group) {
    std::string text;
    for (const sysvar_entry *variable : build_group_svar_list(group)) {
        if (!sysvars::has(*variable, SV_PERIPHERAL) || !sysvars::is_stored(*variable)) continue;
        sv_guard guard;
        if (sysvars::type_of(*variable) == SV_FUNCTION)
            text += std::string(variable->name) + "=0\r\n";
        else
            forms::append_lines(text, *variable);
    }
    return text;
}

// False when a drive didn't take a form; it is still to be written then.
bool write_unsaved() {
    bool all_written = true;
    const auto hold = files().lock();
    for (int group = 0; group < SV_BUILT_IN_GROUPS; ++group) {
        const std::uint32_t bit = 1U << group;
        int unit = -1;
        {
            sv_guard guard;
            if ((sysvars::unsaved_peripherals & bit) == 0) continue;
            sysvars::unsaved_peripherals &= ~bit;
            unit = kinds[static_cast<std::size_t>(group)].selected;
        }
        if (unit < 0 || write_peripheral_sfm(group, unit) == 0) continue;
        sv_guard guard;
        sysvars::unsaved_peripherals |= bit;
        os_event_flag_set(&sysvars::save_events, sysvars::save_peripherals, OS_EVENT_OR);
        all_written = false;
    }
    return all_written;
}

void save_for_ever(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "SYS_VARS: peripheral_sfm_write_task() started\n");
    for (;;) {
        OS_EVENT_FLAG_WAIT(&sysvars::save_events, sysvars::save_peripherals,
                           OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr);
        OS_SLEEP(save_delay);
        if (!write_unsaved()) OS_SLEEP(retry_delay);
    }
}

// ---------------------------------------------------------------- loading

// The unit's own form, or what new units begin with.
void load_form(const peripheral &kind, int unit) {
    const std::string path = path_of(kind, unit);
    log_printf(LOG_DEBUG, "SYS_VARS: Reading peripheral SFM file %s\n", path.c_str());
    if (dfile_peripheral_sfm(safe(path).c_str()) == 0) return;
    const std::string defaults = default_path_of(kind);
    const std::optional<std::string> text = fs_read_text(defaults.c_str());
    if (!text) {
        log_printf(LOG_DEBUG,
                   "SYS_VARS: Unable to find peripheral sfm files %s or %s on this system\n",
                   path.c_str(), defaults.c_str());
        return;
    }
    log_printf(LOG_DEBUG,
               "SYS_VARS: Peripheral sfm file %s does not exist, reading default SFM file %s\n",
               path.c_str(), defaults.c_str());
    forms::write_file(safe(path).c_str(), *text);
    dfile_peripheral_sfm(defaults.c_str());
}

// What isn't stored only the unit knows. Volatile values are asked for when somebody reads them.
void load_unstored(int group, int unit) {
    for (const sysvar_entry *variable : build_group_svar_list(group)) {
        if (!sysvars::has(*variable, SV_PERIPHERAL) || sysvars::has(*variable, SV_VOLATILE) ||
            sysvars::is_stored(*variable))
            continue;
        const std::string name = variable->name;
        load_svar_from_peripheral(group, unit,
                                  (sysvars::is_array(*variable) ? name + "[]" : name).c_str());
    }
}

// The value in the unit's answer.
std::optional<std::string> ask(peripheral_reader reader, int unit, const char *name) {
    std::array<char, 4096> reply{};
    if (reader(unit, name, reply.data(), reply.size() - 1) != 0) return std::nullopt;
    const std::string_view line = reply.data();
    const std::string_view answered = line.substr(0, line.find('='));
    const std::string_view wanted(name);
    if (answered.size() == line.size() ||
        answered.substr(0, answered.find('[')) != wanted.substr(0, wanted.find('['))) {
        log_printf(LOG_ERROR, "SYS_VARS: ERROR: requested peripheral svar, %s, but got %.*s\n",
                   name, answered.size() < line.size() ? static_cast<int>(answered.size()) : 0,
                   answered.data());
        return std::nullopt;
    }
    const std::string_view value = str_trim_right(line.substr(answered.size() + 1));
    if (value == "undefined") {
        log_printf(LOG_ERROR,
                   "SYS_VARS: ERROR: Requested sysvar, %s, is not recognized by the peripheral\n",
                   name);
        return std::nullopt;
    }
    return std::string(value);
}

int fetch_volatile(const sysvar_entry &variable) {
    const int unit = is_kind(variable.group) ? kind_of(variable.group).selected : -1;
    if (unit < 0) {
        log_printf(LOG_ERROR, "SYS_VARS: ERROR: Unable to load peripheral system variable - no "
                              "peripheral selected\n");
        return -1;
    }
    const std::string name = variable.name;
    return load_svar_from_peripheral(variable.group, unit,
                                     (sysvars::is_array(variable) ? name + "[]" : name).c_str());
}

} // namespace

int sv_install_peripheral(int group, const char *name, peripheral_reader reader) {
    if (!is_kind(group)) return -1;
    static std::once_flag once;
    std::call_once(once, [] {
        sysvars::fetch_volatile = fetch_volatile;
        if (create_task("PSV_TASK", save_for_ever, 0, nullptr, 8192, 10) == nullptr)
            log_printf(LOG_ERROR, "SYS_VARS: Couldn't create PSV_TASK\n");
    });
    sv_guard guard;
    peripheral &kind = kinds[static_cast<std::size_t>(group)];
    strncpy_term(kind.name, name);
    kind.reader = reader;
    return 0;
}

int sv_select_peripheral(int group, int unit) {
    if (!is_kind(group)) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: ERROR Invalid system variable group type (%d) for loading peripheral "
                   "settings\n",
                   group);
        return -1;
    }
    const peripheral kind = kind_of(group);
    if (unit < 0) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: ERROR No peripheral unit selected for loading %s peripheral settings "
                   "from\n",
                   kind.name);
        return -1;
    }
    const auto hold = files().lock();
    write_unsaved(); // for the unit that was selected until now
    load_form(kind, unit);
    {
        sv_guard guard;
        kinds[static_cast<std::size_t>(group)].selected = unit;
    }
    log_printf(LOG_DEBUG, "SYS_VARS: Loading read-only settings from peripheral %s %d\n", kind.name,
               unit + 1);
    load_unstored(group, unit);
    return 0;
}

int write_peripheral_sfm(int group, int unit) {
    if (!is_kind(group) || unit < 0) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: ERROR Invalid peripheral number (%d) in peripheral sfm write "
                   "request\n",
                   unit);
        return -1;
    }
    const peripheral kind = kind_of(group);
    log_printf(LOG_DEBUG, "SYS_VARS: write_peripheral_sfm for %s %d\n", kind.name, unit + 1);
    const auto hold = files().lock();
    const std::string path = path_of(kind, unit);
    if (forms::write_file(safe(path).c_str(), build(group))) return 0;
    log_printf(LOG_ERROR, "SYS_VARS: ERROR: Unable to open peripheral sfm file, %s, for writing\n",
               path.c_str());
    return -1;
}

int dfile_peripheral_sfm(const char *path) {
    constexpr int unreadable = 253;
    if (!str_lower_copy(path).ends_with(".sfm")) {
        log_printf(LOG_ERROR, "SYS_VARS: expected .sfm file <%s>\n", path);
        return -2;
    }
    const std::optional<std::string> text = fs_read_text(path);
    if (!text) return unreadable;
    forms::apply(*text, path, {.from_peripheral = true}, nullptr);
    return 0;
}

int load_svar_from_peripheral(int group, int unit, const char *name) {
    if (!is_kind(group) || unit < 0) {
        log_printf(LOG_ERROR, "SYS_VARS: ERROR: Peripheral sysvar requested without selecting a "
                              "peripheral unit\n");
        return -1;
    }
    const peripheral_reader reader = kind_of(group).reader;
    if (reader == nullptr) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: ERROR: No peripheral system variable read function installed for "
                   "sysvar group %s\n",
                   sysvar_group_name(group));
        return -1;
    }
    const std::optional<std::string> value = ask(reader, unit, name);
    const sysvars::selection found = sysvars::select(name);
    if (!value || found.variable == nullptr || found.index >= found.variable->n_elements) return -1;
    sv_guard guard;
    return sysvars::set_from_text(*found.variable, std::max(found.index, 0), value->c_str(),
                                  sysvars::set_mode::quiet);
}

int sv_restore_peripheral_defaults(int group, int unit) {
    if (!is_kind(group) || unit < 0) return -1;
    const peripheral kind = kind_of(group);
    const std::string path = path_of(kind, unit);
    const std::string defaults = default_path_of(kind);
    log_printf(LOG_DEBUG, "SYS_VARS: Restoring peripheral sfm file %s to its defaults\n",
               path.c_str());
    const auto hold = files().lock();
    const std::optional<std::string> text = fs_read_text(defaults.c_str());
    if (!text) {
        log_printf(LOG_ERROR,
                   "SYS_VARS: ERROR Default sfm file %s does not exist to restore defaults from\n",
                   defaults.c_str());
        return -1;
    }
    if (!forms::write_file(safe(path).c_str(), *text)) return -1;
    const int status = dfile_peripheral_sfm(defaults.c_str());
    if (status != 0)
        log_printf(LOG_ERROR,
                   "SYS_VARS: ERROR Failed to read default SFM file %s, error status %d\n",
                   defaults.c_str(), status);
    return status;
}
