// Inside transfer/archive: copies the files of events to where archives go, marks the events that
// are whole there, and keeps the logs.
//
// For the archives' task.
#pragma once

#include "transfer/archive/entries.h"
#include "transfer/archive/target.h"

#include <cstdint>
#include <vector>

namespace archives {

// RUN_DONE when all events are there and marked; RUN_INCOMPLETE, or how the destination failed.
result download_files(archive_target &target, const std::vector<archive_event> &events,
                      std::uint32_t options);

} // namespace archives
