// Settings of analytics that change, as lines "name=value", for people who watch live pictures and
// ask for them ("svars=on").
#pragma once

// Once the settings are there.
void va_changes_start();
