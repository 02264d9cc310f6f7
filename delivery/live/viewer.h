// One viewer's stream, from its first byte to its last.
#pragma once

#include "delivery/live/live.h"
#include "delivery/live/request.h"

#include <memory>
#include <span>

// The cameras must be switched on. An answer is always given.
void live_push(const live_request &wanted, const http_request &request,
               std::span<const std::unique_ptr<live_companion>> companions);
