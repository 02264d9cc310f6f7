// The devices on the unit's USB ports, and the drivers that work with them.
//
// Each port has a thread of its own, "USB_PORT1" to "USB_PORT4". It reads what has been plugged in,
// gives each interface to the driver that suits it best, and detaches the drivers when the device
// is gone. Probing, attaching and detaching may therefore wait for the device, and hold up nobody
// else. Transfers are for threads. Several may use a device at the same time, also after it was
// pulled out: their transfers then end at once with USB_NO_DEVICE.
//
// Descriptors and answers come from strangers. Their lengths are checked here, what they say is the
// driver's to check.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

// ---------------------------------------------------------------- results

enum usb_result : int {
    USB_DONE = 0,
    USB_IO_ERROR = 5,
    USB_NO_MEMORY = 7,
    USB_BUSY = 8,
    USB_NO_DEVICE = 9, // it was pulled out
    USB_INVALID = 10,
    USB_NOT_SUPPORTED = 11,
    USB_TIMED_OUT = 12,
    USB_ERROR = 14,
    USB_STALLED = 17, // the endpoint refuses; of a control transfer, this request
    USB_ABORTED = 19,
    USB_SHORT = 20,
};
const char *usb_result_text(int result); // "PIPE IS STALLED"

// ---------------------------------------------------------------- what a device says of itself

enum class usb_transfer_type : std::uint8_t { control, isochronous, bulk, interrupt };

struct usb_endpoint {
    std::uint8_t address = 0; // bit 7: from the device
    usb_transfer_type type = usb_transfer_type::control;
    std::uint16_t packet_size = 0;
    std::uint8_t interval = 0;
    bool is_in() const { return (address & 0x80) != 0; }
};

enum usb_class : std::uint8_t { USB_CLASS_HID = 3, USB_CLASS_OWN = 0xFF };

struct usb_interface {
    std::uint8_t number = 0;
    std::uint8_t device_class = 0;
    std::uint8_t subclass = 0;
    std::uint8_t protocol = 0;
    std::uint16_t report_descriptor_size = 0; // of HID devices
    std::vector<usb_endpoint> endpoints;
    // The first of this kind; null when there is none.
    const usb_endpoint *find(usb_transfer_type type, bool in) const;
};

// Texts are printable ASCII of at most 126 characters. In file names not even those are safe.
struct usb_identity {
    std::uint16_t vendor = 0;
    std::uint16_t product = 0;
    std::uint16_t version = 0;
    std::string maker;
    std::string name;
    std::string serial;
};

// Counted: it stays as long as anybody holds it, plugged in or not.
class usb_device;
using usb_device_ref = std::shared_ptr<usb_device>;

const usb_identity &usb_identity_of(const usb_device &device);
const std::vector<usb_interface> &usb_interfaces_of(const usb_device &device);
int usb_port_of(const usb_device &device); // from 1
bool usb_is_plugged_in(usb_device &device);

// ---------------------------------------------------------------- transfers

struct usb_moved {
    usb_result result = USB_DONE;
    std::size_t count = 0; // bytes, also of a transfer that failed half-way
    explicit operator bool() const { return result == USB_DONE; }
};

inline constexpr int usb_usual_patience_ms = 5000;

struct usb_request {
    std::uint8_t type = 0; // usb_request_type
    std::uint8_t request = 0;
    std::uint16_t value = 0;
    std::uint16_t index = 0; // mostly the interface's number
};
enum usb_request_type : std::uint8_t {
    USB_FROM_DEVICE = 0x80, // added to the others
    USB_CLASS_REQUEST = 0x20,
    USB_OWN_REQUEST = 0x40, // the maker's
    USB_TO_INTERFACE = 0x01,
    USB_TO_ENDPOINT = 0x02,
};

// Control transfers: with an answer of at most this length, or with data for the device. After a
// stall the next one works again.
usb_moved usb_ask(usb_device &device, const usb_request &request, std::span<std::uint8_t> answer,
                  int patience_ms = usb_usual_patience_ms);
usb_moved usb_tell(usb_device &device, const usb_request &request,
                   std::span<const std::uint8_t> data = {},
                   int patience_ms = usb_usual_patience_ms);

// One transfer of a bulk or interrupt endpoint. A stalled one refuses until it was cleared.
usb_moved usb_read(usb_device &device, const usb_endpoint &endpoint, std::span<std::uint8_t> data,
                   int patience_ms = usb_usual_patience_ms);
usb_moved usb_write(usb_device &device, const usb_endpoint &endpoint,
                    std::span<const std::uint8_t> data, int patience_ms = usb_usual_patience_ms);
usb_result usb_clear_stall(usb_device &device, const usb_endpoint &endpoint);

// Chooses the device's configuration again, which takes all its endpoints back to their beginning.
usb_result usb_configure(usb_device &device);

// Listens to an interrupt endpoint for as long as the object exists. `heard` gets each packet, on
// the device's own thread, where it must not wait for the device. After an error, a stall included,
// it listens again; after five in a row it gives up. The log tells of that under `log_name`.
class usb_listener {
  public:
    using hearing = std::function<void(std::span<const std::uint8_t> packet)>;
    usb_listener(const usb_device_ref &device, const usb_endpoint &endpoint, const char *log_name,
                 hearing heard);
    // When this returns `heard` has been called for the last time. Not from `heard` itself.
    ~usb_listener();
    usb_listener(const usb_listener &) = delete;
    usb_listener &operator=(const usb_listener &) = delete;

  private:
    struct state;
    std::shared_ptr<state> state_;
};

// ---------------------------------------------------------------- drivers

// How well a driver suits an interface; the highest gets it.
enum usb_match : int {
    USB_NO_MATCH = 0,
    USB_MATCH_CLASS = 4,
    USB_MATCH_SUBCLASS = 5,
    USB_MATCH_PROTOCOL = 6,
    USB_MATCH_VENDOR = 12, // the vendor's interfaces of this class
    // From here on the driver gets the whole device, with all its interfaces.
    USB_MATCH_PRODUCT = 13,
    USB_MATCH_STATE = 14, // a product in one of its states, such as its boot loader
};

// A driver at work with a device. The end of this object is the detaching: by then the device is
// marked as gone and no transfer is left, but users of what the driver installed may still be
// there. What they need belongs into a counted object of its own.
class usb_attachment {
  public:
    usb_attachment() = default;
    virtual ~usb_attachment() = default;
    usb_attachment(const usb_attachment &) = delete;
    usb_attachment &operator=(const usb_attachment &) = delete;
};

struct usb_driver {
    const char *name; // its devices are "mouse0", "mouse1" and so on
    int (*probe)(usb_device &device, const usb_interface &interface); // usb_match
    // Null when it can't work with the device after all, which it tells in the log. The interface
    // stays as long as the device; `name` is the device's.
    std::unique_ptr<usb_attachment> (*attach)(const usb_device_ref &device,
                                              const usb_interface &interface,
                                              const std::string &name);
};

// Starts a thread for each port where something may be plugged in. The drivers stay for good; of
// equals the first one gets the interface.
void usb_host_start(std::span<const usb_driver> drivers);
