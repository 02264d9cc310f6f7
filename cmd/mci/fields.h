// Fields of the start-up records, as commands set and show them.
#pragma once

#include "cmd/mci/mci.h"
#include "runtime/text/text.h"
#include "sysvars/pending/pending.h"

#include <limits>
#include <string>

namespace mci {

// ---------------------------------------------------------------- setting

template <typename Value> void change(Value eeprom_boot_data::*field, const Value &value) {
    pending_change_boot([&](eeprom_boot_data &boot) { boot.*field = value; });
}
template <typename Value> void change(Value eeprom_cal_data::*field, const Value &value) {
    pending_change_cal([&](eeprom_cal_data &cal) { cal.*field = value; });
}

// "NAME\text", of which `longest` characters count.
template <auto field, std::size_t longest> int set_text(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 2, &text, longest)) return mci_missing(1);
    pending_set_text(field, text);
    return mci_ok();
}

template <typename Value, typename Record>
int set_number(const std::string &message, Value Record::*field) {
    long number = 0;
    const int status =
        mci_get_number(message, 2, 1, &number, 0, long{std::numeric_limits<Value>::max()});
    if (status != 0) return status;
    change(field, static_cast<Value>(number));
    return mci_ok();
}
template <auto field> int set_number(const std::string &message) {
    return set_number(message, field);
}

// ---------------------------------------------------------------- showing

enum class source { in_use, pending };

// A copy that nobody changes while it is printed.
inline eeprom_boot_data boot_record(source from) {
    const sv_guard guard;
    return from == source::pending ? eeprom_boot_pending : eeprom_boot;
}
inline eeprom_cal_data cal_record(source from) {
    const sv_guard guard;
    return from == source::pending ? eeprom_cal_pending : eeprom_cal;
}

template <typename Value> auto value_of(Value eeprom_boot_data::*field, source from) {
    if constexpr (std::is_array_v<Value>)
        return std::string(boot_record(from).*field);
    else
        return boot_record(from).*field;
}
template <typename Value> auto value_of(Value eeprom_cal_data::*field, source from) {
    if constexpr (std::is_array_v<Value>)
        return std::string(cal_record(from).*field);
    else
        return cal_record(from).*field;
}

// The name that an enquiry gave, as the reply repeats it.
inline std::string enquired(const std::string &message) {
    std::string name;
    mci_get_field(message, 2, &name);
    return str_upper_copy(name);
}

template <auto field, source from = source::in_use> int show_text(const std::string &message) {
    mci_reply("%s\\%s", enquired(message).c_str(), value_of(field, from).c_str());
    return 0;
}
template <auto field, source from = source::in_use> int show_number(const std::string &message) {
    mci_reply("%s\\%u", enquired(message).c_str(), unsigned{value_of(field, from)});
    return 0;
}

} // namespace mci
