/*
 * Builds the text of the master form: the write time first, then the lines of the stored variables
 * by name, then the kept lines that still hold. drop_outdated has to run first, because
 * append_some leaves out the variables for which a kept line still speaks. The lock is taken anew
 * for each batch, so a variable may change behind the batch that wrote it, and the text is no
 * picture of one moment.
 */
#include "runtime/logger/logger.h"
#include "sysvars/forms/text.h"
#include "sysvars/registry/internal.h"

#include <algorithm>
#include <unordered_set>

namespace forms {

namespace {

// Variables written under one hold of the lock: others wait for microseconds at most.
constexpr std::size_t variables_at_a_time = 32;

using records = std::unordered_set<const sysvars::record *>;

// The variables that `kept` still speaks for; what is out of date in it goes.
records drop_outdated(std::vector<kept_line> &kept) {
    records spoken_for;
    std::vector<kept_line> still_true;
    sv_guard guard;
    for (kept_line &line : kept) {
        const sysvars::record *variable = sysvars::find(line.name);
        // Without a variable, or with one that still awaits its load, the line stays whole. In the
        // second case the variable is also noted, so that its present value isn't written beside
        // the stored one.
        if (variable == nullptr || variable->awaits_load) {
            if (variable != nullptr) spoken_for.insert(variable);
            still_true.push_back(std::move(line));
        } else if (auto rest = beyond(line, *variable)) {
            still_true.push_back(std::move(*rest));
        }
    }
    kept = std::move(still_true);
    return spoken_for;
}

bool belongs_here(const sysvars::record &variable) {
    return sysvars::is_stored(variable) && !sysvars::has(variable, SV_PERIPHERAL) &&
           sysvars::type_of(variable) != SV_FUNCTION;
}

// The next few variables behind `last`; false behind the last one.
bool append_some(std::string &text, const sysvars::record *&last, const records &left_out) {
    sv_guard guard;
    const std::vector<sysvars::record *> &all = sysvars::by_name();
    // The place is looked up by key each time, as an index remembered from the last hold would be
    // wrong once a variable was registered in front of it.
    const std::size_t first = last != nullptr ? sysvars::index_after(last->key) : 0;
    const std::size_t end = std::min(first + variables_at_a_time, all.size());
    for (std::size_t i = first; i < end; ++i) {
        // `last` also moves over variables that are left out. With 70 variables the calls stop
        // behind 32, 64 and 70, and the third returns false.
        last = all[i];
        if (belongs_here(*last) && !left_out.contains(last)) append_lines(text, *last);
    }
    return end < all.size();
}

} // namespace

void append_lines(std::string &text, const sysvar_entry &variable) {
    for (int first = 0; first < variable.n_elements;) {
        const std::size_t begin = text.size();
        // `next` is the first element that didn't fit, and the next line starts there with its own
        // index.
        const int next = sysvars::append_text(text, variable, {.with_name = true, .one_line = true},
                                              first, longest_line);
        if (next == first) { // an element that no reader would take
            text.resize(begin);
            log_printf(LOG_ERROR, "SYS_VARS: %s is too long for a form file\n", variable.name);
            return;
        }
        text += "\r\n";
        first = next;
    }
}

std::string build_master(std::uint32_t write_time, std::vector<kept_line> &kept) {
    std::string text;
    text.reserve(file_size);
    text += "frm_write_time=" + std::to_string(write_time) + "\r\n";
    const records kept_variables = drop_outdated(kept);
    const sysvars::record *last = nullptr;
    while (append_some(text, last, kept_variables)) {
    }
    for (const kept_line &line : kept) text += line.text + "\r\n";
    // Pads with zero bytes up to file_size; a longer text isn't cut.
    text.resize(std::max(text.size(), file_size));
    return text;
}

} // namespace forms
