// What each kind of device gives to the sockets.
#pragma once

#include "platform/machine/machine.h"
#include "platform/scsi/scsi.h"

#include <memory>
#include <string>

namespace scsi {

// A stick, as long as its image is in a socket.
class stick : public device {
  public:
    virtual void pull_out() = 0;
};
std::shared_ptr<stick> make_stick(const std::string &location, std::uint32_t serial,
                                  std::unique_ptr<machine::image> image);

// The disc writer, which stays while discs come and go; its `what` is null on a machine without
// one.
attachment find_writer();

} // namespace scsi
