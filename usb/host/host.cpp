/*
 * Keeps a thread for each wired port that looks for a device, serves it until it is pulled out and
 * looks again. port_task() sleeps for as long as port::serve() tells it; a usb_stay holds the
 * device and is given the drivers meanwhile. What happens goes to the USB monitor as events. The
 * threads share the driver list, set before the first of them starts, and the flags of
 * first_looks(), by which higher ports wait for lower ones.
 */
#include "usb/host/host.h"

#include "drives/usbmon/buses.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "usb/host/plugged.h"

#include <algorithm>
#include <array>
#include <utility>

// ---------------------------------------------------------------- results

const char *usb_result_text(int result) {
    // The result is the index, so the order is fixed: 17 is USB_STALLED and 20 is USB_SHORT.
    static constexpr std::array texts = {
        "NORMAL COMPLETION",     "OPERATION NOT STARTED",
        "OPERATION IN PROGRESS", "OPERATION NOT PERMITTED",
        "NO SUCH ENTRY",         "INPUT/OUTPUT ERROR",
        "DEVICE NOT CONFIGURED", "FAILED ALLOCATING MEMORY",
        "RESOURCE IS BUSY",      "NO SUCH DEVICE",
        "INVALID ARGUMENT",      "OPERATION NOT SUPPORTED",
        "OPERATION TIMED OUT",   "DEVICE IS SUSPENDED",
        "GENERAL-PURPOSE ERROR", "LOGICAL TEST FAILURE",
        "INCORRECT STATE",       "PIPE IS STALLED",
        "INVALID PARAMETER",     "OPERATION ABORTED",
        "SHORT TRANSFER",
    };
    // The test for negative numbers has to come before the cast, which would turn them into huge
    // indices.
    const bool is_known = result >= 0 && result < static_cast<int>(texts.size());
    return is_known ? texts[static_cast<std::size_t>(result)] : "INVALID RESULT_T VALUE";
}

// ---------------------------------------------------------------- devices

const usb_endpoint *usb_interface::find(usb_transfer_type type, bool in) const {
    const auto found = std::ranges::find_if(endpoints, [&](const usb_endpoint &each) {
        return each.type == type && each.is_in() == in;
    });
    // Points into `endpoints` and holds only as long as that vector stays unchanged.
    return found != endpoints.end() ? &*found : nullptr;
}

const usb_identity &usb_identity_of(const usb_device &device) {
    return device.identity;
}

const std::vector<usb_interface> &usb_interfaces_of(const usb_device &device) {
    return device.interfaces;
}

int usb_port_of(const usb_device &device) {
    return device.port;
}

bool usb_is_plugged_in(usb_device &device) {
    return device.is_plugged_in();
}

// ---------------------------------------------------------------- ports

namespace {

// A view, not a copy: the array behind it has to last as long as the port threads.
std::span<const usb_driver> all_drivers;

// The ports are those of a hub, as the monitor sees them.
constexpr int bus = 1;
// The hub's own address. A device gets hub + port, so the one on port 2 has address 3.
constexpr int hub = 1;

// A bit for each port that has looked once. The lower ports' devices get their numbers first, so
// that of two keypads each has the same name after every start.
kernel::flag_word &first_looks() {
    // Made at the first call, whichever port thread that comes from; the language lets the others
    // wait until it is ready.
    static kernel::flag_word done;
    return done;
}

// For port 3 with 1 and 2 wired this gives binary 110. Unwired ports are left out: they have no
// thread that would set their bit.
std::uint32_t lower_ports(int number) {
    std::uint32_t ports = 0;
    for (int each = 1; each < number; ++each)
        if (usbport::is_wired(each)) ports |= 1U << each;
    return ports;
}

// Belongs to a single thread, so its fields need no lock. They outlast the devices, which is how a
// fault is remembered from one look to the next.
class port {
  public:
    explicit port(int number) : number_(number) {}

    // Serves what is plugged in until it is pulled out. Gives the time until the next look.
    int serve() {
        constexpr int ms_between_looks = 2000, ms_after_fault = 30'000;
        usb_line line = usbport::connect(number_);
        const bool is_there = line != nullptr;
        const bool is_first_look = !std::exchange(has_looked_, true);
        if (is_there) {
            await_lower_ports();
        } else {
            if (is_first_look)
                log_printf(LOG_DEBUG, "USB: port %d, nobody exports its device yet\n", number_);
            // An empty port has had its turn too. Without this the higher ports would wait out
            // their whole patience for it.
            first_looks().set(1U << number_);
        }
        const bool works = is_there && serve(std::move(line));
        // An empty port counts as free of faults, so pulling out a faulty device ends the fault at
        // the next look.
        set_fault(is_there && !works);
        return has_fault_ ? ms_after_fault : ms_between_looks;
    }

  private:
    // A device that hardly answers keeps the others waiting once.
    void await_lower_ports() const {
        constexpr int patience_ms = 10'000;
        const std::uint32_t lower = lower_ports(number_);
        if (lower == 0) return;
        first_looks().wait(lower, kernel::flag_word::mode::all, false, patience_ms);
        // Sets the bits of the ports that were too slow as well, so that nobody waits for them
        // again.
        first_looks().set(lower);
    }
    // False when it doesn't tell what it is, although it is there.
    bool serve(usb_line line) {
        usb_stay stay(std::move(line), number_, all_drivers);
        // Set once the stay has been built and before the check, so a device that fails doesn't
        // hold up the higher ports either.
        first_looks().set(1U << number_);
        // Two cases look alike here. A device pulled out meanwhile is no fault and gives true; one
        // that is still there gives false and leads to the longer pause.
        if (!stay.works()) return !answers(*stay.device());
        // Ends an earlier fault before the device is announced. The call in the public serve()
        // comes only after the device has left.
        set_fault(false);
        const std::string &name = stay.device()->identity.name;
        tell(usb_event::device_attaching, hub + number_, name);
        tell(usb_event::device_ready, hub + number_, name);
        // Blocks for as long as the device is plugged in.
        stay.await_end();
        log_printf(LOG_DEBUG, "USB: port %d, the device is gone\n", number_);
        tell(usb_event::device_gone, hub + number_);
        return true;
    }
    // Anything but that it was pulled out in the middle of its descriptors.
    static bool answers(usb_device &device) {
        constexpr std::uint8_t get_status = 0;
        std::array<std::uint8_t, 2> status;
        // What the status says doesn't matter. A stall or a timeout also means that the device is
        // still there.
        return usb_ask(device, {0, get_status, 0, 0}, status).result != USB_NO_DEVICE;
    }
    void set_fault(bool is_fault) {
        // The monitor hears of changes only: a device that fails at every look is reported once.
        if (std::exchange(has_fault_, is_fault) == is_fault) return;
        tell(is_fault ? usb_event::reset_failed : usb_event::reset_done, hub);
    }
    void tell(usb_event event, int address, const std::string &name = {}) const {
        usb_mon_notice({.event = event,
                        .bus = bus,
                        .address = address,
                        .parent = hub,
                        .port = number_,
                        .name = name});
    }

    const int number_;
    bool has_fault_ = false;
    bool has_looked_ = false;
};

void port_task(std::intptr_t number, void *) {
    port own(static_cast<int>(number));
    // Never returns, so `own` lives as long as the thread.
    for (;;) kernel::thread_sleep(own.serve());
}

} // namespace

void usb_host_start(std::span<const usb_driver> drivers) {
    all_drivers = drivers;
    log_printf(LOG_DEBUG, "Starting usb stack...\n");
    usb_mon_notice({.event = usb_event::bus_attached, .bus = bus, .name = "USB ports"});
    // The ports together appear as one hub, the parent of all the devices told of later.
    usb_mon_notice(
        {.event = usb_event::device_attaching, .bus = bus, .address = hub, .name = "USB ports"});
    for (int number = 1; number <= usbport::port_count; ++number) {
        const std::string name = "USB_PORT" + std::to_string(number);
        constexpr std::size_t stack = 16 * 1024;
        constexpr int priority = 9;
        // An unwired port gets no thread and no error. If a thread can't be made, the loop goes on
        // with the other ports.
        if (usbport::is_wired(number) &&
            create_task(name.c_str(), port_task, number, nullptr, stack, priority) == nullptr)
            log_printf(LOG_ERROR, "USB: no thread for port %d, which stays off\n", number);
    }
}
