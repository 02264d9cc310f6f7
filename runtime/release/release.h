// Owners of what C functions give out: std::unique_ptr<BIO, released_by<BIO_free>>.
#pragma once

template <auto release> struct released_by {
    template <typename Object> void operator()(Object *object) const { release(object); }
};
