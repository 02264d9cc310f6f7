// A USB device for tests, which says and answers what they want, without a network. It is at work
// as long as a usb_stay is:
//
//     played_device mouse(mouse_descriptors);
//     mouse.on_request = [](const request &asked, data &answer) { return 0; };
//     std::optional<usb_stay> stay(std::in_place, mouse.plug_in(), 1, drivers);
//     mouse.report({0, 1, 2, 0});
//     stay.reset(); // pulled out
#pragma once

#include "platform/kernel/kernel.h"
#include "platform/usb/usb.h"
#include "usb/host/host.h"
#include "usb/host/plugged.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

class played_device {
  public:
    using data = std::vector<std::uint8_t>;
    struct request {
        std::uint8_t type = 0, number = 0;
        std::uint16_t value = 0, index = 0;
        data sent;
    };

    // What it says of itself. An interface is its class, subclass and protocol; its endpoints are
    // address, kind and packet size.
    struct endpoint {
        std::uint8_t address, kind;
        std::uint16_t size;
    };
    struct interface {
        std::uint8_t device_class, subclass, protocol;
        std::vector<endpoint> endpoints;
        data report_descriptor = {};
    };
    struct description {
        std::uint16_t vendor = 0x1209, product = 1;
        std::vector<interface> interfaces;
        std::vector<std::string> texts = {"Maker", "Thing", "1"};
    };

    explicit played_device(description own) : own_(std::move(own)) {}

    usb_line plug_in();
    // What comes from an endpoint next; it waits for whoever reads. `error` is an errno number.
    void report(data bytes, std::uint8_t address = 0x81, int error = 0);

    // Requests that aren't those of every device: 0 with the answer, or an errno number.
    std::function<int(const request &, data &answer)> on_request = [](const request &, data &) {
        return EPIPE;
    };
    // What arrives at endpoints to the device: 0 or an errno number.
    std::function<int(std::uint8_t address, const data &)> on_write =
        [](std::uint8_t, const data &) { return 0; };
    bool answers = true; // else every transfer waits until it is aborted

    std::vector<request> asked; // what on_request was given

  private:
    class line;
    struct sent_report {
        data bytes;
        int error;
    };

    int answer_request(const usbport::transfer &wanted, data &answer);
    int describe(std::uint16_t value, data &answer) const;
    data device_descriptor() const;
    data configuration() const;

    description own_;
    std::recursive_mutex lock_;
    std::map<std::uint8_t, std::deque<sent_report>> reports_;
    std::vector<std::shared_ptr<usbport::transfer>> waiting_;
    kernel::semaphore ended_;
};

class played_device::line : public usbport::device {
  public:
    explicit line(played_device &owner) : owner_(owner) {}
    ~line() override {
        decltype(owner_.waiting_) left;
        {
            const std::lock_guard hold(owner_.lock_);
            left.swap(owner_.waiting_);
        }
        for (const auto &each : left) end(*each, {}, ENODEV);
    }
    void submit(const std::shared_ptr<usbport::transfer> &wanted) override;
    void abort(const usbport::transfer &unwanted) override;
    void await_end() override { owner_.ended_.wait(); }
    std::uint8_t configuration() const override { return 0; }

    static void end(usbport::transfer &ended, const data &bytes, int error) {
        ended.moved = ended.is_in() ? std::min(bytes.size(), ended.data.size()) : ended.data.size();
        if (ended.is_in()) std::copy_n(bytes.begin(), ended.moved, ended.data.begin());
        ended.status = error;
        ended.done();
    }

  private:
    played_device &owner_;
};

inline usb_line played_device::plug_in() {
    return std::make_unique<line>(*this);
}

inline void played_device::line::submit(const std::shared_ptr<usbport::transfer> &wanted) {
    data bytes;
    int error = 0;
    {
        const std::lock_guard hold(owner_.lock_);
        auto &reports = owner_.reports_[wanted->endpoint];
        const bool is_control = wanted->endpoint == 0;
        if (!owner_.answers || (!is_control && wanted->is_in() && reports.empty())) {
            owner_.waiting_.push_back(wanted);
            return;
        }
        if (is_control) {
            error = owner_.answer_request(*wanted, bytes);
        } else if (wanted->is_in()) {
            bytes = std::move(reports.front().bytes);
            error = reports.front().error;
            reports.pop_front();
        } else {
            error = owner_.on_write(wanted->endpoint, wanted->data);
        }
    }
    end(*wanted, bytes, error);
}

inline void played_device::line::abort(const usbport::transfer &unwanted) {
    std::shared_ptr<usbport::transfer> aborted;
    {
        const std::lock_guard hold(owner_.lock_);
        const auto found =
            std::ranges::find(owner_.waiting_, &unwanted, &std::shared_ptr<usbport::transfer>::get);
        if (found == owner_.waiting_.end()) return;
        aborted = *found;
        owner_.waiting_.erase(found);
    }
    end(*aborted, {}, ECONNRESET);
}

inline void played_device::report(data bytes, std::uint8_t address, int error) {
    std::shared_ptr<usbport::transfer> reader;
    {
        const std::lock_guard hold(lock_);
        const auto found =
            std::ranges::find(waiting_, address, [](const auto &each) { return each->endpoint; });
        if (found == waiting_.end()) {
            reports_[address].push_back({std::move(bytes), error});
            return;
        }
        reader = *found;
        waiting_.erase(found);
    }
    line::end(*reader, bytes, error);
}

// ---------------------------------------------------------------- what every device answers

inline int played_device::answer_request(const usbport::transfer &wanted, data &answer) {
    constexpr std::uint8_t clear_feature = 1, get_descriptor = 6, set_configuration = 9;
    const auto &setup = wanted.setup;
    const auto word = [&](std::size_t at) {
        return static_cast<std::uint16_t>(setup[at] | setup[at + 1] << 8);
    };
    if ((setup[0] & 0x60) == 0) {
        if (setup[1] == get_descriptor) return describe(word(2), answer);
        if (setup[1] == set_configuration || setup[1] == clear_feature) return 0;
    }
    asked.push_back({setup[0], setup[1], word(2), word(4), wanted.is_in() ? data() : wanted.data});
    return on_request(asked.back(), answer);
}

inline int played_device::describe(std::uint16_t value, data &answer) const {
    const std::size_t index = value & 0xFF;
    switch (value >> 8) {
    case 1: answer = device_descriptor(); return 0;
    case 2: answer = configuration(); return 0;
    case 3:
        if (index > own_.texts.size()) return EPIPE;
        answer = {0, 3};
        if (index == 0) answer.insert(answer.end(), {0x09, 0x04});
        if (index > 0)
            for (const char each : own_.texts[index - 1])
                answer.insert(answer.end(), {static_cast<std::uint8_t>(each), 0});
        answer[0] = static_cast<std::uint8_t>(answer.size());
        return 0;
    case 0x22:
        for (const interface &each : own_.interfaces)
            if (!each.report_descriptor.empty()) answer = each.report_descriptor;
        return answer.empty() ? EPIPE : 0;
    default: return EPIPE;
    }
}

inline played_device::data played_device::device_descriptor() const {
    const auto low = [](int word) { return static_cast<std::uint8_t>(word); };
    const auto high = [](int word) { return static_cast<std::uint8_t>(word >> 8); };
    return {18,
            1,
            0,
            2,
            0,
            0,
            0,
            64,
            low(own_.vendor),
            high(own_.vendor),
            low(own_.product),
            high(own_.product),
            0,
            1,
            1,
            2,
            3,
            1};
}

inline played_device::data played_device::configuration() const {
    data all = {9, 2, 0, 0, static_cast<std::uint8_t>(own_.interfaces.size()), 1, 0, 0x80, 50};
    std::uint8_t number = 0;
    const auto low = [](std::size_t word) { return static_cast<std::uint8_t>(word); };
    const auto high = [](std::size_t word) { return static_cast<std::uint8_t>(word >> 8); };
    for (const interface &each : own_.interfaces) {
        all.insert(all.end(), {9, 4, number++, 0, low(each.endpoints.size()), each.device_class,
                               each.subclass, each.protocol, 0});
        const std::size_t length = each.report_descriptor.size();
        if (length > 0)
            all.insert(all.end(), {9, 0x21, 0x11, 1, 0, 1, 0x22, low(length), high(length)});
        for (const endpoint &one : each.endpoints)
            all.insert(all.end(), {7, 5, one.address, one.kind, low(one.size), high(one.size), 10});
    }
    all[2] = low(all.size());
    all[3] = high(all.size());
    return all;
}
