// Pages that tell how busy the unit is, and ask other machines by SNMP.
#pragma once

void snmp_cgi_add();
