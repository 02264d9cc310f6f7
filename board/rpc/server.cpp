/*
 * Serves the calls that other units make to this one. A deferred routine queues just the request's
 * bus address; the server task takes it from the queue, lets dsp::serve_request run the matching
 * handler, and sends a completion with the same address to the unit named in the header. Handlers
 * come from tables that rpc_serve enters, indexed by subsystem and then by call number.
 */
#include "board/rpc/internal.h"
#include "board/rpc/rpc.h"

#include "board/ipc/ipc.h"
#include "runtime/logger/logger.h"
#include "runtime/pipes/pipes.h"
#include "runtime/threads/threads.h"

#include <mutex>

namespace {

namespace field = dsp::call_header;

constexpr std::size_t waiting_requests = 10;
os_queue requests;
// Room for ten addresses of four bytes each; the queue holds addresses, while the requests stay
// where the caller put them.
std::array<std::byte, waiting_requests * sizeof(std::uint32_t)> request_room;

std::mutex handlers_lock;
std::array<std::span<const rpc_handler>, 256> handlers;

// Runs in a deferred routine.
void queue_request(std::uint32_t address) {
    // A deferred routine may not block, so a full queue gives an error status here instead of a
    // wait.
    const int status = OS_QUEUE_SEND_TRYWAIT(&requests, &address, sizeof address);
    if (status != 0) log_printf(LOG_DEBUG, "CW_RPC: RPC post returned %d", status);
}

dsp::call_result serve(std::span<std::byte> request) {
    const std::uint16_t subsystem = bytes::load_le16(&request[field::subsystem]);
    const std::uint16_t number = bytes::load_le16(&request[field::number]);
    std::span<const rpc_handler> known;
    if (subsystem < handlers.size()) {
        std::lock_guard hold(handlers_lock);
        // Only the span is copied under the lock. The handler runs without it, so it may take its
        // time or call rpc_serve itself.
        known = handlers[subsystem];
    }
    if (known.empty()) return dsp::call_result::no_such_subsystem;
    if (number >= known.size() || known[number] == nullptr)
        return dsp::call_result::no_such_message;
    known[number](request);
    return dsp::call_result::done;
}

void serve_requests(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "CW_RPC: Starting cwRPC_ecos_server\n");
    for (;;) {
        std::uint32_t address = 0;
        if (OS_QUEUE_RECV_WAIT(&requests, &address, sizeof address) < 0) return;
        log_printf(LOG_DEBUG, "CW_RPC: Received message 0x%X\n", address);
        const std::span<std::byte> request = dsp::request_at(address);
        // No request lies at this address, so there is no header to name a caller for the
        // completion.
        if (request.empty()) continue;
        dsp::serve_request(request, serve);
        // Sent last, because the caller may reuse or free the request once it hears of the
        // completion.
        ipc_send(dsp::message_kind::completion, bytes::load_le16(&request[field::caller]),
                 {.completed = address});
    }
}

} // namespace

void rpc_start_server() {
    if (requests.created) return;
    if (OS_QUEUE_CREATE(&requests, "rpc_req", request_room.data(), waiting_requests,
                        sizeof(std::uint32_t)) != 0) {
        log_printf(LOG_DEBUG, "CW_RPC: Error creating RPC server queue\n");
        return;
    }
    // The queue must exist before calls can arrive and be put into it.
    ipc_set_call_handler(queue_request);
    if (create_task("rpc_server", serve_requests, 0, nullptr, 16384, 8) == nullptr)
        log_printf(LOG_DEBUG, "CW_RPC: Error starting RPC server thread\n");
}

void rpc_serve(unsigned subsystem, std::span<const rpc_handler> table) {
    std::lock_guard hold(handlers_lock);
    // Replaces an earlier table; an empty one takes the subsystem out of service. The table isn't
    // copied and must outlive its use. From 256 on, at() throws.
    handlers.at(subsystem) = table;
}
