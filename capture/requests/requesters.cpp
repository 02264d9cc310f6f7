// Requesters and their attachments: who wants pictures, and into which queues.
#include "board/hwconfig/hwconfig.h"
#include "capture/requests/internal.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <utility>

using namespace imgrequest;

namespace imgrequest {

// Built on first use, so it doesn't matter in which order the sources' own statics are set up.
os_guarded<table> &shared() {
    static os_guarded<table> the_table("imgrequest");
    return the_table;
}

// Returns a reference of its own: the requester stays alive after the table's lock is freed, even
// when its slot is cleared meanwhile.
requester_ref find(table &all, int handle) {
    if (handle < 0 || handle >= static_cast<int>(most_requesters)) return nullptr;
    return all.requesters[static_cast<std::size_t>(handle)];
}

// Goes through the queues of all codecs, since a requester's pictures may wait at several. Entries
// that a codec already has are left to end in distribution. The requests are copied because the
// control can't be called under the table's lock. There is one copy for each entry, so a request
// with two waiting pictures is told of twice.
std::vector<collection_request> drop_pending(table &all, const requester &owner) {
    std::vector<collection_request> dropped;
    for (codec_queue &queue : all.codecs)
        for (entry &each : queue.entries) {
            if (each.owner.get() != &owner || each.state != entry::state::pending) continue;
            dropped.push_back(each.request);
            // Nobody will see this picture and count it off later, so it is done here.
            if (each.at_once) --all.async;
            drop(each);
        }
    return dropped;
}

void tell_dropped(requester &owner, std::vector<collection_request> &dropped) {
    for (collection_request &each : dropped)
        owner.control(&each, IMGREQUEST_REMOVE_REQUEST, owner.user, 0);
}

} // namespace imgrequest

namespace {

using attachment_ref = std::shared_ptr<imgrequest_attachment>;

// Where the attachment stands in its requester's list.
auto place_of(requester &owner, const imgrequest_attachment *attachment) {
    // Compares addresses only and never looks into the attachment, so a pointer that isn't in the
    // list is simply not found.
    return std::ranges::find(owner.attachments, attachment, &attachment_ref::get);
}

} // namespace

int imgrequest_create_requester(collection_control control, void *user, std::uint32_t first_due,
                                mask64 cameras) {
    auto created = std::make_shared<requester>();
    created->control = control;
    created->user = user;
    created->due = first_due;
    created->cameras = cameras;
    const auto all = shared().lock();
    // The handle is the lowest free slot: with 0 and 2 taken it is 1. Handles of destroyed
    // requesters are thus given out again.
    const auto slot = std::ranges::find(all->requesters, nullptr);
    if (slot == all->requesters.end()) {
        log_printf(LOG_DEBUG, "IMGREQUEST: No spare entries found in "
                              "imgrequest_create_requester()\n");
        return -1;
    }
    *slot = std::move(created);
    return static_cast<int>(slot - all->requesters.begin());
}

// Clears the slot first, so that no new caller finds the requester, and then waits for a callback
// that is still running. The table's lock must be free by then, because it is the one taken last.
// The local reference is declared outside the block and so outlives the guard on the requester's
// own mutex.
int imgrequest_destroy_requester(int handle) {
    requester_ref destroyed;
    {
        const auto all = shared().lock();
        destroyed = find(*all, handle);
        if (destroyed == nullptr) {
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: imgrequest_destroy_requester failed, image requester %d is "
                       "invalid\n",
                       handle);
            return -1;
        }
        if (!destroyed->attachments.empty()) {
            log_printf(
                LOG_DEBUG,
                "IMGREQUEST: imgrequest_destroy_requester, handle = %d, unable to destroy %d "
                "attachments still active\n",
                handle, static_cast<int>(destroyed->attachments.size()));
            return -1;
        }
        // What codecs are still at keeps the requester, so nobody else gets its pictures.
        destroyed->destroyed = true;
        all->requesters[static_cast<std::size_t>(handle)] = nullptr;
    }
    const os_mutex_guard last_callback(destroyed->calls);
    return 0;
}

int imgrequest_set_camera_mask(int handle, mask64 cameras) {
    mask64 added = 0;
    {
        const auto all = shared().lock();
        const requester_ref changed = find(*all, handle);
        if (changed == nullptr) return -1;
        // Stores the new mask and keeps only what the old one lacked: from 0b0011 to 0b0110 leaves
        // 0b0100, so key pictures are awaited for camera 3 alone.
        added = cameras & ~std::exchange(changed->cameras, cameras);
    }
    tell_watched(added);
    return 0;
}

// ---------------------------------------------------------------- attachments

int imgrequest_queue_size(int pictures) {
    // Each codec may have five collections under way: 4 pictures and two codecs need 4 + 5 * 2 + 1
    // = 15 places. A codec count of 0 is taken as one.
    return pictures + most_collections * std::max(hw_config.codecs, 1) + 1;
}

imgrequest_attachment *imgrequest_attach_to_requester(int handle,
                                                      const attachment_settings &settings) {
    auto attached = std::make_shared<imgrequest_attachment>();
    attached->settings = settings;
    // The restart flag makes a new attachment begin with a key picture, whatever the settings say.
    attached->flags = settings.flags | ATTACH_RESTART;
    requester_ref owner;
    mask64 waits_for = 0;
    {
        const auto all = shared().lock();
        if (!all->initialised) {
            log_printf(LOG_DEBUG, "IMGREQUEST: Attempt to attach while not initialised\n");
            return nullptr;
        }
        owner = find(*all, handle);
        if (owner == nullptr || buffqueue_size(settings.queue) < 0) {
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: imgrequest_attach_to_requester failed to create a new "
                       "attachment structure for request handle %d\n",
                       handle);
            return nullptr;
        }
        // Read under the same lock as the insertion below, so no collection can be numbered
        // between the two.
        attached->attached_at = all->sequence;
        // After weeks without users its time seems to lie ahead, since the count wraps around.
        if (static_cast<std::int32_t>(owner->due - timer_get_ticks()) > owner->interval)
            owner->due = timer_get_ticks();
        owner->attachments.push_back(attached);
        waits_for = owner->cameras;
        if (owner->attachments.size() == 1)
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: imgrequest_attach_to_requester, found new attachment handle %d "
                       "%p\n",
                       handle, static_cast<void *>(attached.get()));
    }
    // The generator may be sleeping until a later time, and both calls take place without the
    // table's lock, which the hook may need itself.
    wake_generator();
    tell_watched(waits_for);
    // The list owns the attachment; the caller's pointer holds good only until it is detached.
    return attached.get();
}

// Works in two steps. Under the table's lock the attachment leaves the list and gives back its
// places; then, with only `calls` held, the owner hears which requests were dropped. Taking
// `calls` also waits for a running callback, so none uses the caller's arguments after the return.
int imgrequest_detach_from_requester(int handle, imgrequest_attachment *attachment) {
    requester_ref owner;
    attachment_ref gone; // its filter may still be asked, until `calls` is free
    std::vector<collection_request> dropped;
    bool was_last = false;
    {
        const auto all = shared().lock();
        owner = find(*all, handle);
        const bool known =
            owner != nullptr && place_of(*owner, attachment) != owner->attachments.end();
        if (!known) {
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: imgrequest_detach_from_requester failed, image requester %d, "
                       "attachment %p was not found in the attachment list is NULL\n",
                       handle, static_cast<void *>(attachment));
            return -1;
        }
        was_last = owner->attachments.size() == 1;
        // While others are attached they still want the waiting pictures, so only the last one to
        // go takes them back.
        if (was_last) dropped = drop_pending(*all, *owner);
        const auto place = place_of(*owner, attachment);
        gone = *place;
        owner->attachments.erase(place);
        // What is still reserved after drop_pending() was kept for pictures that this attachment
        // will no longer get.
        if (gone->reserved > 0) buffqueue_free_reserved_space(gone->settings.queue, gone->reserved);
        gone->flags = ATTACH_DISABLED; // for whoever waits for room in its queue
    }
    {
        const os_mutex_guard last_callback(owner->calls);
        tell_dropped(*owner, dropped);
    }
    // The set of watched cameras may have shrunk, but nobody waits for a key picture, hence the
    // empty mask.
    if (was_last) tell_watched(0);
    return 0;
}

int imgrequest_restart_attachment(int handle, imgrequest_attachment *attachment) {
    requester_ref owner;
    mask64 waits_for = 0;
    {
        const auto all = shared().lock();
        owner = find(*all, handle);
        if (owner == nullptr || place_of(*owner, attachment) == owner->attachments.end()) {
            log_printf(LOG_DEBUG,
                       "IMGREQUEST: imgrequest_restart_attachment failed, image requester %d, "
                       "attachment %p was not found\n",
                       handle, static_cast<void *>(attachment));
            return -1;
        }
        // Restart and disabled exclude each other, here and in imgrequest_disable_attachment().
        // Flags 0x03 become 0x07 and then 0x05: the drop flag stays, disabled goes.
        attachment->flags = (attachment->flags | ATTACH_RESTART) & ~std::uint32_t{ATTACH_DISABLED};
        waits_for = owner->cameras;
    }
    tell_watched(waits_for);
    return 0;
}

// Changes flags only: the attachment stays in the list and keeps its reserved places, and its
// cameras still count as watched. There is no lookup, so it must not have been detached.
int imgrequest_disable_attachment(imgrequest_attachment *attachment) {
    if (attachment == nullptr) return -1;
    const auto all = shared().lock();
    attachment->flags = (attachment->flags | ATTACH_DISABLED) & ~std::uint32_t{ATTACH_RESTART};
    return 0;
}

int imgrequest_attachment_flags_set(const imgrequest_attachment *attachment, std::uint32_t flags) {
    const auto all = shared().lock();
    // All bits must match: flags 0x05 asked for 0x06 leave 0x04, which gives 0.
    return (attachment->flags & flags) == flags ? 1 : 0;
}

// An empty list is ruled out first, since all_of() would be true for it. One disabled attachment
// makes the answer false, because disabling clears the restart flag.
bool imgrequest_waits_for_first(int handle) {
    const auto all = shared().lock();
    const requester_ref asked = find(*all, handle);
    return asked != nullptr && !asked->attachments.empty() &&
           std::ranges::all_of(asked->attachments, [](const attachment_ref &each) {
               return (each->flags & ATTACH_RESTART) != 0;
           });
}
