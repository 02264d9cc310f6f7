// Text that travels with the pictures of a camera: the last lines of its till, and documents that
// others want shown with it.
//
// Channels and cameras count from 0 here, as in the messages of their pipes. Any thread; whoever
// builds a picture's text never waits.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The settings, before the stored ones are read.
void feeders_vars_create();
// Reads "/tool/pipe/text", "/tool/pipe/presentation" and a pipe for each camera.
void feeders_start();

// Adds to the channel's text. What doesn't end a line is continued by the next call. False for a
// channel that there isn't.
bool stream_addtext_add(int channel, std::string_view text);
// The channel's lines, at the end of `text`; with `hint` behind a line that tells which of them are
// new since the last call that asked for it: true when there are any.
bool stream_addtext_get(int channel, std::string &text, bool hint);

// A document for the camera's pictures: `<item doc_id="x" duration="10">...`. One with the same id
// takes the place of the one before; one without a duration goes with one picture.
void stream_presentation_add(int camera, std::string_view document);
void stream_presentation_get(int camera, std::string &text);
