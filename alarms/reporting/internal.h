// Inside alarms/reporting: the thread that reports.
#pragma once

namespace reporting {

void wake();

} // namespace reporting
