// XML documents. They stay until a script deletes them; the texts that it gets lie in its own
// memory, one place for each, however often it asks.
//
// A document's number also stands for its outermost element. Those of its other elements follow it.
#include "qnc/library/families.h"
#include "qnc/library/xml_text.h"

#include "fs/tree/tree.h"

#include <map>
#include <optional>
#include <sstream>
#include <string>

namespace qnc {

namespace {

qnc_result nothing() {
    return qnc_result::of_pointer(0);
}

// The number of a new document, or of one of its elements.
qnc_result add(const qnc_call &call, const std::shared_ptr<xml_text> &made,
               pugi::xml_node element = {}) {
    // Nothing enters the table without an outermost element, as number 0 has to stand for one.
    const pugi::xml_node outermost = made->outermost();
    if (!outermost) return nothing();
    // Numbers start at 0, so this has to come before any other element gets one. For create_info,
    // "infoList" gets 0 and "info" gets 1, and the script receives the handle plus 1.
    made->number_of(outermost); // the first one
    const std::uint32_t part = element ? made->number_of(element).value_or(0) : 0;
    const std::int32_t handle = xml_texts().add(made, call.belongings.get<run_owner>().alive);
    // A handle of 0 means that the table took nothing. It must stay 0: with the part added, a
    // failure would look like a number.
    return qnc_result::of_pointer(handle != 0 ? static_cast<std::uint32_t>(handle) + part : 0);
}

qnc_result read(const qnc_call &call, std::string_view text) {
    const auto made = std::make_shared<xml_text>();
    return made->load(text) ? add(call, made) : nothing();
}

// ---------------------------------------------------------------- an element of a script

class chosen {
  public:
    // Finds the document, locks it and only then looks up the element, as another script may be
    // changing the same document. The lock is held as long as this object lives, so functions keep
    // it until they return. If the document or the element is missing, the object tests as false,
    // and owner may be null.
    explicit chosen(const qnc_call &call)
        : owner(xml_texts().find(call.integer(0))),
          handle_(static_cast<std::uint32_t>(call.integer(0))) {
        if (owner == nullptr) return;
        hold_.emplace(owner->lock);
        element = owner->element(handle_ & xml_element_mask);
    }
    explicit operator bool() const { return static_cast<bool>(element); }

    // Of another element of the same document.
    qnc_result number_of(pugi::xml_node other) const {
        // Asked only after the object has tested true: for an existing element it uses owner
        // unchecked.
        const auto number = other ? owner->number_of(other) : std::nullopt;
        // The upper bits name the document, the lowest 18 the element: from 0x40005, the element
        // with number 7 becomes 0x40007.
        return qnc_result::of_pointer(number ? (handle_ & ~xml_element_mask) + *number : 0);
    }

    // Has to stand before hold_: members go in reverse order, so the lock is released while this
    // pointer still keeps the document alive.
    std::shared_ptr<xml_text> owner;
    pugi::xml_node element;

  private:
    std::uint32_t handle_;
    std::optional<os_mutex_guard> hold_;
};

// ---------------------------------------------------------------- texts for the script

// They stand behind a gap in their blocks, so that a "free" by mistake does nothing.
class texts_of_run {
  public:
    // Copies the text into the script's memory and returns its address. The same element and kind
    // of text share one place, so a later call overwrites what an earlier one returned, and may
    // move it when the new text is longer.
    qnc_result give(const qnc_call &call, const std::string &of, std::string_view text) {
        place &own = places_[{call.address(0), of}];
        // The room includes the NUL: a place made for "abcde" has 6 bytes and takes any text up to
        // that length, while "abcdef" needs 7 and gets a new block.
        if (own.room < text.size() + 1) {
            if (own.address != 0) call.memory.release(own.address - gap);
            const qnc_address block = call.memory.allocate(text.size() + 1 + gap);
            // If there was no memory, the place is left with address 0 and room 0. The script gets
            // a null pointer, and the next call tries again.
            own = {block != 0 ? block + gap : 0, block != 0 ? text.size() + 1 : 0};
        }
        if (own.address != 0) call.memory.set_text(own.address, text);
        return qnc_result::of_pointer(own.address, QNC_CHAR);
    }

    // Gives back the places that the condition picks by element number or by address. Places
    // without a block are only forgotten.
    template <typename Condition> void release(const qnc_call &call, const Condition &is_over) {
        std::erase_if(places_, [&](const auto &each) {
            if (!is_over(each.first.first, each.second.address)) return false;
            if (each.second.address != 0) call.memory.release(each.second.address - gap);
            return true;
        });
    }

  private:
    // A block at 0x1000 gives the script 0x1010. Whoever releases it has to subtract the gap
    // again.
    static constexpr qnc_address gap = 16;
    struct place {
        qnc_address address = 0;
        std::size_t room = 0;
    };
    // The kinds are "<" for the whole element, "" for its name, ">" for its text and "@" with the
    // name for an attribute. The "@" keeps attributes apart from the other three.
    std::map<std::pair<std::uint32_t, std::string>, place> places_; // by element and what it is
};

qnc_result give(const qnc_call &call, const char *of, std::string_view text) {
    return call.belongings.get<texts_of_run>().give(call, of, text);
}

// ---------------------------------------------------------------- functions

qnc_result create(const qnc_call &call) {
    const auto made = std::make_shared<xml_text>();
    const std::string name(call.text(0));
    // Room is asked for before the tree changes, so a refusal leaves nothing half done.
    if (!made->make_room(name.size())) return nothing();
    made->top().append_child(name.c_str());
    return add(call, made);
}

// As analytics and events have them: "info" of a component in an "infoList".
qnc_result create_info(const qnc_call &call) {
    const auto made = std::make_shared<xml_text>();
    const std::string component(call.text(0));
    if (!made->make_room(component.size())) return nothing();
    pugi::xml_node info = made->top().append_child("infoList").append_child("info");
    info.append_attribute("component").set_value(component.c_str());
    return add(call, made, info);
}

// A text, or the path of a file.
qnc_result parse(const qnc_call &call) {
    const std::string_view given = call.text(0);
    // A single "<" anywhere makes it a text. Anything else is taken as a path.
    if (given.find('<') != std::string_view::npos) return read(call, given);
    const auto text = fs_read_text(std::string(given).c_str());
    return text ? read(call, *text) : nothing();
}

qnc_result from_buffer(const qnc_call &call) {
    const int length = call.integer(1);
    // With a length of 0 or less, the text is taken without a given length, as in parse.
    return read(call, length > 0
                          ? call.memory.text(call.address(0), static_cast<std::size_t>(length))
                          : call.text(0));
}

qnc_result remove_document(const qnc_call &call) {
    // Any element's number leads to its document here, so the texts of all its elements are given
    // back, even when the document itself was no longer there.
    const std::uint32_t number = call.address(0) & ~xml_element_mask;
    const bool is_there = xml_texts().remove(call.integer(0)) != nullptr;
    call.belongings.get<texts_of_run>().release(call, [number](std::uint32_t element, qnc_address) {
        return (element & ~xml_element_mask) == number;
    });
    return is_there ? 0 : -1;
}

qnc_result to_text(const qnc_call &call) {
    const chosen from(call);
    if (!from) return qnc_result::of_pointer(0, QNC_CHAR);
    std::ostringstream text;
    // Raw format adds no indentation or line breaks. The element is printed with all that it
    // holds.
    from.element.print(text, "", pugi::format_raw);
    return give(call, "<", text.str());
}

qnc_result release_text(const qnc_call &call) {
    const qnc_address text = call.address(0);
    // An address that belongs to no place changes nothing, and the script gets 0 all the same.
    call.belongings.get<texts_of_run>().release(
        call, [text](std::uint32_t, qnc_address address) { return address == text; });
    return 0;
}

// Copied because pugixml wants texts that end with a NUL, which a view doesn't promise. Some
// callers use it for a second argument that is no name.
std::string name_argument(const qnc_call &call) {
    return std::string(call.text(1)); // empty: any
}

// The first of those from there on that has the name.
pugi::xml_node find(pugi::xml_node from, const std::string &name) {
    // Steps over texts, comments and whatever else is no element. Running out of siblings ends the
    // loop with an empty node, which number_of turns into a null pointer.
    while (from && (from.type() != pugi::node_element || (!name.empty() && name != from.name())))
        from = from.next_sibling();
    return from;
}

qnc_result child(const qnc_call &call) {
    const chosen of(call);
    return of ? of.number_of(find(of.element.first_child(), name_argument(call))) : nothing();
}

qnc_result sibling(const qnc_call &call) {
    const chosen of(call);
    return of ? of.number_of(find(of.element.next_sibling(), name_argument(call))) : nothing();
}

qnc_result next_of_name(const qnc_call &call) {
    const chosen of(call);
    return of ? of.number_of(find(of.element.next_sibling(), of.element.name())) : nothing();
}

qnc_result add_child(const qnc_call &call) {
    // The characters around the names: "item" with the text "42" needs 2 * 4 + 2 + 5 = 15, just
    // the length of <item>42</item>.
    constexpr std::size_t tags = 5;
    const chosen to(call);
    const std::string name = name_argument(call), text(call.text(2));
    // make_room comes last because it books the size at once. A call refused for another reason
    // must not use up room.
    if (!to || name.empty() || !to.owner->may_have_children(to.element) ||
        !to.owner->make_room(2 * name.size() + text.size() + tags))
        return nothing();
    // A node is only a reference into the tree, so the copy changes the same element. It is needed
    // because "to" is const and append_child isn't.
    pugi::xml_node parent = to.element;
    pugi::xml_node added = parent.append_child(name.c_str());
    if (!text.empty()) added.text().set(text.c_str());
    return to.number_of(added);
}

qnc_result remove_element(const qnc_call &call) {
    const chosen from(call);
    // The outermost element can't go, since the document's own number stands for it.
    // remove_document takes the whole document.
    if (!from || from.element == from.owner->outermost()) return -1;
    from.owner->remove(from.element);
    return 0;
}

qnc_result name_of(const qnc_call &call) {
    const chosen of(call);
    return of ? give(call, "", of.element.name()) : qnc_result::of_pointer(0, QNC_CHAR);
}

qnc_result text_of(const qnc_call &call) {
    const chosen of(call);
    return of ? give(call, ">", of.element.text().get()) : qnc_result::of_pointer(0, QNC_CHAR);
}

qnc_result set_text(const qnc_call &call) {
    const chosen of(call);
    const std::string text = name_argument(call);
    // An empty text is allowed and needs no room. The old text stays counted until the document is
    // counted again.
    if (!of || !of.owner->make_room(text.size())) return -1;
    pugi::xml_node element = of.element;
    return element.text().set(text.c_str()) ? 0 : -1;
}

qnc_result attribute(const qnc_call &call) {
    const chosen of(call);
    const std::string name = name_argument(call);
    // A missing element and a missing attribute both end in an empty attribute, and so in a null
    // pointer. An attribute with an empty value gives an empty text instead.
    const pugi::xml_attribute found =
        of ? of.element.attribute(name.c_str()) : pugi::xml_attribute();
    return found ? give(call, ("@" + name).c_str(), found.value())
                 : qnc_result::of_pointer(0, QNC_CHAR);
}

qnc_result set_attribute(const qnc_call &call) {
    const chosen of(call);
    const std::string name = name_argument(call), text(call.text(2));
    // The name is booked even when the attribute exists already. Such surplus disappears when the
    // document is counted again.
    if (!of || name.empty() || !of.owner->make_room(name.size() + text.size())) return -1;
    pugi::xml_node element = of.element;
    pugi::xml_attribute found = element.attribute(name.c_str());
    if (!found) found = element.append_attribute(name.c_str());
    return found.set_value(text.c_str()) ? 0 : -1;
}

constexpr qnc_builtin rows[] = {
    {"xml_doc_create", 195, "p", create},
    {"xml_doc_init_info", 203, "p", create_info},
    {"xml_doc_parse", 204, "p", parse, true},
    {"xml_doc_from_buffer", 197, "pi", from_buffer},
    {"xml_doc_delete", 196, "i", remove_document},
    {"xml_doc_release", 205, "i", remove_document},
    {"xml_doc_to_string", 207, "i", to_text},
    {"xml_doc_clean_buffer", 194, "p", release_text},

    {"xml_doc_get_child", 199, "ip", child},
    {"xml_doc_get_sibling", 202, "ip", sibling},
    {"xml_doc_get_next_node", 200, "i", next_of_name},
    {"xml_doc_add_child", 193, "ipp", add_child},
    {"xml_doc_remove_node", 210, "i", remove_element},

    {"xml_doc_get_node_name", 201, "i", name_of},
    {"xml_doc_get_text", 208, "i", text_of},
    {"xml_doc_set_text", 209, "ip", set_text},
    {"xml_doc_get_attr", 198, "ip", attribute},
    {"xml_doc_set_attr", 206, "ipp", set_attribute},
};

} // namespace

constinit const functions xml_functions = rows;

} // namespace qnc
