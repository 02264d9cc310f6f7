// What was found in one picture, as the XML text that scripts, events and other units get. It is
// cut only between elements: one that doesn't fit is left out whole.
#pragma once

#include "analytics/tracker/tracker.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

class analytics_document {
  public:
    // Cameras count from 1; the size is that of the picture.
    analytics_document(int camera, int width, int height);

    // Things left or taken away, in the regions of the mask.
    void add_objects(const region_table &regions, std::span<const object_rect> objects,
                     std::uint32_t hit);
    void add_crossings(const region_table &regions, std::span<const crossing> crossings);
    void add_tracks(std::span<const track> tracks);

    // With a line feed behind it; empty when there is nothing to tell.
    std::string finish();

  private:
    class element;
    bool add(std::string_view text, std::size_t end_tags);

    std::string text_;
    std::size_t ends_ = 0; // what the open elements' end tags take
    bool says_something_ = false;
};
