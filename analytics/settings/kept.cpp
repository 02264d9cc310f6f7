// Settings of detectors that this unit doesn't have: of tampered cameras, flames, smoke and number
// plates. Pages and other units set them; they are kept and nothing goes by them.
#include "analytics/settings/internal.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <vector>

namespace {

constexpr int number = SV_UNSIGNED, numbers = SV_UNSIGNED | SV_INDEXED;
constexpr int signed_numbers = SV_SIGNED | SV_INDEXED;
// Added with | to the flags of settings that aren't to be stored, such as va_cal_cam_commit.
constexpr int passing = SV_NO_STORE;

// Settings that differ only in name and default. create() makes a variable of each name, with the
// flags, count, help and group of the family.
struct family {
    // Names are split at blanks, and adjoining literals are one string, so each piece but the last
    // has to end in a blank. Without the one after "bod_clrflt_mins=8" the next name would be
    // swallowed: the value is still read as 8, but bod_ccrflt_eq_thre would not exist.
    const char *names; // each with "=" and its default, where that isn't 0
    int flags;
    // Elements of each variable: 1 goes with `number`, more with `numbers` or `signed_numbers`,
    // which have SV_INDEXED.
    int count;
    const char *help;
    // Stands last so that a family can leave it out; those registered under SV_ANPR name it.
    int group = SV_ANALYTICS;
};

constexpr int cameras = analytics_cameras;
// One variable holds the zones of all cameras together, unlike the families in of_regions, where
// each camera has a variable of its own with an element for each region.
constexpr int zones = cameras * analytics_regions;

// Created once, under the bare names. A new setting joins a family only if flags, count, help and
// group all fit: bod_use_chroma and bod_edge_thre stand apart because one is unsigned and the
// other signed.
constexpr family families[] = {
    {"va_process_period va_alarm_timeout va_ext_subclass va_cam_monitor_flags va_event_overlay "
     "va_vsd_gen_overlay va_zrk_anpr_gen_overlay va_mm_bkg_sobel_thre va_appf_measure_thre "
     "va_appf_rect_min_size va_appf_blob_min_densi",
     numbers, cameras, "Of analytics, for each camera"},
    {"va_commissioning_mode", numbers | passing | SV_READ_ONLY, cameras,
     "Of analytics, for each camera"},
    {"va_cal_cam_commit", number | passing, 1, "Of analytics"},
    {"va_horiz_snap", number | SV_READ_ONLY, 1, "Of analytics"},
    {"chm_features_enable chm_report_htm", signed_numbers | passing, cameras,
     "Health of each camera"},
    {"chm_interval", signed_numbers, cameras, "Health of each camera"},

    {"bod_filter_operation bod_use_chroma bod_autoupdt_ref bod_binarise_thre=80 "
     "bod_clrflt_minh=40 bod_clrflt_maxh=110 bod_clrflt_minv=90 bod_clrflt_mins=8 "
     "bod_ccrflt_eq_thre=4",
     numbers, cameras, "Things left behind, for each camera"},
    {"bod_clear_stat_data bod_grab_ref", numbers | passing, cameras,
     "Things left behind, for each camera"},
    {"bod_abs_lcontrast_thre=15 bod_abs_llight_thre=20 bod_abs_hlight_thre=236 bod_edge_thre=9 "
     "bod_edge_cumu_ulim=1500 bod_st_pedge_thre=525 bod_lt_pedge_thre=1050 bod_lbp_a_thre=4 "
     "bod_lbp_diff_thre=9 bod_tl_pe_rf_perc=40 bod_tl_pe_tsz_perc=8 bod_tl_lbp_tsz_perc=18",
     signed_numbers, cameras, "Things left behind, for each camera"},

    {"ctd_features_enabled=127 ctd_abs_lcontrast_thre=15 ctd_rl_lcontrast_perc=40 "
     "ctd_rl_lsumedges_perc=50 ctd_rl_lm_sharpness_perc=60 ctd_abs_llight_thre=20 "
     "ctd_abs_hlight_thre=236 ctd_edge_thre=20 ctd_persis_edge_thre=48 ctd_edge_cumu_ulim=64 "
     "ctd_move_dtct_thre=40",
     signed_numbers, cameras, "Tampering with each camera"},
    {"ctd_clear_stat_data", signed_numbers | passing, cameras, "Tampering with each camera"},

    {"anpr_region anpr_countries_count anpr_pref_updates", number, 1, "Number plates", SV_ANPR},
    {"anpr_countries_list", numbers, 128, "Number plates", SV_ANPR},
    {"anpr_countries_in_region0 anpr_countries_in_region1 anpr_countries_in_region2 "
     "anpr_countries_in_region3 anpr_countries_in_region4 anpr_countries_in_region5 "
     "anpr_countries_in_region6",
     numbers | SV_READ_ONLY, 128, "Number plates", SV_ANPR},
    {"anpr_traffic_type anpr_detected_timeout anpr_max_plate_size anpr_min_plate_size "
     "anpr_pre_caching anpr_repeat_timeout",
     numbers, cameras, "Number plates, for each camera", SV_ANPR},

    {"vsd_param_set_size=2", number | SV_READ_ONLY, 1, "Flames and smoke"},
    {"vsd_operation_mode vsd_current_param_set vsd_24hr_set vsd_ext_ip vsd_ext_open_set "
     "vsd_ext_closed_set vsd_sched_set_1 vsd_sched_set_2 vsd_auto_daynight vsd_pp_enable_1 "
     "vsd_pp_enable_2",
     number, 1, "Flames and smoke"},
    {"vsd_sched_time_1 vsd_sched_time_2", numbers, 7, "Flames and smoke, for each day"},
    {"vsd_frame_rate=25", numbers, cameras, "Flames and smoke, for each camera"},
};

// Those below exist for each camera, with its number behind the name.
constexpr family of_regions[] = {
    {"va_min_object_w va_min_object_h va_max_object_w va_max_object_h va_min_object_anchor_x "
     "va_max_object_anchor_x va_object_size_option",
     numbers, analytics_regions, "Of the camera's regions"},
};
// The camera is in the name here, not in an index, so each variable is a single number:
// zrk_anpr_plate_width_03 belongs to camera 3.
constexpr family of_plates[] = {
    {"zrk_anpr_plate_width zrk_anpr_detectreg_tlx zrk_anpr_detectreg_tly zrk_anpr_detectreg_w "
     "zrk_anpr_detectreg_h zrk_anpr_edge_thre zrk_anpr_feature_thre zrk_anpr_minnum_lns "
     "zrk_anpr_maxnum_lns zrk_anpr_repeat_tout",
     number, 1, "Number plates", SV_ANPR},
    {"zrk_anpr_pref_update", number | passing, 1, "Number plates", SV_ANPR},
};

// And these twice, for two sets of settings.
constexpr family of_sets[] = {
    {"vsd_pp_log_contrast_mask vsd_cf_enabled_mask", number, 1, "Flames and smoke"},
    {"vsd_p_mode vsd_zone_vote vsd_zone_wait vsd_p0_trig vsd_p0_wait vsd_e0_vote vsd_e0_window "
     "vsd_e0_level vsd_e0_delay vsd_ad_notch_rate vsd_dnr_weight vsd_pp_contrast_thresh "
     "vsd_pp_contrast_acc_inc vsd_pp_contrast_acc_max vsd_pp_contrast_abs_thresh "
     "vsd_pp_nuisance_acc_inc vsd_pp_contrast_lpf_tc vsd_pp_contrast_hpf_tc "
     "vsd_pp_nuisance_thresh vsd_pp_nuisance_acc_max vsd_pp_contrast_slpf_pixels "
     "vsd_pp_contrast_gain vsd_pp_nuisance_change_pc",
     numbers, cameras, "Flames and smoke, for each camera"},
    {"vsd_p100 vsd_p6_hi vsd_p6_lo vsd_p3_hi vsd_p3_lo vsd_p5_hi vsd_p5_lo vsd_p1 vsd_p101 "
     "vsd_p4_hi vsd_p4_lo vsd_p2_hi vsd_p2_lo vsd_features_enabled vsd_movement_threshold "
     "vsd_awareness_threshold vsd_saturation_level vsd_saturation_threshold "
     "vsd_zero_cross_threshold vsd_min_active_area vsd_flame_saturation_level vsd_retain_bkg_rcm "
     "vsd_retain_bkg_corr vsd_bpf_lfcx10 vsd_bpf_hfcx10 vsd_awareness_ratio vsd_hue_reject_llim "
     "vsd_hue_reject_ulim vsd_sat_reject_llim vsd_sat_reject_ulim vsd_val_reject_llim "
     "vsd_val_reject_ulim vsd_hue_accept_llim vsd_hue_accept_ulim vsd_sat_accept_llim "
     "vsd_sat_accept_ulim vsd_val_accept_llim vsd_val_accept_ulim vsd_percent_active "
     "vsd_zone_weight vsd_p0 vsd_low_light_threshold vsd_high_light_threshold",
     signed_numbers, zones, "Flames and smoke, for each zone"},
};

// Registers a variable for each name of a family, with `behind` added to the name. From
// "vsd_frame_rate=25" and an empty `behind` comes vsd_frame_rate, with 25 for each camera.
void create(const family &own, const std::string &behind) {
    // Shared by all calls. The definitions get the address of the words in these vectors, so a
    // vector must not be resized or dropped once its variable is registered. Adding at the back of
    // a deque leaves the earlier ones in place.
    static std::deque<std::vector<sv_word>> storage; // as long as the program runs
    for (const std::string &each : str_split(own.names, ' ')) {
        const std::size_t equals = each.find('=');
        // Without "=" the position is npos and substr() takes the whole name. The ending goes
        // between name and default, so "a=5" with "_2" is a_2 with the value 5.
        const std::string name = each.substr(0, equals) + behind;
        // The test for npos has to come first, as there is no default to point at then. atoi()
        // stops at the first character that isn't a digit.
        const int value = equals == std::string::npos ? 0 : std::atoi(each.c_str() + equals + 1);
        storage.emplace_back(static_cast<std::size_t>(own.count));
        // All elements start with the same default; a family can't give one camera another value
        // than the next.
        for (sv_word &word : storage.back()) word = static_cast<std::uint32_t>(value);
        // SV_NOT_BUILT is added here for all families, so the tables needn't repeat it.
        const sv_definition row[] = {{name.c_str(), own.flags | SV_NOT_BUILT, storage.back().data(),
                                      4, own.count, nullptr, own.help}};
        sv_register(own.group, row);
    }
}

} // namespace

// Meant to run once: a second call would make new storage and register the same names again.
void analytics::create_kept_settings() {
    for (const family &each : families) create(each, "");
    // Both sets get the same defaults. The first has the bare name and the second an ending, as in
    // vsd_p0 and vsd_p0_2.
    for (const family &each : of_sets)
        for (const char *behind : {"", "_2"}) create(each, behind);
    // Goes by analytics_cameras, not by the cameras that the unit has, so the names are the same
    // on all units built with that number. Each camera adds 18 variables, 7 for regions and 11 for
    // plates.
    for (int camera = 1; camera <= cameras; ++camera) {
        // Two digits with a leading zero, counted from 1: the first camera is "_01", not "_1" or
        // "_00". Pages and other units have to use exactly this form.
        const std::string behind = str_printf("_%02d", camera);
        for (const family &each : of_regions) create(each, behind);
        for (const family &each : of_plates) create(each, behind);
    }
}
