// For readers of other machines' streams: the bytes of a source, in the order in which they come.
// Nothing here takes more memory than has come.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class stream_input {
  public:
    // Waits for at least one byte and says how many came; 0 once there won't be any.
    using source = std::function<std::size_t(std::span<std::uint8_t> room)>;
    explicit stream_input(source more) : more_(std::move(more)) {}

    // Waits. False at the end of the stream.
    bool has_more();

    // Waits and appends what has come. False at the end of the stream.
    bool append_some(std::vector<std::uint8_t> &into);
    // The last bytes that append_some appended, to be read again.
    void give_back(std::vector<std::uint8_t> &from, std::size_t count);

    // The rest answers false, or nothing, where the stream ends before.

    // Behind what `into` holds.
    bool append(std::vector<std::uint8_t> &into, std::size_t count);
    // Up to the mark, which is taken too. Also false when it doesn't come within `most` bytes.
    bool append_until(std::vector<std::uint8_t> &into, std::string_view mark, std::size_t most);
    // Without its end. Also nothing when it is longer.
    std::optional<std::string> line(std::size_t longest);

  private:
    std::span<const std::uint8_t> waiting() const {
        return std::span(buffer_).first(end_).subspan(begin_);
    }

    source more_;
    std::array<std::uint8_t, 16384> buffer_;
    std::size_t begin_ = 0;
    std::size_t end_ = 0;
};
