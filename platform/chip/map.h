// Where the chip's register blocks lie, and which interrupt vectors they raise.
#pragma once

#include <array>
#include <cstdint>

namespace chip {

inline constexpr std::uint32_t dsp_control_base = 0x00101000;
inline constexpr std::uint32_t sap_control_base = 0x00141000;

// The DSP clock's PLL: divider N at +1, multiplier M in the low 12 bits at +2, divider P above it.
inline constexpr std::uint32_t pll_base = 0x001250c0;

// hw_ticks() as a register.
inline constexpr std::uint32_t tick_counter = 0x00125e50;

inline constexpr std::array<std::uint32_t, 4> video_in_base = {0x00126000, 0x00126100, 0x00126200,
                                                               0x00126300};
inline constexpr std::array<unsigned, 4> video_in_dma_channel = {2, 3, 4, 6};

inline constexpr std::uint32_t video_out_base = 0x00127500;
inline constexpr unsigned video_out_vector = 7;
inline constexpr unsigned video_out_dma_channel = 5;
inline constexpr unsigned text_plane_dma_channel = 7;

inline constexpr std::uint32_t gpio_base = 0x00128000;
inline constexpr std::uint32_t mailbox_base = 0x0012a000;

inline constexpr std::uint32_t i2c_base = 0x0012ac00;
inline constexpr unsigned i2c_vector = 23;

inline constexpr std::array<std::uint32_t, 3> uart_base = {0x0012b000, 0x0012b100, 0x0012b200};
inline constexpr std::array<unsigned, 3> uart_vector = {24, 25, 26};

// The serial port behind the RS-485 line of the peripheral bus, whose transceiver turns by itself.
inline constexpr std::uint32_t bus_uart_base = 0x0012b300;
inline constexpr unsigned bus_uart_vector = 27;

inline constexpr std::uint32_t watchdog_base = 0x0012c000;

// Four enable registers from +0, the set-up register at +0x10, the priority table from +0x40.
inline constexpr std::uint32_t interrupt_controller_base = 0x0012d000;

inline constexpr std::uint32_t pwm_base = 0x0012e000;

inline constexpr std::uint32_t dma_base = 0x0012f000;
inline constexpr unsigned dma_vector =
    6; // served before those of the devices, whose next data it frees

// ---------------------------------------------------------------- what the board connects to pins

// Of the camera front end: a sensor, or a video decoder before each video-input port. Frame sync is
// high while a picture comes.
inline constexpr std::array<unsigned, 4> frame_sync_pin = {40, 44, 45, 46};
inline constexpr unsigned imager_reset_pin = 41; // of all; low resets
inline constexpr unsigned imager_power_down_pin = 42;
inline constexpr unsigned infrared_cut_pin = 43; // high: the filter is before the sensor

inline constexpr unsigned transmitter_pin = 39; // by which the HDMI transmitter interrupts

// ---------------------------------------------------------------- addresses on the I2C bus

inline constexpr std::array<std::uint8_t, 4> video_decoder_address = {0x88, 0x8a, 0x8c, 0x8e};

} // namespace chip
