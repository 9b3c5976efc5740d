/*
 * Measures pictures from end to end. The camera side paints a picture's index on it and notes the
 * time, the codec cuts pixels into payloads and joins them again, and the screen reads the index
 * back and asks the camera when that picture was taken. The difference of the two clock readings
 * is the delay. Callbacks are static functions whose context is the object itself, so an object
 * must stay in place while the engine can still call it, and a camera must outlive the screens
 * that refer to it.
 */
#pragma once

// What tests need to act as a client with pictures: a camera of its own whose pictures carry their
// number, a place where they are shown, and a codec.

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <mutex>
#include <vector>

#include "platform/clock.h"
#include "zelaudiolib.h"

// The client's pictures in place of a camera: something moves, and eight blocks on top tell the
// number of the picture in black and white.
class NumberedPictures {
public:
    // Only the lowest eight bits of a number are painted, so what is read back repeats after 256
    // pictures.
    static constexpr uint32_t kBits = 8;

    // Opens itself as the engine's camera.
    NumberedPictures() {
        // The callback is registered under its name first, so that the name exists when the next
        // call chooses it.
        ZelVideoSetCaptureInputCallback("numbers", &NumberedPictures::OnPicture, this);
        opened = ZelVideoSetCaptureDevice("numbers");
    }
    // The engine holds a pointer to this object, so the callback is withdrawn before the members
    // go.
    ~NumberedPictures() { ZelVideoSetCaptureInputCallback(nullptr, nullptr, nullptr); }
    NumberedPictures(const NumberedPictures&) = delete;
    NumberedPictures& operator=(const NumberedPictures&) = delete;

    // Also the number of the next picture, because numbers start at 0 and a time is added for each
    // picture.
    uint32_t Count() const {
        const std::lock_guard guard(mutex_);
        return static_cast<uint32_t>(times_.size());
    }
    // When the last picture with these lowest bits was taken.
    uint32_t TimeOf(uint32_t bits) const {
        const std::lock_guard guard(mutex_);
        if (times_.empty()) return 0;
        const size_t last = times_.size() - 1;
        // Steps back from the newest index to the nearest one with these low bits. With last = 300
        // and bits = 40, 260 % 256 = 4 gives index 296, whose low byte is 40. If bits is above
        // last, the subtraction wraps, which does no harm because 256 divides the range of size_t.
        const size_t back = (last - bits) % (1 << kBits);
        // Bits that no picture has had yet would lead before the start, so they end at the first
        // picture.
        return times_[last - std::min(back, last)];
    }

    // The constructor replaces this with the result of ZelVideoSetCaptureDevice.
    uint32_t opened = 1;

private:
    static void OnPicture(void* context, tZelPicture* picture) {
        auto& self = *static_cast<NumberedPictures*>(context);
        // Count() takes the mutex itself, and std::mutex can't be locked twice by one thread, so
        // the guard below comes later.
        const uint32_t number = self.Count();
        self.Draw(number, *picture);
        const std::lock_guard guard(self.mutex_);
        // Noted after drawing, so drawing isn't part of the delay, but before the engine gets the
        // picture back, so a screen that shows it finds its time.
        self.times_.push_back(Clock::System().TickMs());
    }

    void Draw(uint32_t number, tZelPicture& picture) {
        const uint32_t width = picture.width, height = picture.height;
        const uint32_t half = (width + 1) / 2, halfRows = (height + 1) / 2;
        // One block of memory holds Y, U and V without gaps. Odd sizes round the chroma up: 5x5
        // takes 25 + 3 * 3 * 2 = 43 bytes.
        pixels_.resize(size_t{width} * height + size_t{half} * halfRows * 2);
        const uint32_t block = width / kBits;
        for (uint32_t y = 0; y < height; ++y) {
            uint8_t* const row = pixels_.data() + size_t{y} * width;
            for (uint32_t x = 0; x < width; ++x) {
                // The last block also takes the pixels left over by the division. At width 100 a
                // block is 12 wide, and x = 99 would give bit 8 without the limit.
                const uint32_t bit = std::min(x / block, kBits - 1);
                // The blocks are as high as they are wide. Below them the values stay between 60
                // and 186, and the pattern moves two pixels to the left with each picture.
                row[x] = y < block ? (number >> bit & 1 ? 230 : 20)
                                   : uint8_t(60 + (x + number * 2) % 120 + y % 8);
            }
        }
        uint8_t* const chroma = pixels_.data() + size_t{width} * height;
        // Chroma of 128 is neutral, so the picture is grey and the blocks are plain black and
        // white.
        std::fill(chroma, pixels_.data() + pixels_.size(), 128);
        picture.pixels = ZEL_PIXELS_I420;
        // The engine gets pointers into pixels_, whose contents last until the next picture is
        // drawn.
        picture.planes[0] = pixels_.data();
        picture.planes[1] = chroma;
        picture.planes[2] = chroma + size_t{half} * halfRows;
        picture.strides[0] = width;
        picture.strides[1] = picture.strides[2] = half;
    }

    // Guards times_. pixels_ is used in the picture callback alone and goes without it.
    mutable std::mutex mutex_;
    std::vector<uint32_t> times_;
    std::vector<uint8_t> pixels_;
};

// Where the pictures of one participant are shown. It notes which ones came, and how late.
class Screen {
public:
    explicit Screen(const NumberedPictures& camera) : camera_(camera) {}

    // The engine keeps a bare pointer to this screen as the context of both callbacks.
    tVideoRenderParams Target() {
        tVideoRenderParams params{};
        params.type = RENDER_TYPE_CALLBACK;
        params.target.context = this;
        params.frame = &Screen::OnFrame;
        params.close = &Screen::OnClose;
        return params;
    }

    struct Seen {
        uint32_t pictures = 0;
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t participant = 0;
        // The median, so a few late pictures don't move it. It stays 0 while no picture has come.
        uint32_t middleDelay = 0;    // ms from the camera
        // The longest time between two pictures that followed each other.
        uint32_t longestFreeze = 0;  // ms
        uint32_t closed = 0;
    };
    Seen Get() const {
        const std::lock_guard guard(mutex_);
        Seen seen = seen_;
        // nth_element reorders what it works on, so it gets a copy and delays_ keeps the order of
        // arrival.
        std::vector<uint32_t> delays = delays_;
        if (!delays.empty()) {
            // With an even count this is the upper of the two middle values: index 2 of 4.
            const auto middle = delays.begin() + ptrdiff_t(delays.size() / 2);
            std::ranges::nth_element(delays, middle);
            seen.middleDelay = *middle;
        }
        return seen;
    }
    void Forget() {
        const std::lock_guard guard(mutex_);
        seen_ = {};
        delays_.clear();
        // Zero stands for no picture yet, so the pause around Forget() doesn't count as a freeze.
        lastAt_ = 0;
    }

private:
    static void OnFrame(void* context, const tZelPicture* picture, uint32_t, uint32_t participant) {
        auto& self = *static_cast<Screen*>(context);
        // Read before the picture is examined, so that this work isn't added to the delay.
        const uint32_t now = Clock::System().TickMs();
        // Taken from the width that arrived, so the blocks are still found when the picture was
        // scaled.
        const uint32_t block = picture->width / NumberedPictures::kBits;
        uint32_t number = 0;
        for (uint32_t bit = 0; bit < NumberedPictures::kBits; ++bit) {
            // The middle of a block, farthest from its blurred edges, at three bytes a pixel. At
            // width 320 a block is 40 wide, so bit 2 is read in row 20 at pixel 100, byte 300.
            const size_t at =
                size_t{block / 2} * picture->strides[0] + (size_t{bit} * block + block / 2) * 3;
            // The threshold lies about halfway between the painted 20 and 230, which leaves room
            // for changes on the way.
            number |= uint32_t{picture->planes[0][at] > 128} << bit;
        }
        // Asked before the own mutex is taken, so the camera's lock and this one are never held
        // together.
        const uint32_t taken = self.camera_.TimeOf(number);
        const std::lock_guard guard(self.mutex_);
        self.delays_.push_back(now - taken);
        Seen& seen = self.seen_;
        if (self.lastAt_ != 0)
            seen.longestFreeze = std::max(seen.longestFreeze, now - self.lastAt_);
        self.lastAt_ = now;
        ++seen.pictures;
        seen.width = picture->width;
        seen.height = picture->height;
        seen.participant = participant;
    }
    static void OnClose(void* context, uint32_t, uint32_t) {
        auto& self = *static_cast<Screen*>(context);
        const std::lock_guard guard(self.mutex_);
        ++self.seen_.closed;
    }

    const NumberedPictures& camera_;
    mutable std::mutex mutex_;
    Seen seen_;
    std::vector<uint32_t> delays_;
    uint32_t lastAt_ = 0;
};

// A client's video codec in its simplest form: the pixels as they are, cut into payloads that begin
// with the picture's size and their place in it.
class PlainVideoCodec {
public:
    // The codec itself is the context, so it has to live as long as the engine may use this
    // record.
    tZelVideoCodec Record() {
        tZelVideoCodec codec{};
        codec.name = "plain";
        codec.payload_type = 100;
        codec.encode = &PlainVideoCodec::Encode;
        codec.decode = &PlainVideoCodec::Decode;
        codec.release = &PlainVideoCodec::Release;
        codec.context = this;
        return codec;
    }

private:
    // Stands at the start of each payload in the machine's own byte order, 12 bytes in all. offset
    // counts from the start of the whole picture, across its planes.
    struct Head {
        uint32_t width, height, offset;
    };
    static size_t SizeOf(uint32_t width, uint32_t height) {
        return size_t{width} * height + size_t{(width + 1) / 2} * ((height + 1) / 2) * 2;
    }

    static uint32_t Encode(void* context, uint32_t instance, tZelVideoEncodeRequest* request) {
        if (!request) return 0;
        auto& self = *static_cast<PlainVideoCodec*>(context);
        const std::lock_guard guard(self.mutex_);
        // An image in the request renews the size kept for this instance; without one the kept
        // size holds. If there was none so far, the size is 0x0 and nothing is sent.
        if (request->image)
            self.sent_[instance] = {request->image->width, request->image->height, 0};
        Head head = self.sent_[instance];
        const size_t all = SizeOf(head.width, head.height);
        std::array<uint8_t, 1400> payload;
        // Leaves 1388 bytes for pixels at most, so 320x240 with its 115200 bytes becomes 83
        // payloads, the last with 1384. maximum_size must be larger than the head.
        const size_t room = std::min<size_t>(payload.size(), request->maximum_size) - sizeof head;
        for (size_t at = 0; at < all; at += room) {
            const size_t size = std::min(room, all - at);
            head.offset = static_cast<uint32_t>(at);
            std::memcpy(payload.data(), &head, sizeof head);
            std::memcpy(payload.data() + sizeof head, request->picture + at, size);
            // Called with mutex_ held, so it must not lead back into this codec on the same
            // thread. The last argument is true for the payload that ends the picture.
            request->packet(request->cookie, payload.data(), uint32_t(size + sizeof head),
                            at + size == all);
        }
        return 0;
    }

    static uint32_t Decode(void* context, uint32_t instance, tZelVideoDecodeRequest* request) {
        Head head;
        if (!request || request->size < sizeof head) return 0;
        auto& self = *static_cast<PlainVideoCodec*>(context);
        const std::lock_guard guard(self.mutex_);
        std::memcpy(&head, request->payload, sizeof head);
        constexpr uint32_t kLargest = 4096;  // what comes may be another codec's, or a stranger's
        // Checked before the resize below, so a wrong head can't ask for more than 4096 * 4096 * 3
        // / 2 bytes.
        if (head.width > kLargest || head.height > kLargest) return 0;
        std::vector<uint8_t>& picture = self.received_[instance];
        // While the size stays the same the old bytes remain, so a lost piece shows the previous
        // picture in its place.
        picture.resize(SizeOf(head.width, head.height));
        const size_t size = request->size - sizeof head;
        if (head.offset + size > picture.size()) return 0;
        std::memcpy(picture.data() + head.offset, request->payload + sizeof head, size);
        // The piece that reaches the end completes the picture, whether or not the others came.
        // Until then request->picture stays untouched.
        if (head.offset + size < picture.size()) return 0;
        request->picture.width = head.width;
        request->picture.height = head.height;
        request->picture.pixels = ZEL_PIXELS_I420;
        request->picture.strides[0] = head.width;
        request->picture.strides[1] = request->picture.strides[2] = (head.width + 1) / 2;
        // The pixels still belong to received_, and a later Decode or Release for this instance
        // changes or frees them.
        request->picture.planes[0] = picture.data();
        return 0;
    }

    static uint32_t Release(void* context, uint32_t instance, uint32_t which) {
        auto& self = *static_cast<PlainVideoCodec*>(context);
        const std::lock_guard guard(self.mutex_);
        // Both maps are keyed by instance alone, so which decides whether a sender's size or a
        // receiver's picture goes.
        which == 0 ? self.sent_.erase(instance) : self.received_.erase(instance);
        return 0;
    }

    std::mutex mutex_;
    std::map<uint32_t, Head> sent_;
    std::map<uint32_t, std::vector<uint8_t>> received_;
};
