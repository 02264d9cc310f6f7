// The text lines that every picture carries.
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <mutex>

namespace {

struct writers {
    std::atomic<comment_writer> own{nullptr};
    std::atomic<comment_writer> remote{nullptr};
};
std::array<writers, COMMENT_LINES> lines;

// What other units wrote below the latest picture of each of their cameras.
struct {
    std::mutex lock;
    std::array<std::string, 64> texts;
} sources;

std::string source_text(int camera) {
    const int mode = vidfncs_camera_mode(camera);
    if (mode != CAMERA_IP && mode != CAMERA_REMOTE) return "";
    const std::lock_guard hold(sources.lock);
    return sources.texts.at(static_cast<std::size_t>(camera - 1));
}

// In pictures that came as a stream the lines have another order, with those of analytics last.
constexpr comment_line stream_lines[] = {
    COMMENT_PRIVATE_AREA, COMMENT_TEXT_HINTS, COMMENT_MOTION_ZONES,
    COMMENT_ACTIVITY,     COMMENT_DETECTORS,  COMMENT_GPS,
    COMMENT_RADAR,        COMMENT_VEHICLE,    COMMENT_ACTIVE_ZONES};

// Only added to, so that pictures are written without a lock.
std::array<std::atomic<comment_writer>, 32> further;
std::atomic<std::size_t> further_count{0};

class comment {
  public:
    comment(int camera, std::string_view site_id, std::uint32_t *flags)
        : camera_(camera), flags_(flags) {
        text_.reserve(1024);
        text_.append("Site-Id: ").append(site_id).append("\r\n");
    }
    void add_alias() {
        const int alias = vidfncs_get_camera_alias(camera_);
        if (alias > 0) text_.append("Alias: ").append(std::to_string(alias)).append("\r\n");
    }

    void add(comment_writer writer) {
        if (writer == nullptr) return;
        const std::size_t before = text_.size();
        writer(camera_, text_, flags_);
        if (text_.size() <= room) return;
        const std::size_t last = text_.rfind('\n', room - 1);
        text_.resize(last == text_.npos || last < before ? before : last + 1);
    }
    void add_further() {
        for (std::size_t i = 0; i < further_count; ++i) add(further[i]);
    }
    void add_frame_number(std::uint32_t number) {
        char line[32];
        std::snprintf(line, sizeof line, "FrameNum: %08u\r\n", number);
        text_ += line;
    }
    std::string take() { return std::move(text_); }

  private:
    static constexpr std::size_t room = most_comment - 32; // for the frame's number and the end

    int camera_;
    std::uint32_t *flags_;
    std::string text_;
};

std::string unit_name() {
    const sv_guard held;
    return sys_unit_name();
}

} // namespace

void vidfncs_set_comment_writer(comment_line line, comment_writer own, comment_writer remote) {
    writers &set = lines.at(static_cast<std::size_t>(line));
    set.own = own;
    set.remote = remote;
}

void vidfncs_add_comment_func(comment_writer writer) {
    static std::mutex adding;
    std::lock_guard hold(adding);
    const std::size_t place = further_count;
    if (place == further.size()) {
        log_printf(LOG_ERROR, "VIDFNCS: No room for another list entry\n");
        return;
    }
    log_printf(LOG_DEBUG, place == 0 ? "VIDFNCS: Adding first list entry\n"
                                     : "VIDFNCS: Adding another list entry\n");
    further[place] = writer;
    ++further_count;
}

void vidfncs_follow_source(int camera, std::string_view text) {
    if (camera < 1 || camera > static_cast<int>(sources.texts.size())) return;
    const std::lock_guard hold(sources.lock);
    sources.texts[static_cast<std::size_t>(camera - 1)] = text.substr(0, most_comment);
}

void vidfncs_copy_source_lines(int camera, std::span<const std::string_view> names,
                               std::string &text) {
    for (const std::string &line : text_lines(source_text(camera)))
        if (std::ranges::any_of(names,
                                [&](std::string_view name) { return line.starts_with(name); }))
            text.append(line).append("\n");
}

std::string vidfncs_build_comment(int camera, std::uint32_t *flags) {
    comment text(camera, unit_name(), flags);
    const bool has_source = !source_text(camera).empty();
    for (const writers &each : lines) {
        const comment_writer remote = has_source ? each.remote.load() : nullptr;
        text.add(remote != nullptr ? remote : each.own.load());
    }
    text.add_further();
    std::string all = text.take();
    all.resize(all.size() / 4 * 4 + 4);
    return all;
}

std::string vidfncs_build_stream_comment(const stream_picture &picture, std::uint32_t *flags) {
    comment text(picture.camera, picture.site_id, flags);
    text.add_alias();
    for (const comment_line line : stream_lines)
        text.add(picture.is_passed_on ? lines[line].remote : lines[line].own);
    text.add_further();
    text.add_frame_number(picture.frame_number);
    for (const comment_line line : {COMMENT_ANALYTICS, COMMENT_ANALYTICS_STATE})
        text.add(lines[line].own);
    return text.take();
}
