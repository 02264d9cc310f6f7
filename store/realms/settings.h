// Inside the store: its system variables.
#pragma once

#include "sysvars/registry/sysvars.h"

#include <array>

// The single instance, store_set, is bound to system variables in store_vars_create, which takes
// the addresses of its fields. Those in the upper group can be set from outside. The lower group
// is registered read-only and written by the store itself, partly in store_publish_figures.
struct store_settings {
    // What users set.
    sv_word max_prot_part_percent{25};
    sv_word write_ahead{3};
    sv_word read_ahead{5};
    sv_word auto_rebuild_video{0};
    sv_word auto_disable_video{0};
    std::array<sv_word, 2> cam_mask{0xFFFFFFFF, 0xFFFFFFFF};
    std::array<sv_word, 2> aud_mask{0xFFFFFFFF, 0xFFFFFFFF};
    sv_word disable_data_drive{0};
    sv_word max_video_age{0};         // days
    sv_word unprotected_video_age{0}; // seconds

    // What the store tells.
    sv_word max_protected{0};
    sv_word protected_now{0};
    sv_word reserved{0};
    sv_word configured_realms{0};
    sv_word realms{0};
    sv_word partitions{0};
    std::array<sv_word, 2> domain_partitions{};
    // The sum comes first, so a domain's figure stands at its number plus 1.
    std::array<sv_word, 3> storage{}; // MB: all, primary, secondary
    sv_word partition_size{0};
    sv_word partition_size_mb{0};
    sv_word build_files{0};
    sv_word build_done{0};
    sv_word build_active{0};
    char build_path[64] = {};
};
extern store_settings store_set;
