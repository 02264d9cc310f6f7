/*
 * Creates the settings of the analytics in every mode, but starts the analysis, its change
 * handling, the focus process and the virtual alarm only outside safe mode. A unit in safe mode
 * thus still has the variables, with nothing started here to act on them.
 */
#include "board/startup/steps/steps.h"

#include "analytics/application/application.h"
#include "analytics/changes/changes.h"
#include "analytics/debugimages/debugimages.h"
#include "analytics/eventpipes/eventpipes.h"
#include "analytics/focus/focus.h"
#include "analytics/settings/settings.h"
#include "analytics/virtualalarm/virtualalarm.h"
#include "board/hwconfig/hwconfig.h"

void create_analytics_settings() {
    va_variables_create();
    va_debug_images_init();
    cfm_variables_create();
    va_virtual_alarm_variables();
    va_event_pipes_init();
}

void start_analytics() {
    if (safe_mode != SAFE_MODE_NONE) return;
    video_analytics_start();
    va_changes_start();
    cfm_process_start();
    create_virtual_alarm();
}
