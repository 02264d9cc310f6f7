/*
 * Encodes pictures in strips of sixteen lines through the JPEG library's raw data interface and
 * hands out only what follows the scan's header. For each picture, encode() gives library_ a new
 * bare_output, then has strip_ widen the levels and pad to whole blocks before the library takes
 * each strip. bare_output leads the bytes first into a buffer for the headers, then into the
 * caller's output, and what finds no room there into a buffer that nobody reads. Library errors
 * end up in jpeg_errors::guard, after which the library is aborted so that it can begin another
 * picture.
 */
#include "platform/dsp/codecs/codec.h"
#include "platform/dsp/codecs/jpeg_library.h"
#include "platform/dsp/codecs/levels.h"

#include <algorithm>
#include <array>
#include <vector>

namespace dsp {

namespace {

constexpr int strip_lines = 16; // two rows of luma blocks, one of chroma

// ---------------------------------------------------------------- output

// The library begins with the frame's and the scan's header, which the unit makes by itself from
// the picture's header. They go into a buffer of just their length.
class bare_output : public jpeg_destination_mgr {
  public:
    explicit bare_output(std::span<std::uint8_t> output) : output_(output) {
        init_destination = [](j_compress_ptr) {};
        // The library calls this when the current buffer has no byte left. TRUE says that there is
        // room again, so jpeg_write_raw_data never suspends and takes each strip whole.
        empty_output_buffer = [](j_compress_ptr info) {
            static_cast<bare_output *>(info->dest)->next();
            return static_cast<boolean>(TRUE);
        };
        term_destination = [](j_compress_ptr) {};
        use(headers_);
    }

    // Counts the EOI marker too, so it is right only after jpeg_finish_compress.
    int length() const {
        if (stage_ != stage::data) return output_full;
        return static_cast<int>(output_.size() - free_in_buffer);
    }

  private:
    enum class stage { headers, data, overflow };

    void use(std::span<std::uint8_t> room) {
        next_output_byte = room.data();
        free_in_buffer = room.size();
    }
    void next() {
        // The first call comes when the 35 bytes of headers_ are full, so the next byte is the
        // first of the scan. After an overflow lost_ is filled again and again, which lets the
        // library finish as usual.
        stage_ = stage_ == stage::headers ? stage::data : stage::overflow;
        use(stage_ == stage::data && !output_.empty() ? output_ : std::span(lost_));
    }

    std::span<std::uint8_t> output_;
    stage stage_ = stage::headers;
    // Must match the library's headers to the byte: with one more segment, such as a table, the
    // rest of them would land in the output.
    std::array<std::uint8_t, 2 + 19 + 14> headers_; // SOI, SOF0, SOS
    std::array<std::uint8_t, 4096> lost_;           // what finds no room
};

// ---------------------------------------------------------------- input

// Sixteen lines of a picture as the library wants them: planes, whole blocks, all levels.
class strip {
  public:
    // A width of 1000 gives a stride of 1008. Each of the eight chroma lines holds 504 bytes of
    // Cb, then 504 of Cr.
    explicit strip(int width) : width_(width), stride_((width + 15) & ~15) {
        bytes_.resize(stride_ * (strip_lines + strip_lines / 2));
        for (int y = 0; y < strip_lines; ++y) luma_[y] = luma(y);
        for (int y = 0; y < strip_lines / 2; ++y) {
            cb_[y] = chroma(y, 0);
            cr_[y] = chroma(y, 1);
        }
    }

    JSAMPIMAGE planes() { return planes_.data(); }

    // From that line of the picture on; the last line is repeated below it.
    void load(const picture &image, int first) {
        for (int y = 0; y < strip_lines; ++y)
            load_line<widen_luma>(image, 0, std::min(first + y, image.height - 1), luma(y), width_,
                                  stride_);
        const int last_chroma = (image.height + 1) / 2 - 1;
        for (int y = 0; y < strip_lines / 2; ++y)
            for (int which : {0, 1})
                load_line<widen_chroma>(image, 1 + which, std::min(first / 2 + y, last_chroma),
                                        chroma(y, which), (width_ + 1) / 2, stride_ / 2);
    }

  private:
    std::uint8_t *luma(int y) { return &bytes_[y * stride_]; }
    std::uint8_t *chroma(int y, int which) {
        return &bytes_[(strip_lines + y) * stride_ + which * stride_ / 2];
    }

    template <std::uint8_t (*level)(std::uint8_t)>
    static void load_line(const picture &image, int plane, int y, std::uint8_t *to, int width,
                          int stride) {
        convert_levels<level>(image.line(plane, y), to, width);
        std::fill(to + width, to + stride, to[width - 1]);
    }

    int width_, stride_;
    std::vector<std::uint8_t> bytes_;
    std::array<JSAMPROW, strip_lines> luma_{};
    std::array<JSAMPROW, strip_lines / 2> cb_{}, cr_{};
    // Points into this object's own arrays, so a strip must not be copied or moved.
    std::array<JSAMPARRAY, 3> planes_ = {luma_.data(), cb_.data(), cr_.data()};
};

// ---------------------------------------------------------------- the encoder

class jpeg_encoder final : public encoder {
  public:
    explicit jpeg_encoder(const encoder_setup &setup) : setup_(setup), strip_(setup.width) {
        // Comes first, since jpeg_create_compress already reports its errors through it.
        library_.err = errors_.handlers();
        jpeg_create_compress(&library_);
        library_.image_width = static_cast<JDIMENSION>(setup.width);
        library_.image_height = static_cast<JDIMENSION>(setup.height);
        library_.input_components = 3;
        library_.in_color_space = JCS_YCbCr;
        // Needs the colour space from above and sets raw_data_in and write_JFIF_header itself, so
        // those two are changed after it.
        jpeg_set_defaults(&library_); // luma is sampled 2 x 2
        library_.raw_data_in = TRUE;
        library_.write_JFIF_header = FALSE;
    }
    ~jpeg_encoder() override { jpeg_destroy_compress(&library_); }
    jpeg_encoder(const jpeg_encoder &) = delete;
    jpeg_encoder &operator=(const jpeg_encoder &) = delete;

    int encode(const picture &image, std::span<std::uint8_t> output,
               const encoder_order &order) override {
        bare_output destination(output);
        library_.dest = &destination;
        const bool done = errors_.guard([&] {
            // A linear quality is a percentage of the standard tables: 50 gives 100. TRUE caps the
            // entries at 255, as baseline files need. This marks the tables as not yet sent, so
            // suppressing them has to follow.
            jpeg_set_linear_quality(&library_, 2 * std::clamp(order.quality, 1, 255), TRUE);
            jpeg_suppress_tables(&library_, TRUE);
            jpeg_start_compress(&library_, FALSE);
            for (int y = 0; y < setup_.height; y += strip_lines) {
                strip_.load(image, y);
                jpeg_write_raw_data(&library_, strip_.planes(), strip_lines);
            }
            jpeg_finish_compress(&library_);
        });
        if (done) return destination.length();
        jpeg_abort_compress(&library_);
        return encoding_failed;
    }

  private:
    encoder_setup setup_;
    strip strip_;
    jpeg_compress_struct library_{};
    jpeg_errors errors_;
};

} // namespace

std::unique_ptr<encoder> make_jpeg_encoder(const encoder_setup &setup) {
    return std::make_unique<jpeg_encoder>(setup);
}

} // namespace dsp
