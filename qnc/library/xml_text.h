// Inside qnc/library: the XML documents of scripts, with a number for each element that a script
// has got to know.
#pragma once

#include "qnc/library/handles.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include <pugixml.hpp>

namespace qnc {

inline constexpr unsigned xml_element_bits = 18; // the lowest ones of a number
inline constexpr std::uint32_t xml_element_mask = (1U << xml_element_bits) - 1;

class xml_text {
  public:
    os_mutex lock{"qnc_xml"}; // scripts may share documents

    ~xml_text();

    // False for what is no XML, too much of it, or nested too deep.
    bool load(std::string_view text);
    pugi::xml_node outermost() const { return tree_.document_element(); }
    // Where the first element goes.
    pugi::xml_node top() { return tree_; }

    // Room for as much more text.
    bool make_room(std::size_t size);
    bool may_have_children(pugi::xml_node element) const;

    pugi::xml_node element(std::uint32_t number) const;
    // Nothing when there are too many.
    std::optional<std::uint32_t> number_of(pugi::xml_node element);
    // With all that it holds, whose numbers stand for nothing any more.
    void remove(pugi::xml_node element);

  private:
    void count_again();
    void forget(pugi::xml_node element);

    pugi::xml_document tree_;
    std::size_t size_ = 0;
    std::vector<pugi::xml_node> elements_;
    std::vector<std::uint32_t> unused_;
    std::unordered_map<const void *, std::uint32_t> numbers_;
};

handle_table<xml_text> &xml_texts();

} // namespace qnc
