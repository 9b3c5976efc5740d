/*
 * Checks what a frame source tells its listeners and in which order, from joining to the end of
 * the source. Both listeners write into one string, so the order between them shows too.
 */
#include "video/frame_source.h"

#include <gtest/gtest.h>

#include <string>

namespace {

class Camera : public tFrameSourceImpl {
public:
    using tFrameSourceImpl::NotifyFrameReady;
    using tFrameSourceImpl::SetFrameRate;
    using tFrameSourceImpl::SetImageFormat;
};

// Writes down what it hears; leaves the source when that closes.
struct Listener : tiFrameListener {
    Listener(std::string& heardBy, char mark, Camera& from)
        : heard(heardBy), name(mark), source(from) {}

    void OnFrameSourceParamsChanged(uint32_t changed, const tFrameSourceParams&) override {
        heard += name + std::to_string(changed);
    }
    void OnFrameReady(const tSourceFrame&) override { heard += name + std::string("p"); }
    void OnFrameSourceClosed() override {
        heard += name + std::string("c");
        // Leaves from inside the callback, so the source must bear losing listeners while it tells
        // them.
        source.RemoveListener(this);
    }

    std::string& heard;
    char name;
    Camera& source;
};

}  // namespace

TEST(FrameSource, TellsListenersInOrderFromFormatToEnd) {
    std::string heard;
    // On the heap, so that it can end while both listeners still exist.
    auto camera = std::make_unique<Camera>();
    Listener a{heard, 'a', *camera}, b{heard, 'b', *camera};
    EXPECT_FALSE(camera->AddListener(nullptr));
    EXPECT_TRUE(camera->AddListener(&a));
    EXPECT_TRUE(camera->AddListener(&a));
    camera->AddListener(&b);
    camera->SetImageFormat({352, 288, kI420, {352, 176, 176}});
    camera->SetFrameRate(15, 0);
    EXPECT_FLOAT_EQ(camera->GetFrameRate(), 15);
    camera->NotifyFrameReady({});
    camera.reset();
    // Each hears 3 on joining, a just once though added twice; then 1 for the format, 2 for the
    // rate, the picture and the end.
    EXPECT_EQ(heard, "a3b3a1b1a2b2apbpacbc");
}
