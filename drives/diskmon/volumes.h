// What the monitors of disks have in common: devices that come and go wait in a queue for the task
// that mounts and unmounts them, and a disk's partition table tells what can be mounted.
#pragma once

#include "drives/setup/setup.h"
#include "fs/devices/devices.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/sync.h"

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

struct device_event {
    fs_device_record device;
    bool arrived = false;
    int tries = 0;                             // to handle it
    std::shared_ptr<os_sem> handled = nullptr; // posted when somebody waits for that
    std::int64_t since = os_current_time();
};

class device_queue {
  public:
    explicit device_queue(const char *name) { OS_SEM_CREATE(&waiting_, name, 0); }
    void post(device_event event);
    device_event take(); // waits for one
    // Nothing when none comes within so many ticks; -1 waits for one.
    std::optional<device_event> take_within(std::int64_t ticks);

  private:
    std::mutex lock_;
    std::deque<device_event> events_;
    os_sem waiting_;
};

// Reads the disk's table and lists the devices of what may be file systems: the partitions', or the
// disk itself where it has no table. 0; -OS_EMEDIACHANGED: try again; or another error. The log has
// `monitor` in front.
int find_volumes(const char *monitor, const fs_device_record &disk,
                 std::vector<std::string> *volumes);
// 0 or minus an error number.
int mount_volume(const char *monitor, const std::string &device, const drv_config &config);
bool is_in_use(const std::string &disk); // something that lies there is mounted
// Unmounts whatever lies on the disk and on the `others`, last mounted first.
void unmount_disk(const char *monitor, const std::string &disk,
                  const std::vector<std::string> &others = {});
