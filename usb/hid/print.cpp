// A report descriptor for people.
#include "usb/hid/hid.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <array>

namespace {

// The first three flags have a word for either state, the others appear only when set: 0 gives
// "DATA,ARR,ABS".
std::string format_text(std::uint16_t flags) {
    std::string text = (flags & HID_CONSTANT) != 0 ? "CONST" : "DATA";
    text += (flags & HID_VARIABLE) != 0 ? ",VAR" : ",ARR";
    text += (flags & HID_RELATIVE) != 0 ? ",REL" : ",ABS";
    if ((flags & HID_WRAP) != 0) text += ",WRAP";
    if ((flags & HID_NON_LINEAR) != 0) text += ",NONLIN";
    if ((flags & HID_NO_PREFERRED) != 0) text += ",NOPREF";
    if ((flags & HID_NULL_STATE) != 0) text += ",NULLSTATE";
    if ((flags & HID_VOLATILE) != 0) text += ",VOL";
    return text;
}

// The number is an index into the description's collections. Fields outside of any have -1 and get
// an empty text.
std::string collection_text(const hid_description &description, int number) {
    static constexpr std::array kinds = {"PHYS", "APP", "LOG", "REP", "NARY", "SWI", "MOD"};
    if (number < 0) return {};
    const hid_collection &each = description.collections[static_cast<std::size_t>(number)];
    // Types 0 to 6 have a name, from 7 on the number is shown.
    return (each.type < kinds.size() ? kinds[each.type] : str_printf("RSVD 0x%X", each.type)) +
           str_printf(" usg 0x%X", each.usage);
}

// Position and usage are left out, as they differ between neighbours of one item. So eight one-bit
// keys in a row count as similar.
bool is_similar(const hid_field &one, const hid_field &other) {
    return one.size == other.size && one.minimum == other.minimum && one.maximum == other.maximum &&
           one.flags == other.flags && one.collection == other.collection;
}

void print_fields(const hid_description &description, const hid_report &report) {
    const auto &fields = report.fields;
    for (std::size_t i = 0; i < fields.size(); ++i) {
        const hid_field &each = fields[i];
        if (i > 0 && is_similar(each, fields[i - 1])) {
            // Logs the dots once for each run: of A A A B the first A and B get lines, the second
            // A the dots, the third nothing. The test for 1 comes first, as there is no field at i
            // - 2 then.
            if (i == 1 || !is_similar(fields[i - 1], fields[i - 2]))
                log_printf(LOG_DEBUG, "HID_PARSE: ......(similar items)......\n");
            continue;
        }
        log_printf(LOG_DEBUG, "HID_PARSE: %4zu  %4u  %4u  %8X  %7lld  %7lld  %-24s  %s\n", i,
                   each.position, each.size, each.usage, static_cast<long long>(each.minimum),
                   static_cast<long long>(each.maximum), format_text(each.flags).c_str(),
                   collection_text(description, each.collection).c_str());
    }
}

} // namespace

void hid_parse_print(const char *name, const hid_description &description) {
    // The index is the number of the report type. The empty text fills place 0, so the names begin
    // at 1.
    static constexpr std::array types = {"", "INPUT", "OUTPUT", "FEATURE"};
    if (description.reports.empty())
        log_printf(LOG_DEBUG, "HID_PARSE: device %s, no reports defined\n", name);
    else
        log_printf(LOG_DEBUG, "HID_PARSE: device %s, %zu reports defined\n", name,
                   description.reports.size());
    for (std::size_t i = 0; i < description.reports.size(); ++i) {
        const hid_report &each = description.reports[i];
        log_printf(LOG_DEBUG,
                   "HID_PARSE: report %zu => %s, report id = 0x%X, app usg = 0x%X, total size = %u "
                   "bits\n",
                   i, types[static_cast<std::size_t>(each.type)], each.id, each.usage, each.size);
        // The column widths match the format in print_fields(), so both have to change together.
        log_printf(LOG_DEBUG, "HID_PARSE: ITEM  POSN  SIZE     USAGE  LOG_MIN  LOG_MAX  FORMAT     "
                              "               COLLECTION\n");
        print_fields(description, each);
    }
}
