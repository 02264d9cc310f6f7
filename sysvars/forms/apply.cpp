#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/forms/text.h"
#include "sysvars/registry/internal.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <unordered_set>

namespace forms {

namespace {

constexpr int lines_named_in_log = 5;

std::string_view take_line(std::string_view &text) {
    const std::size_t end = text.find('\n');
    const std::string_view line = text.substr(0, end);
    text = end != text.npos ? text.substr(end + 1) : std::string_view();
    return line.substr(0, line.find('\r'));
}

// What a form says of a variable, without an element.
std::optional<std::string_view> value_in(std::string_view text, std::string_view name) {
    text = text.substr(0, text.find('\0'));
    while (!text.empty()) {
        const std::string_view line = take_line(text);
        if (line.size() > name.size() && line.starts_with(name) && line[name.size()] == '=')
            return line.substr(name.size() + 1);
    }
    return std::nullopt;
}

// Firmware that had no alarms yet stored these settings with 0 and empty texts, which nobody
// chose: they did nothing.
class old_alarm_settings {
  public:
    explicit old_alarm_settings(std::string_view form) {
        if (!write_time(form)) return; // a few settings that somebody wrote down
        const std::optional<std::string_view> enabled = value_in(form, "alm_enable");
        are_unchosen_ = !enabled;
        are_unused_ = enabled == "0";
    }

    // The line as it counts; empty when it doesn't.
    std::string_view look_at(std::string_view line) {
        const std::string_view name = line.substr(0, line.find_first_of("[="));
        if (are_unchosen_ && std::ranges::find(names, name) != names.end()) return {};
        if (!are_unused_ || !line.starts_with(no_contacts)) return line;
        // Newer firmware has stored the 0 again.
        const std::string_view rest = line.substr(no_contacts.size());
        if (!rest.empty() && rest.front() != ',') return line;
        changed_ = "alm_address[0]=1" + std::string(rest);
        return changed_;
    }

  private:
    static constexpr std::array<std::string_view, 3> names{"alm_address", "alarm_title",
                                                           "user_logging_enable"};
    static constexpr std::string_view no_contacts = "alm_address[0]=0";

    bool are_unchosen_ = false;
    bool are_unused_ = false;
    std::string changed_;
};

// Takes the first value of an array, and the comma behind it.
void skip_element(std::string_view &values) {
    if (values.starts_with('"')) {
        sysvars::take_quoted(values);
        return;
    }
    const std::size_t comma = values.find(',');
    values = comma != values.npos ? values.substr(comma + 1) : std::string_view();
}

// The first element that a line sets.
int first_of(const kept_line &line) {
    int first = 0;
    if (line.text.size() > line.name.size() && line.text[line.name.size()] == '[')
        std::from_chars(&line.text[line.name.size() + 1], &line.text.back(), first);
    return first;
}

bool is_name(std::string_view text) {
    return !text.empty() && text.size() < 2 * sizeof(sysvar_entry::name) &&
           std::ranges::all_of(text, [](char letter) { return letter > ' ' && letter < 127; });
}

// One pass over a form.
class form_reader {
  public:
    form_reader(filter wanted, std::vector<kept_line> *unknown)
        : wanted_(wanted), unknown_(unknown) {}

    // What is wrong with the line, or null.
    const char *take(std::string_view line) {
        if (line.size() > longest_line) return "too long";
        const std::size_t equals = line.find('=');
        if (equals == line.npos) return "no value";
        const std::string_view name = line.substr(0, equals);
        const std::string_view variable_name = name.substr(0, name.find('['));
        if (!is_name(variable_name)) return "no name";

        const sysvars::selection found = sysvars::select(name);
        if (found.variable == nullptr) {
            if (unknown_ == nullptr) return wanted_.which == apply_to::all ? "unknown" : nullptr;
            unknown_->push_back({std::string(variable_name), std::string(line)});
            return nullptr;
        }
        sv_guard guard;
        if (!is_wanted(*found.variable) || !takes_values(*found.variable)) return nullptr;
        value_ = line.substr(equals + 1);
        if (unknown_ != nullptr &&
            keep_beyond({std::string(variable_name), std::string(line)}, *found.variable))
            return nullptr;
        const int first = std::max(found.index, 0);
        const auto mode =
            wanted_.from_peripheral ? sysvars::set_mode::quiet : sysvars::set_mode::load;
        if (first >= found.variable->n_elements ||
            sysvars::set_from_text(*found.variable, first, value_.c_str(), mode) != 0)
            return "bad value";
        ++set_;
        return nullptr;
    }

    int set() const { return set_; }

  private:
    // True when the line says nothing else.
    bool keep_beyond(const kept_line &line, const sysvar_entry &variable) {
        const std::optional<kept_line> rest = beyond(line, variable);
        if (!rest) return false;
        unknown_->push_back(*rest);
        if (rest->text == line.text) return true;
        value_.resize(value_.size() - (rest->text.size() - rest->text.find('='))); // and the comma
        return false;
    }

    // Forms also tell what nobody can set.
    static bool takes_values(const sysvars::record &variable) {
        const int type = sysvars::type_of(variable);
        const bool is_function = type >= SV_F_UINT && type <= SV_F_STRING;
        return !sysvars::has(variable, SV_READ_ONLY) &&
               (!is_function || variable.callback != nullptr);
    }
    bool is_wanted(const sysvars::record &variable) {
        // A unit's form may set neither the clock nor the boot record.
        if (wanted_.from_peripheral && (variable.key == sysvars::name_key("current_julian") ||
                                        variable.key == sysvars::name_key("EEPROM_SAVE"))) {
            log_printf(LOG_DEBUG, "SYS_VARS: skipping %s from form\n", variable.name);
            return false;
        }
        switch (wanted_.which) {
        case apply_to::late: // no longer awaits it from its first line on
            if (variable.awaits_load) late_.insert(&variable);
            return late_.contains(&variable);
        case apply_to::one: return variable.key == sysvars::name_key(wanted_.name);
        default: return true;
        }
    }

    filter wanted_;
    std::vector<kept_line> *unknown_;
    std::string value_;
    std::unordered_set<const sysvars::record *> late_;
    int set_ = 0;
};

bool sets_others(std::string_view line) {
    const sysvars::record *const found = sysvars::find(line.substr(0, line.find_first_of("[=")));
    return found != nullptr && sysvars::has(*found, SV_SETS_OTHERS);
}

// Never the value: it may be a password.
void log_refusal(const char *source, int number, std::string_view line, const char *reason) {
    const std::string_view name = line.substr(0, line.find('='));
    const bool has_name = name.size() < line.size() && is_name(name);
    log_printf(LOG_DEBUG, "SYS_VARS: %s, line %d: %s %.*s\n", source, number, reason,
               has_name ? static_cast<int>(name.size()) : 0, name.data());
}

} // namespace

std::optional<kept_line> beyond(const kept_line &line, const sysvar_entry &variable) {
    if (!sysvars::is_stored(variable) || !sysvars::is_array(variable)) return std::nullopt;
    const int first = first_of(line);
    if (first >= variable.n_elements) return line;
    std::string_view values = line.text;
    values.remove_prefix(values.find('=') + 1);
    if (sysvars::is_string(variable) && !values.starts_with('"')) return std::nullopt;
    for (int i = first; i < variable.n_elements; ++i) skip_element(values);
    if (values.empty()) return std::nullopt;
    return kept_line{line.name, line.name + "[" + std::to_string(variable.n_elements) +
                                    "]=" + std::string(values)};
}

outcome apply(std::string_view text, const char *source, filter wanted,
              std::vector<kept_line> *unknown) {
    form_reader reader(wanted, unknown);
    old_alarm_settings old_settings(text);
    int refused = 0;
    text = text.substr(0, text.find('\0'));
    for (const bool takes_first : {true, false}) {
        std::string_view rest = text;
        for (int number = 1; !rest.empty(); ++number) {
            std::string_view line = take_line(rest);
            line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
            line = old_settings.look_at(line);
            if (line.empty() || line.front() == '#' || sets_others(line) != takes_first) continue;
            const char *reason = reader.take(line);
            if (reason == nullptr) continue;
            if (++refused <= lines_named_in_log) log_refusal(source, number, line, reason);
        }
    }
    if (refused > lines_named_in_log)
        log_printf(LOG_DEBUG, "SYS_VARS: %s, %d more lines left out\n", source,
                   refused - lines_named_in_log);
    return {reader.set(), refused};
}

namespace {

// The elements that a line sets, from the first to behind the last.
struct reach {
    int first = 0;
    int end = 0;
};

reach reach_of(const kept_line &line) {
    std::string_view values = line.text;
    values.remove_prefix(values.find('=') + 1);
    const int first = first_of(line);
    int end = first;
    do {
        ++end;
        skip_element(values);
    } while (!values.empty());
    return {first, end};
}

// Nothing is left of what the old line says.
bool replaces(const kept_line &line, const kept_line &old) {
    if (stricmp(line.name, old.name) != 0) return false;
    const reach now = reach_of(line);
    const reach before = reach_of(old);
    return now.first <= before.first && now.end >= before.end;
}

} // namespace

void keep(std::vector<kept_line> &kept, const std::vector<kept_line> &added) {
    std::erase_if(kept, [&](const kept_line &old) {
        return std::ranges::any_of(added,
                                   [&](const kept_line &line) { return replaces(line, old); });
    });
    kept.insert(kept.end(), added.begin(), added.end());
}

bool is_blank(std::string_view text) {
    return text.empty() || text.front() == '\0';
}

bool is_cut(std::string_view text) {
    const bool is_units_own = text.starts_with("frm_write_time=");
    return is_blank(text) || (is_units_own && text.back() != '\0' && text.back() != '\n');
}

std::optional<std::uint32_t> write_time(std::string_view text) {
    const std::optional<std::string_view> value = value_in(text, "frm_write_time");
    if (!value) return std::nullopt;
    std::uint32_t seconds = 0;
    std::from_chars(value->data(), value->data() + value->size(), seconds);
    return seconds;
}

std::string with_write_time(std::string text, std::uint32_t seconds) {
    const std::string_view value = value_in(text, "frm_write_time").value();
    const std::size_t place = static_cast<std::size_t>(value.data() - text.data());
    return text.replace(place, value.size(), std::to_string(seconds));
}

} // namespace forms
