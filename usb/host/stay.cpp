// Drivers and their devices.
#include "usb/host/plugged.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <map>

namespace {

constexpr int unit_count = 32; // of a driver

// The numbers that a driver's devices have, bit by bit.
os_guarded<std::map<std::string, std::uint32_t>> &units() {
    static os_guarded<std::map<std::string, std::uint32_t>> taken("USB_UNITS");
    return taken;
}

// -1 when all 32 are taken.
int take_unit(const std::string &driver) {
    const auto taken = units().lock();
    std::uint32_t &mask = (*taken)[driver];
    const int unit = std::countr_one(mask);
    if (unit == unit_count) return -1;
    mask |= std::uint32_t{1} << unit;
    return unit;
}

void give_back(const std::string &driver, int unit) {
    (*units().lock())[driver] &= ~(std::uint32_t{1} << unit);
}

struct choice {
    const usb_driver *driver = nullptr;
    int match = USB_NO_MATCH;
};

choice choose(usb_device &device, const usb_interface &interface,
              std::span<const usb_driver> drivers) {
    choice best;
    for (const usb_driver &each : drivers)
        if (const int match = each.probe(device, interface); match > best.match)
            best = {&each, match};
    return best;
}

} // namespace

usb_stay::usb_stay(usb_line line, int port, std::span<const usb_driver> drivers)
    : device_(std::make_shared<usb_device>(std::move(line), port)) {
    works_ = device_->learn();
    if (!works_) return;
    const usb_identity &identity = device_->identity;
    log_printf(LOG_DEBUG, "USB: port %d, vendor %X, product %X, version %X <%s> <%s>\n", port,
               identity.vendor, identity.product, identity.version, identity.maker.c_str(),
               identity.name.c_str());
    const auto &interfaces = device_->interfaces;
    std::vector<choice> choices(interfaces.size());
    std::ranges::transform(interfaces, choices.begin(), [&](const usb_interface &each) {
        return choose(*device_, each, drivers);
    });
    const auto best = std::ranges::max_element(choices, {}, &choice::match);
    if (best != choices.end() && best->match >= USB_MATCH_PRODUCT) {
        attach(interfaces[static_cast<std::size_t>(best - choices.begin())], *best->driver);
        return;
    }
    for (std::size_t i = 0; i < choices.size(); ++i) {
        if (choices[i].driver != nullptr)
            attach(interfaces[i], *choices[i].driver);
        else
            log_printf(LOG_DEBUG, "USB: port %d, no driver for interface %d of class %d\n", port,
                       interfaces[i].number, interfaces[i].device_class);
    }
}

void usb_stay::attach(const usb_interface &interface, const usb_driver &driver) {
    // Every port has its share of the numbers, whatever a device at another one claims to be.
    constexpr std::size_t most = unit_count / usbport::port_count;
    if (attached_.size() == most) return;
    const int unit = take_unit(driver.name);
    if (unit < 0) {
        log_printf(LOG_ERROR, "USB: no free number for another %s\n", driver.name);
        return;
    }
    auto what = driver.attach(device_, interface, driver.name + std::to_string(unit));
    if (what == nullptr) return give_back(driver.name, unit);
    attached_.push_back({driver.name, unit, std::move(what)});
}

usb_stay::~usb_stay() {
    device_->unplug();
    for (attached &each : attached_) {
        each.what.reset();
        give_back(each.driver, each.unit);
    }
}
