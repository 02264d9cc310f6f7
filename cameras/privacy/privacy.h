// The private areas of this unit's cameras: what nobody is to see of them. The settings
// "privacy_zone_..." say where they are, every picture's text tells it to whoever shows the picture
// later or elsewhere, and monitors cover it (vout/display).
//
// Created before "stored settings". Cameras count from 1. Any thread.
#pragma once

#include <optional>
#include <string>
#include <string_view>

void privacy_init();

// Thousandths of the picture. Nothing is private where two sides are the same.
struct privacy_zone {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;
    bool operator==(const privacy_zone &) const = default;
};
privacy_zone privacy_zone_of(int camera);

// From corners in any order, beyond the picture or between two thousandths: never less than was
// meant.
privacy_zone privacy_make_zone(double x0, double y0, double x1, double y1);

// What stands in a picture's text behind "PrivZone:"; nothing when that can't be read.
std::optional<privacy_zone> privacy_parse_zone(const std::string &values);

// Cameras of other units have the private area that those tell, beside one of their own here: to be
// called with the text of each picture. True when it has changed; monitors follow in an instant.
bool privacy_follow_source(int camera, std::string_view text);

// Appends the line by which a picture tells the camera's private area, in percent. The number of
// characters: 0 when there is none.
int vo_print_priv_zone(int camera, std::string &text);

// Called with every change of the settings, with the variables locked: it must not wait.
void privacy_set_change_hook(void (*hook)());
