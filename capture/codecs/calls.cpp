/*
 * Answers the visual context, decoder and image calls with fixed results and looks at none of
 * their arguments: a context is 0, a session is null, and the calls that return a status give -1.
 */
#include "capture/codecs/codecs.h"

visual_context visualContextCreate() {
    return 0;
}
int visualContextInit(visual_context) {
    return -1;
}

// Carries no state; visual_session_create() returns null, so visual_session_free() has nothing to
// release.
struct visual_session {};
visual_session *visual_session_create() {
    return nullptr;
}
void visual_session_free(visual_session *) {}
int visualDecoderSelect(visual_session *, codec) {
    return -1;
}
int visualDecoderOpen(visual_session *, visual_context) {
    return -1;
}
int visualDecoderDecode(visual_session *, visual_context, std::span<const std::byte>,
                        const image_descriptor &) {
    return -1;
}
int visualDecoderClose(visual_session *, visual_context) {
    return -1;
}

int image_scale(visual_context, const image_descriptor &, const image_descriptor &) {
    return -1;
}
int image_cover(visual_context, const image_descriptor &, const void *, int, std::uint32_t) {
    return -1;
}
int image_filter_3d(visual_context, const image_descriptor &, const image_descriptor &) {
    return -1;
}
