// "variable.cgi?variable=NAME": the value of a setting, for other units. It needs the login of
// forms.
#pragma once

// Adds it to the web server.
void variable_cgi_add();
