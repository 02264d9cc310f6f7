/*
 * Creates camera and picture settings, then gives picture_calls the functions for titles and
 * comments.
 */
#include "capture/common_compress/common_compress.h"
#include "capture/vidfncs/internal.h"
#include "capture/vidfncs/vidfncs.h"

void vidfncs_init() {
    vidfncs::create_camera_settings();
    vidfncs::create_picture_settings();
    picture_calls.title = vidfncs_get_camera_title;
    picture_calls.comment = vidfncs_build_comment;
}
