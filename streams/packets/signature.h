// Signed video: a line in the text of each picture proves that it came from a unit with the right
// key, and wasn't changed on its way. For every context.
#pragma once

#include "pictures/picture/picture.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// The line for a picture whose text is `comment`; empty for one without a number.
std::string stream_signature(std::span<const std::uint8_t> key, const pic_struct &picture,
                             std::string_view comment, std::span<const std::uint8_t> data);

enum class stream_trust { is_signed, is_unsigned, is_untrusted };
stream_trust stream_check_signature(std::span<const std::uint8_t> key, const pic_struct &picture,
                                    std::string_view comment, std::span<const std::uint8_t> data);
