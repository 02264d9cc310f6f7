// Pictures on their way from the codec to everybody who asked for them. An img_struct is counted:
// its coded data is copied once, out of the codec, and then only references travel, so a thousand
// viewers are served from the same bytes.
//
// The producer allocates an image, fills it and gives it to the queues; from then on nobody changes
// it, and it is read without a lock. It goes when the last holder releases it. For every thread.
#pragma once

#include "pictures/picture/picture.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>

// What a consumer sees. All spans lie in one piece of memory, which `stored` covers.
struct img_struct {
    const pic_struct *picture = nullptr;     // never null
    std::span<const std::uint8_t> comment{}; // text lines
    std::span<const std::uint8_t> data{};    // empty when the picture failed: see picture->size
    std::span<const std::uint8_t> masks{};   // pic_parse_mask_block; empty in most pictures
    // Header, comment, data and masks as files have them; behind the header they are what is sent.
    std::span<const std::uint8_t> stored{};
    // Carried in place of a picture: an audio record with its header (store/records).
    std::span<const std::uint8_t> generic{};
    std::uint32_t timestamp = 0; // the picture's or the audio's milliseconds; orders them
};

// What picture->size says where no picture came about.
enum img_status : std::int32_t {
    IMG_NOT_FINISHED = 0,
    IMG_CAMERA_FAIL = -1, // the lowest three flags tell the reason
    IMG_OVERSIZE = -2,
    IMG_COMPRESSION_FAIL = -3,
    IMG_INCOMPLETE = -4,
};
inline constexpr std::uint32_t IMG_FAIL_REASON = 0x7;

// ---------------------------------------------------------------- holding

// One more holder.
void img_retain(const img_struct *img);
// One holder less: 1 when it was the last one, else 0. A second release by the same holder is told
// in the log and changes nothing.
int imgrequest_release_image_structure(const img_struct *img);

// Holds an image for C++ callers.
class img_ref {
  public:
    img_ref() = default;
    // Takes over a reference that the caller has.
    explicit img_ref(const img_struct *held) : img_(held) {}
    img_ref(const img_ref &other) : img_(other.img_) {
        if (img_ != nullptr) img_retain(img_);
    }
    img_ref(img_ref &&other) noexcept : img_(std::exchange(other.img_, nullptr)) {}
    img_ref &operator=(img_ref other) noexcept {
        std::swap(img_, other.img_);
        return *this;
    }
    ~img_ref() { reset(); }

    void reset() {
        if (img_ != nullptr) imgrequest_release_image_structure(img_);
        img_ = nullptr;
    }
    // The caller has the reference from now on.
    const img_struct *detach() { return std::exchange(img_, nullptr); }

    const img_struct *get() const { return img_; }
    const img_struct *operator->() const { return img_; }
    const img_struct &operator*() const { return *img_; }
    explicit operator bool() const { return img_ != nullptr; }

  private:
    const img_struct *img_ = nullptr;
};

// ---------------------------------------------------------------- reading

// The header in network order, built once for all senders. What follows it is sent as it is:
// img->stored.subspan(pic_header_size).
std::span<const std::uint8_t, pic_header_size> img_network_header(const img_struct *img);

// What else senders make of a picture, once for all of them: `make` runs when nobody has asked for
// that key yet. The bytes go with the picture.
using img_maker = std::string (*)(const img_struct *img, const void *context);
std::string_view img_shared_bytes(const img_struct *img, std::uint64_t key, img_maker make,
                                  const void *context = nullptr);

// ---------------------------------------------------------------- producing
//
// Memory comes from the sub-heap "IMG_HEAP".

// An image with one holder, the caller, and a cleared header. Null when there is no memory.
img_struct *imgrequest_alloc_image_structure();

// The header, to be filled in until the image is given away. Comment length, size and the flag for
// masks are set by the functions below. The address changes with img_make_room.
pic_struct *img_header(img_struct *img);

// Makes room behind the comment for `size` bytes of coded data, which the caller then writes there.
// What the image held before is gone, the header stays. Empty when there is no memory.
std::span<std::uint8_t> img_make_room(img_struct *img, std::string_view comment, std::size_t size,
                                      std::span<const std::uint8_t> masks = {});

// No picture came about; `reason` goes into the lowest flags.
void img_fail(img_struct *img, img_status status, std::uint32_t reason = 0);

// Room for an audio record of `size` bytes in place of a picture. Empty when there is no memory.
std::span<std::uint8_t> img_make_generic(img_struct *img, std::size_t size,
                                         std::uint32_t milliseconds);

// An image of its own with the same contents; null when there is no memory.
img_struct *img_copy(const img_struct *img);

// Creates the heap, once: room for so many pictures of 64 KiB. 0, or -1 when there is none. Larger
// ones that don't fit come from the unit's pools.
int img_heap_create(std::size_t pictures);
// Bytes of the largest picture that the unit makes or takes.
std::size_t pic_max_size();
