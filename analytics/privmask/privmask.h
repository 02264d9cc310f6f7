// Private areas of any shape: a bitmap for each of this unit's cameras tells what is black in its
// pictures from the moment they are grabbed, for recordings, viewers, monitors and detectors alike.
// The files lie in "bin" on the application drive; docs/formats/masks.md.
//
// For threads.
#pragma once

// Reads the masks and adds "priv_mask.cgi" and "bitmap.cgi". Before the first picture is grabbed,
// with the drives there.
void priv_mask_init();

// Another application drive is there, which gets the masks that it lacks.
void priv_mask_drive_arrived();
