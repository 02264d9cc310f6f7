// Asks every requester for its next request when it is due, and queues the request for its codec.
#include "board/systemstate/systemstate.h"
#include "capture/requests/internal.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>

using namespace imgrequest;

namespace {

constexpr int slow_control = 20; // milliseconds

os_event_flags somebody_new;

// ---------------------------------------------------------------- before the control is asked

bool is_disabled(const imgrequest_attachment &attachment) {
    return (attachment.flags & (ATTACH_DISABLED | ATTACH_RESTART)) == ATTACH_DISABLED;
}

// For a collection of two pictures, or as many as the queue can hold.
bool has_room(const imgrequest_attachment &attachment) {
    const int queue = attachment.settings.queue;
    return buffqueue_space_available(queue) >= std::min(buffqueue_size(queue), 2);
}

// Collecting waits for users who mustn't miss a picture. One who may begin again never holds up the
// others.
bool have_room(const requester &owner) {
    return std::ranges::all_of(owner.attachments, [&](const auto &each) {
        const bool may_miss = (each->flags & ATTACH_DROP_AND_RESTART) != 0;
        return is_disabled(*each) || (may_miss && owner.attachments.size() > 1) || has_room(*each);
    });
}

// True when there is somebody to collect for; `restart` when one of them begins with it.
bool prepare(requester &owner, collection_request &request) {
    const auto all = shared().lock();
    if (owner.destroyed || owner.attachments.empty()) return false;
    if (!have_room(owner)) {
        ++all->skipped;
        return false;
    }
    bool anybody = false;
    for (const auto &each : owner.attachments) {
        // Whoever was cut off begins again when there is room, not with every collection.
        each->joining = (each->flags & ATTACH_RESTART) != 0 && has_room(*each);
        request.restart |= each->joining;
        anybody |= each->joining || (each->flags & (ATTACH_RESTART | ATTACH_DISABLED)) == 0;
    }
    request.time = timer_get_ticks();
    return anybody;
}

// ---------------------------------------------------------------- queueing

bool makes_sense(const collection_request &request) {
    return request.camera > 0 && request.codec >= 0 && request.codec < most_codecs &&
           request.stream >= 0 && request.stream < most_streams && request.picture_count > 0 &&
           request.picture_count <= most_types;
}

void join(imgrequest_attachment &attachment, std::uint64_t sequence) {
    attachment.joining = false;
    attachment.start_sequence = sequence;
    attachment.flags &= ~(ATTACH_DISABLED | ATTACH_RESTART | ATTACH_RECEIVED);
    attachment.flags |= ATTACH_STARTED;
}

void ask(const requester_ref &who) {
    const os_mutex_guard calls(who->calls);
    collection_request asked;
    if (!prepare(*who, asked)) return;

    collection_request request = asked;
    const std::uint32_t begin = timer_get_ticks();
    const int answer = who->control(&request, IMGREQUEST_GET_NEXT_COLLECTION, who->user, 0);
    const std::uint32_t took = timer_ticks_since(begin);
    if (took > slow_control)
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: request_generator, warning !. collection_control function took %d "
                   "ms\n",
                   static_cast<int>(took));

    request.restart = asked.restart; // a control may have filled in a record of its own
    request.time = asked.time;
    const bool wanted = answer >= 0 && request.camera > 0;
    bool submitted = false;
    std::vector<collection_request> withdrawn;
    {
        const auto all = shared().lock();
        if (request.interval > 0) who->interval = request.interval;
        submitted = wanted && submit(*all, who, request, false);
        if (answer == IMGREQUEST_WITHDRAW) withdrawn = drop_pending(*all, *who);
        for (const auto &each : who->attachments) each->joining = false;
    }
    tell_dropped(*who, withdrawn);
    if (!wanted || submitted) return;
    for (int i = 0; i < request.picture_count; ++i)
        who->control(&request, IMGREQUEST_REMOVE_REQUEST, who->user, 0);
}

// ---------------------------------------------------------------- the thread

// Those to be asked now, and the milliseconds until the next one is due.
int collect_due(std::vector<requester_ref> &due) {
    const auto all = shared().lock();
    int next = first_interval;
    for (const requester_ref &each : all->requesters) {
        if (each == nullptr || each->attachments.empty()) continue;
        const auto left = static_cast<std::int32_t>(each->due - timer_get_ticks());
        if (left <= 0 || each->asked_at_once) due.push_back(each);
        if (left > 0) next = std::min(next, left);
    }
    return next;
}

void ask_in_turn(const requester_ref &who) {
    bool regular = false;
    {
        const auto all = shared().lock();
        regular = timer_deadline_passed(who->due);
        who->asked_at_once = false;
    }
    ask(who);
    if (!regular) return;
    const auto all = shared().lock();
    who->due += static_cast<std::uint32_t>(who->interval);
    if (timer_deadline_passed(who->due)) who->due = timer_get_ticks(); // lost time stays lost
}

void generator_main(std::intptr_t, void *) {
    std::vector<requester_ref> due;
    while (system_up_state() != SYSTEM_STOPPING) {
        const int next = collect_due(due);
        for (const requester_ref &each : due) ask_in_turn(each);
        if (due.empty())
            OS_EVENT_FLAG_TIMEDWAIT(&somebody_new, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr,
                                    (next + os_ms_per_tick() - 1) / os_ms_per_tick());
        due.clear();
    }
}

} // namespace

namespace imgrequest {

void start_generator() {
    OS_EVENT_FLAG_CREATE(&somebody_new, "imgreq");
    create_task("imgrq", generator_main, 0, nullptr, 16384, 4);
}

void wake_generator() {
    os_event_flag_set(&somebody_new, 1, OS_EVENT_OR);
}

bool submit(table &all, const requester_ref &owner, collection_request &request, bool at_once) {
    if (owner->attachments.empty()) return false;
    if (request.codec < 0) request.codec = imgrequest_default_codec_for_camera(request.camera);
    if (request.codec < 0) return false; // the camera is switched off
    if (!makes_sense(request)) {
        log_printf(LOG_DEBUG, "IMGREQUEST: request_generator, Failed to add entry to request "
                              "arrray\n");
        return false;
    }
    std::array<entry *, most_types> places{};
    const auto count = static_cast<std::size_t>(request.picture_count);
    std::size_t found = 0;
    for (entry &each : all.codecs[static_cast<std::size_t>(request.codec)].entries)
        if (found < count && each.state == entry::state::free) places[found++] = &each;
    if (found < count) {
        log_printf(LOG_DEBUG, "IMGREQUEST: request_generator, Insufficient space in request "
                              "arrray\n");
        return false;
    }

    all.sequence += count;
    request.sequence = all.sequence;
    for (const auto &each : owner->attachments) {
        if (each->joining && !at_once) join(*each, request.sequence);
        buffqueue_reserve_space(each->settings.queue, request.picture_count);
        each->reserved += request.picture_count;
    }
    for (std::size_t i = 0; i < count; ++i)
        *places[i] = {.state = entry::state::pending,
                      .owner = owner,
                      .request = request,
                      .index = static_cast<int>(i),
                      .at_once = at_once};
    wake_codecs();
    return true;
}

} // namespace imgrequest
