// What a viewer asks "display_pic.cgi" for.
#pragma once

#include "delivery/formats/formats.h"
#include "runtime/numbers/numbers.h"

#include <span>
#include <string>

struct live_request {
    mask64 cameras = 0;
    int camera = 0;   // the first of them; 0: only the picture of a failed camera
    int pictures = 0; // 0: endless
    std::string level;
    int dwell = 0;    // seconds on each camera; 0: all in turn
    int duration = 0; // seconds; 0: endless
    int rate = 0;     // KiB a second; 0: as the network port has it
    int buffers = 0;  // likewise
    int packet_size = 0;
    int udp_port = 0;
    picture_format format = picture_format::jfif;
    tx_mode mode = tx_mode::mime;
    cipher_ref cipher{};
    int pps = 0;            // pictures a second of a camera; 0: as fast as it goes
    int repeat_failure = 0; // seconds from one picture of a failed camera to the next
    bool key_pictures_only = false;
    bool with_masks = false;
    bool with_xml = false;
    // What other services do.
    mask64 audio_channels = 0; // those of the cameras, and from bit 32 on the others
    bool audio_inline = false;
    bool analytics = false;

    bool is_single_answer() const { return pictures == 1 && !is_block_mode(mode); }
};

// The arguments with their defaults, for the entry of that name.
std::span<const cgi_argument> live_arguments(bool is_player);

live_request live_parse(const http_request &request);
// The request as it was understood, for "query_only".
std::string live_describe(const live_request &wanted, const http_request &request);
