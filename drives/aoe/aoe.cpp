#include "drives/aoe/aoe.h"

#include "drives/aoe/initiator.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <mutex>
#include <utility>

#include <linux/if_ether.h>

namespace {

class ethernet_port : public aoe::port {
  public:
    using port::port;

    bool send(const aoe::frame &wanted, const lan::mac &to) override {
        const auto wire = this->wire();
        return wire != nullptr && wire->send(wanted, to);
    }

    std::size_t longest_frame() const override {
        constexpr int usual = 1500;
        int mtu = 0;
        return static_cast<std::size_t>(lan::get_mtu(name(), mtu) == 0 && mtu > 0 ? mtu : usual);
    }

    // Hears the port for ever.
    void serve() {
        constexpr int a_second = 1000;
        constexpr int until_next_question = 16; // seconds
        std::vector<std::uint8_t> frame(65536);
        std::int64_t next = kernel::now_ms();
        for (int seconds = 0;;) {
            const std::int64_t left = next - kernel::now_ms();
            if (left > 0) {
                hear(frame, static_cast<int>(left));
                continue;
            }
            next = kernel::now_ms() + a_second;
            aoe::look_after_disks(*this);
            if (seconds-- > 0) continue;
            seconds = ask() ? until_next_question - 1 : 0;
        }
    }

  private:
    std::shared_ptr<lan::packets> wire() {
        const std::lock_guard hold(lock_);
        return wire_;
    }

    void hear(std::span<std::uint8_t> frame, int patience_ms) {
        const auto wire = this->wire();
        if (wire == nullptr) {
            kernel::thread_sleep(patience_ms);
            return;
        }
        lan::mac sender{};
        if (const std::size_t length = wire->receive(frame, patience_ms, &sender); length > 0)
            aoe::take_frame(*this, frame.first(length), sender);
    }

    bool ask() { return aoe::ask_everybody(*this) || (open() && aoe::ask_everybody(*this)); }

    // An interface that was pulled out comes back as another one.
    bool open() {
        auto opened = std::make_shared<lan::packets>(name(), ETH_P_AOE);
        const bool is_open = static_cast<bool>(*opened);
        const std::lock_guard hold(lock_);
        wire_ = is_open ? std::move(opened) : nullptr;
        return is_open;
    }

    std::mutex lock_;
    std::shared_ptr<lan::packets> wire_;
};

void port_task(std::intptr_t, void *argument) {
    static_cast<ethernet_port *>(argument)->serve();
}

void create_settings() {
    static const sv_definition table[] = {
        {"aoe_rdwr_timeout", SV_SIGNED, &aoe::rdwr_timeout, 4, 1, nullptr,
         "Milliseconds after which a disk in the network is asked again"},
        {"aoe_max_retries", SV_SIGNED, &aoe::max_retries, 4, 1, nullptr,
         "How often it is asked before it counts as away"},
    };
    sv_register(SV_DISK, table);
}

} // namespace

int aoe_initialise(const char *port) {
    static std::once_flag has_settings;
    static std::once_flag has_recognition;
    std::call_once(has_settings, create_settings);
    if (!lan::is_own(port)) return -OS_ENODEV;
    log_printf(LOG_DEBUG, "AOE_DRV: aoe_initialise %s\n", port);
    std::call_once(has_recognition, aoe::start_recognition);
    static int count = 0;
    auto *const own = new ethernet_port(port, count); // for as long as the unit runs
    const std::string task = "AOE_TX" + std::to_string(count++);
    return create_task(task.c_str(), port_task, 0, own, 8192, 7) != nullptr ? 0 : -OS_ENOMEM;
}
