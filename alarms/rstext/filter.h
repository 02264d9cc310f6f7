// Makes readable text of what a till sends to its printer, a character at a time.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace rstext {

inline constexpr int drop_character = -1;
inline constexpr int end_line = -2;

struct printer_command;

class text_filter {
  public:
    // The number as installers choose it:
    //   1          everything; a line feed ends the line
    //   4, 7       everything but line ends
    //   5, 8       nothing
    //   9          printable text
    //   20 to 27   the same, without the commands of matrix printers
    //   others     the same, without the commands of receipt printers
    explicit text_filter(std::uint32_t number = 0);

    // The character to pass on, drop_character or end_line. A line may end more often than it has
    // text.
    int take(std::uint8_t byte);

  private:
    int strip(std::uint8_t byte);
    bool introduces_command(std::uint8_t byte) const;
    int begin_command(std::uint8_t letter);
    int end_parameters();

    enum class kind { everything, text, nothing, printable, printer } kind_;
    std::span<const printer_command> commands_;

    enum class state { text, letter, parameters, count, data, data_to_zero } state_ = state::text;
    std::uint8_t introducer_ = 0;
    const printer_command *command_ = nullptr;
    std::array<std::uint8_t, 8> parameters_{};
    std::uint32_t taken_ = 0; // parameters
    std::uint32_t left_ = 0;  // bytes of data to skip
};

} // namespace rstext
