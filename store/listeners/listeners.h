// Services that follow the text which is stored among the pictures: metadata and variables.
//
// For threads.
#pragma once

#include "pictures/buffqueue/buffqueue.h"

// A buffer queue of its own for the caller, who reads it: 0, or -1 when 21 services listen already.
int fs_text_listener_add(int *queue);
// 0, or -1 for a queue that isn't one of these. What is still queued is released.
int fs_text_listener_remove(int queue);

// The record task tells them each picture of text that it stores.
void fs_text_listeners_tell(const img_struct *img);
