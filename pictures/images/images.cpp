/*
 * Keeps coded pictures and audio records in counted images, each with at most one heap block. A
 * producer takes a record with one holder, sets the header, then makes room or marks a failure;
 * both drop the former contents but carry the header over, which img_make_room moves from the
 * record into the block. Readers share the finished image, and only the network header and the
 * shared bytes are made on demand, under locks of the record. The last release frees the block,
 * then returns the record to the pool.
 */
#include "pictures/images/images.h"

#include "pictures/images/pool.h"
#include "runtime/heap/heap.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstring>
#include <new>

using images::of;
using images::record;

namespace {

std::atomic<sub_heap *> heap{nullptr};

// Points the header back into the record, so a caller that still needs a header from the block
// must copy it beforehand. Takes no lock: only for the producer or the last holder.
void forget_contents(record &img) {
    SUB_FREE(img.block);
    img.block = nullptr;
    img.comment = img.data = img.masks = img.stored = img.generic = {};
    img.header = &img.first_header;
    img.picture = img.header;
    img.shared.clear();
}

// In place of what the image held; the header stays.
std::span<std::uint8_t> new_block(record &img, std::size_t size) {
    const pic_struct header = *img.header;
    forget_contents(img);
    *img.header = header;
    // The old block is freed already, so the two needn't fit at once; when this fails, the old
    // contents are gone as well.
    img.block = static_cast<std::uint8_t *>(xsub_malloc(heap, size));
    if (img.block != nullptr) return {img.block, size};
    log_printf(16, "PIC: failed to allocate %d from img_heap\n", static_cast<int>(size));
    return {};
}

} // namespace

int img_heap_create(std::size_t pictures) {
    constexpr std::size_t usual_size = 64 << 10;
    // A later call keeps the first heap, whatever its `pictures`. 10 pictures make 655360 bytes.
    if (heap == nullptr) heap = sub_heap_create(pictures * usual_size, "IMG_HEAP");
    return heap != nullptr ? 0 : -1;
}

std::size_t pic_max_size() {
    return 4 << 20;
}

// ---------------------------------------------------------------- holding

void img_retain(const img_struct *img) {
    // Relaxed is enough: the caller is a holder itself, so the count can't reach 0 meanwhile.
    of(img).holders.fetch_add(1, std::memory_order_relaxed);
}

int imgrequest_release_image_structure(const img_struct *img) {
    record &held = of(img);
    int holders = held.holders.load(std::memory_order_relaxed);
    // Counts down only from above 0, so a release too many leaves the count alone. Afterwards
    // `holders` is the count before this release: 1 means the last. Acquire-release order makes
    // what the other holders did visible before the block is freed.
    while (holders > 0 &&
           !held.holders.compare_exchange_weak(holders, holders - 1, std::memory_order_acq_rel)) {
    }
    if (holders <= 0) {
        log_printf(16,
                   "IMGREQUEST: imgrequest_release_image_structure, bad magic no 0x%08X [0x%08X]\n",
                   0, images::magic);
        return 0;
    }
    if (holders > 1) return 0;
    // Must come before give_back, after which another thread may take the record.
    forget_contents(held);
    images::give_back(held);
    return 1;
}

// ---------------------------------------------------------------- reading

std::span<const std::uint8_t, pic_header_size> img_network_header(const img_struct *img) {
    record &shown = of(img);
    if (!shown.has_network_header.load(std::memory_order_acquire)) {
        std::lock_guard hold(shown.network_lock);
        // Another thread may have built it during the wait for the lock. The flag is set after the
        // bytes, with release order, so whoever reads true without the lock finds them complete.
        if (!shown.has_network_header) {
            pic_struct header = *shown.picture;
            pic_header_hton(&header);
            pic_header_store(shown.network_header, header);
            shown.has_network_header.store(true, std::memory_order_release);
        }
    }
    return shown.network_header;
}

std::string_view img_shared_bytes(const img_struct *img, std::uint64_t key, img_maker make,
                                  const void *context) {
    record &shown = of(img);
    std::lock_guard hold(shown.shared_lock);
    const auto [entry, is_new] = shown.shared.try_emplace(key);
    // Runs under the lock, so a second asker waits for the finished bytes. For a known key
    // `context` is ignored: the key has to cover whatever it changes.
    if (is_new) entry->second = make(img, context);
    return entry->second;
}

// ---------------------------------------------------------------- producing

img_struct *imgrequest_alloc_image_structure() {
    record *const img = images::take();
    if (img == nullptr) {
        log_printf(16, "IMGREQUEST: failed to allocate image structure\n");
        return nullptr;
    }
    forget_contents(*img);
    img->first_header = {};
    img->timestamp = 0;
    img->has_network_header = false;
    img->holders.store(1, std::memory_order_release);
    return img;
}

pic_struct *img_header(img_struct *img) {
    return of(img).header;
}

std::span<std::uint8_t> img_make_room(img_struct *img, std::string_view comment, std::size_t size,
                                      std::span<const std::uint8_t> masks) {
    record &filled = of(img);
    // Without masks, a comment of 10 bytes and 5 of data put the data at pic_header_size + 10 and
    // end the block at pic_header_size + 15. `comment` and `masks` must not lie in this image's
    // old block, which is freed before they are copied.
    const std::size_t data_at = pic_header_size + comment.size();
    const std::size_t masks_at = data_at + pic_mask_offset(size);
    const std::size_t total = masks.empty() ? data_at + size : masks_at + masks.size();
    const auto block = new_block(filled, total);
    if (block.empty()) return {};

    // new_block left the header in first_header; from here on the one in the block counts.
    filled.header = new (block.data()) pic_struct(filled.first_header);
    filled.header->comment_length = static_cast<std::int32_t>(comment.size());
    filled.header->size = static_cast<std::int32_t>(size);
    filled.header->capacity = filled.header->size;
    filled.header->flags &= ~std::uint32_t{PIC_HAS_MASKS};
    std::ranges::copy(comment, block.subspan(pic_header_size).begin());
    if (!masks.empty()) {
        filled.header->flags |= PIC_HAS_MASKS;
        // The gap before the masks is part of `stored` and travels with it, so its bytes are set
        // too.
        std::ranges::fill(block.subspan(data_at + size, masks_at - data_at - size), 0);
        std::ranges::copy(masks, block.subspan(masks_at).begin());
        filled.masks = block.subspan(masks_at);
    }
    filled.picture = filled.header;
    filled.comment = block.subspan(pic_header_size, comment.size());
    filled.data = block.subspan(data_at, size);
    filled.stored = block;
    return block.subspan(data_at, size);
}

void img_fail(img_struct *img, img_status status, std::uint32_t reason) {
    record &failed = of(img);
    const pic_struct header = *failed.header;
    forget_contents(failed);
    *failed.header = header;
    failed.header->comment_length = 0;
    failed.header->size = status;
    // The old reason has to go first: 5 combined with 2 would read as 7.
    failed.header->flags &= ~(PIC_HAS_MASKS | IMG_FAIL_REASON);
    failed.header->flags |= reason & IMG_FAIL_REASON;
}

std::span<std::uint8_t> img_make_generic(img_struct *img, std::size_t size,
                                         std::uint32_t milliseconds) {
    const auto block = new_block(of(img), size);
    img->generic = block;
    img->timestamp = milliseconds;
    return block;
}

img_struct *img_copy(const img_struct *img) {
    img_struct *const copy = imgrequest_alloc_image_structure();
    if (copy == nullptr) return nullptr;
    *img_header(copy) = *img->picture;
    copy->timestamp = img->timestamp;

    std::span<std::uint8_t> room;
    if (!img->generic.empty()) {
        room = img_make_generic(copy, img->generic.size(), img->timestamp);
        std::ranges::copy(img->generic, room.begin());
    } else if (!img->stored.empty()) {
        const std::string_view comment(reinterpret_cast<const char *>(img->comment.data()),
                                       img->comment.size());
        room = img_make_room(copy, comment, img->data.size(), img->masks);
        if (!room.empty()) std::ranges::copy(img->data, room.begin());
    } else {
        // An image with neither, as after img_fail, is copied by its header alone. It leaves here
        // because the check below gives up a copy without room.
        return copy;
    }
    if (!room.empty()) return copy;
    imgrequest_release_image_structure(copy);
    return nullptr;
}
