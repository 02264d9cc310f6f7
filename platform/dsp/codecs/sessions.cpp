/*
 * Runs the encoders and decoders of sessions, creating each library object only when a picture
 * needs it. An encoder session reads its orders from a record in shared memory, picks key pictures
 * and, if asked, steers quality towards a bit rate, then writes what it used back to the record. A
 * decoder session limits how many large videos stay in memory and how many large pictures are
 * decoded at once. In both, a null library_ means that there is no state to go on from.
 */
#include "platform/dsp/codecs/sessions.h"

#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <cmath>
#include <thread>

#include <unistd.h>

namespace dsp {

namespace {

namespace field = session_field;

// The part of shared memory that a record names as its output.
std::span<std::uint8_t> output_of(const std::byte *record) {
    const std::uint32_t address = word_of(record, field::output);
    const std::uint32_t limit = word_of(record, field::limit);
    auto *const begin = static_cast<std::uint8_t *>(chip::host_pointer(address));
    // Compares by subtraction, as the sum of address and limit could wrap round.
    if (begin == nullptr || limit > chip::memory_end - (address & ~chip::uncached)) return {};
    return {begin, limit};
}

} // namespace

// ---------------------------------------------------------------- encoding

encoder_session::encoder_session(const std::byte *record)
    : kind_(static_cast<codec>(word_of(record, field::kind))),
      setup_{.width = number_of(record, field::width), .height = number_of(record, field::height)},
      gov_length_(std::max(number_of(record, field::gov_length), 1)) {}

// A new encoder has nothing to predict from, so its first picture is a key. With a length of 15,
// the key sets since_key_ to 1 and 14 predicted pictures bring it to 15, so every fifteenth is a
// key.
bool encoder_session::is_key(const std::byte *record) const {
    if (library_ == nullptr || number_of(record, field::key) != 0) return true;
    return number_of(record, field::single) == 0 && since_key_ >= gov_length_;
}

int encoder_session::encode(const picture &image, scaler &pictures, std::byte *record) {
    if (image.width != setup_.width || image.height != setup_.height) return encoding_failed;
    const std::span<std::uint8_t> output = output_of(record);
    // is_key() must be asked before library_ is made below, since it takes a null one as a reason
    // for a key.
    encoder_order order = {.key = is_key(record),
                           .quality = number_of(record, field::quality),
                           .second_quality = number_of(record, field::second_quality)};
    const bool by_rate =
        number_of(record, field::single) != 0 && number_of(record, field::bit_rate) > 0;
    if (by_rate) {
        // Zero means that no rate was followed yet, so the record's own quality is the start.
        if (rate_quality_ == 0) rate_quality_ = std::max(order.second_quality, 1);
        order.quality = order.second_quality = static_cast<int>(std::lround(rate_quality_));
    }
    if (library_ == nullptr) library_ = make_encoder(kind_, setup_);
    const picture *const source = pictures.as_planes(image);
    if (library_ == nullptr || source == nullptr) return encoding_failed;
    const int length = library_->encode(*source, output, order);
    used_ms_ = kernel::now_ms();
    // The record and the counters below stay as they were, since no picture came out.
    if (length < 0) {
        rest();
        return length;
    }
    // Comes before follow_rate(), which knows a key picture by the 1.
    since_key_ = order.key ? 1 : since_key_ + 1;
    if (by_rate) follow_rate(record, length);
    set_word(record, field::key, order.key ? 1 : 0);
    set_word(record, field::quality, order.quality);
    set_word(record, field::second_quality, order.second_quality);
    return length;
}

// A surplus is worked off over the next pictures. A picture's size goes with its quality's inverse.
void encoder_session::follow_rate(const std::byte *record, int length) {
    constexpr double worst = 31;
    constexpr double pictures = 8;
    // Bytes per picture: 1000000 bits at 25 pictures give 5000. If a predicted one takes 7000, the
    // surplus grows from 0 to 2000, the next should take 4750, and quality 4 becomes about 5.9,
    // which is coarser.
    const double share = number_of(record, field::bit_rate) / 8.0 /
                         std::max(number_of(record, field::frame_rate), 1);
    surplus_ = std::clamp(surplus_ + length - share, -pictures * share, 4 * pictures * share);
    if (since_key_ == 1) return; // says nothing about the predicted ones
    const double wanted = std::max(share - surplus_ / pictures, share / 4);
    // One picture changes the quality by no more than a fifth down or a half up, so a single odd
    // one can't upset it.
    const double change = std::clamp(length / wanted, 0.8, 1.5);
    rate_quality_ = std::clamp(rate_quality_ * change, 1.0, worst);
}

std::int64_t encoder_session::rest_at() const {
    return library_ == nullptr ? 0 : used_ms_ + rest_after_ms;
}

// ---------------------------------------------------------------- decoding

namespace {

int large_videos_in_memory() {
    // An eighth of the memory at 50 MiB for each video: 4 GiB allow 10.
    constexpr std::int64_t share = 8, one = 50 << 20;
    const std::int64_t all = std::int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
    return static_cast<int>(std::clamp<std::int64_t>(all / share / one, 2, 128));
}

} // namespace

std::atomic<int> most_large_videos{large_videos_in_memory()};

class decoder_session::large_video {
  public:
    // Null when all are taken.
    static std::shared_ptr<large_video> find_place() {
        // Counts itself before it compares, so two threads can't both take the last place. When
        // there is none, the object goes at once and its destructor takes the count back.
        auto found = std::make_shared<large_video>();
        return count <= most_large_videos ? found : nullptr;
    }
    large_video() { ++count; }
    ~large_video() { --count; }
    large_video(const large_video &) = delete;
    large_video &operator=(const large_video &) = delete;

  private:
    static inline std::atomic<int> count{0};
};

namespace {

// Large pictures are decoded on half of the cores at most, one after the other: the rest is for
// cameras that make smaller ones.
class turn {
  public:
    explicit turn(bool is_large) : is_large_(is_large) {
        if (is_large) free().wait_uncancelled();
    }
    ~turn() {
        if (is_large_) free().post();
    }
    turn(const turn &) = delete;
    turn &operator=(const turn &) = delete;

  private:
    static kernel::semaphore &free() {
        // Eight cores give 4 turns. The library may report 0 cores, so at least one turn is left.
        static kernel::semaphore cores(std::max(std::thread::hardware_concurrency() / 2, 1U));
        return cores;
    }
    const bool is_large_;
};

} // namespace

const picture *decoder_session::decode(std::span<const std::uint8_t> coded,
                                       const jpeg_details &details) {
    // Not all who send it say how large it is.
    const std::int64_t pixels =
        std::max(std::int64_t{details.width} * details.height, last_pixels_);
    const bool is_large = pixels > usual_pixels;
    const bool needs_place = is_large && kind_ != codec::jpeg;
    if (library_ == nullptr) library_ = make_decoder(kind_);
    // A video that became smaller gives its place back; one without a place tries again with each
    // large picture.
    if (!needs_place) place_.reset();
    if (needs_place && place_ == nullptr) place_ = large_video::find_place();
    keeps_nothing_ = needs_place && place_ == nullptr;
    used_ms_ = kernel::now_ms();
    const turn mine(is_large);
    // The turn is held until the return, so it covers the whole decoding.
    const picture *const made = library_->decode(coded, details);
    if (made != nullptr) last_pixels_ = std::int64_t{made->width} * made->height;
    return made;
}

// To be called when the picture from decode() is no longer needed. A large video without a place
// gives up its decoder here, and with it all that later pictures could build on.
void decoder_session::end_picture() {
    if (keeps_nothing_) library_.reset();
}

void decoder_session::rest() {
    library_.reset();
    place_.reset();
}

// Zero while there is no decoder that could be dropped.
std::int64_t decoder_session::rest_at() const {
    return library_ == nullptr ? 0 : used_ms_ + rest_after_ms;
}

} // namespace dsp
