#pragma once

#include <array>
#include <string>

#include "zelaudiolib.h"

// Puts addresses in the place of a transport's host names. Made before any lock is taken: a slow
// name server then holds up this export alone, and no other. The texts live here.
class tHostLookup {
public:
    explicit tHostLookup(tZelTransport& transport);
    bool AllKnown() const { return allKnown_; }

private:
    void Replace(const char*& host, std::string& text, bool ipv6);

    std::array<std::string, 2> texts_;
    bool allKnown_ = true;
};
