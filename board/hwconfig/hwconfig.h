// What this board has, and what was chosen for it: filled once by start-up from the machine below
// and read by everybody. Fields are added by the module that needs them.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>

struct hw_config_record {
    std::string display_name = "Karto";
    std::string version; // of the firmware, as users read it
    bool development_build = false;
    std::string console_prompt = "Karto > ";
    std::string default_form_name = "default";

    int platform = 0;                 // 0 to 8: which drives the board has
    int camera_inputs = 4;            // of the board
    std::string front_end = "tw9910"; // the chip that the cameras come through
    int decoders = 1;                 // chips of that kind
    int cameras = 0;                  // configured: 0 all, -1 none
    int recordable_cameras = 0;
    int ip_cameras = 0; // in the network, behind those of the inputs
    bool ntsc = false;
    bool cameras_disabled = false;
    // The camera is a sensor, which sends whole pictures, not an input of a decoder.
    bool image_sensors = false;
    bool second_window_mode = false; // pictures end at the frame's bottom instead of its middle
    int codecs = 1;                  // that compress cameras
    bool display_chip = false;       // a TW2836 puts text over the monitors' pictures
    int max_outstanding_grabs = 10;  // pictures on their way from the cameras to their users
    int disp_buff_alloc = 800;       // segments of memory for raw pictures
    std::uint32_t coded_picture_memory = 16 << 20; // 0: 2 MiB, which hold no picture of 1080 lines

    int display_type = 1;     // 0: monitors of standard definition only
    int overlay_plane = 0;    // in which monitors show their segments
    bool few_layouts = false; // of monitors: only those that the cameras can fill

    std::uint32_t capabilities = 0; // bits 0 to 15 of "sys_features", each set by its driver
    int ethernet_ports = 1;
    int default_picture_width = 640;

    // Serial ports count from 0, which is COM1; from 1 only where 0 has to mean "none".
    std::uint32_t serial_ports_mask = 0x7;     // bit n: port n is there
    std::uint32_t serial_usages_mask = 0x7fff; // bit n: usage n is allowed
    int debug_port = 0;                        // of the log and its console: 1 is COM1, 0 none
    int console_port = 1;                      // used in safe mode: 1 is COM2
    std::uint32_t default_baud = 115200;

    // Data and clock pins of the I2C buses that have no controller; -1 where the board has no bus.
    std::array<int, 3> i2c_data_pins = {-1, -1, -1};
    std::array<int, 3> i2c_clock_pins = {-1, -1, -1};

    // Bit n: channel n is there. The sound chip's driver clears both when it doesn't answer.
    std::uint64_t audio_inputs = 0x3;
    std::uint64_t audio_outputs = 0x3;
    bool microphone_controls = true; // inputs can feed and boost a microphone
    int message_style = 0;           // 3: messages and tones have folders of their own

    std::uint64_t small_pool_size = 44415040;
    std::uint64_t large_pool_size = 117440512;

    bool alternate_drives = false; // platform 4: "/C" and "/G" are the sixteenth disk
    int drive_settle_seconds = 5;
    std::uint32_t ram_disk_pages = 0;   // of 1 KiB; 0 leaves the RAM disk at its smallest
    bool reserves_for_archives = false; // part of the video partitions is kept for archiving
    bool keeps_form_files = true;
    bool saves_forms_by_ftp = false;
    bool network_boot = false; // settings come from a server and live on the RAM disk
    bool utf8 = true;
};

extern hw_config_record hw_config;

// The application drive of a unit that boots over the network.
inline constexpr char network_boot_drive[] = "rdd0";

// The unit's own camera inputs.
int get_num_cameras();

// Fills in what the machine below has.
void hw_config_detect();

// Added to every port that the unit listens on, so that several units fit on one machine.
int hw_port_offset();

// A new unit comes with a blank card in its first slot, which it prepares itself: true until it was
// told that the card is ready. Any other card is the operator's.
bool hw_has_new_card();
void hw_card_is_ready();

// Why the unit runs with reduced services; 0 is normal operation.
enum safe_mode_reason : int {
    SAFE_MODE_NONE = 0,
    SAFE_MODE_REBOOTS = 1,
    SAFE_MODE_DISK = 2,
    SAFE_MODE_NO_CODECS = 3,
    SAFE_MODE_USER = 4,
    SAFE_MODE_BOOT_LINK = 5,
    SAFE_MODE_INIT = 6,
    SAFE_MODE_CODEC_FAIL = 7,
    SAFE_MODE_CODEC_INCOMPATIBLE = 8,
    SAFE_MODE_USER_UPGRADE = 9,
    SAFE_MODE_APP_LOAD = 11,
};
extern std::atomic<int> safe_mode;
const char *safe_mode_name(int reason);

// What a console asks with: the board's prompt, which names the reason of a safe mode.
std::string console_prompt();
