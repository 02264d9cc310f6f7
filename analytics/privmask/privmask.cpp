#include "analytics/privmask/privmask.h"

#include "analytics/privmask/internal.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "capture/requests/imgrequest.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "sysvars/core/core.h"
#include "sysvars/forms/forms.h"

#include <array>

namespace privacy_masks {

namespace {

using masks = std::array<present_masks, most_masks>;

os_guarded<masks> &all_masks() {
    static os_guarded<masks> made("PRIV_MASK_LOCK");
    return made;
}

// Files are read and written by one at a time, so that what counts is what is stored.
os_mutex &files() {
    static os_mutex made("PRIV_MASK_FILE");
    return made;
}

int camera_count() {
    return std::min(sys_camera_count(), most_masks);
}

std::string path_of(int camera) {
    return "/SAFE_UPD/appdrive/bin/" + file_name(camera);
}

// Another unit's masks cover what its cameras see: none is taken from its card, or left there.
bool can_change() {
    if (sv_owns_drive()) return true;
    os_error() = OS_EACCES;
    return false;
}

int store(int camera, const pbm_bitmap &bitmap) {
    return pbm_write(path_of(camera), bitmap, "Privacy mask", true);
}

// The application drive of a unit that boots over the network is memory: its flash drive keeps the
// masks, or a power cut would show what they cover.
std::string kept_path_of(int camera) {
    return "/SAFE_UPD/" + std::string(eeprom_boot.nvrdrive) + "/bin/" + file_name(camera);
}

int copy_mask(const std::string &from, const std::string &to) {
    const auto mask = fs_read_file(from.c_str());
    if (!mask) return -1;
    if (fs_read_file(to.c_str()) == mask) return 0;
    build_tree_for_file(to.c_str());
    return fs_store_text(to, *mask);
}

int keep(int camera) {
    if (!hw_config.network_boot) return 0;
    const std::string path = path_of(camera), kept = kept_path_of(camera);
    int result = 0;
    if (!fs_is_missing(path.c_str()))
        result = copy_mask(path, kept);
    else if (!fs_is_missing(kept.c_str()))
        result = posix::unlink(kept.c_str());
    if (result != 0)
        log_printf(LOG_ERROR, "PRIV_MASK: the mask of camera %d won't outlast a restart\n", camera);
    return result;
}

// Cameras whose masks were deleted since the start. Others may lack one that couldn't be read.
std::array<bool, most_masks> deleted{}; // under `files`

void set(int camera, present_masks next) {
    img_collection_set_covered(camera, next != present_masks{});
    if (next.own != nullptr) deleted.at(static_cast<std::size_t>(camera - 1)) = false;
    sv_note_text(file_name(camera), next.own != nullptr ? next.own->rows : "");
    std::swap((*all_masks().lock())[static_cast<std::size_t>(camera - 1)], next);
}

void take(int camera, shared_mask found) {
    if (sv_drive_is_unknown())
        set(camera, {present(camera).own, std::move(found)});
    else
        set(camera, {std::move(found), nullptr});
}

// What can't be read may be there: the mask stays. Only a deleted file ends it.
void load(int camera, const std::string &path) {
    if (fs_is_missing(path.c_str())) return take(camera, nullptr);
    if (std::optional<pbm_bitmap> read = pbm_read(path))
        take(camera, std::make_shared<const pbm_bitmap>(std::move(*read)));
    else
        log_printf(LOG_ERROR, "PRIV_MASK: failed to load image, camera %d\n", camera);
}

// Whether only the flash drive has the mask: the other one didn't take it. Somebody can have
// deleted only one that was there.
bool is_only_kept(int camera) {
    static std::array<bool, most_masks> only_kept{}; // under `files`
    bool &is_so = only_kept.at(static_cast<std::size_t>(camera - 1));
    if (!hw_config.network_boot || (present(camera).own != nullptr && !is_so)) return false;
    const std::string path = path_of(camera), kept = kept_path_of(camera);
    is_so =
        fs_is_missing(path.c_str()) && !fs_is_missing(kept.c_str()) && copy_mask(kept, path) != 0;
    if (is_so)
        log_printf(LOG_ERROR, "PRIV_MASK: failed to bring back the mask of camera %d\n", camera);
    return is_so;
}

void load_all() {
    const os_mutex_guard hold(files());
    for (int camera = 1; camera <= camera_count(); ++camera) {
        if (is_only_kept(camera)) {
            load(camera, kept_path_of(camera));
        } else if (sv_owns_drive()) {
            load(camera, path_of(camera));
            keep(camera);
        }
    }
}

} // namespace

present_masks present(int camera) {
    return (*all_masks().lock())[static_cast<std::size_t>(camera - 1)];
}

std::string file_name(int camera) {
    return str_printf("bg_mask_%d.pbm", camera);
}

int change(int camera, const pbm_bitmap &bitmap) {
    const os_mutex_guard hold(files());
    if (!can_change() || store(camera, bitmap) != 0) return -1;
    set(camera, {std::make_shared<const pbm_bitmap>(bitmap), nullptr});
    return keep(camera);
}

int remove(int camera) {
    const os_mutex_guard hold(files());
    if (!can_change()) return -1;
    const std::string path = path_of(camera);
    if (!fs_is_missing(path.c_str()) && posix::unlink(path.c_str()) != 0) return -1;
    set(camera, {});
    deleted.at(static_cast<std::size_t>(camera - 1)) = true;
    return keep(camera);
}

} // namespace privacy_masks

using namespace privacy_masks;

void priv_mask_init() {
    load_all();
    img_collection_set_covers(cover_of);
    // Whoever copies masks onto the drive sets "rec_chan" to have them read. The variables are
    // locked then.
    imgrequest_add_codecs_hook(
        [] { servant_request({.kind = servant_kind::call, .function = load_all}, false); });
    add_pages();
}

void priv_mask_drive_arrived() {
    const os_mutex_guard hold(files());
    if (!sv_owns_drive()) return;
    for (int camera = 1; camera <= camera_count(); ++camera) {
        const shared_mask own = present(camera).own;
        const auto brought = pbm_read(path_of(camera));
        const bool is_older = brought && sv_is_older_text(file_name(camera), brought->rows);
        if (is_older && deleted.at(static_cast<std::size_t>(camera - 1)))
            posix::unlink(path_of(camera).c_str());
        if (own == nullptr || (!fs_is_missing(path_of(camera).c_str()) && !is_older)) {
            load(camera, path_of(camera));
            continue;
        }
        set(camera, {own, nullptr});
        if (store(camera, *own) != 0)
            log_printf(LOG_ERROR, "PRIV_MASK: failed to store the mask of camera %d\n", camera);
    }
}
