/*
 * Keeps a text for each camera that says what it offers, and remakes it as modes, streams and
 * settings change. A task looks at the cameras every five seconds: a new mode builds or fetches
 * the text, an unchanged one only refreshes it. A changed lens setting refreshes it too. Building
 * starts from the unit's own input, lets a network stream or an XML description override that, and
 * ends in store_text, which leaves an equal text alone. Threads share the texts and the latest
 * streams under the lock of the variables.
 */
#include "cameras/capabilities/capabilities.h"

#include "board/systemstate/systemstate.h"
#include "cameras/capabilities/internal.h"
#include "cameras/frontend/frontend.h"
#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "pictures/picture/picture.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

capability_services capability_calls;

namespace {

using capabilities::items;

// ---------------------------------------------------------------- settings

using camera_values = std::array<sv_int, most_cameras>;

// The variables are registered with the address of these values, so the rows must stay where they
// are. Camera 1 has element 0.
struct value_setting {
    const char *name;
    std::int32_t initially;
    const char *help;
    camera_values values{};
};
// Indexes of the rows of `settings`, so both must keep the same order.
enum value_index { ASPECT_H, ASPECT_V, LENS_TYPE, LENS_PITCH, LENS_RATIO, LENS_X, LENS_Y };
std::array<value_setting, 7> settings = {{
    {"camera_aspect_ratio_h", 4, "Width of each camera's picture as people see it, against ..."},
    {"camera_aspect_ratio_v", 3, "... its height"},
    {"camera_lens_type", 0, "0: a normal lens, 1: a fish-eye, 2: a fish-eye that looks down"},
    {"camera_lens_pitch", 0, "Where the fish-eye looks, in degrees: -90 is down, 90 up"},
    {"camera_lens_ratio_x100", 75,
     "Diameter of its round picture, in hundredths of the sensor's height"},
    {"camera_lens_centre_x", 0, "The middle of the round picture, in pixels from the left ..."},
    {"camera_lens_centre_y", 0, "... and from the top"},
}};

// With the variables locked.
std::array<char[capability_str_size], most_cameras> texts;                 // "camconfig"
std::array<std::optional<capability_stream>, most_cameras> latest_streams; // of network cameras

bool is_camera(int camera) {
    if (camera >= 1 && camera <= sys_camera_count()) return true;
    log_printf(LOG_DEBUG, "CAPABILITY_STR: bad camera number %d\n", camera);
    return false;
}

// How it comes. One that is switched off stays what it was: its recordings are still there.
int source_of(int camera) {
    // The last mode other than off, 0 until there was one. It is learnt only when somebody asks
    // while the camera is on, which the passes of follow_modes see to.
    static std::array<std::atomic<int>, most_cameras> latest{};
    std::atomic<int> &source = latest.at(static_cast<std::size_t>(camera - 1));
    const int mode = vidfncs_camera_mode(camera);
    if (mode != CAMERA_OFF) source = mode;
    return source;
}

// A kept stream outlives a change of mode. The check of the source keeps a camera that is a plain
// input again from getting the size of its old stream.
std::optional<capability_stream> latest_stream(int camera) {
    const int source = source_of(camera);
    if (source != CAMERA_IP && source != CAMERA_STREAM) return std::nullopt;
    const sv_guard held;
    return latest_streams.at(static_cast<std::size_t>(camera - 1));
}

sv_int &setting(value_index which, int camera) {
    return settings[which].values.at(static_cast<std::size_t>(camera - 1));
}

void post(const char *name, int camera) {
    sv_post_change((name + ("[" + std::to_string(camera - 1)) + "]").c_str());
}

// The exchange returns the old value in the same step, so an equal value posts nothing.
void store(value_index which, int camera, int value) {
    if (setting(which, camera).exchange(value) != value) post(settings[which].name, camera);
}

void store_values(int camera, const camera_capabilities &known) {
    store(ASPECT_H, camera, known.aspect.horizontal);
    store(ASPECT_V, camera, known.aspect.vertical);
    store(LENS_TYPE, camera, known.lens.type);
    store(LENS_PITCH, camera, known.lens.pitch);
    store(LENS_RATIO, camera, known.lens.ratio_x100);
    store(LENS_X, camera, known.lens.centre_x);
    store(LENS_Y, camera, known.lens.centre_y);
}

// 1 when it is another text, else 0.
int store_text(int camera, const std::string &text) {
    {
        // Comparing and copying need one lock, since the task and callers of capability_str_build
        // may store at the same time. The change is posted after the lock is released.
        const sv_guard held;
        char(&present)[capability_str_size] = texts.at(static_cast<std::size_t>(camera - 1));
        if (text == present) return 0;
        strncpy_term(present, text);
        capability_calls.changed.load()(camera);
    }
    post("camconfig", camera);
    return 1;
}

// ---------------------------------------------------------------- building

constexpr int through_another_unit = 33; // a telemetry protocol

constexpr char fixed_sensor[] =
    "vid_std=0&hres=1600&vres=1200&aspect_ratio=4:3&resolutions=UXGA&resolution_codes=6&camclass=00"
    "&mpeg_enabled=TRUE&jpeg_enabled=FALSE&h264_enabled=TRUE&alarms=0&relays=0&audio_in=0"
    "&audio_out=0&lens_type=0&telm_cam_protocol=00&pixel_aspect=1:1&udp=0&supported_streams=27"
    "&custom_res=0";

// Starts from 4CIF with pixels that aren't square; an image sensor brings its own size and square
// pixels. Comparing products avoids rounding: 1600x1200 gives 4800 on both sides and is 4:3, while
// a sensor of other proportions counts as 16:9.
camera_capabilities of_input(int camera) {
    camera_capabilities own;
    compress_res_size(RES_4CIF, &own.hres, &own.vres);
    if (hw_config.image_sensors) {
        dmsd_get_max_res(0, hw_config.ntsc ? 1 : 0, &own.hres, &own.vres);
        const bool is_4_3 = 3 * own.hres == 4 * own.vres;
        own.aspect = is_4_3 ? camera_ratio{4, 3} : camera_ratio{16, 9};
        own.pixel_aspect = {1, 1};
    } else {
        own.pixel_aspect = hw_config.ntsc ? camera_ratio{9, 8} : camera_ratio{15, 16};
    }
    own.lens = {setting(LENS_TYPE, camera), setting(LENS_PITCH, camera),
                setting(LENS_RATIO, camera), setting(LENS_X, camera), setting(LENS_Y, camera)};
    own.telemetry_protocol = capability_calls.telemetry_protocol.load()(camera);
    return own;
}

// Lens and telemetry stay those of the input. A picture wider than 3:2 counts as 16:9: 1280x720
// gives 2160 < 2560. With 640x480, 1440 isn't below 1280, but 3 * 640 equals 4 * 480, so it is
// 4:3.
camera_capabilities of_stream(int camera, const capability_stream &stream) {
    camera_capabilities told = of_input(camera);
    told.hres = stream.width;
    told.vres = stream.height;
    const bool is_field = told.hres <= 288;
    told.pixel_aspect = {1, 1};
    if (3 * told.vres < 2 * told.hres)
        told.aspect = {16, 9};
    else if (3 * told.hres == 4 * told.vres)
        told.aspect = {4, 3};
    else if (told.hres % 240 == 0)
        told.pixel_aspect = {is_field ? 18 : 9, 8};
    else
        told.pixel_aspect = {is_field ? 30 : 15, 16};
    return told;
}

// The order decides: a stream is 7 whatever its size, and 1280x720 in 16:9 is 4 before its size
// counts. In 4:3, 1600x1200 is 3 and 704x512 is 1.
int class_of(int camera, const camera_capabilities &known) {
    constexpr int plain = 1;
    constexpr int large = 3;
    constexpr int wide = 4;
    constexpr int streamed = 7;
    if (source_of(camera) == CAMERA_STREAM) return streamed;
    if (known.aspect == camera_ratio{16, 9}) return wide;
    return known.hres > 720 || known.vres > 576 ? large : plain;
}

// Of a stream there is one size.
std::vector<int> sizes_of(int camera, const camera_capabilities &known) {
    if (source_of(camera) == CAMERA_STREAM)
        return {compress_res_from_size(known.hres, known.vres, true)};
    return capabilities::smaller_sizes(known.hres, known.vres, known.aspect);
}

// Both lists keep the same order, so each name belongs to the code in the same place: "4CIF;2CIF"
// goes with "0;1".
void add_sizes(items &text, int camera, const camera_capabilities &known) {
    std::string names;
    std::string codes;
    for (const int code : sizes_of(camera, known)) {
        names.append(names.empty() ? "" : ";").append(imgrequest_resolution_name(code));
        codes.append(codes.empty() ? "" : ";").append(std::to_string(code));
    }
    text.add("resolutions", names);
    text.add("resolution_codes", codes);
}

std::string hexadecimal(std::uint32_t mask) {
    return "0x" + uint_to_hex_str(mask, 1);
}

// Without a stream all three codecs are offered. A stream offers its own class, such as 4 for
// H.264, and JPEG as well when makes_jpeg says that this unit codes it.
void add_codecs(items &text, int camera, const std::optional<capability_stream> &stream) {
    const auto says = [](bool yes) { return yes ? "TRUE" : "FALSE"; };
    const int format = stream ? vid_format_to_codec_class(stream->vid_format) : -1;
    text.add("mpeg_enabled", says(!stream || format == 1 || format == 3));
    text.add("jpeg_enabled",
             says(!stream || format == 0 || capability_calls.makes_jpeg.load()(camera)));
    text.add("h264_enabled", says(!stream || format == 4));
    text.add("alarms", capability_calls.alarms.load()());
    text.add("relays", capability_calls.relays.load()());
    text.add("audio_in", hexadecimal(capability_calls.audio_inputs.load()()));
    text.add("audio_out", hexadecimal(capability_calls.audio_outputs.load()()));
}

// What another unit said about its own inputs, outputs and streams stays as it said it.
struct kept_item {
    const char *key;
    // Used when the other unit said nothing; if this is empty too, the item is left out.
    const char *otherwise;
};
constexpr kept_item input_items[] = {
    {"resolutions", ""},  {"resolution_codes", ""}, {"camclass", ""}, {"mpeg_enabled", ""},
    {"jpeg_enabled", ""}, {"h264_enabled", ""},     {"alarms", "0"},  {"relays", "0"},
    {"audio_in", "0x0"},  {"audio_out", "0x0"},
};
constexpr kept_item stream_items[] = {
    {"udp", ""}, {"supported_streams", ""}, {"custom_res", ""}, {"remote_analytics", ""}};

void keep_remote_items(items &text, const items &before, std::span<const kept_item> kept) {
    for (const auto &[key, otherwise] : kept) {
        const std::string_view value = before.find(key).value_or(otherwise);
        if (!value.empty()) text.add(key, value);
    }
}

// A normal lens is told by its type alone, and its other values stay in the settings unseen. The
// ratio goes from hundredths to a decimal number: 125 becomes 1.25.
void add_lens(items &text, const camera_lens &lens) {
    text.add("lens_type", lens.type);
    if (lens.type == 0) return;
    text.add("lens_pitch", lens.pitch);
    char ratio[16];
    std::snprintf(ratio, sizeof ratio, "%.2f", lens.ratio_x100 / 100.0);
    text.add("lens_ratio", ratio);
    text.add("lens_centre", std::to_string(lens.centre_x) + "x" + std::to_string(lens.centre_y));
}

camera_capabilities of(int camera, const std::optional<capability_stream> &stream) {
    return stream ? of_stream(camera, *stream) : of_input(camera);
}

// The order of the items is fixed, so equal capabilities give an equal text and store_text reports
// no change. For another unit's camera, `before` supplies what `known` can't, so its present text
// must still be there when this runs.
std::string make_text(int camera, const camera_capabilities &known,
                      const std::optional<capability_stream> &stream) {
    if (source_of(camera) == CAMERA_STREAM && !stream) return fixed_sensor; // not seen yet
    const bool is_remote = source_of(camera) == CAMERA_REMOTE;
    const items before(capability_str_get(camera));
    items text;
    text.add("vid_std", hw_config.ntsc ? 1 : 0);
    text.add("hres", known.hres);
    text.add("vres", known.vres);
    text.add("aspect_ratio", capabilities::ratio_text(known.aspect, ':'));
    if (is_remote) {
        keep_remote_items(text, before, input_items);
    } else {
        add_sizes(text, camera, known);
        text.add("camclass", int_to_dec_str(class_of(camera, known), 2));
        add_codecs(text, camera, stream);
    }
    add_lens(text, known.lens);
    const bool is_steered = known.telemetry_protocol != 0;
    text.add("telm_cam_protocol",
             int_to_dec_str(
                 is_remote && is_steered ? through_another_unit : known.telemetry_protocol, 2));
    text.add("pixel_aspect", capabilities::ratio_text(known.pixel_aspect, ':'));
    if (is_remote) {
        keep_remote_items(text, before, stream_items);
    } else {
        text.add("udp", 2);
        text.add("supported_streams", most_streams);
        text.add("custom_res", 1);
        text.add("remote_analytics", "FALSE");
    }
    return text.text();
}

// ---------------------------------------------------------------- following changes

void follow_settings(int camera) {
    if (source_of(camera) == CAMERA_REMOTE) return; // its unit describes it
    const auto stream = latest_stream(camera);
    store_text(camera, make_text(camera, of(camera, stream), stream));
}

// This reads the settings but stores none, so one change can't set off another.
void lens_changed(const sv_change &change) {
    follow_settings(change.index + 1);
}

// Cameras whose mode has changed get another text. Other units may be slow to tell theirs, or not
// there yet. Sizes, codecs, inputs and outputs follow settings all over the unit.
void follow_modes(std::intptr_t, void *) {
    constexpr int pause = 5; // seconds
    std::array<int, most_cameras + 1> seen;
    // Not seen yet: the first pass takes each camera as changed and makes its first text.
    seen.fill(-1);
    while (system_up_state() != SYSTEM_STOPPING) {
        for (int camera = 1; camera <= sys_camera_count(); ++camera) {
            const int mode = vidfncs_camera_mode(camera);
            int &before = seen.at(static_cast<std::size_t>(camera));
            if (mode == before) {
                follow_settings(camera);
                continue;
            }
            // After a failure `before` keeps its old value, so the camera is tried again in the
            // next pass. That is how a unit that starts late still gets its cameras described.
            if (capability_str_update_config_strs(camera) != 0) continue;
            before = mode;
            capability_calls.mode_changed.load()(camera);
        }
        OS_SLEEP(pause * os_ticks_per_second());
    }
}

// Its cameras are steered through that unit, whatever it says about them itself.
void steer_through_unit(std::string &text) {
    const items told(text);
    const auto protocol = told.find("telm_cam_protocol");
    if (!protocol || told.number("telm_cam_protocol", 0) == 0) return;
    // The value found is a view into the text of `told`, so its distance from the start is also
    // its place in `text`. There, "05" becomes "33".
    const auto place = static_cast<std::size_t>(protocol->data() - told.text().data());
    text.replace(place, protocol->size(), std::to_string(through_another_unit));
}

// Steering comes before the cut, because "33" may be longer than what it replaces. The cut leaves
// 511 characters, as many as the stored text can hold; a longer one would differ from it at each
// fetch and be posted again. A text that can't be parsed is stored as well, but leaves the
// settings alone.
int fetch(int camera) {
    auto text = capability_calls.fetch.load()(camera);
    if (!text || text->empty()) return -1;
    steer_through_unit(*text);
    text->resize(std::min(text->size(), capability_str_size - 1));
    const auto known = capability_str_parse(*text);
    if (known) store_values(camera, *known);
    store_text(camera, *text);
    return 0;
}

} // namespace

int capability_str_init() {
    static std::array<char *, most_cameras> pointers;
    for (std::size_t i = 0; i < pointers.size(); ++i) pointers[i] = texts[i];
    const int each = std::max(sys_camera_count(), 1);
    std::vector<sv_definition> table;
    for (value_setting &value : settings) {
        std::ranges::fill(value.values, value.initially);
        table.push_back({value.name, SV_SIGNED | SV_INDEXED, value.values.data(), 4, each,
                         lens_changed, value.help});
    }
    table.push_back({"camconfig", SV_STRING | SV_INDEXED | SV_NO_STORE, pointers.data(),
                     capability_str_size, each, nullptr, "What each camera offers"});
    static sv_int shows_warped{0};
    table.push_back({"show_warped_view", SV_SIGNED | SV_NOT_BUILT, &shows_warped, 4, 1, nullptr,
                     "A fish-eye's picture is shown as it comes"});
    sv_register(SV_SYSTEM, table);
    // Started last, since its first pass posts changes of the variables registered above.
    return create_task("streamcfg", follow_modes, 0, nullptr, 0x4000, 10) != nullptr ? 0 : -1;
}

std::string capability_str_get(int camera) {
    if (camera < 1 || camera > sys_camera_count()) return {};
    const sv_guard held;
    return texts[static_cast<std::size_t>(camera - 1)];
}

// Reads the text and not the settings. On failure `known` is left untouched.
int capability_str_get_lens_params(int camera, camera_capabilities *known) {
    const auto found = capability_str_parse(capability_str_get(camera));
    if (found) *known = *found;
    return found ? 0 : -1;
}

int capability_str_reset(int camera) {
    if (!is_camera(camera)) return 0;
    return store_text(camera, vidfncs_camera_mode(camera) == CAMERA_STREAM ? fixed_sensor : "");
}

int capability_str_update_config_strs(int camera) {
    if (!is_camera(camera)) return -1;
    // A changed text is 1 from capability_str_build but plain success here, so 1 becomes 0 and -1
    // stays.
    if (vidfncs_camera_mode(camera) != CAMERA_REMOTE)
        return std::min(capability_str_build(camera), 0);
    if (fetch(camera) == 0) return 0;
    // The old text would describe the camera as it was before, so a failed fetch clears it.
    capability_str_reset(camera);
    return -1;
}

// A given stream is kept first and then read back by latest_stream, so a call without one goes on
// with the last. XML that can't be read gives -1 and leaves text and settings alone, but the new
// stream stays.
int capability_str_build(int camera, const capability_stream *stream, std::string_view camera_xml) {
    if (!is_camera(camera)) return -1;
    if (stream != nullptr) {
        const sv_guard held;
        latest_streams.at(static_cast<std::size_t>(camera - 1)) = *stream;
    }
    // Without XML there is nothing to build from, so the fetched text stays, also while the camera
    // is switched off.
    if (source_of(camera) == CAMERA_REMOTE && camera_xml.empty()) return 0;
    const auto latest = latest_stream(camera);
    camera_capabilities known = of(camera, latest);
    if (!camera_xml.empty()) {
        const auto told = capabilities::from_xml(camera_xml, known);
        if (!told) return -1;
        known = *told;
        // One smaller side is enough to take both from the stream: 1280x720 told with 640x480 sent
        // gives 640x480.
        if (latest && (latest->width < known.hres || latest->height < known.vres)) {
            log_printf(LOG_DEBUG, "CAPABILITY_STR: overriding sys_hres,sys_vres (%d,%d)\n",
                       known.hres, known.vres);
            known.hres = latest->width;
            known.vres = latest->height;
        }
    }
    // follow_settings builds later texts from the settings, so a lens told by XML would be lost at
    // the next pass without this.
    store_values(camera, known);
    return store_text(camera, make_text(camera, known, latest));
}
