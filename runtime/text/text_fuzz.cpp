// Lists of numbers and UTF-8 come from users, stored files and other units.
#include "runtime/text/text.h"

#include <cstdlib>

namespace {

void require(bool condition) {
    if (!condition) std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    const std::string_view text(reinterpret_cast<const char *>(data), size);

    const std::uint64_t set = list_string_to_mask64(text);
    require(list_string_to_mask64(mask64_to_list_string(set)) == set);
    if (set != 0) require(list_string_max(text) >= 1);

    std::string valid;
    for (const char32_t each : utf8_to_codepoints(text)) utf8_append(valid, each);
    std::string again;
    for (const char32_t each : utf8_to_codepoints(valid)) utf8_append(again, each);
    require(again == valid);
    const std::string_view cut = utf8_cut(valid, size / 2);
    require(cut.size() <= size / 2 && valid.starts_with(cut));
    return 0;
}
