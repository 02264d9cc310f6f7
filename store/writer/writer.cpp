#include "store/writer/writer.h"

// Nothing can be opened for writing until the store starts.

fs_write_control *fs_open_write(bool, rec_domain) {
    return nullptr;
}
void fs_close_write(fs_write_control *) {}
int fs_write_pic(fs_write_control *, std::span<const std::uint8_t>) {
    return FS_WRITE_FAILED;
}
int fs_write_audio(fs_write_control *, std::span<const std::uint8_t>) {
    return FS_WRITE_FAILED;
}
int fs_write_layout(fs_write_control *, std::span<const std::uint8_t>) {
    return FS_WRITE_FAILED;
}
int fs_write_text(fs_write_control *) {
    return FS_WRITE_FAILED;
}
int fs_move_to_next_write_partition(fs_write_control *) {
    return -1;
}
int fs_flush_write(fs_write_control *) {
    return -1;
}
int fs_checkpoint_write(fs_write_control *) {
    return -1;
}
std::uint32_t fs_write_space(const fs_write_control *, bool) {
    return 0;
}
std::uint32_t fs_domain_write_space(rec_domain) {
    return 0;
}
fs_partition_id fs_write_partition(const fs_write_control *) {
    return {};
}
fs_partition_id fs_domain_write_partition(rec_domain) {
    return {};
}
int fs_domain_write_realm(int) {
    return -1;
}
bool fs_is_write_partition(int, int, rec_domain) {
    return false;
}
int fs_write_partition_info(const fs_write_control *, std::string *, int *, int *) {
    return -1;
}
std::uint32_t fs_last_written_time() {
    return 0;
}
std::uint64_t fs_count_written_entries() {
    return 0;
}
int fs_erase_partition(fs_partition_id, bool) {
    return FS_ERASE_FAILED;
}
