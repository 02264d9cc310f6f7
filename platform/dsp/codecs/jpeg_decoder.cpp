/*
 * Decodes JPEG pictures, whole files as well as bare scan data, into planes with halved chroma and
 * narrowed levels. Bare data gets headers and quantisation tables made from the details, so that
 * the library sees a complete file in both cases. The header is read first, and its size and
 * sampling choose between reading the planes as they are stored and reading converted lines. Calls
 * to the library run inside the guard, which reports its errors as false.
 */
#include "platform/dsp/codecs/codec.h"
#include "platform/dsp/codecs/jpeg_library.h"
#include "platform/dsp/codecs/levels.h"

#include <algorithm>
#include <array>
#include <vector>

namespace dsp {

namespace {

constexpr std::uint8_t marker = 0xff;
constexpr std::uint8_t start_of_image = 0xd8;
constexpr std::uint8_t end_of_image = 0xd9;

bool is_whole_file(std::span<const std::uint8_t> coded) {
    return coded.size() >= 2 && coded[0] == marker && coded[1] == start_of_image;
}

// The frame's and the scan's header that belong to bare data. Quantisation and Huffman tables are
// handed to the library without a detour.
std::array<std::uint8_t, 35> headers_for(const jpeg_details &details) {
    const auto high = [](int value) { return static_cast<std::uint8_t>(value >> 8); };
    const auto low = [](int value) { return static_cast<std::uint8_t>(value); };
    // Luma has twice the chroma's samples across, and down either twice as many (0x22) or the same
    // number (0x21).
    const std::uint8_t sampling = details.chroma_lines_halved ? 0x22 : 0x21;
    // The two lengths count themselves but not their markers: 2 + (2 + 17) + (2 + 12) bytes make
    // the array's 35.
    return {marker, start_of_image,
            // 8 bits a sample, three components
            marker, 0xc0, 0, 17, 8, high(details.height), low(details.height), high(details.width),
            low(details.width), 3, 1, sampling, 0, 2, 0x11, 1, 3, 0x11, 1,
            // one scan of them all
            marker, 0xda, 0, 12, 3, 1, 0x00, 2, 0x11, 3, 0x11, 0, 63, 0};
}

class jpeg_decoder final : public decoder {
  public:
    jpeg_decoder() = default;
    ~jpeg_decoder() override { jpeg_destroy_decompress(&library_); }
    jpeg_decoder(const jpeg_decoder &) = delete;
    jpeg_decoder &operator=(const jpeg_decoder &) = delete;

    const picture *decode(std::span<const std::uint8_t> coded,
                          const jpeg_details &details) override {
        const bool bare = !is_whole_file(coded);
        whole_.clear();
        if (bare) {
            // Bare data can't be read without these; for a whole file the details are ignored.
            if (details.width <= 0 || details.height <= 0 || details.q_factor < 1) return nullptr;
            const auto headers = headers_for(details);
            whole_.assign(headers.begin(), headers.end());
        }
        whole_.insert(whole_.end(), coded.begin(), coded.end());
        // Ends data that comes without an end. Behind a complete file the library doesn't get this
        // far.
        whole_.insert(whole_.end(), {marker, end_of_image});
        // Begun anew for each picture, or tables that a file brings would hold for the next one.
        jpeg_destroy_decompress(&library_);
        // The handlers must be in place before the library is created, since creating it can
        // already fail.
        library_.err = errors_.handlers();
        const bool done = errors_.guard([&] {
            jpeg_create_decompress(&library_);
            jpeg_mem_src(&library_, whole_.data(), whole_.size());
            // After creation, which clears the tables, and before decoding, which needs them; the
            // made headers carry none.
            if (bare) set_tables(std::min(details.q_factor, 255));
            jpeg_read_header(&library_, TRUE);
        });
        return done && read_picture() ? &image_.get() : nullptr;
    }

  private:
    void set_tables(int q_factor) {
        // A compressor that never compresses, made only because the library computes scaled
        // standard tables for compressors alone. It shares the error handlers, so that its errors
        // end in the same guard.
        jpeg_compress_struct maker{};
        maker.err = library_.err;
        jpeg_create_compress(&maker);
        // The scale is in percent: a factor of 50 gives the standard tables unchanged, 100 doubles
        // their steps. TRUE caps the entries at 255, which baseline data requires.
        jpeg_set_linear_quality(&maker, 2 * q_factor, TRUE);
        for (std::size_t n = 0; n < 2; ++n) {
            // Allocated from the decompressor, which frees it with the rest; the maker's own table
            // goes with the maker.
            JQUANT_TBL *const table =
                jpeg_alloc_quant_table(reinterpret_cast<j_common_ptr>(&library_));
            std::ranges::copy(maker.quant_tbl_ptrs[n]->quantval, table->quantval);
            library_.quant_tbl_ptrs[n] = table;
        }
        jpeg_destroy_compress(&maker);
    }

    // Colour pictures are read as they lie in the file, gray ones and odd samplings line by line.
    // Large ones are shown smaller anyway, which the library does in a fraction of the time.
    bool read_picture() {
        const auto width = static_cast<int>(library_.image_width);
        const auto height = static_cast<int>(library_.image_height);
        // Divided rather than multiplied, so that no size can overflow: a width of 4096 allows
        // 3072 lines. The library has already refused a width of 0.
        if (height > most_decoded_pixels / width) return false;
        // A picture of 2592 x 1944 exceeds the 1213 lines allowed at its width and comes out as
        // 1296 x 972. Odd sides are rounded up, as the library does.
        if (height > usual_pixels / width) {
            library_.scale_denom = 2;
            return read_lines(image_.resize((width + 1) / 2, (height + 1) / 2));
        }
        const jpeg_component_info *const parts = library_.comp_info;
        const bool usual = library_.num_components == 3 && library_.jpeg_color_space == JCS_YCbCr &&
                           parts[0].h_samp_factor == 2 && parts[0].v_samp_factor <= 2 &&
                           parts[1].h_samp_factor == 1 && parts[1].v_samp_factor == 1 &&
                           parts[2].h_samp_factor == 1 && parts[2].v_samp_factor == 1;
        const picture &image = image_.resize(width, height);
        return usual ? read_planes(image, parts[0].v_samp_factor) : read_lines(image);
    }

    bool read_planes(const picture &image, int luma_rows) {
        // The strip holds the luma lines, then 8 of each chroma plane: 32 rows in all when chroma
        // lines are halved, otherwise 24.
        const int lines = 8 * luma_rows; // of a strip; chroma always has 8
        // The library writes whole blocks, 16 luma pixels at a time, beyond the picture's edge. A
        // width of 720 gets a stride of 736.
        const int stride = (image.width + 31) & ~31;
        strip_.resize(stride * (lines + 16));
        std::array<JSAMPROW, 16> luma{};
        std::array<JSAMPROW, 8> cb{}, cr{};
        const auto row = [&](int n) { return strip_.data() + n * stride; };
        for (int y = 0; y < lines; ++y) luma[y] = row(y);
        for (int y = 0; y < 8; ++y) {
            cb[y] = row(lines + y);
            cr[y] = row(lines + 8 + y);
        }
        std::array<JSAMPARRAY, 3> planes = {luma.data(), cb.data(), cr.data()};
        const bool done = errors_.guard([&] {
            // Must be set before decompression starts; it skips the library's own upsampling and
            // colour conversion.
            library_.raw_data_out = TRUE;
            jpeg_start_decompress(&library_);
            for (int y = 0; y < image.height; y += lines) {
                jpeg_read_raw_data(&library_, planes.data(), static_cast<JDIMENSION>(lines));
                // The last strip is also read whole, and the lines below the picture are dropped:
                // with 1080 lines, strips of 16 leave 8 to use.
                for (int n = 0; n < lines && y + n < image.height; ++n)
                    narrow<narrow_luma>(luma[n], image, 0, y + n);
                const int step = 3 - luma_rows; // of two chroma lines beside each other, the first
                for (int n = 0; n < 8 && (y + n * luma_rows) < image.height; n += step) {
                    const int line = (y + n * luma_rows) / 2;
                    narrow<narrow_chroma>(cb[n], image, 1, line);
                    narrow<narrow_chroma>(cr[n], image, 2, line);
                }
            }
            jpeg_finish_decompress(&library_);
        });
        // The library may finish a picture despite corrupt data, so damage is asked for
        // separately.
        return done && !errors_.damaged();
    }

    bool read_lines(const picture &image) {
        const bool gray = library_.num_components == 1;
        // Room for three bytes a pixel, of which gray pictures use one.
        strip_.resize(image.width * 3);
        JSAMPROW line = strip_.data();
        const bool done = errors_.guard([&] {
            // After the header, whose reading sets a default, and before the start, which fixes
            // the choice.
            library_.out_color_space = gray ? JCS_GRAYSCALE : JCS_YCbCr;
            jpeg_start_decompress(&library_);
            for (int y = 0; y < image.height; ++y) {
                jpeg_read_scanlines(&library_, &line, 1);
                take_line(image, y, line, gray);
            }
            jpeg_finish_decompress(&library_);
        });
        return done && !errors_.damaged();
    }

    static void take_line(const picture &image, int y, const std::uint8_t *line, bool gray) {
        const int step = gray ? 1 : 3;
        for (int x = 0; x < image.width; ++x) {
            image.line(0, y)[x] = narrow_luma(line[step * x]);
            // Chroma comes from the upper left pixel of each 2 x 2 group, without averaging; 128
            // is the neutral level for gray.
            if (x % 2 != 0 || y % 2 != 0) continue;
            image.line(1, y / 2)[x / 2] = gray ? 128 : narrow_chroma(line[3 * x + 1]);
            image.line(2, y / 2)[x / 2] = gray ? 128 : narrow_chroma(line[3 * x + 2]);
        }
    }

    template <std::uint8_t (*level)(std::uint8_t)>
    static void narrow(const std::uint8_t *from, const picture &image, int plane, int y) {
        // Rounded up, so that an odd last column keeps its chroma: 5 pixels have 3.
        const int width = plane == 0 ? image.width : (image.width + 1) / 2;
        convert_levels<level>(from, image.line(plane, y), width);
    }

    // Zeroed, so that destroying it before the first picture finds nothing to free.
    jpeg_decompress_struct library_{};
    jpeg_errors errors_;
    // The library reads from here without a copy, so it must stay unchanged until the picture is
    // finished.
    std::vector<std::uint8_t> whole_;
    std::vector<std::uint8_t> strip_;
    own_picture image_;
};

} // namespace

std::unique_ptr<decoder> make_jpeg_decoder() {
    return std::make_unique<jpeg_decoder>();
}

} // namespace dsp
