// What the models of image sensors have in common: a sensor sends whole pictures to the port.
#pragma once

#include "platform/cameras/cameras.h"
#include "platform/imagers/exposure.h"
#include "platform/imagers/levels.h"
#include "platform/imagers/registers.h"
#include "platform/videoin/videoin.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <unordered_map>

namespace imagers {

class sensor : public register_chip {
  public:
    // The board's only one. It answers until the process is gone.
    static void connect(sensor &only, std::uint8_t address);

  protected:
    sensor(unsigned number_bytes, unsigned value_bytes, cameras::frame_size size, double most_gain)
        : register_chip(number_bytes, value_bytes), size_(size), exposure_(most_gain) {}

    struct look {
        cameras::frame_size size;
        bool flipped = false;
        bool mirrored = false;
        bool grey = false;
    };

    // All with the lock held.
    virtual std::uint32_t place_of(std::uint32_t number) { return number; }
    virtual look how_it_looks() = 0;
    virtual void reset() = 0; // its registers are empty
    virtual std::uint32_t read_value(std::uint32_t number) { return registers_[number]; }
    virtual void value_written(std::uint32_t number, std::uint32_t value) = 0;

    std::unordered_map<std::uint32_t, std::uint32_t> registers_;
    const cameras::frame_size size_;
    exposure exposure_;

  private:
    std::uint32_t read(std::uint32_t number) final;
    void write(std::uint32_t number, std::uint32_t value) final;
    void wake_up();

    // The port's side; its thread only.
    bool begin_picture(std::int64_t number);
    void paint(unsigned line, std::span<std::byte> pixels);

    // By the pin; the sensor finds itself reset when somebody turns to it.
    std::atomic<bool> was_reset_{true};
    std::mutex lock_;
    const std::unique_ptr<cameras::view> camera_ = cameras::open(1);
    look shown_;
    level_table levels_;
};

} // namespace imagers
