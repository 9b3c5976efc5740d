/*
 * Draws several participants into one window of the client. Each shown participant has a surface
 * that collects its newest picture; the window's timer reads the signals set by those surfaces and
 * by RequestRelayout, brings the list in line with the channel and asks for a paint when something
 * changed. A paint copies what it needs into tiles_ and entries_ under lock_, then draws and calls
 * the client with paintLock_ alone. Where both locks are needed, paintLock_ is taken first.
 */
#include "video/render/video_render.h"

#include <algorithm>
#include <utility>

#include "base/owed_calls.h"
#include "platform/thread.h"
#include "video/render/canvas_image.h"
#include "video/render/grid_layout.h"

namespace {

constexpr uint32_t kWithCamera = 0x8000;
constexpr float kSlowest = 5, kFastest = 50;  // paints per second
constexpr uint32_t kPlainPeriodMs = 50;

// Who asks for plain drawing by its name wants to spare the processor.
uint32_t FindTimerPeriod(const tVideoRenderCreateParams& params) {
    // Written so that zero, negative and NaN rates all end at kSlowest. A rate of 0 gives 200 ms,
    // 30 gives 33 ms, and 100 is cut to 50 and gives 20 ms; plain drawing raises the last two to
    // 50 ms.
    const float rate =
        params.frame_rate > kSlowest ? std::min(params.frame_rate, kFastest) : kSlowest;
    const auto period = static_cast<uint32_t>(1000 / rate);
    return params.type == RENDER_TYPE_GDI ? std::max(period, kPlainPeriodMs) : period;
}

// A rate of 0.5 gives 2000 ms. The lower bound keeps a very high rate from becoming 0, which means
// never; the upper one keeps a tiny rate within what the cast can hold.
uint32_t FindIdlePeriod(float rate) {
    constexpr float kLongest = 1u << 30;
    return rate > 0 ? static_cast<uint32_t>(std::clamp(1000 / rate, 1.0f, kLongest)) : 0;
}

bool IsSame(const tVideoRenderEntry& entry, uint32_t channel, uint32_t participant) {
    return entry.channel == channel && entry.participant == participant;
}

tVideoRenderRect GetPlace(const tVideoRenderEntry& entry) {
    return {entry.left, entry.top, entry.right, entry.bottom};
}

void SetPlace(tVideoRenderEntry& entry, const tVideoRenderRect& place) {
    entry.left = place.left;
    entry.top = place.top;
    entry.right = place.right;
    entry.bottom = place.bottom;
}

// Clients have red in the lowest byte.
uint32_t ToCanvasColour(uint32_t colour) {
    // Swaps the lowest and the third byte: 0x112233 becomes 0x332211. The top byte is dropped.
    return (colour & 0xFF) << 16 | (colour & 0xFF00) | (colour >> 16 & 0xFF);
}

}  // namespace

// One paint as the client's callbacks see it.
struct tVideoRender::tPainting {
    tVideoRenderTiming timing;
    tVideoRenderRect window;
    tVideoRenderSurface surface;

    // Set while a paint calls the client. Being per thread, it lets a callback find its own
    // canvas, and no other thread can see it.
    static thread_local const tPainting* current;
};

thread_local const tVideoRender::tPainting* tVideoRender::tPainting::current = nullptr;

tVideoRender::tVideoRender(tiRenderSources& sources, tVideoFramePool& pool,
                           std::unique_ptr<tWindowSurface> window,
                           std::unique_ptr<tiTilePainter> painter, bool byGraphics,
                           const Clock& clock)
    : sources_(sources),
      pool_(pool),
      window_(std::move(window)),
      painter_(std::move(painter)),
      byGraphics_(byGraphics),
      clock_(clock) {}

tWindowSurface::Result tVideoRender::Open(const tVideoRenderCreateParams& params) {
    static constexpr uint8_t kBlack[16 * 16 * 3] = {};
    // Before Attach, as are the two periods below, because the window's thread may paint and run
    // the timer as soon as it is attached. The stride of 48 is 16 pixels of 3 bytes.
    SetBackground({16, 16, 48, kBlack});
    noFrameMs_ = params.no_frame_timeout;
    idleMs_ = FindIdlePeriod(params.idle_rate);
    // Set even if Attach then fails, so that Close still detaches.
    open_ = true;
    return window_->Attach(params.window, *this, FindTimerPeriod(params));
}

void tVideoRender::Close() {
    // The exchange lets one caller through; the destructor's call after an explicit Close does
    // nothing.
    if (!open_.exchange(false)) return;
    // Without lock_, because a paint or timer call that is still running needs it to finish.
    window_->Detach();
    const tLockGuard guard(lock_);
    // Destroys the surfaces, which stop listening to their sources.
    shown_.clear();
}

tVideoRenderCallbacks tVideoRender::GetCallbacks() const {
    const tLockGuard guard(paintLock_);
    return callbacks_;
}

void tVideoRender::SetCallbacks(const tVideoRenderCallbacks& callbacks) {
    // OnPaint holds this lock through all its client calls, so getting it means that the old
    // callbacks have returned.
    const tLockGuard guard(paintLock_);
    callbacks_ = callbacks;
    window_->Invalidate();  // the first paint may have come before them
}

bool tVideoRender::SetBackground(const tVideoRenderBackground& background) {
    tPictureView picture;
    picture.format = kRgb24;
    picture.width = background.width;
    picture.height = background.height;
    picture.stride[0] = background.stride;
    picture.plane[0] = background.pixels;
    // The client's numbers are checked before its pixels are read. The copy is made before lock_
    // is taken, and the client's memory isn't needed after the return.
    if (!IsWholePicture(picture)) return false;
    tVideoFrameRef frame = pool_.Take(kRgb24, picture.width, picture.height);
    if (!frame || !CopyImage(picture, frame->image)) return false;
    const tLockGuard guard(lock_);
    // The old background is now in `frame`, which was declared before the guard and so is let go
    // after the lock.
    std::swap(background_, frame);
    window_->Invalidate();
    return true;
}

bool tVideoRender::SetLayout(uint32_t channel, uint32_t flags) {
    const tLockGuard guard(lock_);
    // Kept even when the channel is unknown and the result is false; a later relayout request then
    // tries again.
    channel_ = channel;
    layoutFlags_ = flags;
    return SyncParticipants();
}

bool tVideoRender::IsAutomatic() const {
    const tLockGuard guard(lock_);
    return layoutFlags_ != 0;
}

std::vector<tVideoRenderEntry> tVideoRender::GetParticipants() const {
    const tLockGuard guard(lock_);
    std::vector<tVideoRenderEntry> entries;
    for (const tShown& shown : shown_) {
        // The picture size comes from the surface at this moment; the place is the client's own or
        // the one that Arrange set last.
        const tWindowSize size = shown.surface->GetState().size;
        tVideoRenderEntry& entry = entries.emplace_back(shown.entry);
        entry.picture_width = size.width;
        entry.picture_height = size.height;
    }
    return entries;
}

bool tVideoRender::AddParticipant(const tVideoRenderEntry& entry) {
    const tLockGuard guard(lock_);
    if (layoutFlags_ != 0 || !Add(entry)) return false;
    window_->Invalidate();
    return true;
}

bool tVideoRender::RemoveParticipant(uint32_t channel, uint32_t participant) {
    const tLockGuard guard(lock_);
    if (layoutFlags_ != 0) return false;
    // Searched from the end, since AddParticipant lets the same participant in twice: the one
    // drawn last goes first.
    const auto last = std::find_if(shown_.rbegin(), shown_.rend(), [&](const tShown& shown) {
        return IsSame(shown.entry, channel, participant);
    });
    if (last == shown_.rend()) return false;
    // A reverse iterator's base lies one element further on. For a match at index 1, last.base()
    // is at index 2 and std::next(last).base() at index 1.
    shown_.erase(std::next(last).base());
    window_->Invalidate();
    return true;
}

bool tVideoRender::SetParticipants(std::span<const tVideoRenderEntry> entries) {
    const tLockGuard guard(lock_);
    if (layoutFlags_ != 0) return false;
    // Participants that stay take their surface along, and with it their last picture, so they
    // don't fall back to the background. The new list decides order and places.
    std::vector<tShown> old = std::exchange(shown_, {});
    for (const tVideoRenderEntry& entry : entries) {
        const auto known = std::ranges::find_if(old, [&](const tShown& shown) {
            // A surface that was moved out is null and no longer matches, so a participant listed
            // twice gets a second surface of its own.
            return shown.surface && IsSame(shown.entry, entry.channel, entry.participant);
        });
        if (known == old.end()) {
            Add(entry);
        } else {
            shown_.push_back({entry, std::move(known->surface)});
        }
    }
    window_->Invalidate();
    return true;
}

bool tVideoRender::Add(const tVideoRenderEntry& entry) {
    auto source = sources_.FindRenderSource(entry.channel, entry.participant);
    if (!source) return false;
    const bool isCamera = entry.participant == 0;
    // In the automatic grid the camera takes the first cell; otherwise the order of adding is
    // kept.
    const auto place = layoutFlags_ != 0 && isCamera ? shown_.begin() : shown_.end();
    shown_.insert(place, {entry, std::make_unique<tVideoSurface>(std::move(source), pool_, signals_,
                                                                 clock_)});
    return true;
}

// Under the automatic layout: shows whom the channel has by now. True when there is nothing to do.
bool tVideoRender::SyncParticipants() {
    if (layoutFlags_ == 0) return true;
    const auto participants = sources_.ListRenderParticipants(channel_);
    if (!participants) return false;
    // Removal comes before adding: a participant whose source has ended loses its old surface here
    // and can get one for a new source below. The camera is judged before the channel is compared,
    // since its entry has channel 0. Someone already shown stays even if hasPictures is false.
    std::erase_if(shown_, [&](const tShown& shown) {
        const uint32_t id = shown.entry.participant;
        if (shown.surface->HasEnded()) return true;
        if (id == 0) return (layoutFlags_ & kWithCamera) == 0;
        return shown.entry.channel != channel_ ||
               std::ranges::find(*participants, id, &tRenderParticipant::id) == participants->end();
    });
    if (layoutFlags_ & kWithCamera) AddMissing(0, 0);
    for (const tRenderParticipant& participant : *participants) {
        if (participant.hasPictures) AddMissing(channel_, participant.id);
    }
    Arrange(window_->GetSize());
    window_->Invalidate();
    return true;
}

void tVideoRender::AddMissing(uint32_t channel, uint32_t participant) {
    // The id is enough: after the removal in SyncParticipants, whoever is left besides the camera
    // belongs to channel_.
    const bool isShown = std::ranges::any_of(shown_, [participant](const tShown& shown) {
        return shown.entry.participant == participant;
    });
    if (isShown) return;
    tVideoRenderEntry entry{};
    entry.channel = channel;
    entry.participant = participant;
    Add(entry);
}

// Who has no picture yet takes no cell.
void tVideoRender::Arrange(tWindowSize window) {
    cells_.clear();
    sizes_.clear();
    for (tShown& shown : shown_) {
        const tWindowSize size = shown.surface->GetState().size;
        if (size == tWindowSize{}) continue;
        // These point into shown_ and hold until it next changes, so they are built anew on each
        // call.
        cells_.push_back(&shown.entry);
        sizes_.push_back(size);
    }
    places_.resize(sizes_.size());
    // On failure the places of the last layout stay.
    if (!ComputeGridLayout(window, sizes_, places_)) return;
    // Clears the places first, so that those without a cell don't keep an old one.
    for (tShown& shown : shown_) SetPlace(shown.entry, {});
    for (size_t i = 0; i < cells_.size(); ++i) SetPlace(*cells_[i], places_[i]);
}

void tVideoRender::OnTimer() {
    const tLockGuard guard(lock_);
    // The flag is cleared before the work, not after it: a request that arrives meanwhile sets it
    // again and is served by the next timer call.
    if (signals_.relayout.exchange(false) && !TryStep([&] { SyncParticipants(); })) {
        signals_.relayout = true;  // until there is memory
    }
    if (NeedsRedraw()) window_->Invalidate();
}

bool tVideoRender::NeedsRedraw() const {
    if (signals_.newPicture) return true;
    const uint32_t now = clock_.TickMs();
    // Unsigned subtraction gives the right distance even when the tick counter has wrapped.
    if (idleMs_ != 0 && now - lastPaint_ > idleMs_) return true;
    // Somebody's pictures have just stopped.
    return std::ranges::any_of(shown_, [&](const tShown& shown) {
        const uint32_t tick = shown.surface->GetState().tick;
        // True from the timeout until the next paint. With a timeout of 1000, a picture at 5000
        // and a paint at 5990, the check at 6010 sees ages of 1010 and 990 and redraws; after that
        // paint both are past the timeout.
        return IsStale(now - tick) && !IsStale(lastPaint_ - tick);
    });
}

bool tVideoRender::IsStale(uint32_t age) const {
    return byGraphics_ && noFrameMs_ != 0 && age >= noFrameMs_;
}

void tVideoRender::OnPaint(const tCanvas& canvas) {
    // Held to the end, since tiles_, entries_ and callbacks_ are used throughout the paint.
    const tLockGuard guard(paintLock_);
    const uint32_t now = clock_.TickMs();
    TakeSnapshot({canvas.width, canvas.height}, now);
    const tPainting painting{{id_, signals_.lastPicture, now},
                             WholeCanvas(canvas),
                             {canvas.pixels, canvas.width, canvas.height, canvas.stride}};
    // Before the first callback, so that what the client draws in before_draw isn't wiped out.
    FillCanvas(canvas, painting.window, ToCanvasColour(callbacks_.background));

    const tClientCallScope scope(ClientCall::Data);
    tPainting::current = &painting;
    TellClient(callbacks_.before_draw, painting);
    if (!TryStep([&] { painter_->Draw(canvas, tiles_); })) {
        // TakeSnapshot has cleared the flag; setting it again makes the next timer call ask for
        // another paint.
        signals_.newPicture = true;  // draws soon again
    }
    TellTiles(painting);
    TellClient(callbacks_.after_draw, painting);
    // `painting` ends with this call, so the pointer must not outlive it.
    tPainting::current = nullptr;
    tiles_.clear();  // their pictures are free again
}

// So that no lock is held over drawing that pictures or other calls wait for.
void tVideoRender::TakeSnapshot(tWindowSize window, uint32_t now) {
    const tLockGuard guard(lock_);
    // Cleared before the surfaces are read. A picture that comes in between sets it again and
    // costs at worst one needless paint; cleared afterwards, that picture could go unnoticed.
    signals_.newPicture = false;
    lastPaint_ = now;
    // Arranged for the canvas at hand, so the grid follows a resized window and changed picture
    // sizes.
    if (layoutFlags_ != 0 || byGraphics_) Arrange(window);
    tiles_.clear();
    entries_.clear();
    for (const tShown& shown : shown_) {
        entries_.push_back(shown.entry);
        tiles_.push_back(MakeTile(shown, now));
    }
}

tTile tVideoRender::MakeTile(const tShown& shown, uint32_t now) const {
    const tVideoSurface::tState state = shown.surface->GetState();
    const uint32_t age = now - state.tick;
    tTile tile{{}, GetPlace(shown.entry), age};
    // Three cases: without a known size the frame stays empty and nothing is drawn; with a size
    // but no picture, or a stale one, the background is shown; otherwise the picture.
    if (state.size != tWindowSize{})
        tile.frame = state.frame && !IsStale(age) ? state.frame : background_;
    return tile;
}

void tVideoRender::TellClient(tVideoRenderDrawCallback callback, const tPainting& painting) const {
    if (callback)
        callback(callbacks_.context, painting.timing.id, &painting.timing, &painting.window);
}

void tVideoRender::TellTiles(const tPainting& painting) const {
    if (!callbacks_.participant) return;
    // tiles_ and entries_ were filled in step, so one index serves both. Participants for whom
    // nothing was drawn are reported too.
    for (size_t i = 0; i < tiles_.size(); ++i) {
        callbacks_.participant(callbacks_.context, painting.timing.id, &painting.timing,
                               entries_[i].channel, entries_[i].participant, &painting.window,
                               &tiles_[i].place, tiles_[i].age);
    }
}

const tVideoRenderSurface* tVideoRender::FindDrawSurface(uint32_t id) {
    // Null outside a paint's client calls. The result points into the running paint and is good
    // until that ends.
    const tPainting* const painting = tPainting::current;
    return painting && painting->timing.id == id ? &painting->surface : nullptr;
}
