// What the image store tells and does for browsers and other units: "partition_info.cgi",
// "vrealms.cgi", "vindex.cgi", "vparts.cgi" and "vidcfg_upgrade.cgi"; and
// "async_record.cgi", which records a picture at once.
#pragma once

// Adds them to the web server's table. Once, while the unit starts.
void storeinfo_init();
