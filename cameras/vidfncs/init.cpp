#include "cameras/vidfncs/internal.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/common_compress/common_compress.h"

void vidfncs_init() {
    vidfncs::create_camera_settings();
    vidfncs::create_picture_settings();
    picture_calls.title = vidfncs_get_camera_title;
    picture_calls.comment = vidfncs_build_comment;
}
