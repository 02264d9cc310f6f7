// The records by which a collection travels: what is wanted of a camera (pic_info), and what
// becomes of each of its streams (PICREQ).
#pragma once

#include "capture/requests/imgrequest.h"
#include "pictures/dispbuff/dispbuff.h"

#include <array>
#include <cstddef>
#include <cstdint>

struct collected_image;

inline constexpr int most_collected_cameras = 32;

enum collection_kind : int {
    COLLECTION_RE_COMPRESS = 1, // a coded picture, again
    COLLECTION_LIVE = 3,
    COLLECTION_IN_BUFFER = 6, // a raw picture that somebody has
};

struct pic_info {
    int kind = COLLECTION_LIVE;
    int camera = 0;             // from 1
    void *collection = nullptr; // the source's own
    std::array<schedule_stream, most_streams> streams{};

    // Of the whole frame (COLLECTION_LIVE), or of the given picture.
    int width = 0;
    int height = 0;

    // COLLECTION_IN_BUFFER: the picture, given away with the request; null when there is none.
    // Coded pictures keep its shape, and aren't larger.
    DISP_BUFF *buffer = nullptr;
    // COLLECTION_RE_COMPRESS: the coded picture, given away with the request. Its memory is the
    // chip's arena's.
    std::byte *source = nullptr;
    int source_length = 0;
    int source_format = 0;  // pic_format
    int source_quality = 0; // of JPEG data without markers
};

enum picture_status : int {
    PICTURE_GOOD = 0,
    PICTURE_GRAB_FAILED = 1, // no signal
    PICTURE_GRAB_ABANDONED = 3,
    PICTURE_NO_MEMORY = 4, // or it couldn't be coded
};

// What the encoder made of one of a stream's pictures.
struct coded_picture {
    const std::byte *data = nullptr;
    int size = -1; // -1: there is none
    int width = 0;
    int height = 0;
    int quality = 0; // the quantiser or Q factor
    bool is_key = true;
};

// One stream of a collection, on its way through the unit.
struct PICREQ {
    int kind = COLLECTION_LIVE;
    int camera = 0;
    int stream = 0;
    void *collection = nullptr; // as in the request
    int status = PICTURE_GOOD;
    schedule_stream wanted{};

    std::uint32_t seconds = 0;      // when the picture was taken: UTC since 1970 ...
    std::uint32_t milliseconds = 0; // ... and the free-running count of the same moment

    collected_image *image = nullptr; // raw; img_collection_free_image gives it back
    std::array<coded_picture, most_types> coded{};
};
