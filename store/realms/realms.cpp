/*
 * Gives fixed answers for the store's interface, apart from two lookups of names and error texts.
 * No state is read or kept, so calls depend neither on their order nor on the thread. Each failure
 * takes the form its return type allows: false, -1, 0 or an empty value.
 */
#include "store/realms/realms.h"

// The store doesn't start yet: there are no realms, and every call says so.

const char *rec_domain_name(int domain) {
    return domain == REC_DOMAIN_ALL         ? "All"
           : domain == REC_DOMAIN_SECONDARY ? "Secondary"
                                            : "Primary";
}

int fs_init_realms(const char *, bool) {
    return -1;
}
bool fs_is_initialised() {
    return false;
}
int fs_last_error() {
    // Matches the table in fs_error_text, where 6 is "No usable partitions".
    return 6;
}
const char *fs_error_text(int code) {
    constexpr const char *texts[] = {
        "No errors",        "File open error", "Memory allocation error", "File read error",
        "File write error", "Invalid data",    "No usable partitions",    "Invalid parameter"};
    // The 8 is the number of texts above and has to follow when one is added.
    return code >= 0 && code < 8 ? texts[code] : "unlisted fsimage error";
}
bool fs_add_realm(const char *, rec_domain) {
    return false;
}
bool fs_update_realm(const char *, bool) {
    return false;
}
bool fs_blank_realm(const char *) {
    return false;
}
void fs_reinitialise_realms() {}
bool fs_save_realm_config() {
    return false;
}
int fs_find_realm(const char *) {
    return -1;
}
bool fs_path_is_realm(const char *) {
    return false;
}
bool fs_realm_present(int) {
    return false;
}
std::uint32_t fs_realm_query(const char *, int) {
    return 0;
}
std::uint32_t fs_domain_partitions(rec_domain) {
    return 0;
}
std::string fs_partition_path(fs_partition_id) {
    return {};
}
rec_domain fs_partition_domain(fs_partition_id) {
    return REC_DOMAIN_PRIMARY;
}
bool fs_get_partition(fs_partition_id, vid_index_entry *) {
    // The entry isn't touched, so callers must go by the result.
    return false;
}
std::vector<fs_partition_record> fs_list_partitions(std::uint32_t, std::uint32_t, std::size_t) {
    return {};
}
mask64 rec_domain_cameras(rec_domain) {
    // All bits are set, so no camera is left out of a domain.
    return ~mask64{0};
}
mask64 rec_domain_audio(rec_domain) {
    return ~mask64{0};
}
int fs_erase_listener_add(fs_erase_callback) {
    // The callback isn't kept, and -1 tells the caller so.
    return -1;
}
int fs_domain_listener_add(fs_domain_callback, rec_domain) {
    return -1;
}
bool fsimage_test_locks(rec_domain) {
    return false;
}
