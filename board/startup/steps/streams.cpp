/*
 * Brings up the streams in two phases: each service first sets up its settings, in every mode, and
 * the sources, servers and links start later, outside safe mode only. The sound chip has a step of
 * its own without that condition.
 */
#include "board/startup/steps/steps.h"

#include "board/hwconfig/hwconfig.h"
#include "streams/audio/audio.h"
#include "streams/imgstreams/imgstreams.h"
#include "streams/ipcams/ipcams.h"
#include "streams/proxies/proxies.h"
#include "streams/rtp/rtp.h"
#include "streams/rtsp/rtsp.h"
#include "streams/rtspcams/rtspcams.h"
#include "streams/sound/sound.h"
#include "streams/streamfs/streamfs.h"
#include "streams/unitlink/unitlink.h"
#include "vout/audiocodec/audiocodec.h"

void create_stream_settings() {
    streams_init();
    rtsp_server_init();
    ipcam_init();
    rtsp_cameras_init();
    img_streams_init();
    obx_proxy_init();
    multicast_init_sysvars();
    unitlink_init();
}

void start_sound_chip() {
    // The codec is started before its settings are created.
    audio_codec_start();
    audio_create_settings();
}

void start_streams() {
    if (safe_mode != SAFE_MODE_NONE) return;
    rtsp_cameras_start();
    img_streams_start();
    sound_start();
    multicast_start();
    obx_proxy_start_all();
    ipcam_start();
    unitlink_start();
}
