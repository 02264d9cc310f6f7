// The I2C buses: transfers to the small chips on the board.
//
// A device address is the chip's 8-bit bus address plus the bus number times 256. Bus 0 is the
// chip's own controller; buses 1 and 2 are driven through pins and exist only where the board has
// them. Early in the start a transfer runs in the caller, which polls; after i2c_start_queue
// the caller sleeps meanwhile and must be a thread. Callbacks must not wait.
#pragma once

#include <array>
#include <cstdint>

// What a transfer ends with; 0 is success.
enum i2c_status : int {
    I2C_ERR_TIMEOUT = 1,      // the controller stopped, or a chip held the clock line
    I2C_ERR_BUSY = 2,         // no free request, or the bus is in use
    I2C_ERR_BADPARM = 3,      // bad buffer or count, or no such bus
    I2C_ERR_TASK_CONTEXT = 4, // only a thread may wait
    I2C_ERR_MALLOC = 5,
    I2C_ERR_ABORT = 6,      // not acknowledged
    I2C_ERR_POLL = 7,       // polling, and nothing happened for 20 ms
    I2C_ERR_EARLY_STOP = 8, // the transfer ended before all bytes were moved
};

struct i2c_request;
using i2c_callback = void (*)(i2c_request *request);

enum class i2c_operation { write, read, reset };

// One transfer, as its callback sees it.
struct i2c_request {
    std::uint32_t device = 0;
    i2c_operation operation = i2c_operation::write;
    unsigned sub_length = 0;
    std::array<std::uint8_t, 4> sub_address{}; // most significant byte first
    int count = 0;
    std::uint8_t *data = nullptr;
    i2c_callback callback = nullptr;
    void *callback_data = nullptr;
    std::uintptr_t user_word = 0;
    int status = 0;

    // The driver's own.
    i2c_request *next = nullptr;
    std::uint8_t *cursor = nullptr;
    int remaining = 0;
};

// `sub_address` is the register or memory offset inside the chip, of up to 2 bytes, sent first.
int i2c_put_wait(std::uint32_t device, unsigned sub_length, std::uint32_t sub_address, int count,
                 const void *data);
int i2c_get_wait(std::uint32_t device, unsigned sub_length, std::uint32_t sub_address, int count,
                 void *data);
// Any context. `data` must last until the callback, which may be null.
int i2c_put_nowait(std::uint32_t device, unsigned sub_length, std::uint32_t sub_address, int count,
                   const void *data, i2c_callback callback, void *callback_data,
                   std::uintptr_t user_word);

// ---------------------------------------------------------------- start

// Programs the controller; with a count of 2 or 3 also sets up that many buses on pins.
void i2c_setup(int bus_count);
// From now on requests are queued. From a thread; 0 or a status.
int i2c_start_queue(int bus_count);
