// For tests: the board's card slots on a bus of their own, and a place between the card manager and
// the cards where a test may change what they say.
#pragma once

#include "board/sdhost/sdhost.h"
#include "platform/kernel/kernel.h"
#include "platform/sdcard/sdcard.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "tests/support/home.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

class card_host {
  public:
    explicit card_host(std::uint32_t flags = 0) {
        timer_init();
        log_init("/tool/nil");
        log_enable_output(1);
        reader_ = logger_attach(LOG_ERROR | LOG_DEBUG);
        log(); // a reader begins with the recent lines
        mmc_host host = controller_;
        host.submit = submit;
        host.context = this;
        host.flags = flags;
        if (mmc_devbus_install(host, &bus_) != 0) std::abort();
    }
    // The bus stays installed, with nothing in its slots.
    ~card_host() {
        for (int slot = 0; slot < slots_; ++slot) pull(slot);
        logger_detach(reader_);
    }
    card_host(const card_host &) = delete;
    card_host &operator=(const card_host &) = delete;

    using line = std::function<void(mmc_command &)>;
    // Gets each command, and the line that leads to the cards.
    std::function<void(mmc_command &, const line &)> between =
        [](mmc_command &command, const line &cards) { cards(command); };

    // A new, blank card; the manager is through with it when this returns.
    void insert(int slot, std::uint64_t size = 64 << 20) {
        std::ofstream(image(slot)).close();
        std::filesystem::resize_file(image(slot), size);
        while (!sdcard::detect(slot)) {
        }
        mmc_devbus_card_event(bus_, MMC_CARD_INSERTED, slot);
        kernel::advance(15'000);
    }
    void pull(int slot) {
        std::filesystem::remove(image(slot));
        sdcard::detect(slot);
        mmc_devbus_card_event(bus_, MMC_CARD_REMOVED, slot);
        kernel::settle();
    }

    std::string image(int slot) const {
        return home_.path() + "/sd" + std::to_string(slot) + ".img";
    }
    std::string device(int slot) const {
        std::array<char, 8> name{};
        std::snprintf(name.data(), name.size(), "DM%x", (number_ & 7) << 4 | slot);
        return name.data();
    }

    // What was logged since the last call.
    std::string log() {
        kernel::advance(10);
        std::string text;
        std::array<char, 1024> part{};
        for (int length = 0; (length = logger_try_read(reader_, part.data(), part.size())) > 0;)
            text.append(part.data(), static_cast<std::size_t>(length));
        return text;
    }

  private:
    static int submit(void *context, mmc_chain chain) {
        auto &host = *static_cast<card_host *>(context);
        for (mmc_command &each : chain)
            host.between(each, [&](mmc_command &command) {
                host.controller_.submit(host.controller_.context, {&command, 1});
            });
        return 0;
    }

    static inline int installed = 0;
    int number_ = installed++;
    test_home home_{"[drives]\nsd0 = 1M\nsd1 = 1M\n"};
    int slots_ = sdcard::attach();
    mmc_host controller_ = sd_host_operations(slots_);
    mmc_bus *bus_ = nullptr;
    log_reader *reader_ = nullptr;
};
