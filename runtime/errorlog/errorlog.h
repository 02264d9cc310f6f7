// Serious conditions that an operator should hear of, but that don't stop the unit.
#pragma once

// Keeps the text in the error log as a system exception. Not from interrupt routines.
void critical_system_warning(const char *text);
