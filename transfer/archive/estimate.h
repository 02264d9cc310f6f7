// Inside transfer/archive: whether archives keep up with what is recorded. Input 9 of the zones
// tells when they don't, input 17 when one after the other fails.
#pragma once

#include "store/realms/realms.h"

namespace archives {

// After each copied file, with those that are left.
void estimate_progress(int files_left, rec_domain domain);
void end_estimate(bool succeeded);
// From any thread: both inputs are cleared, and it begins anew.
void forget_estimate();
void estimate_refresh(); // for the archives' task, now and then

} // namespace archives
