// Pictures from before an event: collected all the time for cameras that have a buffer, into which
// the codec puts them. Nobody else gets them.
#include "store/profiles/internal.h"
#include "store/profiles/settings.h"

#include "capture/pretrig/pretrig.h"

#include <algorithm>

namespace profiles {

namespace {

camera_values intervals;
std::array<imgrequest_attachment *, profile_cameras> attachments{};

int take_none(const collection_request *, void *, void *, const pic_struct *) {
    return 0;
}

imgrequest_attachment *attach(int camera) {
    // Places are reserved for each picture, and given back.
    static const int queue = buffqueue_create(2 * most_collections + 2 * profile_cameras);
    return imgrequest_attach_to_requester(pretrigger_requester(camera),
                                          {.queue = queue, .filter = take_none});
}

// An event whose recording hasn't begun goes on with the single pictures, up to the first key
// picture. What the recording has by then isn't kept for the next event, too.
void follow_event(int camera) {
    static mask64 events = 0;
    static mask64 waiting = 0;
    const mask64 bit = mask64{1} << static_cast<unsigned>(camera);
    const bool was_event = (events & bit) != 0;
    const bool has_waited = (waiting & bit) != 0;
    const bool is_event = profile_is_event(camera + 1);
    const bool waits = is_event && waits_for_video(camera);
    events = is_event ? events | bit : events & ~bit;
    waiting = waits ? waiting | bit : waiting & ~bit;
    if (has_waited && pretrig_bytes_held(bit) > 0) pretrig_archive(camera + 1);
    if (was_event && !has_waited && !waits && has_video(camera)) pretrig_forget(camera + 1);
}

} // namespace

collection_profile pretrigger_profile(int camera) {
    collection_profile profile = current_record_profile(camera);
    profile.compression = PROFILE_JPEG;
    profile.jpeg_interval = value_of(intervals, camera);
    return profile;
}

void create_pretrigger_settings() {
    std::ranges::fill(intervals, 200);
    const sv_definition table[] = {
        {"rec_prof_pretrig_ms_update", SV_SIGNED | SV_INDEXED, intervals.data(), 4, profile_cameras,
         nullptr, "Milliseconds from one picture to the next of those that are kept for events"},
    };
    sv_register(create_sysvar_group("pretrig"), table);
}

} // namespace profiles

using namespace profiles;

void profile_follow_pretrigger() {
    for (int camera = 0; camera < profile_cameras; ++camera) {
        follow_event(camera);
        imgrequest_attachment *&own = attachments.at(static_cast<std::size_t>(camera));
        const bool is_wanted = pretrig_has_buffer(camera + 1) && value_of(intervals, camera) > 0 &&
                               pretrigger_requester(camera) >= 0 && !is_recorded_as_video(camera);
        if (is_wanted == (own != nullptr)) continue;
        if (is_wanted)
            own = attach(camera);
        else
            imgrequest_detach_from_requester(pretrigger_requester(camera),
                                             std::exchange(own, nullptr));
    }
}
