// Inside web/https: the certificate that the unit makes for itself.
#pragma once

#include <string>

// Certificate and key as PEM text, for ten years and every name and address by which this unit can
// be reached now. Empty when it can't be made.
std::string make_certificate();
