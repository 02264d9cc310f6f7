// This unit's own recordings, straight from the store. The URL asks for them as viewers do.
#include "delivery/replay/run.h"
#include "delivery/replay/sessions.h"
#include "delivery/replay/sound.h"
#include "vout/connections/feed.h"
#include "vout/connections/rounds.h"
#include "web/server/target.h"

#include <algorithm>

namespace {

replay_request request_of(const vout_connection &connection) {
    const std::string path = connection_path(connection);
    const std::size_t query = std::min(path.find('?'), path.size() - 1) + 1;
    http_request asked;
    asked.arguments = replay_arguments();
    asked.values = argument_values(asked.arguments, std::string_view(path).substr(query));
    replay_request wanted = replay_parse(asked);
    if (wanted.cameras == 0) wanted.cameras = ~mask64{0};
    return wanted;
}

void wait_until_due(vout_connection &connection, replay_pacer &pacer, const replay_place &place) {
    const std::int64_t ms = pacer.delay(kernel::now_ms(), place.in_milliseconds());
    if (ms >= kernel::ms_per_tick)
        OS_EVENT_FLAG_TIMEDWAIT(&connection.events, connection_wake,
                                OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr, ms / kernel::ms_per_tick);
}

bool show(connection_feed &feed, std::span<const std::uint8_t> record) {
    pic_struct picture = pic_header_load(record.first<pic_header_size>());
    const auto content = record.subspan(pic_header_size);
    const auto parts = pic_find_parts(picture, content);
    if (!parts) return true;
    picture.flags &= ~std::uint32_t{PIC_HAS_MASKS};
    return feed.show(picture, content.first(parts->comment.size() + parts->data.size()), "");
}

// What the cameras' microphones heard, where the URL asks for it.
class sound_beside {
  public:
    explicit sound_beside(const replay_request &wanted) {
        mask64 channels = wanted.audio_channels;
        if (wanted.audio_channel != 0) channels = wanted.cameras & -wanted.cameras;
        for (unsigned i = 0; i < 64; ++i)
            if (mask64_test_bit(channels, i))
                channels_.push_back(std::make_unique<recorded_sound>(static_cast<int>(i)));
    }

    void play(const connection_feed &feed, const replay_place &shown) const {
        for (const auto &each : channels_)
            for (auto record = each->next(shown.seconds, shown.milliseconds); !record.empty();
                 record = each->next(shown.seconds, shown.milliseconds)) {
                const aud_header header = aud_header_load(record.data());
                feed.play(header, record.subspan(aud_header_size + header.first_length));
            }
    }

  private:
    std::vector<std::unique_ptr<recorded_sound>> channels_;
};

} // namespace

round_end read_recording(vout_connection &connection) {
    const replay_request wanted = request_of(connection);
    // With a number of its own the replay goes on where the last one of that number has stopped, as
    // for viewers, of whom none has this name.
    const bool has_number = wanted.id != 0;
    replay_session session(has_number ? wanted.id : 1,
                           "\1monitor " + (has_number ? "" : connection_path(connection)));
    const auto goes_on = [&] { return !connection.is_stopped && !session.is_superseded(); };
    if (!session) return round_end::refused;
    if (wanted.forgets_place) session.forget();

    replay_run run(wanted, session.place(wanted.cameras));
    replay_pacer pacer(wanted.pace());
    connection_feed feed(connection);
    const sound_beside sound(wanted);
    replay_picture picture;
    if (!run.next(picture, goes_on)) return round_end::no_picture;
    do {
        if (!picture.is_known) wait_until_due(connection, pacer, picture.place);
        // Who comes next needn't wait for a single picture.
        if (connection.is_stopped || (!connection.is_one_shot && !goes_on())) break;
        if (!show(feed, picture.record)) return round_end::undecodable;
        if (picture.is_known) continue;
        session.save(picture.place, wanted.cameras, wanted.is_step());
        sound.play(feed, picture.place);
    } while (run.next(picture, goes_on));
    return round_end::complete;
}
