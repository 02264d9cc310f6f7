/*
 * Holds the limits of XML documents and the numbers by which scripts know their elements. Callers
 * book room before a tree grows, against a limit for the document and one for all documents
 * together. A vector leads from number to element and a map back; removing an element frees its
 * number for a later one. Only the common sum is atomic: whoever uses a document that others can
 * reach has to hold its lock.
 */
#include "qnc/library/xml_text.h"

#include <atomic>
#include <sstream>

namespace qnc {

namespace {

// In memory they take many times as much.
constexpr std::size_t largest = 1 << 20, largest_together = 4 << 20;
constexpr int deepest = 500; // elements within each other

std::atomic<std::size_t> size_of_all{0};

// Looks at every element without going into itself: the text may nest them as it likes.
bool is_too_deep(pugi::xml_node at) {
    int depth = 0;
    while (at) {
        if (depth > deepest) return true;
        if (const pugi::xml_node child = at.first_child()) {
            at = child;
            ++depth;
            continue;
        }
        // Climbs until some ancestor has a next sibling. Above the document there is no parent,
        // which ends both loops.
        while (at && !at.next_sibling()) {
            at = at.parent();
            --depth;
        }
        if (at) at = at.next_sibling();
    }
    return false;
}

} // namespace

xml_text::~xml_text() {
    // Gives back all that was booked, also for a document whose load failed.
    size_of_all -= size_;
}

bool xml_text::load(std::string_view text) {
    return make_room(text.size()) && tree_.load_buffer(text.data(), text.size()) && outermost() &&
           !is_too_deep(tree_);
}

// What was replaced or removed meanwhile is only counted when it matters.
bool xml_text::make_room(std::size_t size) {
    // Checked alone first, so that the sums below can't overflow.
    if (size > largest) return false;
    if (size_ + size > largest) count_again();
    if (size_ + size > largest || size_of_all + size > largest_together) return false;
    size_ += size;
    size_of_all += size;
    return true;
}

void xml_text::count_again() {
    std::ostringstream text;
    tree_.save(text, "", pugi::format_raw);
    const std::size_t size = text.str().size();
    // The difference may wrap, but unsigned sums come out right: from 1000 to 300 with 5000 in all
    // gives 4300.
    size_of_all += size - size_;
    size_ = size;
}

bool xml_text::may_have_children(pugi::xml_node element) const {
    int depth = 0;
    for (; element; element = element.parent()) ++depth;
    // The document counts as a level, so elements down to level 498 pass. A child is then at 499
    // and its text at 500, which is_too_deep still accepts.
    return depth < deepest;
}

pugi::xml_node xml_text::element(std::uint32_t number) const {
    return number < elements_.size() ? elements_[number] : pugi::xml_node();
}

std::optional<std::uint32_t> xml_text::number_of(pugi::xml_node element) {
    const auto known = numbers_.find(element.internal_object());
    if (known != numbers_.end()) return known->second;
    auto number = static_cast<std::uint32_t>(elements_.size());
    if (!unused_.empty()) {
        number = unused_.back();
        unused_.pop_back();
    } else if (number > xml_element_mask) {
        return {};
    } else {
        elements_.emplace_back();
    }
    elements_[number] = element;
    numbers_[element.internal_object()] = number;
    return number;
}

void xml_text::remove(pugi::xml_node element) {
    // Has to come first: remove_child destroys the nodes that forget walks through, and a new node
    // at an old address would find the old number.
    forget(element);
    element.parent().remove_child(element);
}

void xml_text::forget(pugi::xml_node element) {
    if (const auto known = numbers_.find(element.internal_object()); known != numbers_.end()) {
        elements_[known->second] = {};
        unused_.push_back(known->second);
        numbers_.erase(known);
    }
    for (const pugi::xml_node child : element) forget(child);
}

handle_table<xml_text> &xml_texts() {
    constexpr std::size_t most = 100, more = 900, most_of_run = 100;
    static handle_table<xml_text> all("qnc_xmls", handle_kind::xml, most, xml_element_bits, more,
                                      most_of_run);
    return all;
}

} // namespace qnc
