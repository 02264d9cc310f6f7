// What each segment of a channel shows, and the operations that change it.
#include "vout/decoder/decoder.h"

#include "runtime/logger/logger.h"
#include "sysvars/registry/sysvars.h"
#include "vout/decoder/internal.h"

#include <algorithm>
#include <deque>
#include <utility>

using namespace decoder;

namespace {

// find_place gives the first two before the segment has been touched. not_accepted follows a
// failed submit, when the segment's state already names the new picture.
constexpr int no_segment = -2;
constexpr int no_geometry = -3;
constexpr int not_accepted = -5;

// One block without gaps, because decoder_register_vars hands it out as a flat table of 32 words
// per channel: channel 2, segment 5 is element 2 x 32 + 5 = 69. It is written under the channel's
// lock.
std::array<std::array<sv_word, most_vout_segments>, vout_framestores> last_display_times;

// A number out of range throws, a negative one too, since it becomes a huge size_t. Callers
// therefore go through is_segment or find_place first.
segment_state &segment_of(channel_state &state, int segment) {
    return state.segments.at(static_cast<std::size_t>(segment));
}

sv_word &display_time_of(int channel, int segment) {
    return last_display_times.at(static_cast<std::size_t>(channel))
        .at(static_cast<std::size_t>(segment));
}

bool is_segment(int segment) {
    return segment >= 0 && segment < most_vout_segments;
}

// Nothing would come out as "decoded"; prepare asks for a name only when the segment shows
// something.
const char *name_of(content shown) {
    return shown == content::live ? "live" : "decoded";
}

// ---------------------------------------------------------------- black

// Ends the live picture that runs there. Nobody waits for it: the framestore takes one request
// after the other.
void stop_live(int channel, segment_state &state, int segment) {
    // The request needs the old camera and place, so this has to run before either is replaced.
    // is_live goes off whatever the framestore answers, so a second call sends no second halt.
    if (!state.is_live) return;
    submit(make_request(channel, FSTO_HALT_CAMERA, segment, state.camera, state.place));
    state.is_live = false;
}

// What comes next isn't seen together with anything that was there before.
int clear(int channel, channel_state &state, int segment) {
    // The order matters: the halt goes out before the black, and both still name the old camera
    // and place. Only then is the state reset, even when the framestore refuses the black. The
    // place stays, and so does the lens, which decoder_set_lens may have set ahead of the next
    // picture.
    segment_state &one = segment_of(state, segment);
    stop_live(channel, one, segment);
    erase_lines(one);
    begin_turn(channel, segment);
    const int answer = submit(make_request(channel, FSTO_CLEAR, segment, one.camera, one.place));
    one.shows = content::nothing;
    one.camera = 0;
    one.private_area = {};
    display_time_of(channel, segment) = 0;
    return answer;
}

// The first to be shown takes the monitor from the start-up's live picture.
void clear_everything(int channel, channel_state &state) {
    // The exchange lets the general halt go out once per channel; later calls only clear what the
    // segments show.
    if (!std::exchange(state.is_ours, true)) submit(make_request(channel, FSTO_HALT, 0, 0, {}));
    for (int segment = 0; segment < most_vout_segments; ++segment)
        if (segment_of(state, segment).shows != content::nothing) clear(channel, state, segment);
    // Segment 0 borrows the size of the whole monitor, so that the gaps between segments turn
    // black as well. It keeps this place until prepare or decoder_clear_segment gives it its own
    // again.
    const vout_mode_geometry area = voutconfig_get_config(channel);
    segment_of(state, 0).place = {.width = area.width, .height = area.height};
    clear(channel, state, 0);
}

// Makes room for the next picture where something else was shown.
void prepare(int channel, channel_state &state, int segment, content next, int camera,
             const vout_segment &place) {
    if (!state.is_ours) clear_everything(channel, state);
    segment_state &one = segment_of(state, segment);
    // The same kind of picture from the same camera follows without black between. Decoded camera
    // 4 after decoded camera 4 goes straight on; decoded camera 4 after live camera 4 is cleared
    // first.
    if (one.shows != content::nothing && (one.shows != next || one.camera != camera)) {
        log_printf(LOG_DEBUG, "DECODER: segment (%d,%d) showed camera %d %s, now %d %s\n", channel,
                   segment, one.camera, name_of(one.shows), camera, name_of(next));
        clear(channel, state, segment);
    }
    // Set after clear, which resets the first two. The place is taken over even when nothing was
    // cleared.
    one.shows = next;
    one.camera = camera;
    one.place = place;
}

// one.lens is the lens of the camera, used_lens the one that the framestore last took. Keeping
// both lets a picture from a file go without a lens and the camera's come back afterwards. If the
// framestore refuses, used_lens stays as it was and the next call tries again.
void use_lens(int channel, int segment, segment_state &one, bool is_from_file) {
    one.shows_file = is_from_file;
    const fsto_lens wanted = is_from_file ? fsto_lens() : one.lens;
    if (one.used_lens != wanted && fsto_set_lens(channel, segment, wanted) == 0)
        one.used_lens = wanted;
}

// ---------------------------------------------------------------- live pictures

int submit_live(int channel, segment_state &one, int segment) {
    // The area is read anew for each request, so submitting again is enough to bring a changed one
    // to the screen. The request repeats until it is halted, and is_live tells whether there is
    // one to halt.
    one.private_area = privacy_zone_of(one.camera);
    auto made = make_request(channel, FSTO_LIVE, segment, one.camera, one.place);
    made->framestore.private_area = one.private_area;
    follow_live(*made);
    one.is_live = submit(std::move(made), fsto_endless) == 0;
    return one.is_live ? 0 : not_accepted;
}

// A camera has one live picture on a monitor.
void take_from_others(int channel, channel_state &state, int segment, int camera) {
    // Only live pictures count: a decoded picture of the same camera stays where it is. With
    // camera 4 live in segment 1 and now wanted in segment 2, segment 1 is halted and goes black.
    for (int other = 0; other < most_vout_segments; ++other) {
        const segment_state &one = segment_of(state, other);
        if (other == segment || !one.is_live || one.camera != camera) continue;
        log_printf(LOG_DEBUG, "DECODER: Clearing cam %d from seg %d, now in use for seg %d\n",
                   camera, other, segment);
        clear(channel, state, other);
    }
}

int find_displayable(int channel, const channel_state &state, int segment, vout_segment *place) {
    const int answer = find_place(channel, state, segment, place);
    if (answer == no_segment)
        log_printf(LOG_DEBUG,
                   "DECODER: segment %d is not displayable in layout %d, (max segments=%d)\n",
                   segment, state.layout, voutconfig_get_layout_segments(channel, state.layout));
    return answer;
}

// ---------------------------------------------------------------- decoded pictures

int submit_picture(int channel, channel_state &state, int segment, const vout_segment &place,
                   const decoder_picture &picture, decoder_done done, void *argument) {
    // Runs under the channel's lock, with a place of the source already claimed. A camera number
    // below 1 counts as 1, since 0 is what clear leaves in an empty segment.
    const pic_struct &header = *picture.header;
    const int camera = std::max(header.camera, 1);
    const bool is_from_file = (header.flags & PIC_FROM_FILE) != 0;
    segment_state &one = segment_of(state, segment);
    // Why there is no live picture is told over it: it comes back by itself.
    if (!is_from_file || !one.is_live)
        prepare(channel, state, segment, content::decoded, camera, place);
    // A picture from a file leaves the stored lens alone, so that a live camera beneath it gets
    // its own back.
    if (!is_from_file) one.lens = picture.lens;
    use_lens(channel, segment, one, is_from_file);

    auto made = make_request(channel, FSTO_DECOMPRESS, segment, camera, place);
    fsto_request &framestore = made->framestore;
    framestore.data = picture.data;
    framestore.length = header.size;
    framestore.picture = picture.header;
    framestore.timestamp = picture.timestamp;
    // The area from before is handed in as well, for pictures whose own text can't be read.
    framestore.private_area = private_area_in(picture, one.private_area);
    // While a live picture runs, the stored area is the live one's, and update_private_areas
    // compares it with the camera's setting. The area of a file's picture would look like a change
    // there.
    if (!one.is_live) one.private_area = framestore.private_area;
    made->done = done;
    made->argument = argument;
    made->source = picture.source;

    // This reads the header and comment, so it must come before submit, after which the caller may
    // have freed them. A time of 0 or less leaves the last known one in place.
    describe_picture(channel, segment, state, picture);
    if (header.time > 0) display_time_of(channel, segment) = header.time;
    // From here on the picture may be gone.
    return submit(std::move(made)) == 0 ? 0 : not_accepted;
}

// 0 when the framestore calls `done`.
int decode(int channel, int segment, const decoder_picture &picture, decoder_done done,
           void *argument) {
    // A claim may wait for seconds until an earlier picture of the source is done, so the
    // channel's lock isn't held meanwhile. The place is looked up before the claim, to refuse at
    // once what can't be shown, and again after it.
    auto *const shared = find_channel(channel);
    if (shared == nullptr || picture.source < 0 || picture.source >= vout_framestores) return -1;
    vout_segment place;
    if (const int answer = find_place(channel, *shared->lock(), segment, &place); answer != 0)
        return answer;
    if (!claim_source(channel, picture.source)) return -1;
    const auto state = shared->lock();
    int answer = find_place(channel, *state, segment, &place); // as the layout is now
    if (answer == 0)
        answer = submit_picture(channel, *state, segment, place, picture, done, argument);
    // A refused picture gives its place back here; an accepted one keeps it until the framestore
    // has answered.
    if (answer != 0) release_source(channel, picture.source);
    return answer;
}

} // namespace

namespace decoder {

// Null for a channel out of range. The first call makes all channels; the deque builds each where
// it stays, so the pointers handed out remain good.
os_guarded<channel_state> *find_channel(int channel) {
    static auto &all = *[] {
        auto *const made = new std::deque<os_guarded<channel_state>>; // the tasks never end
        for (int n = 0; n < vout_framestores; ++n) made->emplace_back("DEC_CLR");
        return made;
    }();
    const bool exists = channel >= 0 && channel < vout_framestores;
    return exists ? &all[static_cast<std::size_t>(channel)] : nullptr;
}

// The caller holds the lock of `state`, whose layout decides. A segment beyond the layout's count
// gives -2; one that has no geometry, or one with a width or height of 0, gives -3.
int find_place(int channel, const channel_state &state, int segment, vout_segment *place) {
    if (!is_segment(segment) || segment >= voutconfig_get_layout_segments(channel, state.layout))
        return no_segment;
    const int mode = voutconfig_get_active_mode(channel);
    const bool has_size = voutconfig_get_segment(mode, state.layout, segment, place) == 0 &&
                          place->width > 0 && place->height > 0;
    if (has_size) return 0;
    log_printf(LOG_DEBUG,
               "DECODER: No segment format data for logical_output_fstore %d, layout %d, segment "
               "%d\n",
               channel, state.layout, segment);
    return no_geometry;
}

// The channel must exist, as the pointer isn't checked here.
void update_live(int channel) {
    const auto state = find_channel(channel)->lock();
    for (int segment = 0; segment < most_vout_segments; ++segment) {
        segment_state &one = segment_of(*state, segment);
        // A picture from a file may have been shown over the live one without a lens; this brings
        // the camera's lens back once the camera delivers again.
        if (one.is_live && !has_failed(channel, segment)) use_lens(channel, segment, one, false);
    }
    draw_title(channel, *state);
    describe_live(channel, *state);
    show_texts(channel, *state);
}

// Only live pictures whose area differs are asked for again, and without black between, so a
// changed setting doesn't interrupt the others. The channel must exist.
void update_private_areas(int channel) {
    const auto state = find_channel(channel)->lock();
    for (int segment = 0; segment < most_vout_segments; ++segment) {
        segment_state &one = segment_of(*state, segment);
        if (one.is_live && one.private_area != privacy_zone_of(one.camera))
            submit_live(channel, one, segment);
    }
}

} // namespace decoder

void decoder_register_vars() {
    // The static makes the body run once, however often this is called.
    [[maybe_unused]] static const bool registered = [] {
        // Static, because the registry keeps working with these addresses after the call.
        static sv_int aspect_conversion{0};
        static sv_int deinterlace{1};
        const sv_definition table[] = {
            {"disp_aspect_conv", SV_SIGNED, &aspect_conversion, 4, 1, nullptr,
             "Aspect conversion, for clients that show pictures"},
            {"adf_deinterlace", SV_SIGNED, &deinterlace, 4, 1, nullptr,
             "The same for deinterlacing; 1: on"},
            {"last_seg_display_time", SV_UNSIGNED | SV_INDEXED | SV_NO_STORE | SV_READ_ONLY,
             last_display_times.data(), 4, vout_framestores * most_vout_segments, nullptr,
             "When the decoded picture in each segment was taken: UTC seconds since 1970, 0 "
             "none; monitor x 32 + segment"},
        };
        register_private_areas();
        register_titles();
        return sv_register(SV_VIDOUT, table) == 0;
    }();
}

int init_decoder(int channel) {
    start_events();
    return find_channel(channel) != nullptr ? 0 : -1;
}

void decoder_set_layout(int channel, int layout) {
    auto *const shared = find_channel(channel);
    if (shared == nullptr) return;
    const auto state = shared->lock();
    // The same layout again changes nothing, except on a channel that hasn't been taken over yet:
    // its first call clears even then.
    if (state->is_ours && state->layout == layout) return;
    clear_everything(channel, *state);
    state->layout = layout;
}

// The segment is checked before any other one loses its picture. Asking again for the camera that
// is already live here sends a new request without black. The lens is set before the picture is
// asked for.
int live_image_fstore(int channel, int segment, int camera) {
    if (init_decoder(channel) != 0) return -1;
    const auto state = find_channel(channel)->lock();
    vout_segment place;
    if (const int answer = find_displayable(channel, *state, segment, &place); answer != 0)
        return answer;
    take_from_others(channel, *state, segment, camera);
    prepare(channel, *state, segment, content::live, camera, place);
    segment_state &one = segment_of(*state, segment);
    use_lens(channel, segment, one, false);
    return submit_live(channel, one, segment);
}

int decode_image_fstore(int channel, int segment, const decoder_picture &picture, decoder_done done,
                        void *argument) {
    init_decoder(channel);
    // Read now, because the picture may be gone when decode returns.
    const int camera = picture.header->camera;
    // Without picture data there is nothing to show: `done` hears of success at once, and neither
    // the channel nor the segment is checked.
    const bool is_text_only = picture.header->size <= 0;
    const int answer = is_text_only ? 0 : decode(channel, segment, picture, done, argument);
    if (answer != 0) log_printf(LOG_DEBUG, "DECODER: decode_image_fstore, status %d\n", answer);
    // An accepted picture is left to the framestore's answer, so `done` isn't called twice. The
    // channel's lock has been given back by now.
    if ((answer != 0 || is_text_only) && done != nullptr)
        done(channel, segment, camera, argument, answer != 0 ? FSTO_NOT_SHOWN : FSTO_DONE);
    return answer;
}

int decoder_halt_segment(int channel, int segment, int camera) {
    auto *const shared = find_channel(channel);
    if (shared == nullptr || !is_segment(segment)) return -1;
    const auto halted = std::make_shared<os_sem>(); // its own, so that nobody else's answers it
    OS_SEM_CREATE(halted.get(), "DEC_HALT", 0);
    {
        // The lock is held for the request only; during the wait below others may use the channel.
        const auto state = shared->lock();
        segment_state &one = segment_of(*state, segment);
        // Camera 0 stands for whichever is live. Nothing live, or another camera, means there is
        // nothing to wait for, which counts as success.
        if (!one.is_live || (camera != 0 && one.camera != camera)) return 0;
        auto made = make_request(channel, FSTO_HALT_CAMERA, segment, one.camera, one.place);
        made->halted = halted;
        // The segment still counts as showing this camera, so prepare puts black in front of
        // anything else that follows.
        one.is_live = false;
        if (submit(std::move(made)) != 0) return -1;
    }
    // In ticks of 10 ms: 1000 x 10 ms.
    constexpr int ten_seconds = 1000;
    if (os_sem_timedwait(halted.get(), ten_seconds) == 0) return 0;
    log_printf(LOG_ERROR, "DECODER: timed out waiting for framestore halt (fsto %d, seg %d)\n",
               channel, segment);
    return -1;
}

int decoder_clear_segment(int channel, int segment, bool force) {
    auto *const shared = find_channel(channel);
    if (shared == nullptr) return -1;
    const auto state = shared->lock();
    vout_segment place;
    if (find_displayable(channel, *state, segment, &place) != 0) return -1;
    segment_state &one = segment_of(*state, segment);
    if (one.shows == content::nothing && !force) {
        log_printf(LOG_DEBUG, "DECODER: Not clearing segment %d as cam unknown\n", segment);
        return 0;
    }
    // On a channel not yet taken over, this stops the start-up's picture first.
    if (!state->is_ours) clear_everything(channel, *state);
    // The black covers one.place, so it must be set before clear. Segment 0 may still have the
    // size of the whole monitor from clear_everything.
    one.place = place;
    return clear(channel, *state, segment) == 0 ? 0 : -1;
}

int decoder_clear_channel(int channel) {
    auto *const shared = find_channel(channel);
    if (shared == nullptr) return -1;
    clear_everything(channel, *shared->lock());
    return 0;
}

// The lens is stored even while a file's picture is shown, and then counts as success, because
// use_lens applies it later. Otherwise -1 tells that the framestore didn't take it.
int decoder_set_lens(int channel, int segment, const fsto_lens &lens) {
    auto *const shared = find_channel(channel);
    if (shared == nullptr || !is_segment(segment)) return -1;
    const auto state = shared->lock();
    segment_state &one = segment_of(*state, segment);
    one.lens = lens;
    use_lens(channel, segment, one, one.shows_file);
    return one.shows_file || one.used_lens == lens ? 0 : -1;
}
