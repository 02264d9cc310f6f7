// Reads an allocation file and deals out the cameras. Whatever is wrong in the file is told in the
// report, and the rest still holds.
#include "capture/allocation/internal.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace allocation {

namespace {

// Each of these fills a camera's codec: no other feature runs beside it, and no unnamed camera.
constexpr std::uint32_t exclusive = FEATURE_ANPR | FEATURE_FIRE | FEATURE_OWN_ANPR;

struct feature {
    std::string_view word;
    std::uint32_t bit;
};
// add_feature() takes the first entry whose word occurs in the text. "zrk_anpr" and "ext_anpr"
// both contain "anpr", so "anpr" has to stay behind them.
constexpr std::array feature_words = {
    feature{"ext_anpr", FEATURE_EXTERNAL_ANPR}, // before the shorter word in it
    feature{"object", FEATURE_OBJECT},
    feature{"tripwire", FEATURE_TRIPWIRE},
    feature{"zrk_anpr", FEATURE_OWN_ANPR},
    feature{"anpr", FEATURE_ANPR},
    feature{"fire", FEATURE_FIRE},
};

// Null when nothing exclusive is set. add_feature() lets at most one exclusive bit into a section,
// so the order of these tests doesn't change the answer.
const char *exclusive_name(std::uint32_t features) {
    return (features & FEATURE_ANPR) != 0       ? "ANPR"
           : (features & FEATURE_OWN_ANPR) != 0 ? "ZRK ANPR"
           : (features & FEATURE_FIRE) != 0     ? "Fire / Smoke"
                                                : nullptr;
}

// Matches part of the text in any letter case, so "Usage = ANPR" is understood without trimming
// the spaces around its words.
bool contains(std::string_view text, std::string_view word) {
    return stristr(text, word) != nullptr;
}

// Goes through the file one line at a time and remembers the present section. A valid header
// clears that state, "usage" lines gather features, and "inputs" lines give those features and the
// codec to cameras. The capacities belong to the caller, must outlive the reader and are counted
// down as cameras are taken.
class reader {
  public:
    // Fixes the sizes that later indexing relies on: cameras are checked against codecs.size(),
    // and codec numbers against the capacities.
    reader(int cameras, std::vector<capacity> &capacities) : capacities_(capacities) {
        plan_.codecs.assign(static_cast<std::size_t>(cameras), -1);
        plan_.features.assign(static_cast<std::size_t>(cameras), 0);
        plan_.by_codec.assign(capacities.size(), 0);
    }

    void take(std::string_view line) {
        if (line.starts_with('#')) return;
        const std::size_t open = line.find('[');
        if (open != line.npos) {
            // A '[' without a later ']' is skipped, and the present section goes on.
            if (line.find(']', open) != line.npos) begin_section(line.substr(open));
            return;
        }
        const std::size_t equals = line.find('=');
        // Outside a valid [CODEC n] section a line has no codec to apply to and is dropped.
        if (codec_ < 0 || equals == line.npos) return;
        const std::string_view value = line.substr(equals + 1);
        // Both words are looked for in the whole line, value included, so "usage" wins where both
        // occur.
        if (contains(line, "usage"))
            read_usage(value);
        else if (contains(line, "inputs"))
            read_inputs(value);
        // Gathers what the section asks for, even when its cameras are refused later.
        plan_.by_codec[static_cast<std::size_t>(codec_)] |= features_;
    }
    // Moves the plan out, so it's for one call, after the last line.
    plan finish() { return std::move(plan_); }

  private:
    // An error in the file: for the installer and in the log.
    void refuse(fault why, const std::string &reason) {
        plan_.report += "ERROR: " + reason + "\r\n";
        log_printf(LOG_DEBUG, "FEATURE: Error - %s\n", reason.c_str());
        // A reason of fault::none is told but leaves an earlier fault standing; otherwise the
        // latest one replaces it.
        if (why != fault::none) plan_.last_fault = why;
    }

    void begin_section(std::string_view name) {
        // Cleared before any check, so that lines under an unknown or invalid header aren't
        // applied to the section before it.
        codec_ = -1;
        if (strnicmp(name.substr(1), "codec", 5) != 0) return;
        // sscanf needs a terminated string, which a view into the line doesn't promise.
        const std::string text(name);
        int codec = 0;
        // Skips the first word and reads the number after it: "[CODEC 2]" gives 2, while "[CODEC]"
        // and "[CODEC2]" have no second word and are reported. Nine digits at most keep the number
        // within an int.
        if (std::sscanf(text.c_str(), "%*s %9d", &codec) != 1) {
            plan_.report +=
                str_printf("Invalid section name (%s), should be [CODEC <num>]\r\n", text.c_str());
        } else if (codec < 0 || codec >= std::ssize(capacities_)) {
            plan_.report += str_printf("Invalid codec (%d), should be in range 0 - %d\r\n", codec,
                                       static_cast<int>(capacities_.size()));
        } else {
            plan_.report += str_printf("\nSetting logical codec: %d\r\n", codec);
            codec_ = codec;
            features_ = 0;
            has_usage_ = has_inputs_ = false;
        }
    }

    void read_usage(std::string_view value) {
        // Only a report: the features are still read and count for "inputs" lines that follow.
        // Cameras already taken keep what they were given.
        if (has_inputs_) refuse(fault::order, "specify usage before inputs");
        while (true) {
            const std::size_t comma = value.find(',');
            // Without a comma the length is npos, which takes the rest of the value as the last
            // word.
            add_feature(value.substr(0, comma));
            if (comma == value.npos) break;
            value.remove_prefix(comma + 1);
        }
        // Shows the sum for the section, since a second "usage" line adds to the first.
        plan_.report += str_printf("Set analytics feature: %#x\r\n", features_);
        has_usage_ = true;
    }

    void add_feature(std::string_view word) {
        // Once an exclusive feature is set, any further word is refused, even "encoder":
        // "anpr,object" stays at 0x01.
        if (const char *const name = exclusive_name(features_)) {
            refuse(fault::none, str_printf("cannot mix %s with other features", name));
            return;
        }
        const auto found = std::ranges::find_if(
            feature_words, [&](const feature &each) { return contains(word, each.word); });
        if (found == feature_words.end()) return; // "encoder": none
        // An exclusive feature throws out what came before it, so "object,anpr" goes from 0x02 to
        // 0x01. Others add up: "object,tripwire" gives 0x02 | 0x04 = 0x06.
        features_ = (found->bit & exclusive) != 0 ? found->bit : features_ | found->bit;
    }

    void read_inputs(std::string_view value) {
        // Told as a fault, yet the cameras are still taken, with no features.
        if (!has_usage_) refuse(fault::order, "specify usage before inputs");
        // Bit n stands for camera n + 1, so "1-2" sets bits 0 and 1.
        const mask64 cameras = list_string_to_mask64(value);
        if (cameras == 0) plan_.report += "Failed to read camera inputs\r\n";
        const auto count = static_cast<unsigned>(plan_.codecs.size());
        for (unsigned n = 0; n < 64; ++n) {
            if (!mask64_test_bit(cameras, n)) continue;
            // With 8 cameras, "1,40" sets bits 0 and 39: camera 1 is taken and 40 is reported,
            // without stopping the loop.
            if (n < count)
                add_camera(n);
            else
                plan_.report +=
                    str_printf("Illegal camera number (%d), valid range 1 - %d\r\n", n + 1, count);
        }
        has_inputs_ = true;
    }

    void add_camera(unsigned n) {
        capacity &codec = capacities_[static_cast<std::size_t>(codec_)];
        const int camera = static_cast<int>(n) + 1;
        // What an earlier line gave this camera. An exclusive feature there bars any second
        // assignment, and other features bar an exclusive one: after ANPR on codec 2, fire on
        // codec 0 is refused. The first check that fails decides which fault is told, and a
        // refused camera changes nothing in the plan but the report and the fault.
        const std::uint32_t present = plan_.features[n];
        if (codec.free_inputs == 0) {
            refuse(
                fault::inputs_used,
                str_printf("all inputs on logical codec %d allocated (camera %d)", codec_, camera));
        } else if (!mask64_test_bit(codec.routable, n)) {
            refuse(fault::no_route,
                   str_printf("camera %d cannot be routed to logical codec %d", camera, codec_));
        } else if ((present & exclusive) != 0 || (present != 0 && (features_ & exclusive) != 0)) {
            refuse(fault::feature_mix, str_printf("feature mix not enabled (camera %d)", camera));
        } else {
            plan_.report += str_printf("Select camera: %d\r\n", camera);
            // Replaces and doesn't merge: a camera with 0x02 that is named again under "tripwire"
            // ends with 0x04 and the codec of the later section.
            plan_.features[n] = features_;
            plan_.codecs[n] = codec_;
            // With 3 free inputs, the fourth camera finds 0 here and is refused.
            --codec.free_inputs;
        }
    }

    std::vector<capacity> &capacities_;
    plan plan_;
    int codec_ = -1; // of the present section
    std::uint32_t features_ = 0;
    bool has_usage_ = false;
    bool has_inputs_ = false;
};

// Cameras that the file doesn't name go in turn to the codecs that nothing fills.
void deal_out_the_rest(plan &made) {
    std::vector<int> open;
    for (int codec = 0; codec < std::ssize(made.by_codec); ++codec) {
        // Goes by the cameras that were really taken, not by by_codec: a codec whose only fire
        // camera was refused stays open.
        const auto fills = [&](std::size_t camera) {
            return made.codecs[camera] == codec && (made.features[camera] & exclusive) != 0;
        };
        bool is_filled = false;
        for (std::size_t camera = 0; camera < made.codecs.size(); ++camera)
            is_filled |= fills(camera);
        if (!is_filled) open.push_back(codec);
    }
    std::size_t next = 0;
    // One bit per camera, so this relies on there being no more than 64.
    mask64 left = 0;
    // The turn moves on only for unnamed cameras. With codecs 0 and 2 open, three of them get 0, 2
    // and 0, whatever named cameras lie between.
    for (std::size_t camera = 0; camera < made.codecs.size(); ++camera) {
        if (made.codecs[camera] >= 0) continue;
        if (open.empty())
            mask64_set_bit(left, static_cast<unsigned>(camera));
        else
            made.codecs[camera] = open[next++ % open.size()];
    }
    // Something is left only if no codec was open; those cameras stay at -1 for the caller to
    // settle.
    if (left == 0) return;
    made.report += str_printf("Unallocated camera mask %#llx, no codecs available\r\n",
                              static_cast<unsigned long long>(left));
}

} // namespace

plan make_plan(std::string_view text, int cameras, std::vector<capacity> capacities) {
    // The reader counts down this function's own copy of the capacities, so the caller's stay
    // untouched.
    reader file(cameras, capacities);
    for (const std::string &line : str_split(text, '\n')) file.take(str_trim_right(line));
    plan made = file.finish();
    // Has to wait for the last line, since any later section may still name a camera or fill a
    // codec.
    deal_out_the_rest(made);
    return made;
}

} // namespace allocation
