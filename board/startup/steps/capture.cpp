#include "board/startup/steps/steps.h"

#include "cameras/resolution/resolution.h"
#include "capture/decompress/decompress.h"

// Sets up the compression versions before decompression starts with its fixed priority.
void start_codecs() {
    constexpr int decoding_priority = 7;
    compress_versions_init();
    decomp_start(decoding_priority);
}
