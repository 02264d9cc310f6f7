// USB/IP's messages, as "usbip_protocol.rst" of Linux's documentation lays them out.
#pragma once

#include "platform/usb/usb.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace usbport {

inline constexpr int usual_port = 3240;

inline constexpr std::size_t import_answer_size = 8; // more follows when it was granted
inline constexpr std::size_t import_details_size = 312;
inline constexpr std::size_t header_size = 48;

std::vector<std::uint8_t> import_request(const std::string &bus_id);
bool is_import_granted(std::span<const std::uint8_t, import_answer_size> answer);

struct import_details {
    std::uint32_t device_id = 0;
    std::uint32_t speed = 0;
    std::uint8_t configuration = 0;
};
import_details read_details(std::span<const std::uint8_t, import_details_size> details);

// With the data that it sends behind it.
std::vector<std::uint8_t> submit_message(const transfer &wanted, std::uint32_t number,
                                         const import_details &device);
std::vector<std::uint8_t> unlink_message(std::uint32_t number, std::uint32_t unwanted,
                                         const import_details &device);

struct answer {
    bool is_unlink = false;
    std::uint32_t number = 0;
    int status = 0; // 0 or an errno number
    std::uint32_t length = 0;
};
// Nothing when it is none.
std::optional<answer> read_answer(std::span<const std::uint8_t, header_size> header);

} // namespace usbport
