#include "platform/scsi/sockets.h"

namespace scsi {

attachment find_writer() {
    return {};
}

} // namespace scsi
