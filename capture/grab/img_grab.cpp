#include "capture/grab/img_grab.h"

namespace {

constexpr int not_initialised = -2;

} // namespace

int img_grab_init(int) {
    return -1;
}

int img_grab_request(img_grab *, int) {
    return not_initialised;
}

int img_grab_set_run(img_grab *, int) {
    return -1;
}

int img_grab_queue_camera_cmd(int, int) {
    return -1;
}
