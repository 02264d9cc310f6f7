// For tests of what needs the coprocessor: starts it as the unit's start-up does.
#pragma once

#include "board/dspload/dspload.h"
#include "platform/chip/chip.h"
#include "platform/dsp/dsp.h"
#include "platform/kernel/kernel.h"

// What dsp_start returned. Starting again with another firmware resets the cores first.
inline int start_coprocessor(std::uint32_t version = dsp::interface_version) {
    static int result;
    static kernel::semaphore done;
    dsp::attach();
    chip::write32(dsp::run_register, 0);
    kernel::settle();
    const dsp::firmware image = dsp::make_firmware(version);
    dsp_load_image(image.data(), image.size(), dsp_load_begin, dsp_load_end);
    const auto start = [](void *) {
        result = dsp_start(dsp_load_begin);
        done.post();
    };
    kernel::thread_detach(kernel::thread_create("start", start, nullptr, 0, 21));
    while (!done.wait(0)) kernel::advance(10);
    return result;
}

// For benchmarks, whose clock runs by itself: starts the kernel and the coprocessor. False when
// that failed.
inline bool start_bench_coprocessor() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    dsp::attach();
    const auto image = dsp_firmware();
    dsp_load_image(image.data(), image.size(), dsp_load_begin, dsp_load_end);
    return dsp_start(dsp_load_begin) == 0;
}
