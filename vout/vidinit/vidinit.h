// Video bring-up: starts the cameras, the framestores and the monitor in their order. Until
// somebody chooses what the monitor shows, it shows the first camera under the unit's network
// settings.
//
// "COLOURBARS" and "GREYSCALE" lay patterns over the picture, by which a monitor is adjusted.
#pragma once

// Once each; the second after the stored settings have been read.
void vidinit_attach();
void vidinit_start();
