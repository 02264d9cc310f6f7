#include "store/protect/protect.h"

// There is nothing to protect until the store starts.

int fs_protect(std::uint32_t, std::uint32_t, std::int64_t) {
    return -1;
}
int fs_count_protected() {
    return 0;
}
std::uint32_t fs_reserved_partitions() {
    return 0;
}
fs_partition_id fs_get_reserved_partition(int) {
    return {};
}
int fs_open_next_reserved_partition(int *, fs_write_control *) {
    return -1;
}
bool fs_failsafe_check() {
    return false;
}
void fs_set_write_once(fs_partition_id) {}
int fs_write_once_files_to_go(int) {
    return -999;
}
fs_partition_id fs_write_once_start() {
    return {};
}
