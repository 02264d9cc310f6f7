// The text server: what tills and the like send to serial ports and TCP ports becomes lines of
// text.
//
// Each of 32 inputs has a source, a filter and a pipe, "/tool/pipe/TEXT00" to "TEXT31", into which
// it writes whole lines that end in "\n"; text capture reads them. The variables
// ti_input_port_type, ti_input_port and ti_text_filter choose source and filter, also while it
// runs. Serial sources need a port whose usage is text-in-image or retail.
#pragma once

// The variables: before the stored settings are read.
void rs_create_variables();
// Starts the servers.
void rs_init();
