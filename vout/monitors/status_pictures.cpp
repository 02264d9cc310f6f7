#include "board/eeprom/eeprom.h"
#include "capture/jfif/jfif.h"
#include "sysvars/core/core.h"
#include "vout/monitors/internal.h"

std::vector<std::uint8_t> vout_status_picture(std::string_view file) {
    const std::string path = [&] {
        const sv_guard texts;
        return "/" + std::string(eeprom_boot.appdrive) + "/" + safe_config.webpages + "/images/" +
               std::string(file);
    }();
    std::vector<std::uint8_t> stored;
    if (jfif_load_file(path.c_str(), &stored) != 0) stored.clear();
    return stored;
}
