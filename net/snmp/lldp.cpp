#include "net/snmp/mib.h"

namespace snmp {

std::span<const group> lldp_groups() {
    return {};
}

} // namespace snmp
