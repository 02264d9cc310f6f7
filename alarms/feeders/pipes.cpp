// The pipes through which others add text and documents.
#include "alarms/feeders/feeders.h"

#include "alarms/feeders/internal.h"
#include "fs/posix/descriptor.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

namespace feeders {

namespace {

constexpr std::size_t stack_size = 16 * 1024;
constexpr int priority = 10;
constexpr std::size_t pipe_size = 32768;
constexpr std::size_t longest_document = 4096;

// A pipe gives what is there.
void read_whole(int pipe, std::span<std::uint8_t> into) {
    while (!into.empty()) {
        const int count = posix::read(pipe, into.data(), into.size());
        if (count > 0)
            into = into.subspan(static_cast<std::size_t>(count));
        else
            OS_SLEEP(10);
    }
}

// After a message whose header can't be right nobody knows where the next one begins.
void drop_the_rest(const char *who, int pipe) {
    log_printf(LOG_DEBUG, "%s: failed to read pipe, a message makes no sense\n", who);
    std::vector<std::uint8_t> rest(pipe_size);
    posix::read(pipe, rest.data(), rest.size());
}

void text_task(std::intptr_t, void *) {
    const posix::descriptor pipe("/tool/spipe/text", posix::RDONLY);
    if (!pipe) {
        log_printf(LOG_ERROR, "STREAM_ADDTEXT: failed to open pipe\n");
        return;
    }
    std::array<std::uint8_t, 16> header{};
    for (;;) {
        read_whole(pipe.fd(), header);
        const int channel = bytes::load_le16(&header[10]);
        std::vector<std::uint8_t> text(std::size_t{bytes::load_le16(&header[12])} + 1);
        if (channel >= most_channels || text.size() > longest_document) {
            drop_the_rest("STREAM_ADDTEXT", pipe.fd());
            continue;
        }
        read_whole(pipe.fd(), text);
        text.pop_back();
        stream_addtext_add(channel, bytes::as_text(text));
    }
}

void presentation_task(std::intptr_t, void *) {
    const posix::descriptor pipe("/tool/spipe/presentation", posix::RDONLY);
    if (!pipe) {
        log_printf(LOG_ERROR, "STREAM_PRESENTATION: failed to open pipe\n");
        return;
    }
    std::array<std::uint8_t, 8> header{};
    for (;;) {
        read_whole(pipe.fd(), header);
        const std::uint32_t camera = bytes::load_le32(header.data());
        const std::uint32_t length = bytes::load_le32(&header[4]);
        if (camera >= most_channels || length > longest_document) {
            drop_the_rest("STREAM_PRESENTATION", pipe.fd());
            continue;
        }
        std::vector<std::uint8_t> document(length);
        read_whole(pipe.fd(), document);
        stream_presentation_add(static_cast<int>(camera), bytes::as_text(document));
    }
}

// ---------------------------------------------------------------- a camera's own pipe

void pass_on(int pipe, int camera, const std::string &line) {
    std::string message(8, '\0');
    bytes::store_le32(message.data(), static_cast<std::uint32_t>(camera));
    bytes::store_le32(&message[4], static_cast<std::uint32_t>(line.size()));
    message += line;
    const int count = posix::write(pipe, message.data(), message.size());
    if (count != static_cast<int>(message.size()))
        log_printf(LOG_DEBUG, "PRESENTATION%02d: failed to write %zu bytes, returned %d\n", camera,
                   message.size(), count);
}

void camera_task(std::intptr_t camera, void *) {
    const int number = static_cast<int>(camera);
    const posix::descriptor from(str_printf("/tool/spipe/presentation_%02d", number),
                                 posix::RDONLY);
    const posix::descriptor to("/tool/pipe/presentation", posix::WRONLY);
    if (!from || !to) {
        log_printf(LOG_ERROR, "PRESENTATION%02d: failed to open its pipes, terminating\n", number);
        return;
    }
    std::string line;
    std::array<char, 4095> piece{};
    for (;;) {
        const int count = posix::read(from.fd(), piece.data(), piece.size());
        if (count <= 0) {
            OS_SLEEP(10);
            continue;
        }
        for (const char each : std::string_view(piece.data(), static_cast<std::size_t>(count))) {
            const bool is_end = each == '\n' || each == '\r' || each == '\0';
            if (!is_end) line += each;
            if (!is_end && line.size() < longest_document) continue;
            if (!line.empty()) pass_on(to.fd(), number, line);
            line.clear();
        }
    }
}

void start(const char *name, os_task_entry entry, int number = 0) {
    if (create_task(name, entry, number, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "%s: Task create failed\n", name);
}

} // namespace

} // namespace feeders

using namespace feeders;

void feeders_vars_create() {
    register_text_variables();
}

void feeders_start() {
    show_text_with_pictures();
    show_documents_with_pictures();
    start("STREAM_A_T", text_task);
    start("STREAM_PRES", presentation_task);
    const int cameras = std::min(sys_camera_count(), most_channels);
    for (int camera = 0; camera < cameras; ++camera)
        start(str_printf("PRESENTATION%02d", camera).c_str(), camera_task, camera);
}
