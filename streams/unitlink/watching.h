// What goes with those cameras of other units that this one shows: how they are watched there,
// texts of tills, and the relays beside them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace unitlink {

// Takes up what motion detection sets, and asks for what those cameras offer.
void begin_to_set_up_cameras();

// Whether the camera comes from that unit.
bool comes_from(int camera, const std::string &host);
// Tells it how to watch the camera: false when it can't be reached.
bool tell_settings(int camera);
bool tell_text(int camera, std::string_view line);
// What its unit says of the camera; nothing where that doesn't answer, or refuses.
std::optional<std::string> fetch_capability(int camera);
// Makes its relays usable here, under the unit's name.
void offer_relays(int camera);

} // namespace unitlink
