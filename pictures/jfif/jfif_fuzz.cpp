#include "pictures/jfif/jfif.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    const std::span file(data, size);
    pic_struct picture;
    jfif_details details;
    parse_jfif_header_ext(file, &picture, &details, true);
    static std::vector<std::uint8_t> output(1 << 20);
    jfif_add_text_header(file, {.site_id = "Depot", .camera = 1, .title = "Gate"}, output);
    jfif_find_eoi(file);
    std::vector<std::uint8_t> stored;
    jfif_load(file, &stored);
    return 0;
}
