#include "vcodec/filter/post_filter_chain.h"
void tPostFilterChain::Set(const tVcPostfilterSettings& settings) {
    settings_ = settings;
}
bool tPostFilterChain::IsOn() const {
    return false;
}
bool tPostFilterChain::NeedsQuantisers() const {
    return false;
}
tVcPicture tPostFilterChain::Run(const tVcPicture& picture, int, int, std::span<const uint8_t>,
                                 int) {
    return picture;
}
