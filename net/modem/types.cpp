// What is known of modems: their initialisation strings, by the code with which they name
// themselves.
#include "net/modem/internal.h"

#include "board/eeprom/eeprom.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdlib>

namespace modems {

namespace {

std::vector<modem_type> built_in_types() {
    return {
        {"NONE", "Direct connection", "", "", ""},
        {"HAYES", "Generic AT Modem", "", "ATS0=1&C1&D2\r", ""},
        {"1292", "Zyxel Omni-net.D", "", "ATZ0&C1&H3&D2E0M1L1S0=1S118.3=1S87.2=0\r", "AT&W0\r"},
        {"2-PORT-UN", "PSL ISDN TA", "AT&F\r", "ATE0&C1&D2X6\\Q4\\N4G10!J2!K1S0=1\r", ""},
        {"3C881", "3ComImpact II", "AT&F\r", "AT&C1\\Q3E0&D2S0=1S60=64S70=0S71=1S80=0S84=0\r", ""},
        {"5601", "3Com US Robotics 56K", "ATZ4\r", "AT&C1&H1E0&D2Y0S0=1L0\r", "AT&W0\r"},
        {"33600", "KTX 33600", "AT&F\r", "AT&C1&K3E0&D2S0=1$B115200\r", ""},
        {"LANROVER", "SHIVA LanRover", "", "", ""},
        {"", "Auto detect", "", "", ""},
        {"PLANET", "PLANET Smart IP", "", "", "", false, modem_kind::router},
        {"SIEMENS", "Siemens TC35 module", "", "ATE0&S0&D2&C1X0\\Q3S0=1+FCLASS=0\r", ""},
    };
}

std::vector<modem_type> &table() {
    static std::vector<modem_type> all = built_in_types();
    return all;
}

void take_line(modem_type &type, const std::string &line) {
    const std::size_t equals = line.find('=');
    if (equals == line.npos) return;
    const std::string_view key = str_trim(std::string_view(line).substr(0, equals));
    const std::string value = line.substr(equals + 1);
    const auto command = [&] { return value.empty() ? value : value + "\r"; };
    if (stricmp(key, "name") == 0) type.name = value;
    if (stricmp(key, "reset") == 0) type.reset = command();
    if (stricmp(key, "init") == 0) type.init = command();
    if (stricmp(key, "save") == 0) type.save = command();
    if (stricmp(key, "dtr") == 0) type.negates_ready = std::atoi(value.c_str()) != 0;
    if (stricmp(key, "type") == 0)
        type.kind = static_cast<modem_kind>(std::clamp(std::atoi(value.c_str()), 0, 2));
}

std::string shown(const std::string &command) {
    return command.substr(0, command.find('\r'));
}

} // namespace

std::vector<modem_type> parse_types(std::string_view text) {
    std::vector<modem_type> found;
    for (const ini_section &section : ini_sections(text)) {
        modem_type type;
        type.code = type.name = section.name;
        for (const std::string &line : section.lines) take_line(type, line);
        found.push_back(type);
    }
    return found;
}

const std::vector<modem_type> &types() {
    return table();
}

void load_types() {
    const std::string path = path_join(eeprom_boot.appdrive, "/etc/modems.ini");
    const auto text = fs_read_text(path.c_str());
    if (!text) {
        log_printf(LOG_DEBUG, "NETMGR: Use default modem definitions\n");
        return;
    }
    std::vector<modem_type> all = parse_types(*text);
    log_printf(LOG_DEBUG, "MODEMMGR: found %zu modem definitions on disk\n", all.size());
    const std::vector<modem_type> built_in = built_in_types();
    all.insert(all.end(), built_in.begin(), built_in.end());
    table() = all;
}

const modem_type *find_type(std::string_view code) {
    const auto found = std::ranges::find_if(table(), [&](const modem_type &each) {
        return each.code.empty() ? code.empty() : strnicmp(code, each.code, each.code.size()) == 0;
    });
    return found != table().end() ? &*found : nullptr;
}

bool is_cable(std::string_view code) {
    return stricmp(code, "NONE") == 0 || stricmp(code, "DIRECT") == 0;
}

} // namespace modems

std::string modem_type_name(const std::string &code) {
    const modems::modem_type *const found = modems::find_type(code);
    return found != nullptr ? found->name : "";
}

void modem_table_print(std::FILE *stream) {
    using namespace modems;
    std::fprintf(stream, "Modem Table\r\n");
    for (const modem_type &each : types()) {
        constexpr std::array kinds = {"PPP MODEM", "PPP Router", "PPP Always on (CDPD/GPRS)"};
        std::fprintf(stream,
                     "%s\r\n\tCode  : %s\r\n\tReset:  %s\r\n\tConfig: %s\r\n\tSave:   %s\r\n"
                     "\tDTR %s during Initialisation\r\n\t%s\r\n\n",
                     each.name.c_str(), each.code.c_str(), shown(each.reset).c_str(),
                     shown(each.init).c_str(), shown(each.save).c_str(),
                     each.negates_ready ? "Negated" : "Asserted",
                     kinds[static_cast<std::size_t>(each.kind)]);
    }
}
