// Cameras of a closed network behind this unit, which other machines can't reach: the unit passes
// their pictures, their pages and the keys that steer them on. Which cameras there are stands in
// the database "ombrixtv.sql", which the network's manager writes.
//
// Cameras count from 1. For threads.
#pragma once

#include <string>

// The settings, before "stored settings".
void obx_proxy_init();
// Once the web server runs.
void obx_proxy_start_all();

struct obx_proxy_detail {
    std::string device_zeroconf; // the address that it gave itself
    std::string device_address;  // the one that somebody gave it
    int device_web_port = 0;
    int camera_phys_chan = -1; // from 0, on its device; -1 unknown
    int camera_logical_chan = 0;
    int device = -1;
};

// What the database says of the camera; while it can't be asked, what it said last. Below 0 where
// there is nothing, or nothing may be passed on.
int obx_proxy_camera_get(int camera, bool live, obx_proxy_detail *found);

// Where the device can be reached, as "obx_proxy_mode" chooses. Empty when nobody knows.
std::string obx_proxy_address(const obx_proxy_detail &camera);
