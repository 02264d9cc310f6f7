// Inside net/snmp: the agent library's headers, whose names of log levels are in the way of the
// unit's own.
#pragma once

#include <net-snmp/net-snmp-config.h>

#include <net-snmp/net-snmp-includes.h>

#include <net-snmp/agent/agent_callbacks.h>
#include <net-snmp/agent/agent_sysORTable.h>
#include <net-snmp/agent/net-snmp-agent-includes.h>
#include <net-snmp/agent/read_only.h>
#include <net-snmp/library/large_fd_set.h>

#undef LOG_DEBUG
#undef LOG_USER
#undef LOG_SYSLOG
