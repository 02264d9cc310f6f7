// Records of sound: made, joined for the drive, and read.
#include "runtime/bytes/bytes.h"
#include "store/record/record.h"
#include "streams/audio/audio.h"
#include "streams/sound/internal.h"
#include "streams/sound/samples.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace sound {

namespace {

// Bytes in front of a coded block that hold no samples; each byte behind them holds two, of four
// bits.
constexpr std::size_t adpcm_head = 4;

// A setting that can't be read counts as 0, that is, as switched off.
mask64 number_setting(const char *name) {
    std::array<char, 32> text{};
    if (sv_sysvar_value(name, text.data(), text.size()) != 0) return 0;
    return std::strtoull(text.data(), nullptr, 10);
}

} // namespace

// Only what milliseconds has below a second counts, so a running counter does as well: {10, 4321}
// gives 10321.
std::int64_t wall_ms(const moment &when) {
    return std::int64_t{when.seconds} * 1000 + when.milliseconds % 1000;
}

// Takes back from both clocks of a moment. {100, 250} less 500 gives second 99 and, as 250 is
// below 500, 4294966750 milliseconds: round is a multiple of 1000, so the remainder of 750 still
// fits the second.
moment moment_before(moment now, std::uint32_t back) {
    constexpr std::uint32_t round = 4'294'967'000; // time_ms begins anew there
    const auto seconds = static_cast<std::uint32_t>((wall_ms(now) - back) / 1000);
    const bool wraps = now.milliseconds < back;
    return {seconds, wraps ? now.milliseconds + round - back : now.milliseconds - back};
}

// Stores header.length as it is given, so callers set it to the size of coded first. The result is
// empty when there is no image or no room for the bytes.
img_ref make_record(const aud_header &header, std::span<const std::uint8_t> coded) {
    img_struct *const img = imgrequest_alloc_image_structure();
    if (img == nullptr) return {};
    img_ref made(img);
    const auto room = img_make_generic(img, aud_header_size + coded.size(), header.milliseconds);
    if (room.empty()) return {};
    aud_header_store(header, room.data());
    std::ranges::copy(coded, room.subspan(aud_header_size).begin());
    return made;
}

// The coded part is a view into bytes and must not outlive them.
std::optional<record_view> read_record(std::span<const std::uint8_t> bytes) {
    const auto info = record_examine(bytes);
    if (!info || info->type != record_type::audio) return std::nullopt;
    const aud_header header = aud_header_load(bytes.data());
    return record_view{header, bytes.subspan(aud_header_size + header.first_length, header.length)};
}

bool is_plain(std::uint32_t type) {
    constexpr std::array plain = {1, 11, 100, 101, 102, 103, 104, 105};
    return std::ranges::find(plain, static_cast<int>(type)) != plain.end();
}

// Finds the ADPCM type with the rate of the given one, so plain samples can be coded without
// changing their rate; a rate that none has ends at type 5.
int adpcm_type_of(std::uint32_t type) {
    constexpr std::array types = {5, 16, 6, 17, 96, 97, 98};
    const int rate = audio_rate_of(static_cast<int>(type));
    const auto found = std::ranges::find(types, rate, audio_rate_of);
    return found != types.end() ? *found : types[0];
}

// Plain samples of an odd length lose the last byte, and no bytes give an empty list, not nullopt:
// callers test for both.
std::optional<std::vector<std::int16_t>> decode(std::uint32_t type,
                                                std::span<const std::uint8_t> coded) {
    std::vector<std::int16_t> samples;
    if (is_plain(type)) {
        samples.resize(coded.size() / 2);
        for (std::size_t i = 0; i < samples.size(); ++i)
            samples[i] = static_cast<std::int16_t>(bytes::load_le16(&coded[2 * i]));
        return samples;
    }
    if (coded.size() <= adpcm_head) return std::nullopt;
    // Room for two samples a byte: a block of 204 bytes gets 400, then shrinks to the count really
    // decoded.
    samples.resize(2 * (coded.size() - adpcm_head));
    const int count = adpcm_decode_block(coded, samples.data());
    if (count < 0) return std::nullopt;
    samples.resize(static_cast<std::size_t>(count));
    return samples;
}

// As long as pictures are recorded, which it belongs to.
mask64 recorded_channels() {
    if (record_cameras() == 0) return 0;
    mask64 channels = number_setting("aud_rec_mask[0]") | number_setting("aud_rec_mask[1]") << 32;
    // Clears bit 36 and up, so that only aud_rec_rx can switch on the network's channel.
    channels &= (mask64{1} << network_channel) - 1;
    if (number_setting("aud_rec_rx") != 0) channels |= mask64{1} << network_channel;
    return channels;
}

// Keeps the first block's header, whose time then stands for the whole record, so blocks must
// follow without a gap and with one type until the next flush.
void recording::add(const aud_header &header, std::span<const std::uint8_t> coded, int samples) {
    if (samples_ == 0) {
        header_ = header;
        coded_.assign(coded.begin(), coded.end());
    } else { // the block before ends as this one begins
        const auto codes =
            audio_is_adpcm(static_cast<int>(header.type)) ? coded.subspan(adpcm_head) : coded;
        coded_.insert(coded_.end(), codes.begin(), codes.end());
    }
    samples_ += samples;
    // Half a second is full: at 8000 hertz that's 4000 samples.
    if (2 * samples_ >= audio_rate_of(static_cast<int>(header.type))) flush();
}

// samples_ at 0 marks it as empty, so a second flush does nothing; coded_ keeps its old bytes
// until the next add replaces them.
void recording::flush() {
    if (samples_ == 0) return;
    samples_ = 0;
    header_.length = static_cast<std::uint32_t>(coded_.size());
    if (const img_ref record = make_record(header_, coded_))
        record_add(REC_DOMAIN_ALL, record.get());
}

} // namespace sound

std::optional<sound_samples> sound_samples_of(const img_struct &img) {
    const auto record = sound::read_record(img.generic);
    if (!record) return std::nullopt;
    const aud_header &header = record->header;
    auto samples = sound::decode(header.type, record->coded);
    if (!samples || samples->empty()) return std::nullopt;
    return sound_samples{.channel = static_cast<int>(header.channel) - 1,
                         .rate = audio_rate_of(static_cast<int>(header.type)),
                         .wall_ms = static_cast<std::uint64_t>(
                             sound::wall_ms({header.seconds, header.milliseconds})),
                         .samples = std::move(*samples)};
}

sound_coding sound_coding_now() {
    const int type = sound::adpcm_type_of(static_cast<std::uint32_t>(audio_record_type()));
    return {type, audio_rate_of(type)};
}
