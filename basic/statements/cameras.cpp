// Cameras: their titles and modes, pictures on demand, those that turn, and what is kept.
#include "basic/statements/statements.h"

#include "basic/devices/devices.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "basic/statements/pictures.h"
#include "cameras/camfail/camfail.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "store/protect/protect.h"
#include "store/record/record.h"

#include "store/writer/writer.h"
#include "telemetry/frontend/frontend.h"

#include <algorithm>

// Carries out the camera statements of BASIC and answers two functions about cameras and records.
// A statement reads its arguments from left to right, each moving the shared position on, and
// hands the values to the camera, telemetry or storage modules. Where a bas_pause is held, it
// begins only after the last argument was evaluated, so a refused argument raises its error before
// the pause and before anything is changed.
bas_flow bas_evaluates_one(bas_statement_run &run) {
    // The value is dropped, but evaluating it moves the position behind the argument, where the
    // rest of the line is looked for.
    static_cast<void>(bas_exp(run.text, run.position));
    return bas_flow::next;
}

// ---------------------------------------------------------------- those that turn

bas_flow bas_telmcmd(bas_statement_run &run) {
    const std::string keys =
        bas_text_argument(run, "in bas_tlm_cmd(): number where string was expected for command");
    const bas_pause pause;
    telem_local_chars_send(keys);
    return bas_flow::next;
}

bas_flow bas_telmspeed(bas_statement_run &run) {
    // Programs count speeds from 1 to 16, the module from 0 to 15. Values outside are pulled in
    // and not refused: 0 gives 0, and 20 gives 15.
    telem_speed_set(std::clamp(bas_integer_argument(run), 1, 16) - 1);
    return bas_flow::next;
}

bas_flow bas_telmfmt(bas_statement_run &run) {
    log_printf(LOG_DEBUG, "TELEM: this system does not support telemetry\n");
    // Steps over the whole list, at least one value, so that the line can go on behind it.
    do static_cast<void>(bas_exp(run.text, run.position));
    while (bas_comma(run));
    return bas_flow::next;
}

// ---------------------------------------------------------------- modes and titles

bas_flow bas_cammode(bas_statement_run &run) {
    constexpr int most = 16;
    const int mode = bas_integer_argument(run);
    bas_comma_or_fail(run);
    // One bit for each channel, channel 1 being the lowest: channels 1 and 3 give 1 + 4 = 5. A
    // channel named twice sets the same bit again. The mode is set once for all of them, and not
    // at all when one is refused.
    mask64 cameras = 0;
    do {
        // Catches a list without channels and a comma with nothing behind it.
        if (!bas_has_more(run)) bas_error(BAS_SYNTAX);
        const bas_value camera = bas_exp(run.text, run.position);
        if (camera.is_text()) bas_error("String where integer was expected for channel number");
        const int number = bas_integer(camera);
        if (number < 1 || number > most)
            bas_error("in bas_cammode(): Requested channel number is out if range.");
        cameras |= mask64{1} << (number - 1);
    } while (bas_comma(run));
    const bas_pause pause;
    vid_set_camera_mode(mode, cameras);
    return bas_flow::next;
}

bas_flow bas_ctitle(bas_statement_run &run) {
    const int camera = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const std::string title =
        bas_text_argument(run, "in bas_ctitle(): number where string was expected for cam_title");
    const bas_pause pause;
    // Camera 0 is accepted and changes nothing, though its title is still evaluated and must be
    // text.
    if (camera != 0) vid_set_camera_title(camera, title);
    return bas_flow::next;
}

// The text is passed on as it was written; a number is the only thing refused here.
bas_flow bas_recmode(bas_statement_run &run) {
    const std::string mode =
        bas_text_argument(run, "in bas_recmode(): number where string was expected for image type");
    const bas_pause pause;
    vid_set_record_mode(mode);
    return bas_flow::next;
}

bas_flow bas_vsize(bas_statement_run &run) {
    const int bytes = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const std::string kind =
        bas_text_argument(run, "in bas_vsize(): number where string was expected for image type");
    const bas_pause pause;
    // The program names the size first and the kind second, the module takes them the other way
    // round.
    vid_set_target_size(kind, bytes);
    return bas_flow::next;
}

// Rates belong to the record profiles on this unit.
bas_flow bas_vrate(bas_statement_run &run) {
    return bas_evaluates_one(run);
}

// ---------------------------------------------------------------- pictures

bas_flow bas_protect(bas_statement_run &run) {
    const int start = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const int length = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const int until = bas_integer_argument(run);
    // Negative starts become large unsigned ones, -1 for example 4294967295, so times past the
    // signed range can still be given.
    const auto from = static_cast<std::uint32_t>(start);
    const bas_pause pause;
    // The second value is an end, not a length: start 1000 and length 60 give 1000 to 1060. A
    // negative length counts as 0 and leaves both ends equal.
    fs_protect(from, from + static_cast<std::uint32_t>(std::max(length, 0)), until);
    return bas_flow::next;
}

bas_flow bas_alarmrec(bas_statement_run &run) {
    const int camera = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const std::string resolution =
        bas_text_argument(run, "in bas_alarmpic(): expected string for resolution");
    bas_comma_or_fail(run);
    const std::string title =
        bas_text_argument(run, "in bas_alarmpic(): expected string for alarm title");
    // All three values must be present, separated by commas; a missing comma is a syntax error
    // before anything is recorded.
    async_record(camera, resolution, title);
    return bas_flow::next;
}

// A picture as a file. The program goes on with its other processes while the camera is waited for.
bas_flow bas_alarmpic(bas_statement_run &run) {
    const int camera = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const std::string file =
        bas_text_argument(run, "in bas_alarmpic(): expected string for filename");
    bas_comma_or_fail(run);
    const std::string resolution =
        bas_text_argument(run, "in bas_alarmpic(): expected string for resolution");
    bas_comma_or_fail(run);
    const std::string title =
        bas_text_argument(run, "in bas_alarmpic(): expected string for alarm title");
    // Slashes are put right first, so that bas_path_from_folder gets the corrected name.
    picture_take({camera, bas_path_from_folder(path_fix_slashes(file)), resolution, title});
    return bas_flow::next;
}

// Without an argument it gives the mask itself, cut to 32 bits: cameras above 32 don't show in it,
// and camera 32 makes it negative. With a camera number it gives 1 or 0.
bas_value fnc_camfail(bas_arguments arguments) {
    fnc_check_count(arguments, 0, 1, "camfail");
    const mask64 failed = camfail_get_mask();
    if (arguments.empty()) return bas_value::of_integer(static_cast<std::int32_t>(failed));
    const int camera = bas_integer(arguments[0]);
    // The range is checked before the shift, which would be undefined for a negative count or one
    // of 64 and more. Numbers outside give 0, not an error. With mask 5, camera 3 gives (5 >> 2) &
    // 1 = 1.
    return bas_value::of_integer(camera >= 1 && camera <= 64 &&
                                 ((failed >> (camera - 1)) & 1) != 0);
}

// Never below 1, even when the index is empty, and any arguments are ignored.
bas_value fnc_recindex(bas_arguments) {
    return bas_value::of_integer(
        static_cast<std::int32_t>(std::max<std::uint32_t>(record_index_count(), 1)));
}
