#include "capture/decompress/decompress.h"

int jpeg_decompress_image(decomp_request *) {
    return -2;
}
int decomp_start(int) {
    return -1;
}
