/*
 * Checks the sink that hands pictures to a client's callback. A test opens it on a TestFrameSource
 * and shows pictures there; the callback leads to Take, which notes what came and sets taken_, and
 * the test waits for that before it looks. The notice of closing takes another way: it is owed to
 * events_ and reaches closed_ only when the test calls Finish.
 */
#include "video/render/render_sink.h"

#include <gtest/gtest.h>

#include "base/owed_calls.h"
#include "support/test_frame_source.h"

namespace {

class RenderSink : public testing::Test {
protected:
    RenderSink() {
        params_.render.type = RENDER_TYPE_CALLBACK;
        params_.render.target.context = this;
        params_.render.frame = [](void* self, const tZelPicture* picture, uint32_t, uint32_t) {
            static_cast<RenderSink*>(self)->Take(*picture);
        };
        params_.render.close = [](void* self, uint32_t channel, uint32_t participant) {
            static_cast<RenderSink*>(self)->closed_.emplace_back(channel, participant);
        };
        params_.source = source_;
        params_.channel = params_.events = 7;
        params_.participant = 3;
    }

    // Everything is noted before taken_ is set, since the test reads it right after its wait. The
    // first byte is read here because last_ copies only the pointers, and the samples may not
    // outlive the call.
    void Take(const tZelPicture& picture) {
        last_ = picture;
        firstByte_ = picture.planes[0][0];
        ++count_;
        taken_.Set();
        if (holdUp_) release_.Wait();
    }

    const std::shared_ptr<TestFrameSource> source_ = std::make_shared<TestFrameSource>();
    tRenderSinkParams params_;
    tVideoFramePool pool_;
    tOwedCalls events_{LockRank::Events, "events"};
    std::vector<std::pair<uint32_t, uint32_t>> closed_;

    tZelPicture last_{};
    uint8_t firstByte_ = 0;
    int count_ = 0;
    Event taken_{Event::Reset::Automatic}, release_{Event::Reset::Automatic};
    std::atomic<bool> holdUp_{false};

    // Declared last and so destroyed first, while the pool, the events and what the callbacks
    // write to still exist.
    const std::unique_ptr<tRenderSink> sink_ =
        CreateRenderSink(RENDER_TYPE_CALLBACK, pool_, events_);
};

TEST_F(RenderSink, GivesEachPictureInRgb) {
    ASSERT_EQ(sink_->Open(params_), ZEL_OK);
    // The odd width shows the padding of rows to 4 bytes: 177 times 3 is 531 and becomes 532,
    // while 177 times 4 is 708 and needs none.
    const struct {
        uint32_t format, pixels, stride;
        uint8_t in, out;
    } cases[] = {
        {kI420, ZEL_PIXELS_RGB24, 532, 235, 254},
        {kRgb24, ZEL_PIXELS_RGB24, 532, 9, 9},
        {kRgb32, ZEL_PIXELS_RGB32, 708, 8, 8},
    };
    for (const auto& c : cases) {
        source_->Show(c.format, 177, 144, c.in, 1234);
        ASSERT_TRUE(taken_.Wait(5000));
        EXPECT_EQ(last_.pixels, c.pixels);
        EXPECT_EQ(last_.width, 177u);
        EXPECT_EQ(last_.height, 144u);
        EXPECT_EQ(last_.strides[0], c.stride);
        EXPECT_EQ(last_.time, 1234u);
        EXPECT_NEAR(firstByte_, c.out, 1);
    }
    EXPECT_EQ(sink_->GetParams().width, 177u);
    // A YUY2 picture doesn't reach the client. The count is read after Close, when a late call
    // would have been seen.
    source_->Show(kYuy2, 176, 144, 0);
    sink_->Close();
    EXPECT_EQ(count_, 3);
    EXPECT_EQ(sink_->GetParams().width, 0u);
}

TEST_F(RenderSink, ScalesToTheSizeAskedFor) {
    params_.render.width = 176;
    ASSERT_EQ(sink_->Open(params_), ZEL_OK);
    source_->Show(kI420, 352, 288, 16);
    ASSERT_TRUE(taken_.Wait(5000));
    EXPECT_EQ(last_.width, 352u);  // half a size is none

    // Opened again without a Close between. Now both sides are given, so the picture is scaled.
    params_.render.height = 144;
    ASSERT_EQ(sink_->Open(params_), ZEL_OK);
    source_->Show(kI420, 352, 288, 16, 55);
    ASSERT_TRUE(taken_.Wait(5000));
    EXPECT_EQ(last_.width, 176u);
    EXPECT_EQ(last_.height, 144u);
    EXPECT_EQ(last_.time, 55u);
    sink_->Close();
}

TEST_F(RenderSink, DropsOldPicturesForASlowClient) {
    ASSERT_EQ(sink_->Open(params_), ZEL_OK);
    holdUp_ = true;
    source_->Show(kRgb24, 64, 64, 1);
    ASSERT_TRUE(taken_.Wait(5000));
    // The callback still holds picture 1, so these three pile up, and only the newest is
    // delivered.
    for (const uint8_t value : {2, 3, 4}) source_->Show(kRgb24, 64, 64, value);
    // Cleared before the release, or the callback for picture 4 would wait as well, with nobody
    // left to release it.
    holdUp_ = false;
    release_.Set();
    ASSERT_TRUE(taken_.Wait(5000));
    EXPECT_EQ(firstByte_, 4);
    sink_->Close();
    EXPECT_EQ(count_, 2);
}

TEST_F(RenderSink, ClosesWithItsSourceOrItsOwnerOnce) {
    tRenderSinkParams bad = params_;
    bad.source = nullptr;
    EXPECT_EQ(sink_->Open(bad), ZEL_INVALID);
    bad = params_;
    bad.render.type = RENDER_TYPE_WINDOW;
    EXPECT_EQ(sink_->Open(bad), ZEL_FAILED);
    EXPECT_EQ(source_->GetListenerCount(), 0u);

    ASSERT_EQ(sink_->Open(params_), ZEL_OK);
    source_->RemoveAllListeners();
    EXPECT_TRUE(closed_.empty());  // owed: the source may end under locks
    events_.Finish(7);
    // The source has already ended this one, so Close must not owe a second notice.
    sink_->Close();
    events_.Finish(7);
    EXPECT_EQ(closed_, (std::vector<std::pair<uint32_t, uint32_t>>{{7, 3}}));

    ASSERT_EQ(sink_->Open(params_), ZEL_OK);
    source_->Show(kRgb24, 64, 64, 1);
    EXPECT_TRUE(taken_.Wait(5000));
    EXPECT_EQ(source_->GetListenerCount(), 1u);
    sink_->Close();
    EXPECT_EQ(source_->GetListenerCount(), 0u);
    // Here the owner closes while the source lives on. That is owed too, and makes the second
    // entry.
    events_.Finish(7);
    EXPECT_EQ(closed_.size(), 2u);
}

}  // namespace
