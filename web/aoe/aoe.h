// "aoe_mgr.cgi" and "aoe_super.cgi": pages that list the disks of shelves in the network, claim and
// release their partitions, and divide and format them.
#pragma once

void aoe_cgi_add();
