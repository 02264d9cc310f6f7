// Inside the data capture: packets of binary fields. A field's type is written as for printf, "%d",
// "%hd" or "%s", and its second character chooses.
#pragma once

#include "cmd/daemons/daemons.h"

#include <span>
#include <string>
#include <string_view>

// The leading fields that lie within a packet of this size.
std::size_t fields_within(std::span<const daemon_field> fields, std::size_t packet_size);

// Every number's bytes the other way round; from then on all of them are big-endian.
void reverse_numbers(std::string &packet, std::span<const daemon_field> fields);

// One line: 17,-3,"GATE 4"
std::string fields_as_text(std::string_view packet, std::span<const daemon_field> fields);
