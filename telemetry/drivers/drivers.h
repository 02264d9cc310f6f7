// The drivers: a file each, which ends with its operations. Who adds one names it here and in its
// row of telemetry/protocols/protocols.cpp, and gives it rows in drivers_test.cpp.
#pragma once

#include "telemetry/protocols/protocols.h"

extern const tlm_ops axis_ip_ops;
extern const tlm_ops bbv_ops;
extern const tlm_ops corbel_ops;
extern const tlm_ops ernitec_ops;
extern const tlm_ops jvc_ops;
extern const tlm_ops jvc_ip_ops;
extern const tlm_ops kalatel_ops;
extern const tlm_ops markmercer_ops;
extern const tlm_ops panasonic_ops;
extern const tlm_ops pelco_ops;
extern const tlm_ops philips_ops;
extern const tlm_ops psia_ip_ops;
extern const tlm_ops qv_ops;
extern const tlm_ops samsung_ops;
extern const tlm_ops sanyo_ops;
extern const tlm_ops sensormatic_ops;
extern const tlm_ops sony_ops;
extern const tlm_ops sony_ip_ops;
extern const tlm_ops tressa_ops;
extern const tlm_ops ultrak_ops;
extern const tlm_ops vantage_ops;
extern const tlm_ops vcl_matrix_ops;
extern const tlm_ops vicon_ops;
