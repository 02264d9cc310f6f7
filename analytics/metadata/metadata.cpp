/*
 * Builds one line of XML about a camera's analysis, within a fixed length. The constructor writes
 * the root's start tag, the add methods append objects, crossings and tracks, and finish returns
 * the text with the root's end, or an empty string if there was nothing to tell. What is appended
 * goes through add, which keeps room for the end tags still due, so what doesn't fit is left out
 * whole and opened elements can still be closed.
 */
#include "analytics/metadata/metadata.h"

#include "runtime/text/text.h"

#include <algorithm>

namespace {

constexpr std::size_t longest = 4094; // a line feed and an end mark follow
constexpr std::string_view root_end = "</analytics>";

std::string corners(int left, int top, int right, int bottom) {
    return str_printf("tl_x=\"%d\" tl_y=\"%d\" br_x=\"%d\" br_y=\"%d\"", left, top, right, bottom);
}
std::string corners(const object_rect &box) {
    return corners(box.x1, box.y1, box.x2, box.y2);
}
std::string corners(const region &own) {
    return corners(static_cast<int>(own.set.tl_x), static_cast<int>(own.set.tl_y),
                   static_cast<int>(own.set.br_x), static_cast<int>(own.set.br_y));
}

} // namespace

// Open as long as it lives, if there was room for it and its end.
class analytics_document::element {
  public:
    element(analytics_document &document, const char *name, const std::string &attributes)
        : document_(document), end_(str_printf("</%s>", name)) {
        // The start tag goes in only if its end tag fits, too. That length is then reserved in
        // ends_, 9 for "</region>", so that nothing inside can use it up.
        is_open_ = document.add(str_printf("<%s %s>", name, attributes.c_str()), end_.size());
        if (is_open_) document.ends_ += end_.size();
    }
    // Needs no check of the length, as the room was reserved. Locals are destroyed in reverse
    // order, which puts the end tags in the right order.
    ~element() {
        if (!is_open_) return;
        document_.ends_ -= end_.size();
        document_.text_ += end_;
    }
    element(const element &) = delete;
    element &operator=(const element &) = delete;
    explicit operator bool() const { return is_open_; }

    void leaf(const char *name, const std::string &attributes) const {
        // One that doesn't fit is dropped without a word, and a shorter one after it may still get
        // in.
        document_.add(str_printf("<%s %s/>", name, attributes.c_str()), 0);
    }

  private:
    analytics_document &document_;
    std::string end_;
    bool is_open_;
};

// ends_ starts with the 12 characters of the root's end tag, which finish writes.
analytics_document::analytics_document(int camera, int width, int height)
    : text_(
          str_printf("<analytics channel=\"%d\" xres=\"%d\" yres=\"%d\">", camera, width, height)),
      ends_(root_end.size()) {}

bool analytics_document::add(std::string_view text, std::size_t end_tags) {
    // Counts the text so far, the new text, its own end tag and those promised to the elements
    // around it.
    if (text_.size() + text.size() + end_tags + ends_ > longest) return false;
    text_ += text;
    return true;
}

void analytics_document::add_objects(const region_table &regions,
                                     std::span<const object_rect> objects, std::uint32_t hit) {
    // Set even if no region matches below, so that such a call still gives a document, with empty
    // events.
    says_something_ = true;
    const element events(*this, "events", "component=\"OBJECT\"");
    if (!events) return;
    for (std::size_t k = 0; k < regions.size(); ++k) {
        const auto is_there = [k](const object_rect &each) {
            return each.status[k] == REGION_ACCEPTED;
        };
        const auto count = std::ranges::count_if(objects, is_there);
        // Bit k of hit is region k, shown as k + 1: a hit of 5 lets regions 1 and 3 through. A
        // region that no object was accepted in is left out all the same.
        if ((hit >> k & 1) == 0 || count == 0) continue;
        const element own(*this, "region",
                          str_printf("id=\"%zu\" count=\"%d\" %s", k + 1, static_cast<int>(count),
                                     corners(regions[k]).c_str()));
        // Without its start tag a region's boxes are skipped; they would end up directly in the
        // events. The count was taken from the objects, so it can exceed the boxes that found
        // room.
        for (const object_rect &each : objects)
            if (own && is_there(each)) own.leaf("bounding_rect", corners(each));
    }
}

void analytics_document::add_crossings(const region_table &regions,
                                       std::span<const crossing> crossings) {
    says_something_ = true;
    const element events(*this, "events", "component=\"TRIPWIRE\"");
    if (!events) return;
    for (int k = 0; k < analytics_regions; ++k) {
        const auto count = [&](bool goes_out) {
            return std::ranges::count_if(crossings, [&](const crossing &each) {
                return each.region == k && each.goes_out == goes_out;
            });
        };
        if (count(false) + count(true) == 0) continue;
        const element own(*this, "region",
                          str_printf("id=\"%d\" %s", k + 1,
                                     corners(regions[static_cast<std::size_t>(k)]).c_str()));
        // Crossings inwards come first. A direction without any gets no trigger.
        for (const bool goes_out : {false, true}) {
            if (!own || count(goes_out) == 0) continue;
            const element trigger(*this, "trigger",
                                  str_printf("direction=\"%s\" count=\"%d\"",
                                             goes_out ? "out" : "in",
                                             static_cast<int>(count(goes_out))));
            for (const crossing &each : crossings)
                if (trigger && each.region == k && each.goes_out == goes_out)
                    trigger.leaf("object",
                                 str_printf("id=\"%d\" intersect_x=\"%d\" intersect_y=\"%d\"",
                                            each.track_id, each.where.x, each.where.y));
        }
    }
}

// An object without anything in it has gone.
void analytics_document::add_tracks(std::span<const track> tracks) {
    for (const track &each : tracks) {
        // These don't set says_something_, so with nothing but such tracks finish returns an empty
        // string.
        if (each.id == 0 || each.now == track::state::fresh) continue;
        says_something_ = true;
        const element object(*this, "object", str_printf("id=\"%d\"", each.id));
        // Leaving the round early still destroys object, so its end tag is written before the next
        // track begins.
        if (!object || each.now != track::state::followed) continue;
        object.leaf("bounding_rect", corners(each.object));
        object.leaf("track", str_printf("x=\"%d\" y=\"%d\"", each.place.x, each.place.y));
    }
}

std::string analytics_document::finish() {
    if (!says_something_) return {};
    // Added to a copy: text_ itself stays without its end, so a second call gives the same line.
    return text_ + std::string(root_end) + "\n";
}
