// Sound that comes with the cameras of other units.
#include "capture/requests/imgrequest.h"
#include "store/record/record.h"
#include "streams/imgstreams/imgstreams.h"
#include "streams/localstreams/localstreams.h"
#include "streams/sound/internal.h"

namespace sound {

namespace {

// In "streamrx".
void take(int camera, const aud_header &sent, std::span<const std::uint8_t> coded) {
    // Cameras count from 1, channels from 0; from first_other_channel on there are no cameras.
    const int channel = camera - 1;
    if (channel < 0 || channel >= first_other_channel) return;
    const bool is_recorded = mask64_test_bit(recorded_now, static_cast<unsigned>(channel));
    const bool is_streamed =
        mask64_test_bit(local_streams_cameras(), static_cast<unsigned>(channel));
    // Nobody wants it, so it isn't even decoded.
    if (!is_recorded && !is_streamed && !is_heard(channel)) return;
    // Decoded only as a test: the samples aren't used, and the coded bytes go on unchanged.
    const auto samples = decode(sent.type, coded);
    if (!samples || samples->empty()) return;
    aud_header header = sent;
    // Type and time stay those of the sender; channel and lengths must describe this record, as
    // read_record finds the sound by first_length and length.
    header.version = aud_version;
    header.channel = static_cast<std::uint32_t>(camera);
    header.first_length = 0;
    header.length = static_cast<std::uint32_t>(coded.size());
    // Needs no image, so streams get the sound even when make_record fails.
    if (is_streamed) local_streams_post_sound(camera, header, coded);
    const img_ref record = make_record(header, coded);
    if (!record) return;
    // A block may be missing before it, so it stays by itself.
    if (is_recorded) record_add(REC_DOMAIN_ALL, record.get());
    if (is_heard(channel)) imgrequest_distribute_img_struct(-1, -1, channel, record.get());
}

} // namespace

void serve_streams() {
    img_stream_calls.sound = take;
}

} // namespace sound
