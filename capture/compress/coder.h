// Codes the pictures of requests, one after the other. It keeps the state of every stream: its open
// encoder, and how well the next picture is to be coded.
#pragma once

#include "capture/collection/requests.h"
#include "capture/compress/rates.h"
#include "capture/compress/ring.h"
#include "pictures/codecs/codecs.h"
#include "runtime/release/release.h"

#include <map>
#include <memory>
#include <tuple>

class picture_coder {
  public:
    explicit picture_coder(coded_ring &ring) : ring_(ring) {}

    // Fills in what became of every picture. They stay in the ring until they are released there,
    // in this order.
    void code(PICREQ &request);

  private:
    // What an encoder was opened for; it serves nothing else.
    struct encoder_shape {
        codec kind = codec::jpeg;
        int resolution = 0;
        int width = 0;
        int height = 0;
        int gov_length = 0;
        bool operator==(const encoder_shape &) const = default;
    };

    struct stream_state {
        std::unique_ptr<cw_encoder, released_by<cw_encoder_close>> encoder;
        encoder_shape shape;
        int jpeg_quality = 50;
        h264_rate h264;
        mp4_rate mp4;
        int single_key_quality = 5; // of MPEG-4 pictures that are asked for one by one
        int single_quality = 5;
    };

    // A picture on its way into the ring.
    struct job {
        const PICREQ &request;
        const image_descriptor &image;
        const schedule_picture &wanted;
        coded_picture &coded;
        stream_state &state;
        std::byte *place;
        std::size_t room;

        int gov_length() const { return request.wanted.gov_length & 0xffff; }
        bool key_wanted() const {
            return request.wanted.new_stream || (request.wanted.gov_length & 0x10000) != 0;
        }
    };

    bool code_picture(PICREQ &request, int which);
    int code_by_type(job &work);
    int code_jpeg(job &work);
    int code_h264(job &work);
    int code_mp4_stream(job &work);
    int code_mp4_single(job &work);
    static bool can_predict(const job &work);

    // An encoder that fits; it may be the one that the stream has.
    bool prepare(job &work, codec kind, int gov_length);
    int encode(job &work, cw_frame &frame);

    coded_ring &ring_;
    visual_context context_ = 0;
    std::map<std::tuple<int, int, int>, stream_state> streams_; // by camera, stream and kind
};
