// Where each field lies in the stored records: one list for both directions.
#include "board/eeprom/internal.h"

#include "runtime/bytes/bytes.h"

#include <cstring>

namespace {

struct decoder {
    const std::uint8_t *data;

    void operator()(std::size_t at, std::uint8_t &value) const { value = data[at]; }
    void operator()(std::size_t at, std::uint32_t &value) const {
        value = bytes::load_le32(data + at);
    }
    void operator()(std::size_t at, std::uint16_t &value) const {
        value = bytes::load_le16(data + at);
    }
    void operator()(std::size_t at, std::int16_t &value) const {
        value = static_cast<std::int16_t>(bytes::load_le16(data + at));
    }
    // A text that fills its field loses its last character rather than its end.
    template <std::size_t Size> void operator()(std::size_t at, char (&text)[Size]) const {
        std::memcpy(text, data + at, Size - 1);
        text[Size - 1] = 0;
    }
    template <std::size_t Size>
    void operator()(std::size_t at, std::array<std::uint8_t, Size> &raw) const {
        std::memcpy(raw.data(), data + at, Size);
    }
};

struct encoder {
    std::uint8_t *data;

    void operator()(std::size_t at, std::uint8_t value) const { data[at] = value; }
    void operator()(std::size_t at, std::uint32_t value) const {
        bytes::store_le32(data + at, value);
    }
    void operator()(std::size_t at, std::uint16_t value) const {
        bytes::store_le16(data + at, value);
    }
    void operator()(std::size_t at, std::int16_t value) const {
        bytes::store_le16(data + at, static_cast<std::uint16_t>(value));
    }
    // What stands behind the end of a text isn't part of it.
    template <std::size_t Size> void operator()(std::size_t at, const char (&text)[Size]) const {
        std::memset(data + at, 0, Size);
        std::memcpy(data + at, text, strnlen(text, Size - 1));
    }
    template <std::size_t Size>
    void operator()(std::size_t at, const std::array<std::uint8_t, Size> &raw) const {
        std::memcpy(data + at, raw.data(), Size);
    }
};

template <typename Codec, typename Port>
void serial_port_fields(Codec field, std::size_t at, Port &port) {
    field(at, port.baud);
    field(at + 4, port.data_bits);
    field(at + 8, port.stop_bits);
    field(at + 12, port.parity);
    field(at + 20, port.handshake);
}

template <typename Codec, typename Port>
void dial_up_fields(Codec field, std::size_t at, Port &port) {
    field(at, port.phone);
    field(at + 21, port.address);
    field(at + 25, port.modem);
}

template <typename Codec, typename Record> void boot_fields(Codec field, Record &record) {
    field(0, record.word);
    field(4, record.site_name);
    field(45, record.password);
    field(56, record.base_ip);
    field(60, record.eth0_ip);
    field(64, record.eth0_gateway);
    field(68, record.eth0_mask);
    for (std::size_t n = 0; n < 3; ++n) {
        dial_up_fields(field, 72 + 36 * n, record.dial_up[n]);
        serial_port_fields(field, 180 + 28 * n, record.serial[n]);
    }
    field(264, record.arc_profile);
    field(296, record.arc_id);
    field(328, record.arc_host);
    field(361, record.console_access);
    field(362, record.account);
    field(368, record.nvrdrive);
    field(376, record.arc_port);
    field(378, record.options);
    field(380, record.camera_hd_mode);
    field(384, record.spot_monitor);
    field(385, record.framestore);
    field(386, record.raw_alarm);
    field(387, record.bs8418);
    for (std::size_t port = 0; port < 9; ++port) field(393 + port, record.serial_usage[port]);
    field(414, record.setting);
    field(416, record.time_zone);
    field(425, record.serial_number);
    field(432, record.application);
    field(441, record.appdrive);
    field(449, record.ftpdrive);
    field(457, record.webdrive);
    field(465, record.datadrive);
    field(473, record.tempdrive);
    for (std::size_t port = 0; port < 4; ++port)
        field(484 + 9 * port, record.serial_usage_name[port]);
    field(520, record.eth1_ip);
    field(524, record.eth1_gateway);
    field(528, record.eth1_mask);
    field(532, record.ethernet_ports);
    field(536, record.marker);
    field(539, record.pcappdrive);
    field(547, record.model);
    field(568, record.dbasedrive);
    field(576, record.logdrive);
    field(584, record.dns_primary);
    field(588, record.dns_secondary);
}

template <typename Codec, typename Record> void cal_fields(Codec field, Record &record) {
    field(0, record.tag);
    field(4, record.machine_serial);
    field(24, record.pcb_serial);
    for (std::size_t n = 0; n < 2; ++n) field(45 + 21 * n, record.production_texts[n]);
    field(87, record.operator_id);
    field(97, record.first_calibration);
    field(107, record.last_calibration);
    field(117, record.test_jig);
    field(127, record.test_stage);
    field(128, record.calibrations);
    field(129, record.build_options);
    field(131, record.video_standard);
    field(132, record.cameras);
    field(133, record.eth0_mac);
    field(139, record.max_reboots);
    field(140, record.user_name);
    field(164, record.last_change);
    field(316, record.setting_316);
    field(320, record.setting_320);
    field(322, record.setting_322);
    field(324, record.setting_324);
    field(336, record.setting_336);
    field(337, record.eth1_mac);
}

} // namespace

void encode_boot(const eeprom_boot_data &record, boot_record_bytes bytes) {
    boot_fields(encoder{bytes.data()}, record);
}

void encode_cal(const eeprom_cal_data &record, cal_record_bytes bytes) {
    cal_fields(encoder{bytes.data()}, record);
}

void decode_boot(boot_record_bytes bytes, eeprom_boot_data &record) {
    boot_fields(decoder{bytes.data()}, record);
}

void decode_cal(cal_record_bytes bytes, eeprom_cal_data &record) {
    cal_fields(decoder{bytes.data()}, record);
}
