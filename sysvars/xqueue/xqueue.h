// A ring of 32-bit words for records of any length, between an interrupt routine or a thread and a
// reader. Its lock is chosen at creation: interrupt masking, for interrupt routines, or a
// semaphore.
#pragma once

#include <cstddef>
#include <cstdint>

struct xqueue;

xqueue *xqueue_create(std::size_t words, bool interrupt_lock);
// 0, or -1 when the record doesn't fit; nothing is written then.
int xqueue_write(xqueue *queue, const void *data, std::size_t bytes);
// 0, or -1 when fewer words are queued than the record needs.
int xqueue_read(xqueue *queue, void *data, std::size_t bytes);
int xqueue_skip(xqueue *queue, std::size_t bytes);
int xqueue_peek(xqueue *queue, std::size_t offset, std::uint32_t **word);
std::size_t xqueue_count(xqueue *queue); // words
void xqueue_delete(xqueue *queue);
