#include "runtime/logger/logger.h"
#include "runtime/pipes/pipes.h"
#include "vout/monitors/internal.h"
#include "vout/port/port.h"

#include <array>
#include <memory>

namespace {

struct message {
    vout_decode *request = nullptr;
};

// One for each monitor: it hands pictures to the decoder, whose waits hold up nobody else.
struct decoding_task {
    os_queue requests;
    std::array<std::byte, 2 * sizeof(message)> waiting{};
    os_mutex changing; // held for each picture, and by whoever changes what the monitor shows
};
std::array<decoding_task, most_monitors> tasks;

decoding_task &task_of(int monitor) {
    return tasks.at(static_cast<std::size_t>(monitor));
}

void finish(int, int, int camera, void *argument, int status) {
    const std::unique_ptr<vout_decode> request(static_cast<vout_decode *>(argument));
    if (request->done != nullptr)
        request->done(request->monitor, request->segment, camera, request->argument, status);
    release_pic_buffer(request->buffer);
}

void decode(vout_decode *request) {
    const int monitor = request->monitor;
    const int segment = request->segment;
    const std::byte *const memory = request->buffer->memory;
    const auto *const header = reinterpret_cast<const pic_struct *>(memory);
    const os_mutex_guard shown(task_of(monitor).changing);
    if (request->is_wanted != nullptr && !request->is_wanted(*request)) {
        finish(monitor, segment, header->camera, request, FSTO_HALTED);
        return;
    }
    // The decoder calls `finish` whatever it answers; the request is gone then.
    const int result =
        decode_image_fstore(monitor, segment,
                            {.header = header,
                             .comment = memory + pic_header_size,
                             .data = memory + pic_header_size + header->comment_length,
                             .source = segment % segment_sources,
                             .site = request->site,
                             .timestamp = request->timestamp,
                             .lens = request->lens},
                            finish, request);
    if (result < 0) {
        const char *const why = vo_decode_status_text(result);
        log_printf(LOG_DEBUG,
                   "VOUTPUT2: decomp_thread, decompression problem on logical fstore %d, collector "
                   "%d - %s\n",
                   monitor, segment, why != nullptr ? why : "");
    }
}

void run(std::intptr_t monitor, void *) {
    decoding_task &own = task_of(static_cast<int>(monitor));
    for (;;) {
        message next;
        const int size = OS_QUEUE_RECV_WAIT(&own.requests, &next, sizeof next);
        if (size == sizeof next)
            decode(next.request);
        else
            log_printf(LOG_DEBUG, "VOUTPUT2: decomp_thread, dequeue %d returned %d\n",
                       static_cast<int>(monitor), size);
    }
}

} // namespace

int vout_start_decoding() {
    constexpr std::size_t stack_size = 0x4000;
    for (int monitor = 0; monitor < vout_monitor_count(); ++monitor) {
        decoding_task &task = task_of(monitor);
        if (OS_QUEUE_CREATE(&task.requests, "DecompQueue", task.waiting.data(),
                            task.waiting.size() / sizeof(message), sizeof(message)) != 0) {
            log_printf(LOG_ERROR, "VOUTPUT2: Error allocating cmd queue\n");
            return -1;
        }
        if (init_decoder(monitor) != 0 ||
            create_task("voutput_decomp", run, monitor, nullptr, stack_size, 9) == nullptr)
            return -1;
    }
    return 0;
}

int vout_queue_decode(const vout_decode &request) {
    const message next = {new vout_decode(request)};
    if (request.monitor >= 0 && request.monitor < vout_monitor_count() &&
        OS_QUEUE_SEND_WAIT(&task_of(request.monitor).requests, &next, sizeof next) == 0)
        return 0;
    finish(0, 0, 0, next.request, -1);
    return -1;
}

vout_pause::vout_pause(int monitor) : monitor_(monitor) {
    os_mutex_lock(&task_of(monitor).changing);
}

vout_pause::~vout_pause() {
    os_mutex_unlock(&task_of(monitor_).changing);
}
