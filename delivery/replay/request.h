// What a viewer asks "replay_pic.cgi" for.
#pragma once

#include "delivery/formats/formats.h"
#include "runtime/numbers/numbers.h"
#include "store/realms/realms.h"

#include <cstdint>
#include <span>
#include <string>

enum class replay_control : int {
    rewind = -2,
    step_back = -1,
    stop = 0, // the picture where the viewer stands
    step = 1,
    play = 2,
    fast_forward = 3,
};

struct replay_request {
    int id = 0;
    mask64 cameras = 0;
    int pictures = 0; // 0: endless
    replay_control control = replay_control::stop;
    bool forgets_place = false;
    std::uint32_t time = 0; // where to begin, UTC; 0: where the viewer stands
    int speed = 0;          // times the recorded pace; 0: as fast as it goes
    int duration = 0;       // seconds of the recording; 0: endless
    std::string text;       // begin with a picture that has this alarm text
    int text_hours = 0;     // how far to look for it
    rec_domain domain = REC_DOMAIN_ALL;
    std::uint32_t streams = 0; // of the cameras, bit n for stream n; 0: all

    // Also the frames that need others before them.
    bool every_frame = false;
    bool with_masks = false;
    bool with_xml = false;
    bool with_svars = false;

    int rate = 0; // KiB a second; 0: as the network port has it
    int packet_size = 0;
    int udp_port = 0;
    picture_format format = picture_format::jfif; // which sends video as it was recorded
    tx_mode mode = tx_mode::mime;
    cipher_ref cipher{};

    int audio_channel = 0; // 0: none, or those of the mask
    mask64 audio_channels = 0;
    bool audio_inline = false;

    bool has_boundaries() const;
    bool is_backward() const { return static_cast<int>(control) < 0; }
    // A picture at a time, each at the viewer's wish.
    bool is_step() const {
        return control == replay_control::step || control == replay_control::step_back;
    }
    // Times the recorded one; below 0 backwards, 0: as fast as it goes.
    int pace() const {
        if (control == replay_control::play) return 1;
        return is_backward() ? -speed : speed;
    }
    bool wants_audio() const { return audio_channel != 0 || audio_channels != 0; }
};

std::span<const cgi_argument> replay_arguments();
replay_request replay_parse(const http_request &request);
// False when the viewer names a cipher that there isn't.
bool replay_choose_cipher(replay_request &wanted, const http_request &request);
// The request as an address, for "query_only".
std::string replay_describe(const http_request &request);
