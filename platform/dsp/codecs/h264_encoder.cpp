/*
 * Encodes H.264 through x264, one picture in and its finished units out. The settings are fixed at
 * construction, but the library is opened only by the first picture, since the distance between
 * the two qualities must be known by then. Each call settles the quality, encodes, and copies the
 * units with start codes into the caller's buffer.
 */
#include "platform/dsp/codecs/codec.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include <x264.h>

namespace dsp {

namespace {

constexpr std::uint32_t start_code = 0x00000001;
constexpr int worst_quality = 51;

class h264_encoder final : public encoder {
  public:
    explicit h264_encoder(const encoder_setup &setup) {
        // The preset fills the whole structure and so must come first; the profile comes last, as
        // it restricts what was set.
        x264_param_default_preset(&parameters_, "superfast", nullptr);
        parameters_.i_log_level = X264_LOG_NONE;
        parameters_.i_width = setup.width;
        parameters_.i_height = setup.height;
        parameters_.i_csp = X264_CSP_I420;
        // Each picture comes out at once, in one slice.
        parameters_.i_threads = 1;
        // Without B pictures and lookahead the library holds nothing back, which is why encode can
        // take an empty result for a failure.
        parameters_.i_bframe = 0;
        parameters_.i_sync_lookahead = 0;
        parameters_.rc.i_lookahead = 0;
        parameters_.rc.b_mb_tree = 0;
        // Whoever uses the encoder decides which pictures are key pictures.
        parameters_.i_keyint_max = X264_KEYINT_MAX_INFINITE;
        parameters_.i_scenecut_threshold = 0;
        // Parameter sets go out with each key picture, so a reader can start at any of them.
        parameters_.b_repeat_headers = 1;
        parameters_.b_annexb = 0; // lengths, which become start codes of four bytes
        parameters_.b_vfr_input = 0;
        parameters_.vui.i_colmatrix = 6; // as television, also in large pictures
        parameters_.rc.i_rc_method = X264_RC_CRF;
        x264_param_apply_profile(&parameters_, "main");
    }
    ~h264_encoder() override { close(); }
    h264_encoder(const h264_encoder &) = delete;
    h264_encoder &operator=(const h264_encoder &) = delete;

    int encode(const picture &image, std::span<std::uint8_t> output,
               const encoder_order &order) override {
        if (!set_quality(order)) return encoding_failed;
        x264_picture_t input;
        x264_picture_init(&input);
        input.i_type = order.key ? X264_TYPE_IDR : X264_TYPE_P;
        // Times must rise; the count also runs on when the library is restarted.
        input.i_pts = number_++;
        input.img.i_csp = X264_CSP_I420;
        input.img.i_plane = 3;
        std::ranges::copy(image.planes, input.img.plane);
        std::ranges::copy(image.strides, input.img.i_stride);
        x264_nal_t *units = nullptr;
        int count = 0;
        x264_picture_t result;
        if (x264_encoder_encode(library_, &units, &count, &input, &result) <= 0)
            return encoding_failed;
        return write({units, static_cast<std::size_t>(count)}, output);
    }

  private:
    // The library takes the predicted pictures' quality as it comes, and the distance of the key
    // pictures' from it only when it starts.
    bool set_quality(const encoder_order &order) {
        // A higher number is coarser. Qualities of 28 for predicted and 25 for key pictures give a
        // distance of 3 and a factor of 2^(3/6), about 1.41, which makes key pictures 3 steps
        // finer.
        const int predicted = std::clamp(order.second_quality, 1, worst_quality);
        const int distance = predicted - std::clamp(order.quality, 1, worst_quality);
        // A new library begins with a key picture, so a changed distance waits until one is
        // ordered. The predicted pictures' quality is still changed at once.
        const bool restart = library_ == nullptr || (order.key && distance != distance_);
        const auto constant = static_cast<float>(predicted);
        const bool changed = parameters_.rc.f_rf_constant != constant;
        parameters_.rc.f_rf_constant = constant;
        if (restart) {
            close();
            distance_ = distance;
            parameters_.rc.f_ip_factor = std::exp2(static_cast<float>(distance) / 6);
            library_ = x264_encoder_open(&parameters_);
            return library_ != nullptr;
        }
        return !changed || x264_encoder_reconfig(library_, &parameters_) == 0;
    }

    static int write(std::span<const x264_nal_t> units, std::span<std::uint8_t> output) {
        std::size_t length = 0;
        for (const x264_nal_t &unit : units) {
            if (unit.i_type == NAL_SEI) continue; // the library's name and settings
            const auto size = static_cast<std::size_t>(unit.i_payload);
            // The length never exceeds the buffer's size, so the subtraction can't wrap. Units
            // written before a full buffer stay in it.
            if (size > output.size() - length) return output_full;
            std::memcpy(&output[length], unit.p_payload, size);
            // The unit starts with its length in four bytes, and the start code takes exactly
            // their place, so nothing has to move.
            bytes::store_be32(&output[length], start_code);
            length += size;
        }
        return static_cast<int>(length);
    }

    void close() {
        if (library_ != nullptr) x264_encoder_close(library_);
        library_ = nullptr;
    }

    // Kept for the encoder's life, because both a change of quality and a restart hand over the
    // full set.
    x264_param_t parameters_;
    x264_t *library_ = nullptr;
    int distance_ = 0;
    std::int64_t number_ = 0;
};

} // namespace

std::unique_ptr<encoder> make_h264_encoder(const encoder_setup &setup) {
    return std::make_unique<h264_encoder>(setup);
}

} // namespace dsp
