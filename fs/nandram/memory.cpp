#include "fs/nandram/memory.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>

namespace nandram {

void backed_memory::write(std::size_t offset, const void *data, std::size_t size,
                          os_mutex &readers) {
    const std::size_t block_size = nand_.place().block_size;
    const auto *source = static_cast<const std::uint8_t *>(data);
    ++write_count_;
    while (size > 0) {
        const std::size_t number = offset / block_size;
        const std::size_t part = std::min(size, (number + 1) * block_size - offset);
        std::uint8_t *const target = &bytes_[offset];
        const bool same =
            source != nullptr
                ? std::memcmp(target, source, part) == 0
                : std::all_of(target, target + part, [](std::uint8_t each) { return each == 0; });
        if (!same) {
            const os_mutex_guard hold(readers);
            if (source != nullptr)
                std::memcpy(target, source, part);
            else
                std::memset(target, 0, part);
            for (const copy_number each : both_copies)
                change(each, static_cast<std::uint32_t>(number));
            is_dirty_ = true;
        }
        if (source != nullptr) source += part;
        offset += part;
        size -= part;
    }
}

int backed_memory::flush() {
    if (!is_dirty_) return 0;
    const bool mirror_first = copies_[primary].is_current && !copies_[mirror].is_current;
    const copy_number first = mirror_first ? mirror : primary;
    int status = store(first);
    if (status == 0) status = store(other(first));
    if (status == 0) is_dirty_ = false;
    log_printf(LOG_DEBUG, "NAND_RAMDISK: flush_block_buffers completed, status %d\n", status);
    return status;
}

int backed_memory::store(copy_number copy) {
    copy_state &state = copies_[copy];
    if (!state.needs_superblock) return 0;
    state.is_current = false;
    for (std::uint32_t number = 0; number < state.lacks.size(); ++number) {
        if (!state.lacks[number]) continue;
        const int status = nand_.write(nand_.place().data(copy) + number, block(number));
        if (status < 0) {
            log_printf(LOG_ERROR, "NAND_RAMDISK: flush failed for block %u copy %u (status %d)\n",
                       number, copy, status);
            return status;
        }
        state.lacks[number] = false;
    }
    if (const int status = store_superblock(copy); status < 0) {
        log_printf(LOG_ERROR, "NAND_RAMDISK: flush failed for superblock %u (status %d)\n", copy,
                   status);
        return status;
    }
    state.needs_superblock = false;
    state.is_current = true;
    copy_state &behind = copies_[other(copy)];
    if (behind.needs_superblock) behind.is_current = false;
    return 0;
}

int backed_memory::store_superblock(copy_number copy) {
    superblock contents;
    contents.write_count = write_count_;
    contents.read_count = read_count_;
    if (const int status = nand_.read_sequence(&contents.format_sequence); status < 0)
        return status;
    if (const int status = nand_.read_versions(copy, &contents.versions); status < 0) return status;
    std::vector<std::uint8_t> block(nand_.place().block_size);
    write_superblock(block, nand_.place(), copy, contents);
    return nand_.write(nand_.place().superblock(copy), block);
}

} // namespace nandram
