// The modes, and which one each logical framestore runs in.
#include "vout/config/config.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "drives/setup/setup.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "net/netboot/netboot.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"
#include "vout/config/internal.h"
#include "vout/hdmi/hdmi.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <optional>

namespace {

using voutconfig::mode;

constexpr const char *selection_path = "/appdrive/etc/vo_conf.dat";
constexpr const char *safe_path = "/SAFE_UPD/appdrive/etc/vo_conf.dat";
// One little-endian 32-bit mode number for each framestore.
constexpr std::size_t selection_size = 4 * vout_framestores;

// Set only when modes is complete, so whoever reads true may use the table without the mutex.
std::atomic<bool> is_built{false};
std::vector<mode> modes; // stays as it is once it is built

// What the variable and the file say, which may change at any time. active takes it over only in
// activate_selection, so a monitor keeps its mode until then.
std::array<sv_word, vout_framestores> selected; // holds from the next start
std::array<sv_word, vout_framestores> active;
bool selection_was_stored = false;
char **selected_names = nullptr; // with the variables locked

bool exists(std::uint32_t number) {
    return number < modes.size();
}

// ---------------------------------------------------------------- the stored selection

using selection = std::array<std::uint32_t, vout_framestores>;
// All ones mean that the file's content is unknown or outdated, which makes the next
// write_selection write.
selection written; // what the file holds
// True once a selection was found or made; without one an arriving drive gets no file.
std::atomic<bool> is_chosen{false};

// Gives nothing unless a full selection could be read. A missing file and a short one look alike
// to the caller, which needs fs_is_missing to tell them apart.
std::optional<selection> read_selection(const std::string &path) {
    const posix::descriptor file(path, posix::RDONLY);
    if (!file) {
        log_printf(LOG_DEBUG, "VOUTCONFIG: read_nv_selected_config, failed to open %s\n",
                   path.c_str());
        return std::nullopt;
    }
    std::array<char, selection_size> bytes{};
    const auto length = posix::read(file.fd(), bytes.data(), bytes.size());
    if (length != static_cast<std::int64_t>(bytes.size())) {
        log_printf(LOG_ERROR, "VOUTCONFIG: read_nv_selected_config, read %d, expected %zu\n",
                   static_cast<int>(length), bytes.size());
        return std::nullopt;
    }
    selection found{};
    for (std::size_t i = 0; i < found.size(); ++i) found[i] = bytes::load_le32(&bytes[4 * i]);
    return found;
}

std::string text_of(const selection &chosen) {
    std::string text(selection_size, '\0');
    for (std::size_t i = 0; i < chosen.size(); ++i) bytes::store_le32(&text[4 * i], chosen[i]);
    return text;
}

// Does nothing while the file already holds the selection or the drive isn't owned. written
// changes only after the store has succeeded, so a later call tries a failed write again.
void write_selection() {
    selection now{};
    std::copy(selected.begin(), selected.end(), now.begin());
    if (now == written || !sv_owns_drive()) return;
    const std::string text = text_of(now);
    sv_note_text(selection_path, text);
    if (fs_store_text(safe_path, text) != 0) {
        log_printf(LOG_ERROR, "VOUTCONFIG: write_nv_selected_config, failed to write %s (%d)\n",
                   selection_path, os_error());
        return;
    }
    written = now;
    netboot_take_along("etc/vo_conf.dat", text);
}

std::string path_on_flash() {
    return std::string("/") + eeprom_boot.nvrdrive + "/ETC/vo_conf.dat";
}

// The flash has it when the application drive is new.
void load_selection() {
    auto found = read_selection(selection_path);
    bool is_elsewhere = false;
    // Only a missing file leads to the flash; one of the wrong length on the application drive
    // doesn't.
    if (!found && fs_is_missing(selection_path)) {
        const std::string other = path_on_flash();
        log_printf(LOG_DEBUG, "VOUTCONFIG: try read_nv_selected_config %s\n", other.c_str());
        found = read_selection(other);
        is_elsewhere = found.has_value();
    }
    written.fill(~0U);
    if (!found) return;
    is_chosen = true;
    sv_note_text(selection_path, text_of(*found));
    std::copy(found->begin(), found->end(), selected.begin());
    selection_was_stored = true;
    // What came from the flash is copied to the application drive. written is still all ones then,
    // so the copy isn't skipped.
    if (is_elsewhere)
        write_selection();
    else
        written = *found;
}

// With is_chosen false an arriving drive doesn't get the old selection back, and all ones in
// written let the next choice reach the drive even if it is the same. The numbers in selected stay
// as they are.
void forget_selection() {
    log_printf(LOG_DEBUG, "VOUTCONFIG: Deleting %s\n", selection_path);
    posix::unlink(selection_path);
    posix::unlink(path_on_flash().c_str()); // or it would be back after the next start
    netboot_take_along("etc/vo_conf.dat", "");
    written.fill(~0U);
    is_chosen = false;
}

// A new one lacks what was chosen, and so does one that was away meanwhile.
void application_drive_arrived() {
    if (!is_chosen || !sv_owns_drive()) return;
    // All ones force the write; otherwise write_selection would compare with what the former drive
    // held and might skip it.
    if (fs_is_missing(selection_path) || sv_is_older_text(selection_path, fs_read_file(safe_path)))
        written.fill(~0U);
    write_selection();
}

// ---------------------------------------------------------------- choosing

void show_selected_names() {
    const sv_guard guard;
    // Before register_selection there are no buffers to fill. A number without a mode, as safe
    // mode may leave it, shows as an empty name.
    for (std::size_t i = 0; selected_names != nullptr && i < selected.size(); ++i)
        strncpy_term({selected_names[i], voutconfig::mode_name_size},
                     exists(selected[i]) ? modes[selected[i]].name : "");
}

// Safe mode doesn't know the installer's modes, and leaves a selection of them alone.
void keep_selection_valid(std::uint32_t otherwise, const char *what) {
    // Replaces numbers beyond the table: with three modes and 2 as the substitute a selected 7
    // becomes 2, with only two modes it becomes 0.
    for (sv_word &each : selected) {
        if (exists(each) || safe_mode != SAFE_MODE_NONE) continue;
        log_printf(LOG_ERROR,
                   "VOUTCONFIG: Selected vo mode is out of bounds (%u vs %zu). Forcing it to "
                   "%s.\n",
                   each.load(), modes.size() - 1, what);
        each = exists(otherwise) ? otherwise : 0;
    }
}

void activate_selection() {
    for (std::size_t i = 0; i < active.size(); ++i) active[i] = selected[i].load();
}

// Called for a change of vo_selected_config, also when it comes from a name. The number is
// corrected first, so that the names and the file get the corrected one.
void on_selected(const sv_change &) {
    is_chosen = true;
    keep_selection_valid(0, "zero");
    show_selected_names();
    sv_post_change("vo_selected_config_str");
    // Setting a variable can't wait for the drive.
    servant_request({.kind = servant_kind::call, .function = write_selection}, false);
    sv_defer_save(); // what a form of older firmware says of it doesn't count any more
}

void on_selected_name(const sv_change &change) {
    const std::string name = selected_names[change.index];
    const auto found = std::find_if(modes.begin(), modes.end(),
                                    [&](const mode &each) { return each.name == name; });
    // Goes through vo_selected_config, so that on_selected also replaces an unknown name by that
    // of mode 0.
    voutconfig_set_mode(change.index,
                        found != modes.end() ? static_cast<int>(found - modes.begin()) : 0);
}

std::uint32_t is_monitor_plugged() {
    return hdmi_hotplug_state() > 0 ? 1 : 0;
}

// Must run before show_selected_names can show anything, as it creates the buffers. The selection
// is kept in vo_conf.dat, so its variables carry SV_NO_STORE.
void register_selection() {
    selected_names = sv_create_string_array(
        SV_VOUTCONFIG, "vo_selected_config_str", vout_framestores,
        static_cast<int>(voutconfig::mode_name_size), SV_NO_STORE, on_selected_name, nullptr,
        "The same by name; an unknown one selects the first mode");
    sv_create_string_array(SV_VOUTCONFIG, "vo_selected_layout_str", vout_framestores,
                           static_cast<int>(voutconfig::layout_name_size), 0, nullptr, nullptr,
                           "The layout that was chosen for each monitor");
    // Static, since the table hands out its address and the variable is used after this call.
    static sv_word horizontal_snap{8};
    const sv_definition table[] = {
        {"vo_selected_config", SV_UNSIGNED | SV_INDEXED_WHOLE | SV_NO_STORE, selected.data(), 4,
         vout_framestores, on_selected, "Each monitor's mode from the next start on (vo_name)"},
        {"vo_active_config", SV_UNSIGNED | SV_INDEXED | SV_NO_STORE | SV_READ_ONLY, active.data(),
         4, vout_framestores, nullptr, "The mode that each monitor runs in"},
        {"vo_hdmi_connected", SV_F_UINT | SV_NO_STORE | SV_READ_ONLY,
         sv_function(is_monitor_plugged), 4, 1, nullptr, "1 while a digital monitor is plugged in"},
        {"vo_horizontal_snap", SV_UNSIGNED, &horizontal_snap, 4, 1, nullptr,
         "Pixels to which layout editors align segments"},
    };
    sv_register(SV_VOUTCONFIG, table);
}

// ---------------------------------------------------------------- building the table

void load_modes(const std::string &path) {
    log_printf(LOG_DEBUG, "VOUTCONFIG: voutconfig_init, display_type %d, vid_std %d\n",
               hw_config.display_type, hw_config.ntsc ? 1 : 0);
    // The built-in modes remain when there is no path or no readable file; otherwise
    // parse_ini_file works on the same table.
    modes = voutconfig::built_in_modes();
    if (path.empty()) return;
    if (const auto text = fs_read_text(path.c_str()))
        voutconfig::parse_ini_file(*text, modes);
    else
        log_printf(LOG_DEBUG, "VOUTCONFIG: No config file %s, use default layouts\n", path.c_str());
}

// The number that the framestore's mode has in the table.
std::size_t active_mode(int framestore) {
    if (!is_built) voutconfig_init("");
    if (framestore < 0 || framestore >= vout_framestores) return 0;
    const std::uint32_t number = active[static_cast<std::size_t>(framestore)];
    // Safe mode may leave a number that the table lacks. Mode 0 then takes its place, so callers
    // can index modes without a check, provided that the table has at least one mode.
    return exists(number) ? number : 0;
}

// The mode's number must exist, while the layout may be any number. The pointer stays good because
// modes doesn't change once it is built.
const voutconfig::layout *find_layout(std::size_t number, int layout) {
    const auto &layouts = modes[number].layouts;
    const bool is_there = layout >= 0 && layout < static_cast<int>(layouts.size());
    return is_there ? &layouts[static_cast<std::size_t>(layout)] : nullptr;
}

} // namespace

// The first call builds, and others that come meanwhile wait for it. If a getter comes first, it
// builds with an empty path, thus with the built-in modes alone, and a path given later is
// ignored.
void voutconfig_init(const std::string &path) {
    static os_mutex building("VOUTCONFIG");
    {
        const os_mutex_guard guard(building);
        if (is_built) return;
        load_selection();
        load_modes(path);
        constexpr std::uint32_t reduced = 2;
        // Needs both the selection and the modes, and has to come before active takes over the
        // numbers.
        keep_selection_valid(reduced, "safe");
        activate_selection();
        is_built = true;
    }
    // Whoever sets variables may be waiting for the table.
    voutconfig::register_modes(modes);
    register_selection();
    show_selected_names();
    // Reached only by the call that built the table, so each hook is added once.
    factory_restore_hook_add(forget_selection);
    drv_on_application_drive([] {
        servant_request({.kind = servant_kind::call, .function = application_drive_arrived}, false);
    });
}

// Without a selection file the variable is loaded by its name and made active. Safe mode changes
// active alone, so the selection itself survives for a normal start.
void voutconfig_restrict_modes(bool in_safe_mode) {
    if (!in_safe_mode && !selection_was_stored) {
        sv_load_specific(0, "vo_selected_config");
        activate_selection();
    }
    if (!in_safe_mode) return;
    for (sv_word &each : active)
        if (!exists(each) || modes[each].geometry.standard < VOUT_VGA_640) each = 0;
}

int voutconfig_get_active_mode(int framestore) {
    return static_cast<int>(active_mode(framestore));
}

vout_mode_geometry voutconfig_get_config(int framestore) {
    return modes[active_mode(framestore)].geometry;
}

// Gives, for example, NAME:1280x720:0x0:16x9, which is size, first pixel and line, and aspect,
// with the name cut after 24 characters. A framestore that doesn't exist gives an empty text, not
// mode 0.
std::string voutconfig_mode_summary(int framestore) {
    if (framestore < 0 || framestore >= vout_framestores) return {};
    const mode &found = modes[active_mode(framestore)];
    const vout_mode_geometry &area = found.geometry;
    return str_printf("%.24s:%dx%d:%dx%d:%dx%d", found.name.c_str(), area.width, area.height,
                      area.start_pixel, area.start_line, area.display_aspect_x,
                      area.display_aspect_y);
}

// -1 means that there is no such layout, while 0 is a layout without segments.
int voutconfig_get_layout_segments(int framestore, int layout) {
    const voutconfig::layout *found = find_layout(active_mode(framestore), layout);
    return found != nullptr ? static_cast<int>(found->segments.size()) : -1;
}

// The mode is a number in the table, not a framestore. On -1 the caller's segment is left
// untouched.
int voutconfig_get_segment(int mode, int layout, int segment, vout_segment *found) {
    if (!is_built) voutconfig_init("");
    if (mode < 0 || !exists(static_cast<std::uint32_t>(mode))) return -1;
    const voutconfig::layout *place = find_layout(static_cast<std::size_t>(mode), layout);
    if (place == nullptr || segment < 0 || segment >= static_cast<int>(place->segments.size()))
        return -1;
    *found = place->segments[static_cast<std::size_t>(segment)];
    return 0;
}

// Sets the variable rather than selected, so that on_selected updates the names and has the file
// written; for framestore 1 that is vo_selected_config[1]. active doesn't change here. Numbers out
// of range are ignored silently.
void voutconfig_set_mode(int framestore, int mode) {
    if (!is_built) voutconfig_init("");
    if (framestore < 0 || framestore >= vout_framestores || mode < 0 ||
        !exists(static_cast<std::uint32_t>(mode)))
        return;
    log_printf(LOG_DEBUG, "VOUTCONFIG: setting vout config, fstore %d set to mode %d (%s)\n",
               framestore, mode, modes[static_cast<std::size_t>(mode)].name.c_str());
    const std::string variable = "vo_selected_config[" + std::to_string(framestore) + "]";
    set_sysvar(variable.c_str(), std::to_string(mode).c_str());
}
