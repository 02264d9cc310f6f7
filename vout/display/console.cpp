/*
 * Lets the console choose how the two fields of a picture are shown, switch display updates, and
 * save the screen as a TGA file. add_commands() ties each command word to a handler, which reads
 * its arguments from the session's line and answers on the output of its own thread. Settings go
 * into chosen, which the rest of the display shares, or through set_up() into the image context.
 * The handlers return 0 also after bad arguments, so a failure shows in the printed text alone.
 */
#include "vout/display/internal.h"

#include "fs/posix/posix.h"
#include "runtime/bytes/bytes.h"
#include "runtime/commands/commands.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <memory>
#include <vector>

namespace displaying {

choices chosen;

namespace {

std::FILE *output() {
    return OS_THREAD_STDOUT_GET();
}

// ---------------------------------------------------------------- deinterlacing

constexpr int highest_method = 4;
// What DMETHOD last accepted, for its own report. DEINTER hands its method to set_up() without
// noting it here.
std::atomic<int> method{highest_method};

void set_up(deinterlace_setup setup) {
    // Nothing keeps the picture before, with which method 3 would compare.
    if (setup.method == deinterlace_method{3}) {
        std::fputs("DISPLAY: No deint_buff using vertical_filter\r\n", output());
        setup.method = deinterlace_method::filter;
    }
    static_cast<void>(image_deinterlace_setup(context(), setup));
}

int deinterlace(tn_session *session) {
    int wanted = 0;
    deinterlace_setup setup;
    // The command word is skipped, and the four numbers must all be there, or nothing is changed.
    if (std::sscanf(session->line, "%*s %d %d %d %d", &wanted, &setup.bob_threshold,
                    &setup.weave_threshold, &setup.byte_offset) != 4) {
        std::fputs("Insufficient args\r\n", output());
        return 0;
    }
    constexpr int custom_methods = 3;
    // Methods 0 to 2 switch it on; any other number, also a negative one, puts the fields together
    // and returns before set_up(), which leaves the earlier thresholds in place. Methods 3 and 4
    // are reached through DMETHOD.
    const bool is_on = wanted >= 0 && wanted < custom_methods;
    chosen.fields = is_on ? fields_by_picture : fields_together;
    if (!is_on) {
        std::fputs("Disable deinterlace\r\n", output());
        return 0;
    }
    setup.method = static_cast<deinterlace_method>(wanted);
    set_up(setup);
    std::fprintf(output(), "Deinterlace function %d in the DSP\r\n", wanted);
    return 0;
}

int choose_method(tn_session *session) {
    int wanted = 0;
    if (std::sscanf(session->line, "%*s %d", &wanted) != 1) {
        std::fprintf(output(), "Current deinterlace method %d\r\n", method.load());
    } else if (wanted < 0 || wanted > highest_method) {
        std::fprintf(output(), "Bad deinterlace method %d\r\n", wanted);
    } else {
        std::fprintf(output(), "Setting deinterlace method to %d\r\n", wanted);
        method = wanted;
        // The other members take their defaults, so thresholds given with DEINTER before are
        // replaced, too.
        set_up({.method = static_cast<deinterlace_method>(wanted)});
    }
    return 0;
}

int choose_mode(tn_session *session) {
    int wanted = 0;
    if (std::sscanf(session->line, "%*s %d", &wanted) != 1) {
        std::fprintf(output(),
                     "Current deinterlace mode %d\r\nOptions : 0 off, 1 no deinterlace, 2 top "
                     "field dominates, 3 bottom field dominates\r\n",
                     chosen.fields.load());
        return 0;
    }
    std::fprintf(output(), "Setting deinterlace mode to %d\r\n", wanted);
    chosen.fields = wanted;
    return 0;
}

int switch_updates(tn_session *session) {
    int wanted = 0;
    if (std::sscanf(session->line, "%*s %d", &wanted) != 1) {
        std::fprintf(output(), "Current display update enable %d\r\n", chosen.updates ? 1 : 0);
        return 0;
    }
    // Any number but 0 means on, and the answer shows it as 1.
    chosen.updates = wanted != 0;
    std::fprintf(output(), "Setting display update enable to %d\r\n", chosen.updates ? 1 : 0);
    return 0;
}

// ---------------------------------------------------------------- the screen as a file

// Blue, green, red and no transparency, as TGA files have them.
using tga_pixel = std::array<std::uint8_t, 4>;

std::uint8_t level(int value) {
    return static_cast<std::uint8_t>(std::clamp(value, 0, 255));
}

tga_pixel from_ycc(int luma, int cb, int cr) {
    // Fixed point with 8 bits of fraction: luma 16 becomes 0, and 235 without colour gives 219 *
    // 297 >> 8 = 254. Values beyond a byte, as strong colours make them, are cut by level().
    const int y = std::max(luma - 16, 0) * 297;
    return {level((y + 541 * (cb - 128)) >> 8),
            level(((y - 136 * (cr - 128)) >> 8) - ((27 * (cb - 128)) >> 7)),
            level((y + 459 * (cr - 128)) >> 8), 255};
}

std::vector<tga_pixel> tga_line(const image_descriptor &picture, int line) {
    std::vector<tga_pixel> pixels(picture.width);
    // The stride counts pixels here, so it is multiplied by the bytes of a pixel: 4 for RGB, 2 for
    // Cb Y Cr Y.
    const bool is_rgb = picture.format == image_format::rgba32i;
    const auto *at = static_cast<const std::uint8_t *>(picture.planes[0]) +
                     std::ptrdiff_t{line} * picture.stride * (is_rgb ? 4 : 2);
    for (int x = 0; x < picture.width; ++x) {
        // RGB only changes places with blue. Otherwise two neighbours share four bytes: pixel 5
        // takes its luma from byte 11, and its Cb and Cr from bytes 8 and 10, as pixel 4 does.
        if (is_rgb)
            pixels[x] = {at[4 * x + 2], at[4 * x + 1], at[4 * x], 255};
        else
            pixels[x] = from_ycc(at[2 * x + 1], at[x / 2 * 4], at[x / 2 * 4 + 2]);
    }
    return pixels;
}

std::array<std::uint8_t, 18> tga_header(const image_descriptor &picture) {
    // The bytes that stay 0 say that there is no identification and no colour map, so the pixels
    // follow the header directly.
    std::array<std::uint8_t, 18> header{};
    header[2] = 2; // true colours
    bytes::store_le16(&header[12], static_cast<std::uint16_t>(picture.width));
    bytes::store_le16(&header[14], static_cast<std::uint16_t>(picture.height));
    header[16] = 32;   // bits a pixel
    header[17] = 0x20; // the first line is the uppermost
    return header;
}

int save(tn_session *session) {
    // Room for the 255 characters that the format admits and the closing zero. The path ends at
    // the first blank.
    char path[256];
    if (std::sscanf(session->line, "%*s %255s", path) != 1) {
        std::fputs("Insufficient args\r\n", output());
        return 0;
    }
    // A copy, so that the lines belong to one picture however long the writing takes. It comes
    // before the file is opened: without memory, no file is touched.
    const owned_image picture(copy_screen());
    if (picture == nullptr) {
        std::fputs("No memory\r\n", output());
        return 0;
    }
    // Closes the file on each way out; a file that couldn't be opened stays null and isn't closed.
    const std::unique_ptr<std::FILE, int (*)(std::FILE *)> file(posix::fopen(path, "w"),
                                                                std::fclose);
    const auto header = tga_header(*picture);
    if (file == nullptr || std::fwrite(header.data(), header.size(), 1, file.get()) != 1) {
        std::fprintf(output(), "Failed to write %zu bytes of TGA header\r\n", header.size());
        return 0;
    }
    std::fprintf(output(), "Wrote %zu bytes of TGA header, image size %d x %d\r\n", header.size(),
                 picture->width, picture->height);
    for (int y = 0; y < picture->height; ++y) {
        const auto line = tga_line(*picture, y);
        const std::size_t size = line.size() * sizeof(tga_pixel);
        // A short write ends the command, and the lines written before it stay in the file.
        if (const std::size_t written = std::fwrite(line.data(), 1, size, file.get());
            written != size) {
            std::fprintf(output(), "Failed to write %zu bytes, retval = %zu\r\n", size, written);
            return 0;
        }
    }
    return 0;
}

} // namespace

void add_commands() {
    tn_cmd_add("DEINTER", deinterlace,
               "Deinterlace settings <method> <bob_threshold> <weave_threshold> "
               "<byte_offset>\r\n");
    tn_cmd_add("SAVEDISPLAY", save, "Save the display buffer to a file\r\n");
    tn_cmd_add("DMETHOD", choose_method, "Set the deinterlace method\r\n");
    tn_cmd_add("DMODE", choose_mode, "Set the deinterlace mode\r\n");
    tn_cmd_add("DUPEN", switch_updates, "Enable/disable display updates\r\n");
}

} // namespace displaying
