// The image request scheduler: who gets pictures of which camera, when, and from which codec.
//
// A consumer creates a requester, whose collection control decides what to collect next, and
// attaches one or more buffer queues to it. It reads pictures from its queues, releases them, and
// at the end detaches and destroys. Any thread may call.
//
// The callbacks of one requester run one at a time, in the scheduler's threads or the codecs'. They
// must not wait, and so not detach or destroy either.
#pragma once

#include "cameras/resolution/resolution.h"
#include "pictures/buffqueue/buffqueue.h"
#include "pictures/images/images.h"
#include "runtime/numbers/numbers.h"

#include <array>
#include <cstdint>
#include <string_view>

inline constexpr int most_codecs = 16;
inline constexpr int most_types = 2;       // pictures of a stream in one collection
inline constexpr int most_collections = 5; // that a codec has at a time

// Creates the heap of pictures, the settings and the threads. 0 or -1.
int imgrequest_init();

// ---------------------------------------------------------------- what is asked for

enum compression_type : int {
    COMPRESS_JPEG = 0,
    COMPRESS_MPEG4_P = 1,
    COMPRESS_MPEG4_GOV = 2,
    COMPRESS_MPEG4_I = 3,
    COMPRESS_H264 = 4,
    COMPRESS_ANALYTICS = 5, // data beside the pictures, which only analytics take
};

enum collection_mode : int {
    COLLECT_NORMAL = 0,
    COLLECT_PRETRIGGER = 1, // also into the pre-trigger buffer
    COLLECT_UNCOUNTED = 2,  // leaves the stream's frame count as it is
};

// One wish, as a collection control fills it in.
struct collection_request {
    int camera = 0;   // from 1; below 1 there is nothing to collect
    int priority = 0; // 0 first, then 1 and 2
    int stream = 0;   // 0 to 31
    int interval = 0; // milliseconds until the requester is asked again
    int codec = -1;   // -1: the camera's own

    int resolution = 0;                        // a resolution code
    int width = 0, height = 0;                 // for the resolution "Custom"
    int picture_count = 1;                     // compression types in use
    std::array<int, most_types> compression{}; // compression_type
    int target = 0;     // bytes of a JPEG picture, or bits per second of a stream
    int quality = 0;    // 0: whatever meets the target
    int gov_length = 0; // pictures from one key picture to the next; bit 16: of the other kind
    int mode = COLLECT_NORMAL;
    bool new_stream = false; // the codec begins anew, with a key picture

    int tag = 0;                       // goes into the picture's header ...
    std::uint32_t marks = 0;           // ... with these three bits, among its flags ...
    std::array<char, 32> alarm_text{}; // ... and this text, if any

    // Set by the scheduler before the control is called.
    bool restart = false;       // a new user waits, who must begin with a key picture
    std::uint32_t time = 0;     // milliseconds
    std::uint64_t sequence = 0; // afterwards; counts pictures asked for
};

// For each picture of a request that was accepted, either its start or its end without one is told,
// once.
enum collection_command : int {
    IMGREQUEST_GET_NEXT_COLLECTION = 0, // fill in the request: below 0 there is nothing now, and
                                        // with IMGREQUEST_WITHDRAW nothing of before either
    IMGREQUEST_COLLECTION_STARTED = 1,  // the codec has it: 1 asks for the next one at once
    IMGREQUEST_PICTURE_OFFERED = 2,     // 1 when the requester wants a picture like this
    IMGREQUEST_REMOVE_REQUEST = 4,      // no codec will have it
};
inline constexpr int IMGREQUEST_WITHDRAW = -2;
using collection_control = int (*)(collection_request *request, int command, void *user,
                                   int argument);

// ---------------------------------------------------------------- requesters and their queues

struct imgrequest_attachment;

// A handle from 0, or -1.
int imgrequest_create_requester(collection_control control, void *user, std::uint32_t first_due,
                                mask64 cameras);
// 0, or -1 while it has attachments. No callback runs once this has returned.
int imgrequest_destroy_requester(int handle);
int imgrequest_set_camera_mask(int handle, mask64 cameras);

enum attachment_flags : std::uint32_t {
    ATTACH_DROP_AND_RESTART = 0x01, // when the queue was full, begin again with a key picture
    ATTACH_DISABLED = 0x02,
    ATTACH_RESTART = 0x04, // waits for its first picture
    ATTACH_STARTED = 0x08,
    ATTACH_RECEIVED = 0x10,
    ATTACH_WAIT_FOR_SPACE = 0x20, // pictures of streams wait for the queue
};

// After each picture that was meant for the attachment: 0, or 1 when its queue was full.
using collection_complete = void (*)(const collection_request *request, void *argument1,
                                     void *argument2, int status);
// 0 when the attachment doesn't take the picture.
using picture_filter = int (*)(const collection_request *request, void *argument1, void *argument2,
                               const pic_struct *picture);

struct attachment_settings {
    int queue = -1;
    std::uint32_t flags = 0; // ATTACH_DROP_AND_RESTART, ATTACH_WAIT_FOR_SPACE
    collection_complete complete = nullptr;
    void *complete_argument1 = nullptr;
    void *complete_argument2 = nullptr;
    picture_filter filter = nullptr;
    void *filter_argument1 = nullptr;
    void *filter_argument2 = nullptr;
};

// How long a queue must be for somebody who may leave `pictures` unread: those that codecs are
// still at have places of their own.
int imgrequest_queue_size(int pictures);

// Null when it can't be done. Pictures come from the next collection on, a key picture first.
imgrequest_attachment *imgrequest_attach_to_requester(int handle,
                                                      const attachment_settings &settings);
// 0 or -1. No callback runs once this has returned. The queue stays the caller's.
int imgrequest_detach_from_requester(int handle, imgrequest_attachment *attachment);

int imgrequest_restart_attachment(int handle, imgrequest_attachment *attachment);
int imgrequest_disable_attachment(imgrequest_attachment *attachment);
// 1 when all the given flags are set.
int imgrequest_attachment_flags_set(const imgrequest_attachment *attachment, std::uint32_t flags);
// Whether somebody is attached, and nobody has had a key picture to begin with.
bool imgrequest_waits_for_first(int handle);

// One picture at once, beside what the control asks for. 0 or -1.
int imgrequest_async_request(int handle, int camera, int resolution, std::string_view alarm_text);
// Such requests that the recording hasn't seen yet; it counts them off.
int imgrequest_async_count();
void imgrequest_async_done();

// Collections skipped for want of room in the queues, since the last call.
int imgrequest_skipped_count();

// ---------------------------------------------------------------- the codecs' side

// One stream of a collection, and the images that its pictures go into.
struct schedule_picture {
    int compression = COMPRESS_JPEG;
    int target = 0;
    int quality = 0;           // 0: whatever meets the target at this interval
    int interval = 0;          // milliseconds
    img_struct *img = nullptr; // the scheduler's: fill it in, don't release it
};
struct schedule_stream {
    int picture_count = 0; // 0: the stream isn't wanted
    int resolution = 0;
    int width = 0, height = 0; // for the resolution "Custom"
    int gov_length = 0;
    bool pretrigger = false;
    bool uncounted = false;
    bool new_stream = false;
    std::array<schedule_picture, most_types> pictures{};
};
struct imgrequest_schedule {
    int codec = -1;
    std::uint32_t number = 0; // names the collection; never 0
    int camera = 0;
    std::array<schedule_stream, most_streams> streams{};
};

// Whether there is a picture for this request, which waits otherwise. The scheduler's tables are
// locked: it mustn't wait.
using collection_ready = bool (*)(const collection_request &request);
// The most urgent collection for a codec that is free: its camera, or -1 for none. Each one that is
// taken ends in exactly one call of imgrequest_distribute_images, whatever became of it.
int imgrequest_get_next_schedule(int codec, imgrequest_schedule *schedule, std::uint32_t now,
                                 collection_ready is_ready = nullptr);
// Called when there may be something to schedule again. Any thread, and the scheduler's tables are
// locked: it may only wake somebody.
void imgrequest_set_work_hook(void (*hook)());
// The images go to everybody who asked; those without a picture tell so with a size of -1. 0, or -1
// when there is no such collection.
int imgrequest_distribute_images(int codec, std::uint32_t number);

// ---------------------------------------------------------------- pictures from elsewhere

// Offers a picture of a camera in the network to every requester that wants it, with `stream` -1
// the one that the camera made itself; `camera` below 0 stands for audio without one, whose
// channel, from 0, is the `argument`. The controls get that with the question. Whoever begins, or
// was cut off because his queue was full, begins with a key picture. The caller keeps his
// reference. Milliseconds spent waiting for queues.
std::uint32_t imgrequest_distribute_img_struct(int camera, int stream, int argument,
                                               const img_struct *img);

// How many pictures the camera itself has sent since the start; it may wrap.
std::uint32_t imgrequest_network_pictures(int camera);
// The header of the last one with which receivers can begin; nothing before the first.
std::optional<pic_struct> imgrequest_last_network_key(int camera);

// Cameras that somebody is attached for: whoever brings pictures from elsewhere needs to bring
// those.
mask64 imgrequest_watched_cameras();
// Called when they may have changed. Somebody waits for key pictures of the cameras in `begin`. Any
// thread; it may only wake somebody.
void imgrequest_set_watch_hook(void (*hook)(mask64 begin));

// Offers a picture of an IP camera, which is copied: header and what follows it. 0 or -1.
int ip_distribute_images(int camera, const pic_struct *picture,
                         std::span<const std::uint8_t> behind, int argument);

// ---------------------------------------------------------------- cameras, codecs, resolutions

// Cameras count from 1, codecs from 0; -1 when there is none.
int imgrequest_default_codec_for_camera(int camera);
int imgrequest_recoder_codec_for_camera(int camera);
int imgrequest_analytics_codec_for_camera(int camera);
void imgrequest_assign_codecs(int codecs, int cameras, std::uint32_t codec_mask);
// Called when other codecs have the cameras, also with the variables locked: it must not wait.
void imgrequest_add_codecs_hook(void (*hook)());

// From a name like "CIF", or "HI", "MED", "LO" and "REC", which stand for the camera's profiles.
int imgrequest_resolution_code(std::string_view name, bool mpeg, int camera);
// Set by the profiles: the code for one of the last four names; below 0 there is none.
using imgrequest_profile_resolution = int (*)(int camera, const char *name, bool mpeg);
void imgrequest_set_profile_resolution(imgrequest_profile_resolution function);
