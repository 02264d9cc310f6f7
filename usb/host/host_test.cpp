#include "usb/host/host.h"

#include "usb/testing/played_device.h"

#include <atomic>
#include <optional>

#include <gtest/gtest.h>

namespace {

using testing::Test;

struct attached_device : usb_attachment {
    explicit attached_device(std::string own_name) : name(std::move(own_name)) {
        now.push_back(name);
    }
    ~attached_device() override { std::erase(now, name); }
    std::string name;
    static inline std::vector<std::string> now;
};

template <int match, std::uint8_t device_class>
int probe(usb_device &, const usb_interface &interface) {
    return interface.device_class == device_class ? match : USB_NO_MATCH;
}

std::unique_ptr<usb_attachment> attach(const usb_device_ref &, const usb_interface &,
                                       const std::string &name) {
    return std::make_unique<attached_device>(name);
}

constexpr std::array drivers = {
    usb_driver{"any", probe<USB_MATCH_CLASS, 3>, attach},
    usb_driver{"mouse", probe<USB_MATCH_PROTOCOL, 3>, attach},
    usb_driver{"own", probe<USB_MATCH_CLASS, 0xFF>, attach},
    usb_driver{"module", probe<USB_MATCH_PRODUCT, 0xFE>, attach},
};

played_device::description with_interfaces(const std::vector<std::uint8_t> &classes) {
    played_device::description own;
    for (const std::uint8_t each : classes)
        own.interfaces.push_back({each, 0, 0, {{0x81, 3, 8}, {0x02, 2, 64}}});
    return own;
}

TEST(UsbHost, EachInterfaceGoesToTheDriverThatSuitsItBest) {
    played_device two(with_interfaces({3, 0xFF})), one(with_interfaces({3}));
    played_device whole(with_interfaces({3, 0xFE, 0xFF}));
    std::optional<usb_stay> first(std::in_place, two.plug_in(), 1, drivers);
    const usb_stay second(one.plug_in(), 2, drivers);
    using names = std::vector<std::string>;
    EXPECT_EQ(attached_device::now, (names{"mouse0", "own0", "mouse1"}));
    EXPECT_EQ(usb_identity_of(*second.device()).name, "Thing");
    first.reset();
    const usb_stay third(whole.plug_in(), 1, drivers); // its driver gets all interfaces
    EXPECT_EQ(attached_device::now, (names{"mouse1", "module0"}));
}

TEST(UsbHost, ADeviceLeavesNumbersForThoseAtOtherPorts) {
    played_device greedy(with_interfaces(std::vector<std::uint8_t>(32, 3))),
        honest(with_interfaces({3}));
    std::vector<std::unique_ptr<usb_stay>> stays;
    for (int port = 1; port < 4; ++port)
        stays.push_back(std::make_unique<usb_stay>(greedy.plug_in(), port, drivers));
    const usb_stay last(honest.plug_in(), 4, drivers);
    EXPECT_EQ(attached_device::now.back(), "mouse24");
}

TEST(UsbHost, BrokenDescriptorsAreRefused) {
    using data = std::vector<std::uint8_t>;
    const data start = {9, 2, 0, 0, 1, 1, 0, 0x80, 50, 9, 4, 0, 0, 1, 3, 0, 0, 0};
    const auto read = [&](data more) {
        more.insert(more.begin(), start.begin(), start.end());
        return usb_read_interfaces(more);
    };
    EXPECT_EQ(read({7, 5, 0x81, 3, 8, 0, 10})->at(0).endpoints.at(0).packet_size, 8);
    EXPECT_EQ(read({9, 4, 0, 1, 1, 3, 0, 0, 0, 7, 5, 0x82, 3, 8, 0, 10})->at(0).endpoints.size(),
              0U);
    EXPECT_FALSE(read({0, 5, 0x81, 3, 8, 0, 10}));
    EXPECT_FALSE(read({8, 5, 0x81, 3, 8, 0, 10}));
    EXPECT_FALSE(read({3, 5, 0x81}));
}

TEST(UsbHost, TransfersEndInTimeAndWithTheDevice) {
    played_device played(with_interfaces({3}));
    std::optional<usb_stay> stay(std::in_place, played.plug_in(), 1, drivers);
    const usb_device_ref device = stay->device();
    const usb_interface &interface = usb_interfaces_of(*device)[0];
    std::array<std::uint8_t, 4> answer{};
    played.report({1, 2});
    EXPECT_EQ(usb_read(*device, interface.endpoints[0], answer).count, 2U);
    EXPECT_EQ(usb_ask(*device, {USB_CLASS_REQUEST, 1, 0, 0}, answer).result, USB_STALLED);

    struct waiting {
        usb_device_ref device;
        usb_result result = USB_DONE;
    } late{device};
    const auto read = [](void *argument) {
        auto &own = *static_cast<waiting *>(argument);
        std::array<std::uint8_t, 4> nothing{};
        const auto &endpoint = usb_interfaces_of(*own.device)[0].endpoints[0];
        own.result = usb_read(*own.device, endpoint, nothing).result;
    };
    kernel::thread *reader = kernel::thread_create("reader", read, &late, 0, 20);
    kernel::advance(usb_usual_patience_ms + 10);
    kernel::thread_join(reader);
    EXPECT_EQ(late.result, USB_TIMED_OUT);

    reader = kernel::thread_create("reader", read, &late, 0, 20);
    kernel::settle();
    stay.reset();
    kernel::thread_join(reader);
    EXPECT_EQ(late.result, USB_NO_DEVICE);
    EXPECT_EQ(usb_write(*device, interface.endpoints[1], answer).result, USB_NO_DEVICE);
    EXPECT_FALSE(usb_is_plugged_in(*device));
}

TEST(UsbHost, AListenerHearsOnAfterErrorsUntilThereAreFiveInARow) {
    played_device played(with_interfaces({3}));
    std::optional<usb_stay> stay(std::in_place, played.plug_in(), 1, drivers);
    const usb_device_ref device = stay->device();
    int heard = 0;
    const auto listen = [&] {
        return std::make_unique<usb_listener>(
            device, usb_interfaces_of(*device)[0].endpoints[0], "TEST",
            [&](std::span<const std::uint8_t> packet) { heard += packet[0]; });
    };
    auto listener = listen();
    for (const int error : {0, EPIPE, EPROTO, EPIPE, EPIPE, 0}) played.report({1}, 0x81, error);
    EXPECT_EQ(heard, 3); // one that broke off had arrived in part
    for (int i = 0; i < 5; ++i) played.report({}, 0x81, EPIPE);
    played.report({1});
    EXPECT_EQ(heard, 3);
    listener = listen();
    EXPECT_EQ(heard, 4);
    listener.reset();
    listener = listen();
    stay.reset();
    listener.reset(); // doesn't wait for a device that is gone
}

} // namespace
