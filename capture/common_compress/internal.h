// What the files of the front end share.
#pragma once

#include "capture/common_compress/common_compress.h"
#include "runtime/sync/sync.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

namespace common_compress {

// A picture that is coded again. Whoever waits for it may have given up when it is there.
struct transcoding {
    img_ref source;
    img_ref result;   // with the source's header from the start
    pic_info request; // its source belongs to whoever takes it
    os_sem finished;
    ~transcoding();
};

// A collection whose streams are on their way.
struct gathering {
    int channel = 0;
    std::uint32_t number = 0;           // the scheduler's, or ...
    std::shared_ptr<transcoding> again; // ... who waits
    std::string comment;
    std::uint32_t flags = 0;
    std::atomic<int> streams_left{0};
    std::atomic<bool> has_failed{false};

    std::mutex lock; // guards the rest
    std::vector<img_ref> for_pretrigger;
};

// Copies the coded data into the image, behind the comment. False when there is none, no memory, or
// no way to the codec's.
bool copy_picture(int channel, const coded_picture &coded, std::string_view comment,
                  std::span<const std::uint8_t> masks, img_struct *image);
// The name and size of a resolution, and its place in a frame.
void describe_size(int resolution, pic_struct *picture);
// Format, size and quality, as the codec made them.
void describe_coded(const schedule_picture &wanted, const coded_picture &coded,
                    pic_struct *picture);

// Fills in the images of a camera's stream.
void finish_stream(gathering &collection, const PICREQ &request);

void create_transcoding(int channels);
// What waits for the channel, or null.
std::shared_ptr<transcoding> take_transcoding(int channel);
void finish_transcoding(const gathering &collection, const PICREQ &request);

} // namespace common_compress
