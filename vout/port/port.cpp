#include "vout/port/port.h"

#include "board/dma/dma.h"
#include "platform/chip/chip.h"
#include "platform/videoout/videoout.h"
#include "runtime/sync/sync.h"
#include "vout/config/config.h"
#include "vout/port/internal.h"

#include <array>
#include <atomic>
#include <memory>

namespace {

constexpr std::array<vo_raster, 14> rasters = {{
    {720, 288, true, vo_kind::composite}, // VOUT_PAL
    {720, 240, true, vo_kind::composite}, // VOUT_NTSC
    {},                                   // VOUT_SAFE
    {720, 480, false, vo_kind::digital},  // VOUT_480P
    {720, 576, false, vo_kind::digital},  // VOUT_576P
    {1280, 720, false, vo_kind::digital}, // VOUT_720P
    {1920, 540, true, vo_kind::digital},  // VOUT_1080I
    {1920, 1080, false, vo_kind::digital},
    {},
    {},
    {800, 600, false, vo_kind::vga}, // VOUT_VGA_800
    {1024, 768, false, vo_kind::vga},
    {1280, 1024, false, vo_kind::vga},
    {},
}};
static_assert(rasters.size() == VOUT_VGA_1600 + 1);

vo_device device;
std::atomic<const vo_ops *> driver{nullptr};
os_mutex starting("VO"); // starts and stops come one after the other

bool is_aligned(const std::byte *memory) {
    return reinterpret_cast<std::uintptr_t>(memory) % 4 == 0;
}

} // namespace

const vo_raster *vo_raster_of(int standard) {
    if (standard < 0 || standard >= static_cast<int>(rasters.size())) return nullptr;
    const vo_raster &found = rasters[static_cast<std::size_t>(standard)];
    return found.pixels > 0 ? &found : nullptr;
}

vo_device *vo_get_device(int number) {
    return number == 0 ? &device : nullptr;
}

int vo_is_watched(int number) {
    return number == 0 && chip::read32(videoout::watched_register) != 0 ? 1 : 0;
}

const vo_ops *vo_register_ops(int number, const vo_ops *ops) {
    return number == 0 ? driver.exchange(ops) : nullptr;
}

int vo_initialise(int number, int standard) {
    if (number != 0 || vo_raster_of(standard) == nullptr) return -1;
    const vo_ops *const ops = driver;
    if (ops == nullptr || ops->initialise == nullptr) return -5;
    os_mutex_guard hold(starting);
    return ops->initialise(device, standard);
}

int vo_start_output(int number, std::byte *buff0, std::byte *buff1, int bytes_per_line) {
    if (number != 0 || !is_aligned(buff0) || !is_aligned(buff1) || bytes_per_line % 4 != 0)
        return -1;
    const vo_ops *const ops = driver;
    if (ops == nullptr || ops->start_output == nullptr) return -5;
    os_mutex_guard hold(starting);
    return ops->start_output(device, buff0, buff1, bytes_per_line);
}

int vo_start_output_osd(int number, std::byte *buff0, std::byte *buff1, int bytes_per_line,
                        std::byte *osd, int osd_line_bytes) {
    if (number != 0 || !is_aligned(buff0) || !is_aligned(buff1) || bytes_per_line % 4 != 0 ||
        !is_aligned(osd) || osd_line_bytes % 4 != 0)
        return -1;
    const vo_ops *const ops = driver;
    if (ops == nullptr || ops->start_output_osd == nullptr) return -5;
    os_mutex_guard hold(starting);
    return ops->start_output_osd(device, buff0, buff1, bytes_per_line, osd, osd_line_bytes);
}

int vo_set_frame_hook(int number, void (*hook)(int device, int field)) {
    if (number != 0) return -1;
    kernel::interrupt_mask masked;
    device.frame_hook = hook;
    return 0;
}

int vo_stop_output(int number) {
    if (number != 0) return -1;
    os_mutex_guard hold(starting);
    if (!device.running) return -4;
    vo_port_stop(device);
    return 0;
}

std::vector<std::byte> vo_copy_field(int field) {
    os_mutex_guard hold(starting); // the picture's memory stays until the output was stopped
    std::byte *const shown = field == 1 ? device.buff1_ptr : device.buff0_ptr;
    if (!device.running || shown == nullptr) return {};
    const auto line_bytes =
        static_cast<std::uint32_t>(device.activePixelsPerLine * device.bytes_per_pixel);
    const auto lines = static_cast<std::uint32_t>(device.activeLinesPerField);
    const std::size_t size = std::size_t{line_bytes} * lines;
    const std::unique_ptr<void, decltype(&chip::arena_free)> taken(chip::arena_allocate(size),
                                                                   chip::arena_free);
    auto *const copy = static_cast<std::byte *>(taken.get());
    // By DMA, as the next picture comes: it is all of one picture.
    const auto gap = static_cast<std::uint32_t>(device.bytes_per_line) - line_bytes;
    if (copy == nullptr ||
        dma_exec_copy({shown, line_bytes, lines, gap}, {copy, line_bytes, lines, 0}) != 0)
        return {};
    return {copy, copy + size};
}
