// What READ and INPUT have in common.
#pragma once

#include "basic/values/values.h"

// The item as the variable's type reads it.
void assign_item(const bas_element &to, std::string_view item);
