// Who the unit is and what its board has, as production and installers set it.
#include "cmd/mci/commands.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

namespace mci {

namespace {

constexpr unsigned revision_bits = 7; // of the high build-options byte
constexpr unsigned quad_codec = 0x20; // of the low one

bool is_on(const std::string &message) {
    std::string text;
    return mci_get_field(message, 3, &text) && stricmp(text, "ON") == 0;
}

} // namespace

// ---------------------------------------------------------------- names

int set_system(const std::string &message) {
    constexpr std::size_t longest = 20;
    std::string name;
    if (!mci_get_field(message, 2, &name, longest)) return mci_missing(1);
    pending_set_unit_name(name);
    return mci_ok();
}

// Reports go by the setting, which is stored with the others.
int set_arc_id(const std::string &message) {
    constexpr std::size_t longest = 31;
    std::string text;
    if (!mci_get_field(message, 2, &text, longest)) return mci_missing(1);
    pending_set_text(&eeprom_boot_data::arc_id, text);
    set_sysvar("alarm_arc_id", text.c_str());
    return mci_ok();
}

int set_account(const std::string &message) {
    std::string name;
    if (!mci_get_field(message, 2, &name, 3)) return mci_missing(1);
    long site = 0;
    if (const int status = mci_get_number(message, 3, 2, &site, 0, 999); status != 0) return status;
    const std::string text = str_pad_right(name, ' ', 3) + str_printf("%03ld", site);
    std::array<std::uint8_t, 6> account;
    std::copy_n(text.begin(), account.size(), account.begin());
    change(&eeprom_boot_data::account, account);
    return mci_ok();
}

std::string account_text(const eeprom_boot_data &boot) {
    const auto &account = boot.account;
    return {account.begin(), std::find(account.begin(), account.end(), 0)};
}

int show_account(const std::string &) {
    const std::string account = account_text(boot_record(source::pending));
    mci_reply("ACCOUNT\\%3.3s\\%3s", account.c_str(),
              account.size() > 3 ? account.substr(3).c_str() : "");
    return 0;
}

// ---------------------------------------------------------------- who may come in

int set_password(const std::string &message) {
    constexpr std::size_t longest = sizeof eeprom_boot.password - 1;
    std::array<std::string, 3> given; // the old one, and the new one twice
    for (std::size_t n = 0; n < given.size(); ++n)
        if (!mci_get_field(message, 2 + n, &given[n], message.size()))
            return mci_missing(static_cast<int>(n) + 1);
    const auto &[old, wanted, again] = given;
    if (old != value_of(&eeprom_boot_data::password, source::in_use))
        return mci_refuse(2, "INCORRECT PASSWORD");
    if (wanted != again) return mci_refuse(2, "NEW PASSWORD MISTYPED\\2");
    if (wanted.empty() || wanted.size() > longest) return mci_invalid(2);
    pending_set_text(&eeprom_boot_data::password, wanted);
    return mci_ok();
}

// OFF 0, OPEN 1, PASS 2: two bits for each access.
int set_security(const std::string &message) {
    std::string access;
    std::string mode;
    if (!mci_get_field(message, 2, &access)) return mci_missing(1);
    if (!mci_get_field(message, 3, &mode)) return mci_missing(2);
    const bool is_telnet = stricmp(access, "ENG") == 0;
    if (!is_telnet && stricmp(access, "DEBUG") != 0) return mci_refuse(1, "INVALID ARGUMENT\\1");
    constexpr std::array modes{"OFF", "OPEN", "PASS"};
    const auto found =
        std::ranges::find_if(modes, [&](const char *each) { return stricmp(mode, each) == 0; });
    if (found == modes.end()) return mci_refuse(1, "INVALID ARGUMENT\\2");
    const int shift = is_telnet ? 2 : 0;
    const auto bits = static_cast<int>(found - modes.begin());
    pending_change_boot([&](eeprom_boot_data &boot) {
        boot.console_access =
            static_cast<std::uint8_t>((boot.console_access & ~(3 << shift)) | bits << shift);
    });
    return mci_ok();
}

// ---------------------------------------------------------------- production

int set_max_reboot(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 2, &text)) return mci_missing(1);
    const long limit = std::strtol(text.c_str(), nullptr, 10);
    if (limit < 1 || limit > 255) return mci_refuse(0, "INVALID RANGE (0-254)");
    change(&eeprom_cal_data::max_reboots, static_cast<std::uint8_t>(limit));
    return mci_ok();
}

int show_max_reboot(const std::string &) {
    constexpr unsigned usual = 15;
    const unsigned limit = value_of(&eeprom_cal_data::max_reboots, source::in_use);
    mci_reply("MAX_REBOOT\\%u", limit != 0 ? limit : usual);
    return 0;
}

int set_build_options(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 2, &text)) return mci_missing(1);
    if (strnicmp(text, "0x", 2) == 0) text.erase(0, 2);
    std::uint16_t mask = 0;
    const char *const end = text.data() + text.size();
    if (std::from_chars(text.data(), end, mask, 16).ec != std::errc()) return mci_invalid(1);
    change(&eeprom_cal_data::build_options,
           {static_cast<std::uint8_t>(mask), static_cast<std::uint8_t>(mask >> 8)});
    return mci_ok();
}

int show_build_options(const std::string &) {
    const auto options = value_of(&eeprom_cal_data::build_options, source::in_use);
    mci_reply("BUILD_OPT\\%02X%02X", options[1], options[0]);
    return 0;
}

int set_board_revision(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 3, &text)) return mci_missing(1);
    const std::string revision = str_upper_copy(text.substr(0, 1));
    if (revision.empty() || revision[0] < 'A' || revision[0] > 'H')
        return mci_refuse(3, "INVALID ARGUMENT\\1");
    log_printf(LOG_DEBUG, "MCI: set board rev: %s\n", revision.c_str());
    pending_change_cal([&](eeprom_cal_data &cal) {
        cal.build_options[1] = static_cast<std::uint8_t>((cal.build_options[1] & ~revision_bits) |
                                                         static_cast<unsigned>(revision[0] - 'A'));
    });
    return mci_ok();
}

int show_board_revision(const std::string &) {
    const auto options = value_of(&eeprom_cal_data::build_options, source::in_use);
    mci_reply("BOARD_REV\\%c", static_cast<char>('A' + (options[1] & revision_bits)));
    return 0;
}

int set_quad_codec(const std::string &message) {
    long fitted = 0;
    if (const int status = mci_get_number(message, 3, 1, &fitted, 0, 255); status != 0)
        return status;
    log_printf(LOG_DEBUG, "MCI: set tw codec: %ld\n", fitted);
    pending_change_cal([&](eeprom_cal_data &cal) {
        const unsigned others = cal.build_options[0] & ~quad_codec;
        cal.build_options[0] = static_cast<std::uint8_t>(others | (fitted != 0 ? quad_codec : 0));
    });
    return mci_ok();
}

int show_mode(const std::string &) {
    const int reason = safe_mode;
    mci_reply("MODE\\%s", reason == SAFE_MODE_NONE ? "Normal" : safe_mode_name(reason));
    return 0;
}

// ---------------------------------------------------------------- video

int set_hd_mode(const std::string &message) {
    constexpr std::array names{"ANALOG MODE", "DIGITAL MODE", "HD720 MODE", "HD1080 MODE"};
    std::string mode;
    std::string resolution;
    if (!mci_get_field(message, 2, &mode)) return mci_missing(1);
    mci_get_field(message, 3, &resolution);
    std::uint32_t number = 0;
    if (stricmp(mode, "DIGITAL") == 0) {
        number = resolution.find("1080") != std::string::npos  ? 3
                 : resolution.find("720") != std::string::npos ? 2
                                                               : 1;
        if (number == 1 && !resolution.empty()) return mci_invalid(2);
    } else if (stricmp(mode, "ANALOG") != 0) {
        if (!str_is_digits(mode) || mode.size() != 1 || mode[0] > '3') return mci_invalid(1);
        number = static_cast<std::uint32_t>(mode[0] - '0');
    }
    change(&eeprom_boot_data::camera_hd_mode, number);
    tn_printf("%s\r\n", names.at(number));
    return mci_ok();
}

int set_spot_monitor(const std::string &message) {
    long output = 0;
    if (const int status = mci_get_number(message, 3, 1, &output, 0, 255); status != 0)
        return status;
    log_printf(LOG_DEBUG, "MCI: set spot monitor output: %ld\n", output);
    change(&eeprom_boot_data::spot_monitor, static_cast<std::uint8_t>(output));
    return mci_ok();
}

int set_standard(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 3, &text)) return mci_missing(1);
    const bool is_ntsc = text == "1" || stricmp(text, "NTSC") == 0;
    if (!is_ntsc && text != "0" && stricmp(text, "PAL") != 0) return mci_invalid(1);
    change(&eeprom_cal_data::video_standard, static_cast<std::uint8_t>(is_ntsc));
    return mci_ok();
}

int show_standard(const std::string &) {
    const bool is_ntsc = value_of(&eeprom_cal_data::video_standard, source::in_use) == 1;
    mci_reply("STANDARD\\%s", is_ntsc ? "NTSC" : "PAL");
    return 0;
}

namespace {
constexpr std::array framestores{"NONE", "PRQA", "PRQB", "PRQC"};
} // namespace

int set_framestore(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 3, &text, 8)) return mci_missing(1);
    const auto found = std::ranges::find_if(
        framestores, [&](const char *each) { return stricmp(text, each) == 0; });
    const std::size_t type =
        found != framestores.end() ? static_cast<std::size_t>(found - framestores.begin()) : 0;
    change(&eeprom_boot_data::framestore, static_cast<std::uint8_t>(type));
    mci_reply("OK\\FSTORE\\%s", framestores[type]);
    return 0;
}

int show_framestore(const std::string &) {
    const std::size_t type = value_of(&eeprom_boot_data::framestore, source::in_use);
    mci_reply("FSTORE\\%s", framestores[type < framestores.size() ? type : 0]);
    return 0;
}

// ---------------------------------------------------------------- alarms: one way or the other

int set_raw_alarm(const std::string &message) {
    const bool on = is_on(message);
    pending_change_boot([&](eeprom_boot_data &boot) {
        boot.raw_alarm = on ? 1 : 0;
        if (on) boot.bs8418 = 0;
    });
    mci_reply("OK\\RAW_ALARM\\%s", on ? "ON" : "BS4737");
    return 0;
}

int set_bs8418(const std::string &message) {
    const bool on = is_on(message);
    pending_change_boot([&](eeprom_boot_data &boot) {
        boot.bs8418 = on ? 1 : 0;
        if (on) boot.raw_alarm = 0;
    });
    if (!on) return mci_ok();
    mci_reply("OK\\BS8418\\DEFAULT");
    return 0;
}

int show_raw_alarm(const std::string &) {
    const bool on = value_of(&eeprom_boot_data::raw_alarm, source::in_use) != 0;
    mci_reply("RAW_ALARM\\%s", on ? "ENABLED" : "BS4737");
    return 0;
}

int show_bs8418(const std::string &) {
    const bool on = value_of(&eeprom_boot_data::bs8418, source::in_use) != 0;
    mci_reply("BS8418\\%sABLED", on ? "EN" : "DIS");
    return 0;
}

} // namespace mci
