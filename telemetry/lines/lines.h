// The way to the cameras: the serial lines that are assigned to telemetry, and a sender for each.
//
// Any thread. A script is queued and goes out by itself, one after the other on each line.
#pragma once

#include "runtime/numbers/numbers.h"
#include "telemetry/lines/script.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

// Ports count from 0 and are COM 1 up. Only those whose `port_type` is telemetry are used.
// Protocol 0 is none.
mask64 tlm_ports_of(int protocol);
int tlm_port_protocol(int port);
mask64 tlm_telemetry_ports();
// The manager's: those that aren't telemetry any more, but have cameras to stop first.
extern std::atomic<mask64> tlm_kept_ports;
void tlm_set_port_protocol(int port, int protocol); // the manager's, which tells the cameras

// Sends what an operation said for a camera, from 0, on every port of the protocol. A new moving
// frame takes the place of the camera's old one; `ends_motion` ends it without another.
// TLM_SUCCESS, TLM_NO_PORT or TLM_OUT_QUEUE_FULL. What the line doesn't take later is told in the
// log.
int tlm_send(int protocol, int camera, const tlm_script &script, bool ends_motion);

// One question and its answer, with the line to itself. The reader gets every byte that comes, and
// says when the answer is whole; the whole of it must be there in time. Without a reader nothing is
// waited for. `name` goes out before it, for lines that speak to the camera named last.
// TLM_SUCCESS, TLM_TIMEOUT, TLM_NO_PORT, TLM_OUT_QUEUE_FULL or TLM_COMMS_FAILURE.
using tlm_answer_reader = std::function<bool(std::vector<std::uint8_t> &answer)>;
int tlm_exchange(int port, std::span<const std::uint8_t> frame, std::uint32_t timeout_ms,
                 const tlm_answer_reader &is_whole, std::vector<std::uint8_t> &answer,
                 std::span<const std::uint8_t> name = {});

// Whether every frame and key goes into the log: the setting "tlm_verbose_debug".
bool tlm_verbose();
void tlm_set_verbose(bool on);
