#include "capture/local_compress/local_compress.h"

#include "board/hwconfig/hwconfig.h"
#include "capture/common_compress/common_compress.h"
#include "capture/compress/compress.h"
#include "capture/netpictures/netpictures.h"
#include "runtime/logger/logger.h"

#include <cstring>

namespace {

void copy_coded(int, const std::byte *from, std::span<std::uint8_t> to) {
    std::memcpy(to.data(), from, to.size());
}

// Each codec in turn, so that a busy one doesn't keep the cameras of the others waiting.
bool next_collection(pic_info &request) {
    static int last = 0;
    for (int tried = 0; tried < hw_config.codecs; ++tried) {
        last = (last + 1) % hw_config.codecs;
        if (common_compress_next(last, request)) return true;
    }
    return false;
}

} // namespace

int local_compress_init(bool ntsc) {
    int result = common_compress_init(hw_config.codecs);
    if (result != 0) log_printf(LOG_ERROR, "LOCAL_COMPRESS: Error in common_compress_init()\n");
    for (int channel = 0; channel < hw_config.codecs; ++channel) {
        if (common_compress_add_funcs(channel, {.read = copy_coded}) == 0) continue;
        log_printf(LOG_ERROR, "LOCAL_COMPRESS: Error in common_compress_add_funcs() channel %d\n",
                   channel);
        result = -1;
    }
    compress_init(ntsc, {.next = next_collection, .finished = pic_finished});
    imgrequest_set_work_hook(img_collection_wake);
    if (netpictures_init(img_collection_wake) != 0) result = -1;
    img_collection_wake();
    return result;
}
