// What the scheduler keeps, shared by its sources.
//
// Two locks. A requester's `calls` is held while one of its callbacks runs, so they run one at a
// time and detaching can wait for them. The table's lock guards everything else; it is taken last
// and never held while a callback runs or somebody waits for room.
#pragma once

#include "capture/requests/imgrequest.h"
#include "runtime/sync/guarded.h"

#include <array>
#include <cstddef>
#include <memory>
#include <vector>

struct imgrequest_attachment {
    attachment_settings settings;
    std::uint32_t flags = 0;
    // Of the collections from here on: those before were asked for without this attachment, and
    // hold no places in its queue.
    std::uint64_t attached_at = 0;
    std::uint64_t start_sequence = 0; // of its first picture
    int reserved = 0;                 // places in its queue
    bool joining = false;             // begins with the collection that is being asked for
    bool refused = false;             // by its filter, for the picture that is being handed out
};

namespace imgrequest {

inline constexpr std::size_t most_requesters = 800;
inline constexpr std::size_t most_entries = 128; // of a codec
inline constexpr int first_interval = 1000;      // milliseconds, until a request tells another

struct requester {
    collection_control control = nullptr;
    void *user = nullptr;
    os_mutex calls{"imgrq"};

    // Guarded by the table's lock.
    mask64 cameras = 0;
    std::vector<std::shared_ptr<imgrequest_attachment>> attachments;
    std::uint32_t due = 0; // milliseconds
    int interval = first_interval;
    bool asked_at_once = false;
    bool destroyed = false;
};
using requester_ref = std::shared_ptr<requester>;

// One picture that was asked for.
struct entry {
    enum class state { free, pending, at_codec } state = state::free;
    std::uint32_t number = 0; // of the collection, once a codec has it
    requester_ref owner;
    collection_request request;
    int index = 0;        // among the request's pictures
    bool at_once = false; // a single picture for everybody, beside the stream
    img_struct *img = nullptr;
};

struct codec_queue {
    std::array<entry, most_entries> entries;
    std::uint32_t next_number = 1;
    int in_flight = 0; // collections
};

struct table {
    std::array<requester_ref, most_requesters> requesters;
    std::array<codec_queue, most_codecs> codecs;
    std::uint64_t sequence = 0; // of the latest collection
    int skipped = 0;
    int async = 0;
    bool initialised = false;
};
os_guarded<table> &shared();

// Null for a handle that is out of range or free.
requester_ref find(table &all, int handle);

// Takes back what no codec has begun with, since nobody wants it any more. The owner is told
// afterwards, with his `calls` held and the table free.
std::vector<collection_request> drop_pending(table &all, const requester &owner);
void tell_dropped(requester &owner, std::vector<collection_request> &dropped);

// ---------------------------------------------------------------- asking (generator.cpp)

void start_generator();
// It looks at once who is due.
void wake_generator();
// Queues a request for the owner's pictures, and keeps places for them. False when it can't be.
bool submit(table &all, const requester_ref &owner, collection_request &request, bool at_once);

// Whoever serves the codecs looks again.
void wake_codecs();

// ---------------------------------------------------------------- handing out (distribution.cpp)

// Gives the places back that an entry has in its owner's queues, and the entry itself.
void drop(entry &unsent);

// Completion callbacks to be made once the table's lock is free.
struct completion {
    collection_complete call;
    void *argument1;
    void *argument2;
    int status;
};
using completions = std::vector<completion>;
// Puts what the requester asked for into the picture's header.
void label(img_struct *img, const collection_request &request);
void set_alarm_text(img_struct *img, const collection_request &request);
void note_completion(completions &all, const imgrequest_attachment &attachment, int status);
void run(const completions &all, const collection_request &request);

// Has every filter of the requester say what it thinks of the picture. With its `calls` held.
void ask_filters(const requester &owner, const collection_request &request,
                 const pic_struct &picture);

// ---------------------------------------------------------------- who is watched (watched.cpp)

// Somebody came, left or changed; he waits for key pictures of the cameras in `begin`. Without
// locks.
void tell_watched(mask64 begin);

// ---------------------------------------------------------------- settings (codecs.cpp)

void create_settings();
void add_command();

} // namespace imgrequest
