#include "board/videoin/videoin.h"

#include "board/dma/dma.h"
#include "platform/chip/chip.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "platform/videoin/videoin.h"
#include "runtime/assertions/assertions.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::uint32_t first_guard = 0x11223344;
constexpr std::uint32_t last_guard = 0x55667788;
constexpr int end_of_data = 2; // a front end's event
constexpr std::uint32_t linear_run = 32768;

struct port_record;

struct collection {
    port_record *port = nullptr;
    bool queued = false;
    unsigned number = 0;
    dma_request transfer;
};

// Changed with interrupts masked.
struct port_record {
    std::uint32_t guard_before = first_guard;
    int number = 0;
    bool set_up = false;
    vi_callback callback = nullptr;
    std::array<collection, 2> collections;
    std::size_t limit = 1;
    unsigned next_number = 0;
    bool data_ended = false; // what is aborted now is complete
    std::uint32_t guard_after = last_guard;

    std::uint32_t place(std::uint32_t offset) const {
        return chip::video_in_base.at(static_cast<std::size_t>(number)) + offset;
    }
    unsigned channel() const {
        return chip::video_in_dma_channel.at(static_cast<std::size_t>(number));
    }
    std::size_t queued() const {
        return static_cast<std::size_t>(std::ranges::count(collections, true, &collection::queued));
    }
};

std::array<port_record, chip::video_in_base.size()> ports = [] {
    std::array<port_record, chip::video_in_base.size()> all;
    for (std::size_t n = 0; n < all.size(); ++n) all[n].number = static_cast<int>(n);
    return all;
}();

vi_board board;
vi_front_end front_end;
std::uint32_t line_window = 0;

bool runs_on() {
    return (board.control & videoin::continuous) != 0;
}
// Null for one that the board hasn't got.
port_record *find(int port) {
    const int count = std::min(board.ports, static_cast<int>(ports.size()));
    return port >= 0 && port < count ? &ports[static_cast<std::size_t>(port)] : nullptr;
}

void check_guards(const port_record &port) {
    OS_ASSERT(port.guard_before == first_guard, port.guard_before);
    OS_ASSERT(port.guard_after == last_guard, port.guard_after);
}

std::uint32_t control(const port_record &port) {
    return chip::read32(port.place(videoin::control_register));
}
void set_control(const port_record &port, std::uint32_t value) {
    chip::write32(port.place(videoin::control_register), value);
}

void start(const port_record &port) {
    if (runs_on() && (control(port) & videoin::run) != 0) return;
    set_control(port, board.control | videoin::enable);
    set_control(port, board.control | videoin::enable | videoin::run);
}

void stop(const port_record &port) {
    if (runs_on()) {
        set_control(port, videoin::enable);
        set_control(port, 0);
    } else {
        set_control(port, board.control | videoin::enable);
    }
}

void vi_dma_done(dma_request *transfer, dma_status status) {
    auto &done = *static_cast<collection *>(transfer->context);
    port_record &port = *done.port;
    check_guards(port);
    done.queued = false;
    if (status == DMA_ABORTED) {
        log_printf(LOG_DEBUG,
                   port.queued() > 0
                       ? "VI_DRV: vi_dma_done, current_cw_dma_req %d\n"
                       : "VI_DRV: vi_dma_done, current_cw_dma_req %d, disabling video port\n",
                   static_cast<int>(done.number));
        if (!port.data_ended) return;
        status = DMA_DONE;
    }
    if (status == DMA_FAILED) log_printf(LOG_DEBUG, "VI_DRV: DMA failed\n");
    const vi_result result = {status, transfer->runs[0].memory, done.number,
                              chip::read32(port.place(videoin::field_register)),
                              chip::read32(port.place(videoin::begin_register))};
    if (port.callback != nullptr) port.callback(port.number, result);
    // Started again, it begins with a frame's first field.
    if (runs_on() && port.queued() == 0) stop(port);
}

int queue_transfer(port_record &port, const std::array<dma_run, 2> &runs, bool row_per_line) {
    check_guards(port);
    kernel::interrupt_mask masked;
    if (port.queued() >= port.limit) return -2;
    collection &next = *std::ranges::find(port.collections, false, &collection::queued);
    next.port = &port;
    next.transfer = {.channel = port.channel(),
                     .runs = runs,
                     .row_per_line = row_per_line,
                     .done = vi_dma_done,
                     .context = &next};
    next.number = port.next_number;
    next.queued = true;
    if (dma_exec_request(&next.transfer) != 0) {
        next.queued = false;
        return -3;
    }
    ++port.next_number;
    start(port);
    return 0;
}

bool is_aligned(const void *buffer) {
    return buffer != nullptr && reinterpret_cast<std::uintptr_t>(buffer) % 4 == 0;
}

int reported(int status) {
    if (status != 0) log_printf(LOG_DEBUG, "Vi start collect error %d\n", status);
    return status;
}

int bad_parameters(int port, const std::byte *buffer, int line_bytes, int pixels) {
    log_printf(LOG_DEBUG, "vi_start_collect: port=%d (%d), buff=%p, bpl=%d, ppl=%d\n", port,
               board.ports, static_cast<const void *>(buffer), line_bytes, pixels);
    return reported(-1);
}

// Compressed data from a camera are as long as they are.
void end_linear_collect(int camera) {
    front_end.control(camera, end_of_data, 0);
    kernel::interrupt_mask masked;
    ports[0].data_ended = true;
    vi_abort_collect(0);
    ports[0].data_ended = false;
}

} // namespace

void vi_set_board(const vi_board &next) {
    board = next;
}
void vi_set_front_end(const vi_front_end &calls) {
    front_end = calls;
}

int vi_setup_port(int port) {
    port_record *const own = find(port);
    if (own == nullptr) return -1;
    if (own->set_up) return 0;
    if (dma_exec_init() != 0) return -1;
    own->limit = runs_on() ? 2 : 1;
    stop(*own);
    const std::uint32_t lines = port == 0 ? line_window : 0;
    chip::write32(own->place(videoin::line_window_register), lines);
    if (lines != 0) {
        chip::write32(own->place(videoin::mode_register), 2);
        chip::write32(own->place(videoin::mode_register), 10);
    } else {
        chip::write32(own->place(videoin::mode_register), 0);
    }
    own->set_up = true;
    return 0;
}

int vi_set_callback(int port, vi_callback callback) {
    port_record *const own = find(port);
    if (own == nullptr) return -1;
    own->callback = callback;
    return 0;
}

std::uint32_t vi_fields_passed(int port) {
    const port_record *const own = find(port);
    return own != nullptr ? chip::read32(own->place(videoin::count_register)) : 0;
}

int vi_start_collect(int port, std::byte *buffer, int line_bytes, int lines, int pixels) {
    port_record *const own = find(port);
    if (own == nullptr || !is_aligned(buffer) || line_bytes % 4 != 0 || pixels % 2 != 0 ||
        pixels <= 0 || lines <= 0 || line_bytes < 2 * pixels)
        return bad_parameters(port, buffer, line_bytes, pixels);
    const dma_run picture = {buffer, 2U * pixels, static_cast<std::uint32_t>(lines),
                             static_cast<std::uint32_t>(line_bytes - 2 * pixels)};
    return reported(queue_transfer(*own, {picture}, true));
}

int vi_start_linear_collect(int port, std::byte *buffer, std::size_t size) {
    port_record *const own = find(port);
    if (own == nullptr || !is_aligned(buffer) || size == 0 || size % 4 != 0)
        return bad_parameters(port, buffer, static_cast<int>(size), 0);
    std::array<dma_run, 2> runs;
    auto *run = runs.begin();
    if (const std::size_t whole = size / linear_run; whole > 0)
        *run++ = {buffer, linear_run, static_cast<std::uint32_t>(whole), 0};
    if (const std::size_t rest = size % linear_run; rest > 0)
        *run = {buffer + size - rest, static_cast<std::uint32_t>(rest), 1, 0};
    const int status = queue_transfer(*own, runs, false);
    if (status == 0 && port == 0 && board.front_end_ends_linear && front_end.attach != nullptr) {
        front_end.attach(0, end_of_data, end_linear_collect);
        front_end.control(0, end_of_data, 1);
    }
    return reported(status);
}

int vi_abort_collect(int port) {
    port_record *const own = find(port);
    if (own == nullptr) return -1;
    kernel::interrupt_mask masked;
    if (own->queued() == 0) {
        log_printf(LOG_DEBUG, "VI_DRV: vi_abort_collect, 1 VICTL 0x%08X\n", control(*own));
        return -4;
    }
    stop(*own);
    dma_exec_abort(own->channel());
    log_printf(LOG_DEBUG, "VI_DRV: vi_abort_collect, 2 VICTL 0x%08X\n", control(*own));
    return 0;
}

int vi_set_crop(int flag, const vi_window &window) {
    if (!board.crops || flag != 0) return -1;
    // The port counts a frame's lines, while the board may count a field's.
    const int scale = (board.control & videoin::whole_frames) != 0 ? 1 : 2;
    const int top = scale * window.top + board.line_offset;
    const int end = top + scale * window.height + board.extra_lines;
    const int left = window.left + board.pixel_offset;
    line_window = static_cast<std::uint32_t>(top | end << 16);
    chip::write32(ports[0].place(videoin::line_window_register), line_window);
    chip::write32(ports[0].place(videoin::pixel_window_register),
                  static_cast<std::uint32_t>(left | (left + window.width) << 16));
    if (board.sets_last_line)
        chip::write32(ports[0].place(videoin::last_line_register), static_cast<std::uint32_t>(end));
    return 0;
}
