// What users set for the encoders.
#pragma once

void compress_register_settings();

// The coarsest MPEG-4 quantiser for pictures of that size.
int compress_coarsest_mp4(int resolution);
