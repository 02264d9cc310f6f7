// Where accepted requests wait, and how they end.
#include "vout/framestore/internal.h"

#include <algorithm>
#include <utility>

namespace framestores {

namespace {

void end_pictures(state &all, segment_state &segment) {
    segment.ended = all.moment;
    segment.picture = nullptr;
}

// Ends the live requests that `which` chooses.
template <typename Test> void halt_live(state &all, Test which) {
    std::vector<pending> rest;
    for (const pending &each : all.live) {
        if (!which(*each.request)) {
            rest.push_back(each);
            continue;
        }
        end_pictures(all, all.segments[each.request->display.segment]);
        fsto_store_request_params(each.request->display.camera, 0, nullptr);
        post({.whose = each, .status = FSTO_HALTED, .is_last = true});
    }
    ++all.moment;
    all.live = std::move(rest);
}

// Clears and halts need nothing but their turn.
void post_repeats(const pending &one, job next) {
    next.whose = one;
    for (int left = one.left; left > 0; --left) {
        next.is_last = left == 1;
        post(next);
    }
}

void start_live(state &all, const pending &one) {
    const fsto_display &display = one.request->display;
    halt_live(all,
              [&](const fsto_request &other) { return other.display.segment == display.segment; });
    one.request->status = display.hold ? FSTO_ON_HOLD : FSTO_QUEUED_FOR_COLLECTION;
    fsto_store_request_params(display.camera, 0, one.request);
    all.live.push_back(one);
    update_cameras();
}

void clear(state &all, const pending &one) {
    const place where = place_of(all, one);
    end_pictures(all, all.segments[where.segment]);
    ++all.moment;
    post_repeats(one, {.is_clear = true, .where = where});
}

// The decoder can't be stopped: a halt ends with the pictures that it has.
void finish_halt(state &all) {
    if (all.halt.request == nullptr || all.decoding > 0) return;
    for (const pending &each : std::exchange(all.halted, {}))
        post({.whose = each, .status = FSTO_HALTED, .is_last = true});
    post_repeats(std::exchange(all.halt, {}), {});
    for (const pending &each : std::exchange(all.after_halt, {})) dispatch(all, each);
}

void halt_everything(state &all, const pending &one) {
    one.request->status = FSTO_HALTING;
    all.halt = one;
    all.halted.assign(all.coded.begin(), all.coded.end());
    all.coded.clear();
    halt_live(all, [](const fsto_request &) { return true; });
    for (segment_state &each : all.segments) {
        end_pictures(all, each);
        each.decoded_camera = 0;
    }
    ++all.moment;
    update_cameras();
    finish_halt(all);
}

} // namespace

os_guarded<state> &shared() {
    static auto &only = *new os_guarded<state>("fsto"); // the tasks never end
    return only;
}

place place_of(const state &all, const pending &one) {
    const fsto_request &request = *one.request;
    const fsto_display &display = request.display;
    // Pairs of lines belong to two fields, and DMA takes four pixels at a time. Neighbours stay
    // side by side.
    const auto edge = [](int position, int step) { return position & ~(step - 1); };
    const int x = all.geometry.start_pixel + display.x;
    const int y = all.geometry.start_line + display.y;
    const int left = edge(x, 4);
    const int top = edge(y, 2);
    return {.segment = display.segment,
            .area = {.x = left,
                     .y = top,
                     .width = std::max(edge(x + display.width, 4) - left, 4),
                     .lines = std::max(edge(y + display.height, 2) - top, 2)},
            .plane = display.overlay_plane,
            .private_area = request.private_area,
            .timestamp = request.timestamp,
            .moment = one.moment};
}

void dispatch(state &all, const pending &one) {
    if (all.halt.request != nullptr) {
        one.request->status = FSTO_AFTER_HALT;
        all.after_halt.push_back(one);
        return;
    }
    pending now = one;
    now.moment = all.moment;
    switch (one.request->display.operation) {
    case FSTO_LIVE: return start_live(all, now);
    case FSTO_CLEAR: return clear(all, now);
    case FSTO_HALT: return halt_everything(all, now);
    case FSTO_HALT_CAMERA:
        halt_live(all, [camera = one.request->display.camera](const fsto_request &other) {
            return other.display.camera == camera;
        });
        update_cameras();
        return post_repeats(now, {});
    default: one.request->status = FSTO_QUEUED_FOR_DECODING; all.coded.push_back(now);
    }
}

void complete(const job &finished) {
    pending whose = finished.whose;
    fsto_request *const request = whose.request;
    int status = finished.status;
    bool is_last = finished.is_last;
    if (finished.from_decoder) {
        const bool is_halted = shared().lock()->halt.request != nullptr;
        if (is_halted) status = FSTO_HALTED;
        is_last = is_halted || --whose.left == 0;
    }
    if (request != nullptr) {
        request->status = status;
        request->is_last = is_last;
        if (request->callback != nullptr) request->callback(0, request);
    }
    {
        const auto all = shared().lock();
        if (request != nullptr && !is_last) // or it may be gone
            request->status = finished.from_decoder   ? FSTO_QUEUED_FOR_DECODING
                              : request->display.hold ? FSTO_ON_HOLD
                                                      : FSTO_QUEUED_FOR_COLLECTION;
        if (!finished.from_decoder) {
            if (finished.picture != nullptr) --all->segments[finished.where.segment].scaling;
            return;
        }
        --all->decoding;
        const bool is_halted = all->halt.request != nullptr;
        if (!is_last && is_halted) all->halted.push_back(whose);
        if (!is_last && !is_halted) all->coded.push_back(whose);
        finish_halt(*all);
    }
    start_next_decompress();
}

} // namespace framestores
