// A device that another machine exports: the client's side of USB/IP.
#include "platform/usb/exported.h"

#include "platform/kernel/kernel.h"
#include "platform/usb/wire.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace usbport {

namespace {

bool read_all(int socket, std::span<std::uint8_t> data) {
    if (data.empty()) return true; // recv would wait for what comes next
    const kernel::outside_kernel waiting;
    return recv(socket, data.data(), data.size(), MSG_WAITALL) == static_cast<ssize_t>(data.size());
}

bool write_all(int socket, std::span<const std::uint8_t> data) {
    const kernel::outside_kernel waiting;
    while (!data.empty()) {
        // send may take just a part, so the rest goes round again. MSG_NOSIGNAL makes a closed
        // connection an error instead of a SIGPIPE.
        const ssize_t sent = send(socket, data.data(), data.size(), MSG_NOSIGNAL);
        if (sent <= 0) return false;
        data = data.subspan(static_cast<std::size_t>(sent));
    }
    return true;
}

void end(transfer &ended, int status) {
    ended.status = status;
    ended.done();
}

// Callers send in submit() and abort(), while one reader thread takes the answers. Whoever takes a
// transfer out of running_ ends it, so it is ended once. That happens with neither lock held, so
// done() may submit the next one. When the connection fails, hang_up() ends what is left.
class exported_device final : public device {
  public:
    exported_device(int socket, const import_details &details)
        : socket_(socket), details_(details) {
        // Started in the body, when the other members are ready for listen(). Without a reader no
        // answer would be taken, so the device then counts as gone at once.
        reader_ = kernel::thread_create(
            "usb port", [](void *self) { static_cast<exported_device *>(self)->listen(); }, this, 0,
            20);
        if (reader_ == nullptr) hang_up();
    }
    ~exported_device() override {
        // The shutdown wakes the reader from recv. The descriptor is closed after the join, or its
        // number could go to another file while the reader still uses it.
        shutdown(socket_, SHUT_RDWR);
        if (reader_ != nullptr) kernel::thread_join(reader_);
        close(socket_);
    }

    void submit(const std::shared_ptr<transfer> &wanted) override;
    void abort(const transfer &unwanted) override;
    void await_end() override {
        ended_.wait();
        ended_.post(); // for the next one who asks
    }
    std::uint8_t configuration() const override { return details_.configuration; }

  private:
    // Aborted here, and perhaps still answered there.
    struct forgotten {
        std::uint32_t number;
        std::uint32_t unlink;
        // Kept because a late answer may still bring data, which must be read off the stream to
        // reach the next header.
        std::size_t room;
    };

    void listen();
    bool take_answer();
    bool take_data(const answer &head);
    std::optional<std::size_t> room_for(std::uint32_t number);
    void hang_up();

    const int socket_;
    const import_details details_;
    kernel::thread *reader_ = nullptr;
    kernel::semaphore ended_{0};
    std::vector<std::uint8_t> arrived_; // the reader's

    // Held while a message is sent. `lock_` is taken inside, for a moment.
    kernel::mutex sending_;
    std::mutex lock_;
    bool is_gone_ = false;
    std::uint32_t next_number_ = 1;
    std::map<std::uint32_t, std::shared_ptr<transfer>> running_;
    std::vector<forgotten> forgotten_;
};

void exported_device::submit(const std::shared_ptr<transfer> &wanted) {
    {
        const std::lock_guard send_in_order(sending_);
        std::unique_lock hold(lock_);
        if (!is_gone_) {
            const std::uint32_t number = next_number_++;
            // Entered before the message goes out, as the answer may come before write_all
            // returns. lock_ is let go first, so the reader can go on while the send blocks.
            running_.emplace(number, wanted);
            hold.unlock();
            if (!write_all(socket_, submit_message(*wanted, number, details_)))
                shutdown(socket_, SHUT_RDWR); // the reader ends what is running
            return;
        }
    }
    end(*wanted, ENODEV);
}

void exported_device::abort(const transfer &unwanted) {
    std::shared_ptr<transfer> aborted;
    forgotten record{};
    {
        const std::lock_guard hold(lock_);
        const auto found = std::ranges::find_if(
            running_, [&](const auto &each) { return each.second.get() == &unwanted; });
        if (found == running_.end()) return;
        aborted = found->second;
        record = {found->first, next_number_++, aborted->is_in() ? aborted->data.size() : 0};
        // Both steps are under one lock, so that the reader finds the number in one of the two
        // places and doesn't take a late answer for an unknown one.
        forgotten_.push_back(record);
        running_.erase(found);
    }
    end(*aborted, ECONNRESET);
    // Waits for a submit() that is still being written, so the unlink can't overtake the transfer
    // it names.
    const std::lock_guard send_in_order(sending_);
    if (!write_all(socket_, unlink_message(record.unlink, record.number, details_)))
        shutdown(socket_, SHUT_RDWR);
}

void exported_device::listen() {
    while (take_answer()) {
    }
    hang_up();
}

void exported_device::hang_up() {
    shutdown(socket_, SHUT_RDWR);
    std::map<std::uint32_t, std::shared_ptr<transfer>> left;
    {
        const std::lock_guard hold(lock_);
        // Set in the same hold that empties the map: a submit() after it gets ENODEV, and one
        // before it is in `left`.
        is_gone_ = true;
        left.swap(running_);
    }
    for (const auto &[number, each] : left) end(*each, ENODEV);
    ended_.post();
}

// False when the connection has ended, or the other side doesn't speak as agreed.
bool exported_device::take_answer() {
    std::array<std::uint8_t, header_size> header;
    if (!read_all(socket_, header)) return false;
    const auto head = read_answer(header);
    if (!head) return false;
    if (!head->is_unlink) return take_data(*head);
    const std::lock_guard hold(lock_);
    std::erase_if(forgotten_, [&](const forgotten &each) { return each.unlink == head->number; });
    return true;
}

// How much may come; nothing for a transfer that nobody asked for.
std::optional<std::size_t> exported_device::room_for(std::uint32_t number) {
    const std::lock_guard hold(lock_);
    constexpr std::size_t most_forgotten = 1000; // it doesn't answer any more
    if (forgotten_.size() > most_forgotten) return {};
    if (const auto found = running_.find(number); found != running_.end())
        return found->second->is_in() ? found->second->data.size() : 0;
    const auto found = std::ranges::find(forgotten_, number, &forgotten::number);
    if (found == forgotten_.end()) return {};
    return found->room;
}

// The transfer can be aborted until all of its data is there.
bool exported_device::take_data(const answer &head) {
    const auto room = room_for(head.number);
    if (!room) return false;
    // With a room of 0 nothing is read, as the answer to an outgoing transfer gives a length but
    // no data. For a room of 512, a length of 13 reads 13 bytes, and one of 600 ends the
    // connection.
    if (*room > 0) {
        if (head.length > *room) return false;
        arrived_.resize(head.length);
        if (!read_all(socket_, arrived_)) return false;
    }
    std::shared_ptr<transfer> answered;
    {
        const std::lock_guard hold(lock_);
        // Looked up again, because an abort may have come while the data was read. The bytes are
        // then dropped, and the stream still stands at the next header.
        const auto found = running_.extract(head.number);
        if (!found) return true;
        answered = found.mapped();
    }
    if (*room > 0) std::ranges::copy(arrived_, answered->data.begin());
    answered->moved = std::min<std::size_t>(head.length, answered->data.size());
    end(*answered, head.status);
    return true;
}

// A server that was switched off says nothing: ask whether it is there.
void watch_over(int socket) {
    constexpr int on = 1, idle_s = 5, interval_s = 2, tries = 3, patience_ms = 10'000;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    // A silent connection is probed after 5 s and then every 2 s; sent data may stay
    // unacknowledged for 10 s. When the connection is given up, recv fails and listen() hangs up.
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &idle_s, sizeof idle_s);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &interval_s, sizeof interval_s);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPCNT, &tries, sizeof tries);
    setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &patience_ms, sizeof patience_ms);
}

void set_patience(int socket, int seconds) {
    const timeval patience{.tv_sec = seconds, .tv_usec = 0};
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
}

} // namespace

// Takes over the socket: it is closed here on failure, and by the device otherwise. The time limit
// keeps a silent server from blocking the handshake.
std::unique_ptr<device> import_device(int socket, const std::string &bus_id) {
    constexpr int patience_s = 5;
    set_patience(socket, patience_s);
    std::array<std::uint8_t, import_answer_size> answer;
    std::array<std::uint8_t, import_details_size> details;
    if (!write_all(socket, import_request(bus_id)) || !read_all(socket, answer) ||
        !is_import_granted(answer) || !read_all(socket, details)) {
        close(socket);
        return nullptr;
    }
    // 0 takes the limit away. Left in place, a device with nothing to say for 5 s would look to
    // the reader like a broken connection.
    set_patience(socket, 0);
    watch_over(socket);
    return std::make_unique<exported_device>(socket, read_details(details));
}

} // namespace usbport
