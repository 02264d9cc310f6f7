// Inside qnc/library: zones that scripts switch on, for good or for a while. The thread "QNC_PULSE"
// ends what is over, whatever has become of the script.
//
// 0, or -1 for a zone or camera that there isn't. Both count from 1.
#pragma once

namespace qnc {

int set_zone(int zone, bool on);
// A new pulse replaces the one before.
int pulse_zone(int zone, int ms);
// The camera records as for an event.
int pulse_event_profile(int camera, int ms);

} // namespace qnc
