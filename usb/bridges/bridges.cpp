#include "usb/bridges/bridges.h"

#include "fs/posix/posix.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/errors.h"
#include "usb/hid/hid.h"
#include "usb/host/ids.h"

#include <array>
#include <string>

namespace {

// ---------------------------------------------------------------- TUSB926x

// Its boot loader shows a HID interface and one of its own.
int probe(usb_device &device, const usb_interface &interface) {
    constexpr std::array<std::uint8_t, 2> signature = {0x60, 0x92};
    const usb_identity &own = usb_identity_of(device);
    if (own.vendor != usb_ids::tusb926x_vendor || own.product != usb_ids::tusb926x ||
        interface.device_class != USB_CLASS_HID || usb_interfaces_of(device).size() != 2)
        return USB_NO_MATCH;
    std::array<std::uint8_t, 4> report{};
    const usb_moved got = hid_get_report(device, interface, hid_report_type::feature, 0, report);
    if (!got) {
        log_printf(LOG_DEBUG, "TUSB926x_PROBE: unable to get feature report => %s\n",
                   usb_result_text(got.result));
        return USB_NO_MATCH;
    }
    log_printf(LOG_DEBUG, "TUSB926x_PROBE: HID feature report => %2.2X %2.2X %2.2X %2.2X\n",
               report[0], report[1], report[2], report[3]);
    return std::equal(signature.begin(), signature.end(), report.begin()) ? USB_MATCH_STATE
                                                                          : USB_NO_MATCH;
}

std::unique_ptr<usb_attachment> attach(const usb_device_ref &device, const usb_interface &,
                                       const std::string &) {
    log_printf(
        LOG_ERROR,
        "TUSB926x_PROBE: TUSB926x bootloader detected on port %d; its firmware isn't part of "
        "this unit, so the disk behind it can't be used\n",
        usb_port_of(*device));
    return std::make_unique<usb_attachment>();
}

// ---------------------------------------------------------------- OXU310x

constexpr std::int64_t version_at = 0x8000;
constexpr std::size_t version_size = 52;
constexpr std::uint32_t binary_at = 0x4000;

os_guarded<std::string> firmware_file{"OXU310x"};

struct open_file {
    explicit open_file(const char *path) : fd(posix::open(path, posix::RDONLY)) {}
    ~open_file() {
        if (fd >= 0) posix::close(fd);
    }
    open_file(const open_file &) = delete;
    open_file &operator=(const open_file &) = delete;
    const int fd;
};

int check_version(const char *path, std::span<const std::uint8_t> block, std::uint64_t size) {
    constexpr std::uint32_t magic = 0x4D555358; // "MUSX"
    const auto word = [&](std::size_t at) { return bytes::load_be32(&block[at]); };
    const auto expected = static_cast<std::uint32_t>((size - binary_at) / 4);
    if (word(0) == magic && word(8) == binary_at && word(12) == expected) return 0;
    log_printf(LOG_DEBUG, "OXU310x: file %s VersionInfoBlock invalid\n", path);
    log_printf(LOG_DEBUG, "OXU310x: magicNumber 0x%8.8X (expecting 0x%8.8X)\n", word(0), magic);
    log_printf(LOG_DEBUG, "OXU310x: startOfBinary 0x%8.8X (expecting 0x%8.8X)\n", word(8),
               binary_at);
    log_printf(LOG_DEBUG, "OXU310x: count %u (expecting %u)\n", word(12), expected);
    return OS_EBADFORMAT;
}

int check_file(const char *path) {
    const open_file file(path);
    if (file.fd < 0) {
        log_printf(LOG_DEBUG, "OXU310x: failed to open firmware file %s\n", path);
        return OS_ENOENT;
    }
    posix::stat_record info;
    if (posix::fstat(file.fd, &info) != 0) {
        log_printf(LOG_DEBUG, "OXU310x: unable to get firmware size from file %s\n", path);
        return OS_EIO;
    }
    if (info.size < version_at + version_size) {
        log_printf(LOG_DEBUG, "OXU310x: file %s too small to contain valid firmware\n", path);
        return OS_EBADFORMAT;
    }
    std::array<std::uint8_t, version_size> block;
    if (posix::lseek(file.fd, version_at, 0) != version_at ||
        posix::read(file.fd, block.data(), block.size()) != static_cast<int>(block.size())) {
        log_printf(LOG_DEBUG, "OXU310x: read of VersionInfoBlock from file %s failed\n", path);
        return OS_EIO;
    }
    return check_version(path, block, info.size);
}

} // namespace

const usb_driver tusb926x_driver{.name = "TUSB926x", .probe = probe, .attach = attach};

int oxu310x_firmware_file_set(const char *path) {
    constexpr std::size_t longest = 79;
    const std::string wanted = path != nullptr ? path : "";
    if (wanted.size() > longest) return OS_ENAMETOOLONG;
    if (!wanted.empty())
        if (const int fault = check_file(path); fault != 0) return fault;
    *firmware_file.lock() = wanted;
    return 0;
}
