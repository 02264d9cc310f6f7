// Which codec compresses which camera, as an installer lays it down in a file, together with the
// video analytics that run there. A report beside the logs tells what became of each line.
//
// Once, while the unit starts; docs/formats/codec-allocation.md describes the file.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

enum analytics_feature : std::uint32_t {
    FEATURE_ANPR = 0x01,
    FEATURE_OBJECT = 0x02,
    FEATURE_TRIPWIRE = 0x04,
    FEATURE_EXTERNAL_ANPR = 0x08,
    FEATURE_FIRE = 0x10,
    FEATURE_OWN_ANPR = 0x20,
};

// Changes the codec of each camera, both from 0, to what the file says; one that is left over keeps
// its own. False when the unit has only one codec or there is no file: then all do. Creates the
// settings "codec_file", "codec_allocation" and "codec_allocation_error".
bool feature_codec_allocation(std::vector<int> &codecs);

// The features that were chosen for a camera (from 1).
std::uint32_t feature_camera_mask(int camera);
