// The devices "/tool/aud/in0" and "/tool/aud/out0", this unit's own inputs and outputs, and
// "/tool/rem_aud/in0", what came over the network: 16-bit samples of one channel. Their requests
// are those of streams/audio.
//
// No call waits. A read gives the samples that there are, and 0 when there are none yet; a write
// takes those that have room.
#pragma once

#include "board/tooldev/tooldev.h"

int aud_open(const char *path, int flags);
int aud_close(int handle);
int aud_read(int handle, void *buffer, std::size_t length);
int aud_write(int handle, const void *buffer, std::size_t length);
int aud_ioctl(int handle, std::uint32_t request, void *argument);

// Each of the ten channels has one writer, who opens it with any flags but posix::RDONLY, and up to
// sixteen readers. A reader that falls four seconds behind or more loses samples.
//
// Once; the number of channels, 0 for a unit without sound.
int rem_audio_init();
int rem_audio_open(const char *path, int flags);
int rem_audio_close(int handle);
int rem_audio_read(int handle, void *buffer, std::size_t length);
int rem_audio_write(int handle, const void *buffer, std::size_t length);
// AUDIO_COUNT returns the samples instead of storing them.
int rem_audio_ioctl(int handle, std::uint32_t request, void *argument);
