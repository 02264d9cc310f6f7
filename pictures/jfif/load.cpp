// Pictures from JPEG files of any origin.
#include "fs/posix/descriptor.h"
#include "pictures/jfif/jfif.h"
#include "pictures/jfif/segments.h"
#include "runtime/logger/logger.h"

#include <csetjmp>
#include <cstdio>
#include <cstdlib>

#include <jpeglib.h>

namespace {

using bytes = std::vector<std::uint8_t>;
constexpr int usual_q_factor = 50;
constexpr std::uint64_t largest_file = 64 << 20;

struct errors {
    jpeg_error_mgr base; // first, so that its address leads here
    std::jmp_buf place;
};

[[noreturn]] void give_up(j_common_ptr info) {
    std::longjmp(reinterpret_cast<errors *>(info->err)->place, 1);
}

// A few bytes may claim a picture that fills all memory.
bool has_usual_size(const jpeg_decompress_struct &source) {
    constexpr std::uint64_t most_pixels = 1 << 24;
    return std::uint64_t{source.image_width} * source.image_height <= most_pixels;
}

// One of the two ways in which the unit's pictures share their colours among neighbours.
bool has_known_sampling(const jpeg_decompress_struct &source) {
    const jpeg_component_info *const parts = source.comp_info;
    return source.num_components == 3 && parts[0].h_samp_factor == 2 &&
           parts[0].v_samp_factor <= 2 && parts[1].h_samp_factor == 1 &&
           parts[1].v_samp_factor == 1 && parts[2].h_samp_factor == 1 &&
           parts[2].v_samp_factor == 1;
}

// A codec's data comes with the standard's Huffman tables and without restarts, so that a header
// can be made for it. A file may have tables of its own, restarts or progressive scans: the same
// coefficients are written anew. Plain data throughout, since the library's errors jump.
bool rewrite(std::span<const std::uint8_t> file, unsigned char **output, unsigned long *size) {
    errors handlers;
    jpeg_decompress_struct source;
    jpeg_compress_struct target;
    source.err = jpeg_std_error(&handlers.base);
    target.err = &handlers.base;
    handlers.base.error_exit = give_up;
    handlers.base.output_message = [](j_common_ptr) {};
    jpeg_create_decompress(&source);
    jpeg_create_compress(&target);
    const bool is_whole = setjmp(handlers.place) == 0;
    if (is_whole) {
        jpeg_mem_src(&source, file.data(), file.size());
        jpeg_read_header(&source, TRUE);
        if (!has_known_sampling(source) || !has_usual_size(source))
            give_up(reinterpret_cast<j_common_ptr>(&source));
        jvirt_barray_ptr *const coefficients = jpeg_read_coefficients(&source);
        jpeg_mem_dest(&target, output, size);
        jpeg_copy_critical_parameters(&source, &target);
        jpeg_write_coefficients(&target, coefficients);
        jpeg_finish_compress(&target);
    }
    jpeg_destroy_compress(&target);
    jpeg_destroy_decompress(&source);
    return is_whole;
}

bytes in_standard_form(std::span<const std::uint8_t> file) {
    unsigned char *output = nullptr;
    unsigned long size = 0;
    bytes written;
    if (rewrite(file, &output, &size)) written.assign(output, output + size);
    std::free(output);
    return written;
}

} // namespace

int jfif_load(std::span<const std::uint8_t> file, bytes *stored) {
    const auto start = jfif::find_file(file);
    if (start.empty()) return -1;
    const bytes plain = in_standard_form(start);
    pic_struct picture;
    const int data_at = parse_jfif_header_ext(plain, &picture, nullptr, false);
    if (data_at < 0) return -1;

    const std::int32_t q_factor = picture.q_factor > 0 ? picture.q_factor : usual_q_factor;
    jfif::segment_walk walk(start.subspan(2));
    while (const auto each = walk.next()) {
        if (each->mark == jfif::scan_mark) break;
        if (each->mark == jfif::comment_mark)
            parse_jfif_text_header(
                {reinterpret_cast<const char *>(each->body.data()), each->body.size()}, &picture,
                nullptr);
    }
    const auto data = jfif_find_eoi(std::span(plain).subspan(static_cast<std::size_t>(data_at)));
    picture.q_factor = q_factor;
    picture.flags |= PIC_FROM_FILE;
    picture.size = static_cast<std::int32_t>(data.size());
    picture.capacity = picture.size;
    stored->resize(pic_header_size);
    pic_header_store(std::span(*stored).first<pic_header_size>(), picture);
    stored->insert(stored->end(), data.begin(), data.end());
    return 0;
}

int jfif_load_file(const char *path, bytes *stored) {
    const posix::descriptor file(path, posix::RDONLY);
    posix::stat_record found;
    if (!file || posix::fstat(file.fd(), &found) != 0 || found.size > largest_file) {
        log_printf(LOG_DEBUG, "VOUTPUT: failed to open %s\n", path);
        return -1;
    }
    bytes contents(found.size);
    if (posix::read(file.fd(), contents.data(), contents.size()) !=
        static_cast<int>(contents.size())) {
        log_printf(LOG_DEBUG, "VOUTPUT: failed to read %zu bytes from %s\n", contents.size(), path);
        return -1;
    }
    if (jfif_load(contents, stored) == 0) return 0;
    log_printf(LOG_DEBUG, "VOUTPUT: failed to parse_jfif_header from %s\n", path);
    return -1;
}
