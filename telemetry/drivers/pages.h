// Cameras of the network that are steered by fetching pages.
#pragma once

#include "runtime/text/text.h"
#include "telemetry/protocols/protocols.h"
#include "telemetry/services/services.h"

#include <string>

// In the background, with the camera's login. `state`: telemetry/services says what for.
inline int fetch_state_page(const tlm_camera &camera, const std::string &state,
                            const std::string &page) {
    return telemetry_calls.ip_request(camera.index + 1, page, state) < 0 ? TLM_COMMS_FAILURE
                                                                         : TLM_SUCCESS;
}
template <typename... values>
int fetch_page(const tlm_camera &camera, const char *format, values... given) {
    std::string page = format;
    if constexpr (sizeof...(given) > 0) page = str_printf(format, given...);
    return fetch_state_page(camera, "", page);
}
