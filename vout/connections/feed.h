// Inside vout/connections: pictures and sound on their way from a source to the monitors, whether
// they come from another unit or from the store.
#pragma once

#include "pictures/picture/picture.h"
#include "store/records/records.h"
#include "vout/connections/internal.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

// When pictures of a recording are due: milliseconds since the camera's first one, 0 for at once.
class recording_pacing {
  public:
    std::uint32_t timestamp(const pic_struct &picture);
    // On the same line; 0 before the first picture.
    std::uint32_t timestamp(const aud_header &sound) const;

  private:
    std::array<std::optional<std::int64_t>, 65> first_{}; // of each camera
};

// One for each round, which begins with key pictures.
class connection_feed {
  public:
    explicit connection_feed(vout_connection &connection);
    connection_feed(const connection_feed &) = delete;
    connection_feed &operator=(const connection_feed &) = delete;

    // `content` is comment and data, as the header tells. False when the stream can't be decoded
    // any more, and has to begin anew.
    bool show(pic_struct picture, std::span<const std::uint8_t> content, const std::string &site);
    // Nothing happens where nobody plays sound.
    void play(const aud_header &sound, std::span<const std::uint8_t> coded) const;

  private:
    bool find_camera(pic_struct &picture) const;
    bool can_be_decoded(const pic_struct &picture);
    bool is_hopeless(int camera);
    void skip(const pic_struct &picture, const char *why);
    bool deliver(const pic_struct &picture, std::span<const std::uint8_t> content,
                 const std::string &site);
    void look_for_silent_cameras(int seen);
    void count(const pic_struct &picture);

    vout_connection &connection_;
    const bool is_replay_;
    recording_pacing pacing_;
    std::array<int, 65> without_key_{}; // pictures of each camera that couldn't be decoded
    bool has_told_ = false;             // that some pictures can't be shown

    // Since cameras were last looked for.
    std::int64_t looked_at_;
    int seen_pictures_ = 0;
    mask64 seen_cameras_ = 0;

    // Since the last line in the log.
    std::int64_t begin_;
    int pictures_ = 0;
    std::int64_t bytes_ = 0;
    std::array<int, most_vout_segments> shown_{}; // in each segment
};

// ---------------------------------------------------------------- recording.cpp
//
// What comes for monitors that "vout_record_mask" names goes into this unit's recordings.

void record_image(vout_connection &connection, const pic_struct &picture,
                  std::span<const std::uint8_t> content);
void record_audio(const aud_header &sound, std::span<const std::uint8_t> coded);
