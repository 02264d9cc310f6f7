#include "usb/module/hex.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <charconv>
#include <numeric>
#include <span>

namespace {

enum record_type : std::uint8_t {
    data = 0,
    end_of_file = 1,
    segment_address = 2,
    segment_start = 3,
    linear_address = 4,
    linear_start = 5,
};

// The bytes of ":LLAAAATT...CC": length, address, type, data and checksum. Empty for anything else.
std::vector<std::uint8_t> read_line(std::string_view line) {
    constexpr std::size_t frame = 5;
    if (!line.starts_with(':') || line.size() % 2 == 0) return {};
    std::vector<std::uint8_t> bytes;
    for (std::size_t at = 1; at < line.size(); at += 2) {
        std::uint8_t byte = 0;
        const char *const end = line.data() + at + 2;
        if (std::from_chars(line.data() + at, end, byte, 16).ptr != end) return {};
        bytes.push_back(byte);
    }
    if (bytes.size() < frame || bytes.size() != frame + bytes[0]) return {};
    if (std::accumulate(bytes.begin(), bytes.end(), 0U) % 256 != 0) return {};
    const bool is_extension = bytes[3] == segment_address || bytes[3] == linear_address;
    if (is_extension && bytes[0] != 2) return {};
    return bytes;
}

} // namespace

module_program hex_read(std::string_view text, std::string &fault) {
    module_program program(module_program_size, -1);
    std::uint64_t base = 0;
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        if (end == std::string_view::npos) break; // a line that was cut off
        std::string_view line = text.substr(0, end);
        text.remove_prefix(end + 1);
        if (line.ends_with('\r')) line.remove_suffix(1);
        const std::vector<std::uint8_t> record = read_line(line);
        if (record.empty()) {
            fault = "ATBOOT: Error parsing the line.\n";
            return {};
        }
        const std::span content(record.begin() + 4, record.end() - 1);
        const std::uint32_t offset = record[1] * 256U + record[2];
        const auto extension = [&]() -> std::uint64_t { return content[0] * 256U + content[1]; };
        switch (record[3]) {
        case end_of_file:
            if (std::ranges::any_of(program, [](int each) { return each >= 0; })) return program;
            fault = "ATBOOT: There is no program in the file.\n"; // to erase the old one for
            return {};
        case segment_address: base = extension() * 16; continue;
        case linear_address: base = extension() << 16; continue;
        case segment_start:
        case linear_start: continue;
        case data: break;
        default: fault = str_printf("ATBOOT: Unsupported type. %d\n", record[3]); return {};
        }
        const std::uint64_t first = base + offset;
        if (first + content.size() > module_program_size) {
            fault = str_printf(
                "ATBOOT: Bootloader and code overlap. @ (0x%04X)\n",
                static_cast<unsigned>(std::max<std::uint64_t>(first, module_program_size)));
            return {};
        }
        std::ranges::copy(content, program.begin() + static_cast<std::ptrdiff_t>(first));
    }
    fault = "ATBOOT: The file has no end: it was cut off.\n";
    return {};
}

std::vector<program_block> hex_blocks(const module_program &program) {
    constexpr std::uint32_t longest = 2048, page = 128;
    std::vector<program_block> blocks;
    for (std::uint32_t at = 0; at < program.size();) {
        if (program[at] < 0) {
            ++at;
            continue;
        }
        program_block block{.first = at, .bytes = {}};
        const auto limit = std::min<std::size_t>((at + longest) / page * page, program.size());
        for (; at < limit && program[at] >= 0; ++at)
            block.bytes.push_back(static_cast<std::uint8_t>(program[at]));
        blocks.push_back(std::move(block));
    }
    if (!blocks.empty()) std::ranges::rotate(blocks, blocks.begin() + 1);
    return blocks;
}
