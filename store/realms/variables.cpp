/*
 * Shows the store's settings and figures to the rest of the unit as system variables.
 * store_vars_create registers the addresses of store_set's fields and of the arrays here, after
 * which the store changes a figure by writing to its place. store_publish_figures gathers the
 * figures under the list lock, lets go, and then writes most of them out; the code that brings
 * realms in or takes them out calls it afterwards. New limits and new figures both end in
 * fs_protection_changed, which has the protection counted again.
 */
#include "store/realms/figures.h"
#include "store/realms/settings.h"
#include "store/realms/state.h"

#include "runtime/text/text.h"
#include "store/protect/internal.h"

store_settings store_set;

namespace {

// For figures that the store tells: others can't write them and they aren't kept. The store itself
// writes to the variables directly.
constexpr int told = SV_NO_STORE | SV_READ_ONLY;

// One element for each realm.
std::array<sv_word, fs_most_realms> disabled;
// Written by store_show_errors, either for one realm or from realm.errors when everything is
// published.
std::array<sv_word, fs_most_realms> errors;
std::array<sv_word, fs_most_realms> reason_codes;
std::array<sv_word, fs_most_realms> partition_sizes;
char drives[128];
// Null until store_vars_create has run; store_publish_figures checks for that before it writes any
// text.
char **reasons = nullptr;

// Only wakes who counts: a callback must not wait for the store.
void limits_changed(const sv_change &) {
    fs_protection_changed();
}

} // namespace

// The addresses handed over here are those of static objects, so they stay good as long as the
// program runs.
void store_vars_create() {
    store_settings &s = store_set;
    constexpr int number = SV_UNSIGNED;
    // After the address come the size of an element and their number. Text is a single element as
    // large as its buffer, hence sizeof and 1. Just the limits on protection and age have a
    // callback; other settings are read when they are needed.
    const sv_definition table[] = {
        {"max_prot_part_percent", number, &s.max_prot_part_percent, 4, 1, limits_changed,
         "0 to 100: part of the primary partitions that may be protected"},
        {"max_protected_partitions", number | told, &s.max_protected, 4, 1, nullptr,
         "Partitions that may be protected"},
        {"protected_partitions", number | told, &s.protected_now, 4, 1, nullptr,
         "Partitions that are protected"},
        {"reserved_partitions", number | told, &s.reserved, 4, 1, nullptr,
         "Partitions that are kept for archiving"},
        {"vidcfg_realms", number | told, &s.configured_realms, 4, 1, nullptr, "Configured realms"},
        {"vid_realms", number | told, &s.realms, 4, 1, nullptr, "Realms that can be used"},
        {"vid_partitions", number | told, &s.partitions, 4, 1, nullptr, "Partitions of all realms"},
        {"domain_vid_partitions", number | told | SV_INDEXED, s.domain_partitions.data(), 4, 2,
         nullptr, "Partitions of each record domain"},
        {"vid_storage", number | told | SV_INDEXED, s.storage.data(), 4, 3, nullptr,
         "MB for recordings: all, primary, secondary"},
        {"vid_partition_size", number | told, &s.partition_size, 4, 1, nullptr,
         "Bytes of a partition"},
        {"par_file_size_meg", number | told, &s.partition_size_mb, 4, 1, nullptr,
         "MB of a partition"},
        {"video_disk_par_size", number | told | SV_INDEXED, partition_sizes.data(), 4,
         fs_most_realms, nullptr, "Bytes of a partition of each realm"},
        {"video_disk_string", SV_STRING | told, drives, sizeof drives, 1, nullptr,
         "The drives with video"},
        {"realm_build_nfiles", number | told, &s.build_files, 4, 1, nullptr,
         "Partitions of the realm that is being built"},
        {"realm_build_ndone", number | told, &s.build_done, 4, 1, nullptr,
         "How many of realm_build_nfiles are ready"},
        {"realm_build_active", number | told, &s.build_active, 4, 1, nullptr,
         "1 while a realm is being built"},
        {"realm_build_path", SV_STRING | told, s.build_path, sizeof s.build_path, 1, nullptr,
         "The realm that is being built"},
        {"disabled_realms_reasons", number | told | SV_INDEXED, reason_codes.data(), 4,
         fs_most_realms, nullptr, "Always 0; realms_disabled_reasons tells more"},
        {"realms_disabled", number | told | SV_INDEXED, disabled.data(), 4, fs_most_realms, nullptr,
         "1 for a realm that isn't used"},
        {"realm_errors", number | told | SV_INDEXED, errors.data(), 4, fs_most_realms, nullptr,
         "Partitions in a row that a realm's drive didn't take"},
        {"write_par_lahead", number, &s.write_ahead, 4, 1, nullptr,
         "1 to 8: partitions that are opened before they are needed"},
        {"read_par_lahead", number, &s.read_ahead, 4, 1, nullptr,
         "Partitions around a reader whose drives are woken"},
        {"auto_rebuild_video", number, &s.auto_rebuild_video, 4, 1, nullptr,
         "1: note in the event database when a damaged control file was mended"},
        {"auto_disable_video", number, &s.auto_disable_video, 4, 1, nullptr,
         "1: leave a realm with a damaged control file alone"},
        {"rec_domain_cam_mask", number | SV_INDEXED, s.cam_mask.data(), 4, 2, nullptr,
         "Cameras of each record domain, bit n for camera n + 1"},
        {"rec_domain_aud_mask", number | SV_INDEXED, s.aud_mask.data(), 4, 2, nullptr,
         "Audio channels of each record domain"},
        {"disable_data_drive_video", number, &s.disable_data_drive, 4, 1, nullptr,
         "1: record only where a video configuration says so"},
        {"max_video_age", number, &s.max_video_age, 4, 1, limits_changed,
         "Days after which all video is erased; 0: never"},
        {"unprotected_video_age", number, &s.unprotected_video_age, 4, 1, limits_changed,
         "Seconds after which unprotected video is erased; 0: never"},
    };
    sv_register(SV_DISK, table);
    sv_create_string_array(SV_DISK, "disabled_realms", fs_most_realms, 64, told, nullptr, nullptr,
                           "Always empty; realms_disabled tells them");
    reasons = sv_create_string_array(SV_DISK, "realms_disabled_reasons", fs_most_realms, 32, told,
                                     nullptr, nullptr, "Why each disabled realm can't be used");
}

void store_show_errors(int realm, int count) {
    // Takes no lock of its own and doesn't check the number. The next store_publish_figures puts
    // realm.errors here again, so a caller has to keep that field in step.
    errors[static_cast<std::size_t>(realm)] = static_cast<std::uint32_t>(count);
}

void store_publish_figures() {
    struct figures {
        std::uint32_t realms = 0;
        std::uint32_t configured = 0;
        std::array<std::uint32_t, rec_domains> partitions{};
        std::array<std::uint32_t, rec_domains> mb{};
        std::uint32_t partition_size = 0;
        // Copies of the texts, so that the list lock is gone before sv_guard is taken below.
        std::array<std::string, fs_most_realms> reasons;
    } now;
    {
        const store_state store;
        now.configured = static_cast<std::uint32_t>(store->configured);
        for (std::size_t number = 0; number < store->realms.size(); ++number) {
            const fs_realm &realm = store->realms[number];
            // Free slots aren't enabled either, so they show 1 here and a partition size of 0.
            disabled[number] = realm.enabled ? 0 : 1;
            store_show_errors(static_cast<int>(number), realm.errors);
            partition_sizes[number] = realm.enabled ? realm.filesize : 0;
            now.reasons[number] = realm.reason;
            if (!realm.enabled) continue;
            ++now.realms;
            const auto domain = static_cast<std::size_t>(realm.domain);
            const auto count = static_cast<std::uint32_t>(realm.partitions.size());
            now.partitions[domain] += count;
            // Read-only realms count among the partitions but add no room for recordings. Dividing
            // first keeps the product within 32 bits: 1000 partitions of 10 MB give 1000 * 10 =
            // 10000, whereas their bytes, over 10 billion, wouldn't fit.
            if (realm.can_be_written()) now.mb[domain] += count * (realm.filesize / (1024 * 1024));
            // Realms may differ in this; the first enabled one speaks for the store, and
            // video_disk_par_size tells the rest.
            if (now.partition_size == 0) now.partition_size = realm.filesize;
        }
    }
    store_set.realms = now.realms;
    store_set.configured_realms = now.configured;
    store_set.partitions = now.partitions[0] + now.partitions[1];
    store_set.partition_size = now.partition_size;
    store_set.partition_size_mb = now.partition_size / (1024 * 1024);
    store_set.storage[0] = now.mb[0] + now.mb[1];
    for (std::size_t domain = 0; domain < rec_domains; ++domain) {
        store_set.domain_partitions[domain] = now.partitions[domain];
        // Place 0 holds the sum, so domain 0 goes to 1 and domain 1 to 2.
        store_set.storage[domain + 1] = now.mb[domain];
    }
    // Fetched before sv_guard is taken, so the registry isn't held up while the text is put
    // together.
    const std::string list = fsimage_drive_string();
    if (reasons != nullptr) {
        // Texts are copied byte by byte, and a reader could otherwise meet one half changed. What
        // doesn't fit is cut off: a reason has 32 bytes with its final zero.
        const sv_guard hold;
        strncpy_term(drives, list);
        for (std::size_t number = 0; number < now.reasons.size(); ++number)
            strncpy_term(std::span(reasons[number], 32), now.reasons[number]);
    }
    // Comes last, as the number of partitions that may be protected depends on how many there are
    // now.
    fs_protection_changed();
}
