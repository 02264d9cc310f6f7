// Cameras that follow the PSIA standard: small XML documents, put by HTTP.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/errands.h"
#include "telemetry/drivers/frames.h"
#include "telemetry/services/services.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <array>
#include <memory>
#include <string>
#include <utility>

#include <curl/curl.h>

namespace {

// ---------------------------------------------------------------- requests

struct request {
    std::string path = {}, document = {};
    bool deletes = false;
    bool tells_state = false; // the next one to the same path says all that it says
};

std::size_t drop_answer(char *, std::size_t size, std::size_t count, void *) {
    return size * count;
}

void put(const telemetry_ip_camera &camera, const request &next) {
    constexpr long connect_seconds = 3, all_seconds = 5;
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy(curl_easy_init(),
                                                                   curl_easy_cleanup);
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(
        curl_slist_append(nullptr, "Content-Type: application/xml"), curl_slist_free_all);
    if (!easy) return;
    curl_easy_setopt(easy.get(), CURLOPT_URL, ("http://" + camera.host + next.path).c_str());
    curl_easy_setopt(easy.get(), CURLOPT_CUSTOMREQUEST, next.deletes ? "DELETE" : "PUT");
    if (!next.deletes) {
        curl_easy_setopt(easy.get(), CURLOPT_POSTFIELDS, next.document.c_str());
        curl_easy_setopt(easy.get(), CURLOPT_HTTPHEADER, headers.get());
    }
    if (!camera.user.empty()) {
        curl_easy_setopt(easy.get(), CURLOPT_HTTPAUTH, CURLAUTH_BASIC | CURLAUTH_DIGEST);
        curl_easy_setopt(easy.get(), CURLOPT_USERNAME, camera.user.c_str());
        curl_easy_setopt(easy.get(), CURLOPT_PASSWORD, camera.password.c_str());
    }
    curl_easy_setopt(easy.get(), CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy.get(), CURLOPT_PROXY, "");
    curl_easy_setopt(easy.get(), CURLOPT_CONNECTTIMEOUT, connect_seconds);
    curl_easy_setopt(easy.get(), CURLOPT_TIMEOUT, all_seconds);
    curl_easy_setopt(easy.get(), CURLOPT_WRITEFUNCTION, drop_answer);
    const CURLcode result = curl_easy_perform(easy.get());
    long status = 0;
    curl_easy_getinfo(easy.get(), CURLINFO_RESPONSE_CODE, &status);
    if (result != CURLE_OK || status >= 300)
        log_printf(LOG_DEBUG, "TLM_PSIA: %s: %s, status %ld\n", next.path.c_str(),
                   curl_easy_strerror(result), status);
}

// `tree` is "PTZ" or "System/Video/inputs".
int send(const tlm_camera &camera, const char *tree, const std::string &what, request &&made = {}) {
    telemetry_ip_camera found;
    if (!telemetry_calls.ip_camera(camera.index + 1, &found)) return TLM_BAD_PARAMETER;
    made.path = str_printf("/PSIA/%s/channels/%d/%s", tree, found.channel, what.c_str());
    const std::string state = made.tells_state ? made.path : "";
    return tlm_run_errand(camera, {[number = camera.index + 1, made = std::move(made)] {
                                       telemetry_ip_camera now;
                                       if (telemetry_calls.ip_camera(number, &now)) put(now, made);
                                   },
                                   state});
}

std::string document(const char *name, const std::string &inside) {
    return str_printf("<?xml version=\"1.0\" encoding=\"UTF-8\"?>"
                      "<%s version=\"1.0\" xmlns=\"urn:psialliance-org\">%s</%s>",
                      name, inside.c_str(), name);
}

// ---------------------------------------------------------------- motion

int percent(const tlm_camera &camera, int speed, tlm_motion plus, tlm_motion minus) {
    const int scaled = speed_of(speed) * 100 / 15;
    return (camera.motion & plus) != 0 ? scaled : (camera.motion & minus) != 0 ? -scaled : 0;
}

int turn(const tlm_request &asked, tlm_script &) {
    const tlm_camera &camera = asked.camera;
    const std::string speeds =
        str_printf("<pan>%d</pan><tilt>%d</tilt><zoom>%d</zoom>",
                   percent(camera, camera.pan_speed, TLM_PAN_RIGHT, TLM_PAN_LEFT),
                   percent(camera, camera.tilt_speed, TLM_TILT_UP, TLM_TILT_DOWN),
                   percent(camera, camera.zoom_speed, TLM_ZOOM_IN, TLM_ZOOM_OUT));
    return send(camera, "PTZ", "continuous",
                {.document = document("PTZData", speeds), .tells_state = true});
}

int focus(const tlm_request &asked, tlm_script &) {
    const int speed =
        percent(asked.camera, asked.camera.focus_speed, TLM_FOCUS_FAR, TLM_FOCUS_NEAR);
    return send(asked.camera, "System/Video/inputs", "focus",
                {.document = document("FocusData", str_printf("<focus>%d</focus>", speed)),
                 .tells_state = true});
}

int iris(const tlm_request &asked, tlm_script &) {
    const int speed = percent(asked.camera, 7, TLM_IRIS_OPEN, TLM_IRIS_CLOSE);
    return send(asked.camera, "System/Video/inputs", "iris",
                {.document = document("IrisData", str_printf("<iris>%d</iris>", speed)),
                 .tells_state = true});
}

// A speed tells a resting camera nothing.
template <std::uint32_t axis, tlm_operation tell>
int set_speed(const tlm_request &asked, tlm_script &script) {
    return (asked.camera.motion & axis) != 0 ? tell(asked, script) : TLM_SUCCESS;
}

int stop_all(const tlm_request &asked, tlm_script &script) {
    tlm_camera still = asked.camera;
    still.motion = 0;
    const int result = turn({still}, script);
    focus({still}, script);
    iris({still}, script);
    return result;
}

// ---------------------------------------------------------------- presets and patrols

bool is_number(int value) {
    return value >= 1 && value <= 999;
}

int goto_preset(const tlm_request &asked, tlm_script &) {
    if (!is_number(asked.value)) return TLM_BAD_PARAMETER;
    return send(asked.camera, "PTZ", str_printf("presets/%d/goto", asked.value));
}

int store_preset(const tlm_request &asked, tlm_script &) {
    if (!is_number(asked.value)) return TLM_BAD_PARAMETER;
    const std::string preset =
        str_printf("<id>%d</id><presetName>Preset %d</presetName>", asked.value, asked.value);
    return send(asked.camera, "PTZ", str_printf("presets/%d", asked.value),
                {.document = document("PTZPreset", preset)});
}

int clear_preset(const tlm_request &asked, tlm_script &) {
    if (!is_number(asked.value)) return TLM_BAD_PARAMETER;
    return send(asked.camera, "PTZ", str_printf("presets/%d", asked.value), {.deletes = true});
}

std::array<int, tlm_cameras> patrols; // that run, 0 for none

int run_patrol(const tlm_request &asked, tlm_script &) {
    if (asked.value != 0 && !is_number(asked.value)) return TLM_BAD_PARAMETER;
    const int before = std::exchange(patrols[asked.camera.index], asked.value);
    if (asked.value != 0)
        return send(asked.camera, "PTZ", str_printf("patrols/%d/start", asked.value));
    if (before == 0) return TLM_SUCCESS;
    return send(asked.camera, "PTZ", str_printf("patrols/%d/stop", before));
}

} // namespace

const tlm_ops psia_ip_ops = {
    .goto_preset = goto_preset,
    .store_preset = store_preset,
    .stop_patrol = run_patrol,
    .zoom_in = turn,
    .zoom_out = turn,
    .zoom_stop = turn,
    .focus_near = focus,
    .focus_far = focus,
    .focus_stop = focus,
    .iris_open = iris,
    .iris_close = iris,
    .iris_stop = iris,
    .pan_left = turn,
    .pan_right = turn,
    .pan_stop = turn,
    .tilt_up = turn,
    .tilt_down = turn,
    .tilt_stop = turn,
    .stop_all = stop_all,
    .tilt_speed = set_speed<TLM_TILT, turn>,
    .pan_speed = set_speed<TLM_PAN, turn>,
    .zoom_speed = set_speed<TLM_ZOOM, turn>,
    .focus_speed = set_speed<TLM_FOCUS, focus>,
    .clear_preset = clear_preset,
};
