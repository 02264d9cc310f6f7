#include "platform/scsi/sockets.h"

#include "platform/kernel/kernel.h"
#include "platform/machine/plug.h"

#include <mutex>
#include <utility>
#include <vector>

namespace scsi {

namespace {

constexpr int usb_sockets = 4;
constexpr std::int64_t ms_between_looks = 500;

struct usb_socket {
    explicit usb_socket(int number)
        : location("usb" + std::to_string(number)),
          plug(machine::home() + "/" + location + ".img") {}

    std::string location;
    machine::plug plug;
    std::shared_ptr<stick> inserted;
    bool is_broken = false; // what is plugged in
};

attachment describe(const usb_socket &socket) {
    return {.location = socket.location,
            .vendor = 0x1209,
            .product = 0x0001,
            .description = "Karto USB disk",
            .what = socket.inserted};
}

void look(usb_socket &socket, const watcher &tell) {
    auto image = socket.plug.look();
    if (socket.inserted != nullptr && !socket.plug.is_in()) {
        socket.inserted->pull_out();
        tell(describe(socket), false);
        socket.inserted.reset();
    }
    if (socket.plug.is_broken() != socket.is_broken) {
        socket.is_broken = socket.plug.is_broken();
        tell(describe(socket), socket.is_broken);
    }
    if (image == nullptr) return;
    socket.inserted = make_stick(socket.location, socket.plug.number(), std::move(image));
    tell(describe(socket), true);
}

struct {
    std::mutex lock;
    watcher tell;
    bool is_new = false; // and has to be told of everything
    bool is_running = false;
} watching;

void play_sockets(void *) {
    watcher tell;
    std::vector<usb_socket> sockets;
    for (;; kernel::thread_sleep(ms_between_looks)) {
        bool is_new = false;
        {
            const std::lock_guard hold(watching.lock);
            is_new = std::exchange(watching.is_new, false);
            if (is_new) tell = watching.tell;
        }
        if (is_new) {
            sockets.clear();
            for (int i = 0; i < usb_sockets; ++i) sockets.emplace_back(i);
            if (const attachment writer = find_writer(); writer.what != nullptr) tell(writer, true);
        }
        for (usb_socket &each : sockets) look(each, tell);
    }
}

} // namespace

void watch(const watcher &tell) {
    const std::lock_guard hold(watching.lock);
    watching.tell = tell;
    watching.is_new = true;
    if (std::exchange(watching.is_running, true)) return;
    kernel::thread_create("usb sockets", play_sockets, nullptr, 0, 20);
}

} // namespace scsi
