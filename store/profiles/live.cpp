// Viewers: which requester each of a session's cameras is attached to.
#include "store/profiles/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "runtime/logger/logger.h"
#include "sysvars/core/core.h"

#include <array>
#include <memory>

using namespace profiles;

struct profile_session {
    profile_viewer viewer;
    bool shares = false;
    int dwell = -1; // the camera of those who watch one by one, from 0

    // An attachment is given back to the requester it was made with, so both are kept together.
    struct watched {
        int requester = -1;
        imgrequest_attachment *attachment = nullptr;
    };
    std::array<watched, profile_cameras> cameras{};
};

namespace {

// The viewer's level, or the recording when it is the same.
int requester_for(const profile_session &session, int camera) {
    const int level = session.viewer.level;
    // What network cameras made themselves costs nothing to share.
    if (!session.shares || vidfncs_is_network_camera(camera + 1) ||
        !mask64_test_bit(profile_recorded_cameras(), camera))
        return live_requester(camera, level);
    const collection_profile wanted = transmission_profile(camera, level);
    const collection_profile recorded = current_record_profile(camera);
    const bool is_same = wanted.compression == recorded.compression &&
                         wanted.resolution == recorded.resolution && recorded.interval() > 0 &&
                         recorded.interval() <= wanted.interval();
    const int requester = is_same ? record_requester(camera) : live_requester(camera, level);
    // follow_recording() asks again on restarts, so only a change is logged.
    if (requester != session.cameras.at(static_cast<std::size_t>(camera)).requester)
        log_printf(LOG_DEBUG,
                   "REC_PROF: profile_share_rec, sharing %d, match compression %d (%d), match "
                   "resolution %d (%s)\n",
                   is_same, wanted.compression, recorded.compression, wanted.resolution,
                   std::string(imgrequest_resolution_name(recorded.resolution)).c_str());
    return requester;
}

// The requester is entered before attaching and stays there on failure, with a null attachment
// that detach() takes for not attached.
bool attach(profile_session &session, int camera) {
    const profile_viewer &viewer = session.viewer;
    profile_session::watched &own = session.cameras.at(static_cast<std::size_t>(camera));
    own.requester = requester_for(session, camera);
    // One who stalls mustn't hold up the others.
    own.attachment =
        imgrequest_attach_to_requester(own.requester, {.queue = viewer.queue,
                                                       .flags = ATTACH_DROP_AND_RESTART,
                                                       .complete = viewer.complete,
                                                       .complete_argument1 = viewer.argument1,
                                                       .complete_argument2 = viewer.argument2});
    return own.attachment != nullptr;
}

void detach(profile_session &session, int camera) {
    profile_session::watched &own = session.cameras.at(static_cast<std::size_t>(camera));
    if (own.attachment != nullptr) imgrequest_detach_from_requester(own.requester, own.attachment);
    // Back to -1 and null, so a second call does nothing.
    own = {};
}

// The recording may have ended, or have become another than the level wants.
bool follow_recording(profile_session &session, int camera) {
    if (!session.shares) return false;
    const int present = session.cameras.at(static_cast<std::size_t>(camera)).requester;
    if (requester_for(session, camera) == present) return false;
    detach(session, camera);
    return attach(session, camera);
}

// The next camera of the session behind `camera`; the same when there is no other, -1 without any.
int camera_after(const profile_session &session, int camera) {
    for (int step = 1; step <= profile_cameras; ++step) {
        const int next = (camera + step) % profile_cameras;
        if (mask64_test_bit(session.viewer.cameras, static_cast<unsigned>(next))) return next;
    }
    return -1;
}

// Null for a level that there isn't, for a viewer left without a camera, or when an attachment
// fails. Otherwise the session belongs to the caller until profile_detach_live().
profile_session *open_session(const profile_viewer &viewer, bool shares) {
    if (viewer.level < 0 || viewer.level >= profile_levels) return nullptr;
    auto session = std::make_unique<profile_session>();
    session->viewer = viewer;
    // This comes before the search for the first camera, so that neither it nor a later dwell step
    // reaches one outside the live cameras.
    session->viewer.cameras &= safe_config.live_cameras.get();
    session->shares = shares;
    const int first = camera_after(*session, -1);
    if (first < 0) return nullptr;
    log_printf(LOG_DEBUG, "REC_PROF: profile_attach_live, trans profile %d\n", viewer.level);
    bool done = true;
    if (viewer.one_by_one) {
        session->dwell = first;
        done = attach(*session, first);
    } else {
        for (int camera = 0; camera < profile_cameras && done; ++camera)
            if (mask64_test_bit(session->viewer.cameras, static_cast<unsigned>(camera)))
                done = attach(*session, camera);
    }
    if (done) return session.release();
    // Gives back the attachments made so far and deletes the session, hence the release.
    profile_detach_live(session.release());
    return nullptr;
}

} // namespace

profile_session *profile_attach_live(const profile_viewer &viewer) {
    return open_session(viewer, false);
}

profile_session *profile_share_rec(const profile_viewer &viewer) {
    return open_session(viewer, shares_record_streams());
}

int profile_detach_live(profile_session *session) {
    // It owns the session until the function ends, so the caller's pointer is invalid afterwards.
    // Null is accepted and does nothing.
    const std::unique_ptr<profile_session> gone(session);
    if (gone == nullptr) return 0;
    // All at once, so that nobody hands out pictures while the others are detached.
    for (const profile_session::watched &each : gone->cameras)
        if (each.attachment != nullptr) imgrequest_disable_attachment(each.attachment);
    for (int camera = 0; camera < profile_cameras; ++camera) detach(*gone, camera);
    return 0;
}

// Gives -1 for a session that shows all its cameras at once, otherwise the camera now watched,
// counted from 1. With a single camera the attachment is kept as it is.
int profile_live_step_dwell_cam(profile_session *session) {
    if (session->dwell < 0) return -1;
    const int next = camera_after(*session, session->dwell);
    if (next != session->dwell) {
        detach(*session, session->dwell);
        attach(*session, next);
        session->dwell = next;
    }
    return next + 1;
}

// The argument counts cameras from 1 and the bits of the result count from 0, so 3 restarts index
// 2 only. With 0, sharing cameras whose requester has changed are attached anew, and of the others
// those with a disabled attachment are restarted.
mask64 profile_restart_live(profile_session *session, int camera) {
    mask64 restarted = 0;
    for (int index = 0; index < profile_cameras; ++index) {
        const profile_session::watched &own = session->cameras.at(static_cast<std::size_t>(index));
        if (own.attachment == nullptr) continue;
        if (camera == 0 && follow_recording(*session, index)) {
            mask64_set_bit(restarted, static_cast<unsigned>(index));
            continue;
        }
        const bool is_meant =
            camera > 0 ? index == camera - 1
                       : imgrequest_attachment_flags_set(own.attachment, ATTACH_DISABLED) != 0;
        if (is_meant && imgrequest_restart_attachment(own.requester, own.attachment) == 0)
            mask64_set_bit(restarted, static_cast<unsigned>(index));
    }
    if (camera > 0 && restarted == 0)
        log_printf(LOG_DEBUG,
                   "REC_PROF: profile_restart_live, camera %d is not in the camera_mask 0x%08llX\n",
                   camera, static_cast<unsigned long long>(session->viewer.cameras));
    return restarted;
}
