#include "fs/nandram/backing.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <limits>

namespace nandram {

namespace {

constexpr std::int64_t fewest_blocks = 4;

int finish(std::int64_t moved, std::size_t size) {
    if (moved < 0) return static_cast<int>(moved);
    return moved == static_cast<std::int64_t>(size) ? 0 : -OS_EIO;
}

} // namespace

std::optional<backing> backing::open(const std::string &nand, std::int64_t start,
                                     std::int64_t length, int *status) {
    backing found;
    found.device_.reset(fs_device_open(nand.c_str(), status));
    if (found.device_ == nullptr) {
        log_printf(LOG_DEBUG, "NAND_RAMDISK: nand_ramdisk_install, open fail for %s\n",
                   nand.c_str());
        return std::nullopt;
    }
    if (!fs_is_nand(found.device_->info.type)) {
        log_printf(LOG_DEBUG,
                   "NAND_RAMDISK: nand_ramdisk_install, device %s type 0x%8.8X not compatible with "
                   "NAND_RAMDISK\n",
                   nand.c_str(), found.device_->info.type);
        *status = -OS_EDEVNOSUPP;
        return std::nullopt;
    }
    fs_media_info media;
    if (fs_device_ioctl(found.device(), FS_DEV_MEDIA, &media) < 0 ||
        (media.flags & FS_MEDIA_PRESENT) == 0 || media.block_size == 0) {
        log_printf(LOG_DEBUG, "NAND_RAMDISK: nand_ramdisk_install, %s, ENOMEDIUM\n", nand.c_str());
        *status = -OS_ENOMEDIUM;
        return std::nullopt;
    }
    const std::int64_t size = media.block_size;
    const auto total = static_cast<std::int64_t>(media.capacity / media.block_size);
    const bool whole = start == 0 && length == std::numeric_limits<std::int64_t>::max();
    const std::int64_t first = start / size;
    const std::int64_t count = whole ? total : length / size;
    found.place_ = {static_cast<std::uint32_t>(first), static_cast<std::uint32_t>(count),
                    media.block_size};
    found.device_blocks_ = static_cast<std::uint32_t>(total);
    if (first < 0 || count < fewest_blocks || count > total || first > total - count ||
        !superblock_fits(found.place_)) {
        log_printf(LOG_DEBUG,
                   "NAND_RAMDISK: nand_ramdisk_install, %s, start_block = %lld end_block = %lld "
                   "invalid for device capacity %lld blocks\n",
                   nand.c_str(), static_cast<long long>(first),
                   static_cast<long long>(first + count), static_cast<long long>(total));
        *status = -OS_EINVAL;
        return std::nullopt;
    }
    *status = 0;
    return found;
}

int backing::read(std::uint32_t block, std::span<std::uint8_t> data) const {
    return finish(
        fs_device_read(device(), std::int64_t{block} * place_.block_size, data.size(), data.data()),
        data.size());
}

int backing::write(std::uint32_t block, std::span<const std::uint8_t> data) const {
    return finish(fs_device_write(device(), std::int64_t{block} * place_.block_size, data.size(),
                                  data.data()),
                  data.size());
}

int backing::read_sequence(std::uint32_t *sequence) const {
    fs_nand_format format;
    const int status = fs_device_ioctl(device(), FS_NAND_FORMAT, &format);
    if (status < 0)
        log_printf(LOG_DEBUG, "NAND_RAMDISK: failed to get NLBA format information, status %d\n",
                   status);
    *sequence = format.sequence;
    return status;
}

int backing::read_versions(copy_number copy, std::vector<std::uint32_t> *versions) const {
    const std::uint32_t count = place_.data_blocks();
    versions->clear();
    while (versions->size() < count) {
        fs_nand_versions part;
        part.first_block = place_.data(copy) + static_cast<std::uint32_t>(versions->size());
        if (const int status = fs_device_ioctl(device(), FS_NAND_VERSIONS, &part); status < 0)
            return status;
        const std::size_t take = std::min(part.numbers.size(), count - versions->size());
        versions->insert(versions->end(), part.numbers.begin(), part.numbers.begin() + take);
    }
    return 0;
}

} // namespace nandram
