// The module's boot loader: USB's own way of bringing firmware to a device, with the commands of
// its microcontroller's maker.
#include "fs/tree/tree.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/sync/sync.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "usb/host/ids.h"
#include "usb/module/hex.h"
#include "usb/module/module.h"
#include "usb/node/node.h"

#include <algorithm>
#include <array>
#include <optional>

namespace {

constexpr const char *program_file = "/mdd0/usbJ1708.hex";

enum dfu_request : std::uint8_t {
    dfu_download = 1,
    dfu_get_status = 3,
    dfu_clear = 4,
    dfu_abort = 6
};

constexpr std::array statuses = {"OK",         "errTARGET",       "errFILE",     "errWRITE",
                                 "errERASE",   "errCHECK_ERASED", "errPROG",     "errVERIFY",
                                 "errADDRESS", "errNOTDONE",      "errFIRMWARE", "errVENDOR",
                                 "errUSBR",    "errPOR",          "errUNKNOWN",  "errSTALLEDPKT"};
constexpr std::array states = {"appIDLE",          "appDETACH",   "dfuIDLE",
                               "dfuDNLOAD-SYNC",   "dfuDNBUSY",   "dfuDNLOAD-IDLE",
                               "dfuMANIFEST-SYNC", "dfuMANIFEST", "dfuMANIFEST-WAIT-RESET",
                               "dfuUPLOAD-IDLE",   "dfuERROR"};
constexpr std::uint8_t state_busy = 4;
constexpr int longest_ms = 30'000; // that a command may take, such as erasing everything

struct dfu_status {
    std::uint8_t status = 0;
    std::uint32_t poll_ms = 0;
    std::uint8_t state = 0;
    std::uint8_t text = 0;
    const char *status_name() const {
        return status < statuses.size() ? statuses[status] : "unknown status";
    }
    const char *state_name() const {
        return state < states.size() ? states[state] : "unknown state";
    }
};

// To the operator who waits for it, and into the log.
void tell(const std::string &text) {
    log_printf(LOG_DEBUG, "%s", text.c_str());
    tn_printf("%s\r\n", std::string(str_trim_right(text)).c_str());
}

class boot_loader : public usb_node {
  public:
    boot_loader(usb_device_ref device, const usb_interface &interface)
        : device_(std::move(device)), interface_(interface) {}

    int open() override { return usb_is_plugged_in(*device_) ? 0 : -OS_ENODEV; }
    // A command, such as "FLASH".
    std::int64_t write(const void *buffer, std::size_t count, int) override {
        const std::string_view command(static_cast<const char *>(buffer), count);
        const os_mutex_guard hold(lock_);
        return run(str_trim_right_set(command, std::string_view("\0\r\n ", 4)))
                   ? static_cast<std::int64_t>(count)
                   : -OS_EIO;
    }
    fs_device_identity identify(const dte &node) const override {
        return usb_identify(node, *device_);
    }

  private:
    usb_request request(dfu_request number) const {
        return {.type = USB_CLASS_REQUEST | USB_TO_INTERFACE,
                .request = number,
                .index = interface_.number};
    }
    // A piece of firmware, or a command that looks like one.
    usb_moved download(std::span<const std::uint8_t> piece, int patience_ms = longest_ms) {
        usb_request brings = request(dfu_download);
        brings.value = next_piece_++;
        return usb_tell(*device_, brings, piece, patience_ms);
    }
    usb_result send(std::span<const std::uint8_t> command, const char *on_failure) {
        const usb_result sent = download(command).result;
        if (sent != USB_DONE) tell(str_printf(on_failure, usb_result_text(sent)));
        return sent;
    }

    std::optional<dfu_status> get_status(int patience_ms = usb_usual_patience_ms) {
        std::array<std::uint8_t, 6> answer{};
        usb_request asks = request(dfu_get_status);
        asks.type |= USB_FROM_DEVICE;
        const usb_moved got = usb_ask(*device_, asks, answer, patience_ms);
        if (!got || got.count != answer.size()) return {};
        return dfu_status{.status = answer[0],
                          .poll_ms = bytes::load_le32(answer.data()) >> 8,
                          .state = answer[4],
                          .text = answer[5]};
    }
    // What came of the last command. A busy device wants to be left alone for as long as it says:
    // asked too early it gives up.
    std::optional<dfu_status> await_status() {
        const std::int64_t until = kernel::now_ms() + longest_ms;
        for (;;) {
            const auto found = get_status(longest_ms);
            if (!found || found->state != state_busy) return found;
            const std::int64_t next = kernel::now_ms() + std::max<std::int64_t>(found->poll_ms, 10);
            if (next > until) break;
            for (std::int64_t left = 0;
                 (left = next - kernel::now_ms()) > 0 && usb_is_plugged_in(*device_);)
                kernel::thread_sleep(std::min<std::int64_t>(left, 500));
        }
        tell("ATBOOT: the device is busy for too long\n");
        return {};
    }
    static bool print(const std::optional<dfu_status> &found) {
        if (!found) {
            tell("ATBOOT: the device doesn't tell its status\n");
            return false;
        }
        tell("==============================\n");
        tell(str_printf("status.bStatus: %s (0x%02x)\n", found->status_name(), found->status));
        tell(str_printf("status->bwPollTimeout: 0x%04x\n", found->poll_ms));
        tell(str_printf("status->bState: %s (0x%02x)\n", found->state_name(), found->state));
        tell(str_printf("status->iString: 0x%02x\n", found->text));
        tell("------------------------------\n");
        return found->status == 0;
    }
    bool carry_out(std::span<const std::uint8_t> command, const char *on_failure) {
        return send(command, on_failure) == USB_DONE && print(await_status());
    }

    bool run(std::string_view command) {
        log_printf(LOG_DEBUG, "ATBOOT: jatboot_prog_cmd, cmd=%.*s\n",
                   static_cast<int>(command.size()), command.data());
        if (command == "STATUS") return print(get_status());
        if (command == "CLEAR")
            return clear(dfu_clear, "ATBOOT: unable to clear DEVICE STATUS => %s\n");
        if (command == "ABORT")
            return clear(dfu_abort, "ATBOOT: unable to set DEVICE ABORT => %s\n");
        if (command == "ERASE") return carry_out(erase, "ATBOOT: unable to RESET DEVICE => %s\n");
        if (command == "BLANK") {
            constexpr std::array<std::uint8_t, 6> check = {
                3, 1, 0, 0, (module_program_size - 1) >> 8, (module_program_size - 1) & 0xFF};
            return carry_out(check, "ATBOOT: unable to BLANK CHECK DEVICE => %s\n");
        }
        if (command == "START") return start();
        if (command == "FLASH") return flash();
        tell(str_printf("ATBOOT: Command error %s\n", std::string(command).c_str()));
        return false;
    }

    bool clear(dfu_request number, const char *on_failure) {
        const usb_moved sent = usb_tell(*device_, request(number));
        if (!sent) tell(str_printf(on_failure, usb_result_text(sent.result)));
        return bool(sent);
    }
    bool start() {
        constexpr std::array<std::uint8_t, 5> command = {4, 3, 1, 0, 0};
        tell("ATBOOT: Restart Application\n");
        if (send(command, "ATBOOT: unable to START APP => %s\n") != USB_DONE) return false;
        // An empty piece ends what is brought, and the device leaves; without a program it stays.
        static_cast<void>(download({}, usb_usual_patience_ms));
        return true;
    }

    bool flash() {
        const std::optional<std::string> text = fs_read_file(program_file);
        if (!text) {
            tell(str_printf("ATBOOT: Error opening file %s.\n", program_file));
            return false;
        }
        std::string fault;
        const module_program program = hex_read(*text, fault);
        if (program.empty()) {
            tell(fault);
            tell("ATBOOT: Something went wrong with creating the memory image.\n");
            return false;
        }
        tell("ATBOOT: Hexfile loaded.\n");
        const usb_result result = erase_and_program(hex_blocks(program));
        if (result == USB_DONE) {
            tell("ATBOOT: Device flashed.\n");
            return true;
        }
        tell(str_printf("ATBOOT: Error while flashing. => %s\n", usb_result_text(result)));
        clear(dfu_clear, "ATBOOT: unable to clear DEVICE STATUS => %s\n");
        print(get_status());
        return false;
    }
    usb_result erase_and_program(const std::vector<program_block> &blocks) {
        constexpr std::array<std::uint8_t, 4> first_page = {6, 3, 0, 0};
        tell("ATBOOT: Erasing device first.\n");
        usb_result result = send(erase, "ATBOOT: unable to Erase davice => %s\n");
        if (result != USB_DONE) return result;
        const auto erased = await_status();
        if (!erased || erased->status != 0) return USB_ERROR;
        result = send(first_page, "ATBOOT: Error selecting page => %s\n");
        std::size_t written = 0, all = 0;
        for (const program_block &each : blocks) all += each.bytes.size();
        for (const program_block &each : blocks) {
            if (result == USB_DONE) result = program_one(each);
            if (result != USB_DONE) return result;
            written += each.bytes.size();
            tell(str_printf("ATBOOT: write %zu/%zu bytes\n", written, all));
        }
        return USB_DONE;
    }
    // The command, its first and last address, zeros up to where the data lies in the device's own
    // buffer of 32 bytes, the data, and the sixteen bytes that end every piece of firmware.
    usb_result program_one(const program_block &block) {
        constexpr std::uint32_t header = 32;
        const std::uint32_t last = block.first + static_cast<std::uint32_t>(block.bytes.size()) - 1;
        std::vector<std::uint8_t> piece(header + block.first % header);
        piece[0] = 1;
        bytes::store_be16(&piece[2], static_cast<std::uint16_t>(block.first));
        bytes::store_be16(&piece[4], static_cast<std::uint16_t>(last));
        piece.insert(piece.end(), block.bytes.begin(), block.bytes.end());
        constexpr std::uint8_t any = 0xFF; // product, vendor
        piece.insert(piece.end(), {any, any, any, any, any, any, 0x10, 0x01, 'U', 'F', 'D', 16});
        std::array<std::uint8_t, 4> sum;
        bytes::store_le32(sum.data(), ~crc32_buf(piece.data(), piece.size()));
        piece.insert(piece.end(), sum.begin(), sum.end());

        const usb_moved sent = download(piece);
        const auto status = await_status();
        if (!sent && status && status->status == 3) {
            tell("ATBOOT: atmel_flash_block Device is write protected.\n");
        } else if (!sent) {
            tell(str_printf("ATBOOT: atmel_flash_block dfu_download failed. %d\n", sent.result));
        } else if (!status) {
            tell("ATBOOT: atmel_flash_block dfu_get_status failed.\n");
        } else if (status->status != 0) {
            tell(str_printf("ATBOOT: atmel_flash_block status(%s) was not OK.\n",
                            status->status_name()));
        } else {
            return USB_DONE;
        }
        return sent ? USB_ERROR : sent.result;
    }

    static constexpr std::array<std::uint8_t, 3> erase = {4, 0, 0xFF};

    const usb_device_ref device_;
    const usb_interface &interface_; // the device's
    os_mutex lock_{"UJATBOOT"};      // one command at a time
    std::uint16_t next_piece_ = 0;
};

int probe(usb_device &device, const usb_interface &interface) {
    constexpr std::uint8_t application = 0xFE, firmware = 1;
    const bool is_loader = usb_identity_of(device).vendor == usb_ids::boot_loader_vendor &&
                           interface.device_class == application && interface.subclass == firmware;
    return is_loader ? USB_MATCH_STATE : USB_NO_MATCH;
}

std::unique_ptr<usb_attachment> attach(const usb_device_ref &device, const usb_interface &interface,
                                       const std::string &name) {
    constexpr std::uint32_t type = 0x31040820;
    log_printf(LOG_DEBUG, "ATBOOT PROBE: QV USB J1708 module detected in bootloader\n");
    return usb_node_install(name, type, std::make_shared<boot_loader>(device, interface));
}

} // namespace

const usb_driver boot_loader_driver{.name = "UATB", .probe = probe, .attach = attach};
