/*
 * Takes a disk's raw SMART block apart and turns it into a list of attributes, a health figure and
 * a printed report. smart_attributes() does the decoding; smart_health() and smart_print() both
 * start from its list, and the report ends with the health figure. One table names the ids,
 * another says how much a raw value costs. Nothing is kept between calls.
 */
#include "drives/manager/smart.h"

#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <string>

namespace {

// Thirty slots of 12 bytes from byte 2 on end at byte 361; the status bytes that smart_print()
// reads begin at 362.
constexpr std::size_t first_attribute = 2;
constexpr std::size_t attribute_size = 12;
constexpr std::size_t most_attributes = 30;

enum : int {
    SPIN_UP_TIME = 3,
    REPLACED_SECTORS = 5,
    REPLACEMENTS = 196,
    AIRFLOW_TEMPERATURE = 190,
    TEMPERATURE = 194,
};

struct attribute_name {
    int id;
    const char *name;
};
constexpr attribute_name names[] = {
    {1, "Raw_Read_Error_Rate"},
    {2, "Throughput_Performance"},
    {3, "Spin_Up_Time"},
    {4, "Start_Stop_Count"},
    {5, "Reallocated_Sector_Ct"},
    {7, "Seek_Error_Rate"},
    {8, "Seek_Time_Performance"},
    {9, "Power_On_Hours"},
    {10, "Spin_Retry_Count"},
    {11, "Calibration_Retry_Count"},
    {12, "Power_Cycle_Count"},
    {183, "Runtime_Bad_Block"},
    {184, "End-to-End_Error"},
    {187, "Reported_Uncorrect"},
    {188, "Command_Timeout"},
    {189, "High_Fly_Writes"},
    {190, "Airflow_Temperature_Cel"},
    {191, "G-Sense_Error_Rate"},
    {192, "Power-Off_Retract_Count"},
    {193, "Load_Cycle_Count"},
    {194, "Temperature_Celsius"},
    {195, "Hardware_ECC_Recovered"},
    {196, "Reallocated_Event_Count"},
    {197, "Current_Pending_Sector"},
    {198, "Offline_Uncorrectable"},
    {199, "UDMA_CRC_Error_Count"},
    {200, "Multi_Zone_Error_Rate"},
    {201, "Soft_Read_Error_Rate"},
    {240, "Head_Flying_Hours"},
    {241, "Total_LBAs_Written"},
    {242, "Total_LBAs_Read"},
};

// How much of its health a disk keeps: a percent less for each `slope`th of the raw value, and
// `least` percent beyond the limit.
struct wear {
    int id;
    int least;
    std::uint64_t slope;
    // In percent lost, not in raw units: 69 with a slope of 2 is passed by a raw value above 34.
    std::uint64_t limit;
};
// Each limit is 99 - least, so the figure never rises as the raw value passes the limit: for id
// 10, 49 keeps 51 percent and 50 keeps 50. A limit above 100 would let the factor go negative.
constexpr wear wears[] = {
    {5, 30, 2, 69},   {10, 50, 1, 49},  {184, 50, 1, 49}, {196, 60, 1, 39},
    {197, 60, 1, 39}, {198, 30, 1, 69}, {201, 80, 1, 19},
};

const char *name_of(int id) {
    const auto found = std::ranges::find(names, id, &attribute_name::id);
    return found != std::end(names) ? found->name : "Unknown_Attribute";
}

// How the six raw bytes are read depends on the id: some hold two or three 16-bit numbers,
// temperatures single bytes, and the rest one 48-bit number.
std::string raw_text(const smart_attribute &each) {
    const auto &raw = each.raw;
    const auto word = [&](std::size_t at) { return bytes::load_le16(&raw.at(at)); };
    switch (each.id) {
    case SPIN_UP_TIME:
        return std::to_string(word(0)) +
               (word(2) != 0 ? " (Average " + std::to_string(word(2)) + ")" : "");
    case REPLACED_SECTORS:
    case REPLACEMENTS:
        return std::to_string(word(0)) +
               (word(2) != 0 || word(4) != 0
                    ? " (" + std::to_string(word(2)) + ", " + std::to_string(word(4)) + ")"
                    : "");
    case AIRFLOW_TEMPERATURE:
    case TEMPERATURE: {
        std::string now = std::to_string(raw[0]);
        // The bytes 35 0 0 0 0 0 print as "35", 35 0 20 0 45 0 as "35 (Min/Max 20/45)", and 35 0
        // 20 1 45 0 as "35 (20 1 45 0)".
        if (std::all_of(raw.begin() + 1, raw.end(), [](std::uint8_t byte) { return byte == 0; }))
            return now;
        if (raw[1] == 0 && raw[3] == 0 && raw[5] == 0)
            return now + " (Min/Max " + std::to_string(raw[2]) + "/" + std::to_string(raw[4]) + ")";
        return str_printf("%s (%d %d %d %d)", now.c_str(), raw[2], raw[3], raw[4], raw[5]);
    }
    default: return std::to_string(each.number());
    }
}

const char *offline_text(int status) {
    // The top bit is dropped first, so 0x82 and 0x02 both read as completed.
    switch (status & 0x7F) {
    case 0: return "never started";
    case 2: return "completed without error";
    case 3: return "in progress";
    case 4: return "suspended by a command";
    case 5: return "aborted by a command";
    case 6: return "aborted with an error";
    default: return "in a state of the maker's own";
    }
}

const char *self_test_text(int status) {
    constexpr std::array texts{"completed without error",
                               "aborted by a command",
                               "interrupted by a reset",
                               "couldn't complete",
                               "completed: an unknown element failed",
                               "completed: electrical failure",
                               "completed: servo or seek failure",
                               "completed: read failure",
                               "completed: handling damage"};
    // The result is the upper half of the byte: 0x73 gives 7, a read failure. 9 to 14 have no
    // text, and 15 means that the test still runs.
    const auto result = static_cast<std::size_t>(status >> 4);
    return result < texts.size() ? texts.at(result) : result == 15 ? "in progress" : "unknown";
}

} // namespace

std::uint64_t smart_attribute::number() const {
    // The upper word is widened before the shift; shifting a 32-bit value by 32 would be
    // undefined.
    return bytes::load_le32(raw.data()) | std::uint64_t{bytes::load_le16(&raw[4])} << 32;
}

std::vector<smart_attribute> smart_attributes(const fs_smart_data &data) {
    std::vector<smart_attribute> found;
    for (std::size_t i = 0; i < most_attributes; ++i) {
        const std::uint8_t *const entry = &data.at(first_attribute + i * attribute_size);
        // An id of 0 marks an empty slot, not the end of the list: later slots may still be in
        // use.
        if (entry[0] == 0) continue;
        smart_attribute &each = found.emplace_back();
        each.id = entry[0];
        each.flags = bytes::load_le16(entry + 1);
        each.value = entry[3];
        each.worst = entry[4];
        std::copy_n(entry + 5, each.raw.size(), each.raw.begin());
        each.reserved = entry[11];
    }
    return found;
}

// Starts at 100 and scales by the factor of each attribute in the table of wear that the disk
// reports; other attributes change nothing. Each step rounds down.
int smart_health(const fs_smart_data &data) {
    const auto attributes = smart_attributes(data);
    int health = 100;
    for (const wear &each : wears) {
        const auto found = std::ranges::find(attributes, each.id, &smart_attribute::id);
        if (found == attributes.end()) continue;
        const std::uint64_t raw = found->number();
        // Decided before the multiplication: the raw value may have 48 bits, and only one within
        // the limit is sure to fit an int.
        const bool is_beyond = raw > each.limit / each.slope;
        health = health * (is_beyond ? each.least : 100 - static_cast<int>(raw * each.slope)) / 100;
    }
    return health;
}

void smart_print(std::FILE *stream, const fs_smart_data &data) {
    std::fprintf(stream, "SMART Data Structure Revision: 0x%2.2x 0x%2.2x\r\n", data[0], data[1]);
    std::fputs("ID   Name                     Flags  Value  Vendor Specific                  "
               "Raw Value\r\n"
               "==== =======================  ====== ===    --------------------------------\r\n",
               stream);
    // The eight numbers after the value are the bytes behind it in the slot: worst, the six raw
    // ones and the reserved one.
    for (const smart_attribute &each : smart_attributes(data))
        std::fprintf(stream,
                     "0x%2.2x %-24s 0x%4.4x %3d    %3d %3d %3d %3d %3d %3d %3d %3d  (%s)\r\n",
                     each.id, name_of(each.id), each.flags, each.value, each.worst, each.raw[0],
                     each.raw[1], each.raw[2], each.raw[3], each.raw[4], each.raw[5], each.reserved,
                     raw_text(each).c_str());
    std::fprintf(stream,
                 "Offline data collection:         %s\r\n"
                 "Last self test:                  %s\r\n"
                 "Offline collection duration:     %d seconds\r\n"
                 "Offline collection capability:   0x%2.2x\r\n"
                 "SMART Capability:                0x%4.4x\r\n"
                 "Short self test polling time:    %d minutes\r\n"
                 "Extended self test polling time: %d minutes\r\n"
                 "\r\nSMART Health %d%%\r\n\r\n",
                 offline_text(data[362]), self_test_text(data[363]), bytes::load_le16(&data[364]),
                 data[367], bytes::load_le16(&data[368]), data[372], data[373], smart_health(data));
}
