#include "capture/decompress/internal.h"

decoded_picture &last_picture() {
    static decoded_picture &only = *new decoded_picture; // "DECOMP" never ends
    return only;
}

bool decoded_picture::resize(int width, int height) {
    if (image != nullptr && image->width == width && image->height == height) return true;
    valid = false;
    image.reset(image_create(width, height, 0, image_format::ycc420));
    return image != nullptr;
}
