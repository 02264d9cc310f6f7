// What a card's CID and CSD say.
#include "fs/mmcbus/internal.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <ctime>

namespace {

// A month as the log prints it: number 4 and year 2015 give "May:2015" in the C locale.
struct month {
    unsigned number; // from 0; anything else than a month is January
    unsigned year;

    std::string text() const {
        std::tm time{};
        // The callers take 1 from the month in the register, so a stored 0 wraps round to the
        // largest unsigned number and ends up here as January, as 13 to 15 do.
        time.tm_mon = static_cast<int>(number < 12 ? number : 0);
        time.tm_year = static_cast<int>(year) - 1900;
        std::array<char, 16> made{};
        std::strftime(made.data(), made.size(), "%b:%Y", &time);
        return made.data();
    }
};

} // namespace

void mmc_read_cid(const sdcard::card_register &cid, mmc_card_type type, mmc_card_info &info) {
    const bool is_sd = type == mmc_card_type::sd;
    const auto *name = reinterpret_cast<const char *>(&cid[3]);
    month made{};
    std::size_t revision = 0;
    if (is_sd) {
        // The name in the register has no terminator. The precision in the format stops the
        // reading after five characters, and after six for MMC cards.
        info.product = str_printf("OID%2.2X%2.2X_%5.5s", cid[1], cid[2], name);
        revision = 8;
        // Twelve bits: the month in the low four, the years since 2000 above them. 0x14A is month
        // 10 of year 20, October 2020.
        const unsigned date = bytes::load_be16(&cid[13]) & 0xfff;
        made = {(date & 0xf) - 1, 2000 + (date >> 4)};
    } else {
        info.product = str_printf("OID%3.3d_%6.6s", cid[2], name);
        revision = 9;
        // One byte, with the month in the high half and the years since 1997 in the low one: 0x5A
        // is May 2007.
        made = {(cid[14] >> 4) - 1U, 1997U + (cid[14] & 0xf)};
    }
    info.type = type;
    info.is_removable = is_sd || (cid[1] & 3) == 0;
    info.vendor = str_printf("%3.3d", cid[0]);
    info.revision = str_printf("%3.3d", cid[revision]);
    // The serial number follows the revision: bytes 9 to 12 on SD cards, 10 to 13 on MMC cards.
    info.serial = str_printf("%8.8X", bytes::load_be32(&cid[revision + 1]));
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Card vendor %s\n", info.vendor.c_str());
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Product ID  %s\n", info.product.c_str());
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Revision    %s\n", info.revision.c_str());
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Serial num  0x%s\n", info.serial.c_str());
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Manuf date  %s\n", made.text().c_str());
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Card type   %s\n", is_sd ? "SD" : "MMC");
}

// Goes by info.type, so mmc_read_cid has to fill that in first.
void mmc_read_csd(const sdcard::card_register &csd, mmc_card_info &info) {
    using namespace sdcard;
    const unsigned read_length = get_field(csd, csd_read_block_length);
    std::uint64_t size = get_field(csd, csd_size);
    unsigned multiplier = get_field(csd, csd_size_multiplier);
    if (info.type == mmc_card_type::sd && get_field(csd, csd_structure) == 1) {
        size = get_field(csd, csd_high_capacity_size);
        // With 512-byte blocks this makes the unit 512 << 10, or 512 KiB, so that a size field of
        // 8191 gives 4 GiB.
        multiplier = 8;
    }
    // A read length of 9, a multiplier of 7 and a size of 4095 give (512 << 9) * 4096, or 1 GiB.
    // The size field holds one less than the count.
    info.capacity = (std::uint64_t{1} << std::min(read_length, 12U)) << (multiplier + 2);
    info.capacity *= size + 1;
    info.read_block_length = 1U << read_length;
    info.write_block_length = 1U << get_field(csd, csd_write_block_length);
    info.command_classes = static_cast<std::uint16_t>(get_field(csd, csd_command_classes));
    info.is_write_protected = get_field(csd, csd_write_protection) != 0;
}
