// Inside web/https: the certificate that the unit makes for itself.
#pragma once

#include <cstdint>
#include <string>

// Certificate and key as PEM text, for ten years and every name and address by which this unit can
// be reached now. With the key of `before`, if that holds one. Empty when it can't be made.
std::string make_certificate(const std::string &before);

// Whether `text` is a certificate that the unit made, and either ends within a year or begins later
// than now, since the clock was wrong then. One that a person put there is his to replace.
bool certificate_is_due(const std::string &text, std::int64_t now);
