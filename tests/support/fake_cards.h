#pragma once

#include "support/temporary_folder.h"

// While it lives, ALSA finds two sound cards in this process and no others: "hw:0" with lines,
// recording sources and a microphone boost, and "hw:1", a USB phone. A card keeps its values while
// anybody has it open. tests/support/card/card_plugin.cpp says what they have.
class FakeCards {
public:
    FakeCards();
    ~FakeCards();
    FakeCards(const FakeCards&) = delete;
    FakeCards& operator=(const FakeCards&) = delete;

private:
    const TemporaryFolder folder_;
};
