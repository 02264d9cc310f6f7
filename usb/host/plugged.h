// Inside usb/host, and for tests: a device from the moment when it is plugged in until it is gone.
#pragma once

#include "platform/kernel/kernel.h"
#include "platform/usb/usb.h"
#include "usb/host/host.h"

#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

using usb_line = std::unique_ptr<usbport::device>;

class usb_device {
  public:
    usb_device(usb_line line, int number) : port(number), line_(std::move(line)) {}

    // Reads its descriptors and chooses its configuration. False when it gives none, or broken
    // ones.
    bool learn();
    void await_end() { line_->await_end(); } // for the thread that unplugs it
    // Refuses transfers from now on, ends those that run, and waits until none is left.
    void unplug();

    usb_moved transfer(const std::shared_ptr<usbport::transfer> &wanted, int patience_ms);
    void submit(const std::shared_ptr<usbport::transfer> &wanted);
    void abort(const usbport::transfer &unwanted);
    bool is_plugged_in();

    const int port;
    usb_identity identity;
    std::vector<usb_interface> interfaces;
    std::uint8_t configuration = 0;

  private:
    // Whoever uses the line; `unplug` waits for them.
    class line_use {
      public:
        explicit line_use(usb_device &device);
        ~line_use();
        line_use(const line_use &) = delete;
        line_use &operator=(const line_use &) = delete;
        explicit operator bool() const { return is_there_; }

      private:
        usb_device &device_;
        bool is_there_;
    };
    std::string read_text(std::uint8_t index, std::uint16_t language);

    usb_line line_;
    std::mutex lock_; // guards what follows
    bool is_gone_ = false;
    int users_ = 0;
    kernel::semaphore last_left_;
};

// How the results of the ports are called here.
usb_result usb_result_of(int error);

// From a configuration's descriptors; nothing when their lengths can't be right.
std::optional<std::vector<usb_interface>> usb_read_interfaces(std::span<const std::uint8_t> all);

// A device with its drivers. It is attached here and detached when the object goes.
class usb_stay {
  public:
    usb_stay(usb_line line, int port, std::span<const usb_driver> drivers);
    ~usb_stay();
    usb_stay(const usb_stay &) = delete;
    usb_stay &operator=(const usb_stay &) = delete;
    void await_end() { device_->await_end(); }
    bool works() const { return works_; } // it told what it is
    const usb_device_ref &device() const { return device_; }

  private:
    struct attached {
        std::string driver;
        int unit;
        std::unique_ptr<usb_attachment> what;
    };
    void attach(const usb_interface &interface, const usb_driver &driver);

    usb_device_ref device_;
    bool works_ = false;
    std::vector<attached> attached_;
};
