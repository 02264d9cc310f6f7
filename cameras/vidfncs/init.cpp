#include "cameras/vidfncs/internal.h"
#include "cameras/vidfncs/vidfncs.h"
#include "pictures/jfif/jfif.h"

void vidfncs_init() {
    vidfncs::create_camera_settings();
    vidfncs::create_picture_settings();
    jfif_set_camera_alias(vidfncs_get_camera_alias);
}
